import type { PermissionMode } from '../../../shared/permissions/permissions'
import type { ChoiceOption } from '../../ui/fields/Choice'

/** How far a team lets its agents go at most, the loosest first. */
export const MODES: readonly ChoiceOption<PermissionMode>[] = [
  { value: 'bypassPermissions', label: 'No limit', hint: 'Projects choose, up to bypass' },
  { value: 'auto', label: 'Up to Auto', hint: 'No bypassing permissions' },
  { value: 'acceptEdits', label: 'Up to Accept edits', hint: 'Commands still ask' },
  { value: 'default', label: 'Always ask', hint: 'Edits and commands ask first' },
  { value: 'plan', label: 'Plan only', hint: "Agents can't change anything" },
]
