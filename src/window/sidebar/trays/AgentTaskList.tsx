/*
 * Draws the tray of tasks under an agent, with a button that shows or hides those that need
 * nobody. The rows come in ready made; one test, movesOn, decides both which rows are hidden and
 * which the button counts. Moves by drag or key come from useQueueMoves and are spread onto each
 * box. What a person can do to a task goes out through act, and without act the boxes have no
 * action buttons.
 */
import { comboText } from '../../../shared/app/keyActions'
import { PARK_OPTION_HINTS } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { TrayRow } from '../../../shared/tasks/trayRows'
import { RETRYABLE } from '../../../shared/tasks/trayRows'
import { openCard } from '../../board/cardOpen'
import { BlockerActions, RowAction } from '../../board/status/BlockerActions'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import type { RowMoves } from './useQueueMoves'
import { useQueueMoves } from './useQueueMoves'
import { useQueueOpen } from './useQueueOpen'
import './trays.css'

type Act = (action: OfficeAction) => void

type AgentTaskListProps = {
  readonly rows: readonly TrayRow[]
  /** The cards that just arrived. */
  readonly fresh: ReadonlySet<string>
  readonly nested: boolean
  /** Without it the tray is only to be read. */
  readonly act?: Act
  readonly projectId: string
  readonly agentId: string
}

/** An agent's tray. What will move on by itself is tucked away until it is opened. */
export const AgentTaskList = ({ rows, fresh, nested, act, projectId, agentId }: AgentTaskListProps) => {
  // Kept by project and agent, so opening one tray doesn't open another's.
  const [open, setOpen] = useQueueOpen(projectId, agentId)
  // Gets the full list and not just the rows in view, so a place in the queue means the same
  // whether the tray is open or closed.
  const movesOf = useQueueMoves(rows, act)
  const shown = open ? rows : rows.filter(row => !movesOn(row))
  // The first row in view that isn't done, compared by identity below, so at most one box is
  // marked. It is undefined when none is left.
  const current = shown.find(({ state }) => state !== 'done')
  // Counts over all rows, so the text is the same open or closed. Three queued, one waiting and
  // one waiting but blocked give “3 queued · 1 waiting”. A count of 0 is left out, and if both are
  // 0 the text is empty and no button is drawn.
  const summary = (['queued', 'waiting'] as const)
    .map(state => ({ state, count: rows.filter(row => row.state === state && movesOn(row)).length }))
    .flatMap(({ state, count }) => (count ? `${count} ${state}` : []))
    .join(' · ')
  const toggle = `${open ? 'Hide' : 'Show'} ${summary}`
  return (
    <div className={classes('tray', nested && 'tray-nested')}>
      {shown.length > 0 && (
        <ul>
          {shown.map(row => (
            <TaskBox
              key={row.card.id}
              {...{ row, act }}
              moves={movesOf(row)}
              isCurrent={row === current}
              isFresh={fresh.has(row.card.id)}
            />
          ))}
        </ul>
      )}
      {summary && (
        <button
          type="button"
          className="tray-more num"
          aria-expanded={open}
          aria-label={toggle}
          data-tip={toggle}
          onClick={() => setOpen(!open)}
        >
          <Icon name="chevron-right" size={12} />
          {!open && shown.length ? `+${summary}` : summary}
        </button>
      )}
    </div>
  )
}

/**
 * A waiting task that is blocked stays in view, because it won't go on without help. Running,
 * stopped and done tasks stay in view too.
 */
const movesOn = ({ state, blocked }: TrayRow): boolean =>
  state === 'queued' || (state === 'waiting' && !blocked)

const REORDER_TIP = `Drag to reorder (or ${comboText('Alt+Up')} ${comboText('Alt+Down')}), or onto the running task to run it now`

type TaskBoxProps = {
  readonly row: TrayRow
  readonly act: Act | undefined
  /**
   * Gives the drag props, the key handler, whether the row can be moved, and the mark for its
   * class while something is dragged.
   */
  readonly moves: RowMoves
  readonly isCurrent: boolean
  readonly isFresh: boolean
}

const TaskBox = ({ row, act, moves, isCurrent, isFresh }: TaskBoxProps) => {
  const { card, state, paused, blocked, asks, tone } = row
  const title = visibleText(card.title)
  // A queued row says whether it is held back, in place of its own line. If the task is blocked,
  // the box shows the blocker's title and reason instead, though the tip keeps this line.
  const line = state === 'queued' ? (paused ? 'Paused' : 'Queued') : visibleText(row.line)
  // Parts that don't apply are false and are filtered out before joining with line breaks. A
  // queued task that can be moved gets its title, “Queued” and the reorder hint.
  const tip = [title, line, moves.movable && REORDER_TIP, state === 'stopped' && 'Click for its options']
  return (
    <li
      {...moves.drag}
      className={classes(
        'tray-row',
        `tray-${blocked ? 'blocked' : state}`,
        asks && 'tray-asks',
        tone && `tray-${tone}`,
        paused && 'tray-paused',
        isCurrent && 'tray-current',
        isFresh && 'tray-fresh',
        moves.mark && `tray-${moves.mark}`,
      )}
    >
      <div className="tray-box">
        <button
          type="button"
          className="tray-open"
          data-tip={tip.filter(Boolean).join('\n')}
          onClick={() => openCard(card.id)}
          onKeyDown={moves.onKeyDown}
        >
          <span className="tray-text">{title}</span>
          <span className="tray-line">
            {blocked && 'Blocked:\u00a0'}
            <span className="tray-text">{blocked ? visibleText(blocked.title) : line}</span>
            {blocked && `\u00a0${blocked.reason}`}
          </span>
        </button>
        {act && <BoxActions {...{ row, act }} />}
      </div>
    </li>
  )
}

/**
 * Gives at most one kind of action, and the order of the tests matters: a blocker comes before a
 * retry, and a retry before removal from the queue.
 */
const BoxActions = ({ row, act }: { readonly row: TrayRow; readonly act: Act }) => {
  const { card, task, state, paused, blocked, reason } = row
  if (blocked) return <BlockerActions {...{ blocked, act }} cardId={card.id} />
  // A row need not have a reason, so that is tested before the lookup in the set.
  if (reason && RETRYABLE.has(reason)) {
    return (
      <RowAction
        glyph="refresh"
        label={`Retry “${card.title}”`}
        hint={PARK_OPTION_HINTS['Carry on']}
        onClick={() => act({ type: 'blocker_retry', cardId: card.id })}
      />
    )
  }
  // Removal goes by the id of the task and not of the card, so a queued row without a task has no
  // button. Neither has a paused one.
  if (state !== 'queued' || !task || paused) return null
  return (
    <RowAction
      glyph="close"
      label={`Remove “${card.title}” from the queue`}
      hint="It won't run; its card goes to Backlog"
      onClick={() => act({ type: 'task_remove', taskId: task.id })}
    />
  )
}
