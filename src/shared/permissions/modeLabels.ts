/*
 * Gives each permission mode the name and the sentence that a person reads when choosing one. The
 * types only check that a value is a known mode, so a mode added to PERMISSION_MODES needs its
 * entry here by hand.
 */
import type { PermissionMode } from './permissions'

/**
 * The value is what the program works with, while the label and the description are wording alone
 * and can change freely.
 */
type ModeLabel = { readonly value: PermissionMode; readonly label: string; readonly description: string }

/** The modes as people read them, in the order in which they are offered. */
export const MODE_LABELS: readonly [ModeLabel, ...ModeLabel[]] = [
  {
    value: 'default',
    label: 'Ask permissions',
    description: 'Asks before editing files or running commands.',
  },
  {
    value: 'acceptEdits',
    label: 'Accept edits',
    description:
      'Edits files without asking. Asks before running commands; on an Autopilot run, only before risky ones.',
  },
  {
    value: 'plan',
    label: 'Plan mode',
    description: 'Researches and proposes a plan without changing anything.',
  },
  {
    value: 'auto',
    label: 'Auto',
    description: 'A safety check approves routine actions and asks about risky ones.',
  },
  {
    value: 'dontAsk',
    label: "Don't ask",
    description: "Denies anything that isn't pre-approved instead of asking.",
  },
  {
    value: 'bypassPermissions',
    label: 'Bypass permissions',
    description: 'Runs everything without asking, including shell commands. Only for folders you trust.',
  },
]
