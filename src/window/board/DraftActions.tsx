/*
 * Offers the ways to accept a draft, or to dismiss it, and reports the pick through callbacks
 * without acting on the draft itself. In the simple view neither callback is used: a single button
 * raises an app event that leads to the plan.
 */
import { raise } from '../app/appEvents'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import type { IconName } from '../ui/signs/Icon'
import './DraftActions.css'

/**
 * Names both the advised choice and the one handed to `onChoose`, so the two can be compared with
 * the keys of the buttons.
 */
export type DraftChoice = 'run' | 'todo' | 'backlog'

/** What the person can do with a draft. */
const DRAFT_CHOICES: readonly {
  readonly key: DraftChoice
  readonly label: string
  readonly icon: IconName
  readonly hint: string
}[] = [
  { key: 'run', label: 'Run now', icon: 'play', hint: 'Start it now' },
  {
    key: 'todo',
    label: 'To do',
    icon: 'todo',
    hint: 'Add it to To do; it runs in its turn (sprint, Autopilot or Start)',
  },
  { key: 'backlog', label: 'Backlog', icon: 'pause', hint: 'Add it to Backlog, for later; not committed' },
]

type DraftActionsProps = {
  /** What its proposer advises. */
  readonly suggest?: DraftChoice
  readonly small?: boolean
  readonly onChoose: (choice: DraftChoice) => void
  readonly onDismiss: () => void
}

/** The choices on a draft. The Focused view makes them all at once, with the manager's plan. */
export const DraftActions = ({ suggest = 'run', small = false, onChoose, onDismiss }: DraftActionsProps) => {
  // Undefined leaves the size to `Button`'s own default.
  const size = small ? 'small' : undefined
  if (useView() === 'simple') {
    return (
      <span className="draft-actions">
        <span className="muted">Part of your manager's plan</span>
        <Button size={size} onClick={() => raise('app:open-home')}>
          See the plan
        </Button>
      </span>
    )
  }
  return (
    <span className="draft-actions">
      {DRAFT_CHOICES.map(({ key, label, icon, hint }) => (
        <Button
          key={key}
          kind={key !== suggest ? 'secondary' : small ? 'soft' : 'primary'}
          size={size}
          icon={icon}
          label={label}
          tip={hint}
          onClick={() => onChoose(key)}
        >
          <span className="draft-word">{label}</span>
        </Button>
      ))}
      <Button
        icon="close"
        size={size}
        label="Dismiss"
        tip="Dismiss this draft; nothing is added"
        onClick={onDismiss}
      />
    </span>
  )
}
