import type { PermissionMode } from '../../../shared/permissions/permissions'

/** The modes from the tightest to the loosest. */
const LOOSENESS: readonly PermissionMode[] = ['plan', 'default', 'acceptEdits', 'auto', 'bypassPermissions']

/** Whether a change of mode lets an agent do more unasked. Without a mode it accepts edits. */
export const isLooser = (before: PermissionMode | undefined, after: PermissionMode | undefined): boolean =>
  LOOSENESS.indexOf(after ?? 'acceptEdits') > LOOSENESS.indexOf(before ?? 'acceptEdits')
