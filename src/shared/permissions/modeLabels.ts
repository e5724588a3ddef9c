import type { PermissionMode } from './permissions'

/** The modes as people read them, in the order in which they are offered. */
export const MODE_LABELS: readonly { readonly value: PermissionMode; readonly label: string }[] = [
  { value: 'default', label: 'Ask permissions' },
  { value: 'acceptEdits', label: 'Accept edits' },
  { value: 'plan', label: 'Plan mode' },
  { value: 'auto', label: 'Auto' },
  { value: 'dontAsk', label: "Don't ask" },
  { value: 'bypassPermissions', label: 'Bypass permissions' },
]
