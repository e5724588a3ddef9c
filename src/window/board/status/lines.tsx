/** The lines that say what a card waits on, and what became of its task's model. */
import type { CardWait } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import { waitStatus } from '../../../shared/board/waitStatus'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import { AssigneeBadge } from '../AssigneeBadge'
import { BlockerActions } from './BlockerActions'
import { CardLine } from './CardLine'

type CardWaitLineProps = {
  readonly cardId: string
  readonly wait: CardWait
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** Shows the card that is waited on, where it stands on the board. */
  readonly onShow?: (cardId: string) => void
}

/**
 * Works the status out afresh at each render, so the line follows the board and the tasks. No
 * status gives no line. A 'blocked' one becomes an alert with BlockerActions; any other becomes a
 * quiet line that names one title and counts the rest, so a `more` of 2 ends it with "+2" and a
 * `more` of 0 adds nothing.
 */
export const CardWaitLine = ({ cardId, wait, office, act, onShow }: CardWaitLineProps) => {
  const status = waitStatus(wait, office.board, tasksById(office.tasks), office)
  if (!status) return null
  const title = visibleText(status.title)
  if (status.kind === 'blocked') {
    // The wait of a draft is only worked out, and the engine has none to stop.
    const isSaved = cardsById(office.board).get(cardId)?.waiting !== undefined
    // The alert role has a screen reader announce this as it appears, which the quiet waiting line
    // below doesn't ask for.
    return (
      <div role="alert" className="card-blocked" data-tip={`Blocked: ${title} ${status.reason}`}>
        <strong>Blocked</strong>
        <BlockerActions blocked={status} cardId={isSaved ? cardId : undefined} act={act} />
        <span className="card-blocked-why">
          <span className="card-line-text">{title}</span>
          <span>{`\u00a0${status.reason}`}</span>
        </span>
      </div>
    )
  }
  // `on` may be missing. The title is then plain text, as it is when the caller gave no onShow,
  // because a link would have nowhere to lead.
  const { on, more } = status
  return (
    <CardLine tip={[`Waiting on ${title}`, wait.reason].filter(Boolean).join('\n')}>
      <HourglassIcon />
      {'Waiting on '}
      {on && onShow ? (
        <Button
          kind="quiet-link"
          className="card-wait-link"
          tip={`Show “${title}”`}
          onClick={click => {
            // Without this the click would also reach the handlers of whatever holds the line.
            click.stopPropagation()
            onShow(on.id)
          }}
        >
          <AssigneeBadge assignee={on.assignee} agents={office.agents} size={14} />
          <span className="card-line-text">{title}</span>
        </Button>
      ) : (
        <span className="card-line-text">{title}</span>
      )}
      {more > 0 && <span>{`+${more}`}</span>}
    </CardLine>
  )
}

const HourglassIcon = () => <Icon name="hourglass" size={12} />

/** The task's latest move to a stronger model. */
export const EscalationLine = ({ task }: { readonly task: Task | undefined }) => {
  // The tip lists these in order, one to a line, while the face shows just the last.
  const moves = task?.escalation?.moves.map(({ label, reason }) => `Moved up to ${label}: ${reason}`)
  // Catches a missing task, a task without an escalation and an empty list alike, so `at(-1)`
  // below has a move to show.
  if (!moves?.length) return null
  return (
    <CardLine tip={moves.join('\n')}>
      <Icon name="arrow-up" size={12} />
      <span className="card-line-text">{moves.at(-1)}</span>
    </CardLine>
  )
}
