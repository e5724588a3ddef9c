import { isAre } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { isUnstartedColumn } from '../../../shared/board/board'
import { isThin } from '../../../shared/board/fleshOut'
import { openBlockers } from '../../../shared/board/waitStatus'
import { canStart } from '../../../shared/tasks/startable'
import type { Tasks } from '../../../shared/tasks/taskStates'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { CardLine } from '../status/CardLine'
import type { Starter } from './useStarter'
import './start.css'

type StartButtonProps = {
  readonly card: BoardCard
  readonly starter: Starter
  /** For a card on the board, or in a row of a chat. */
  readonly compact?: boolean
  /** What the card waits for is told beside it. */
  readonly tellsWait?: boolean
  readonly board: readonly BoardCard[]
  readonly tasks: Tasks
}

/** Starts a card, or says what it waits for. */
export const StartButton = (props: StartButtonProps) => {
  const { card, starter, compact = false, tellsWait = false, board, tasks } = props
  const busy = starter.busy[card.id]
  if (!busy && !canStart(card, tasks)) return null
  const blockers = busy ? [] : openBlockers(card, board)
  if (blockers.length) {
    if (tellsWait) return null
    const titles = blockers.map(({ title }) => `“${visibleText(title)}”`).join(', ')
    return (
      <CardLine tip={`Starts once ${titles} ${isAre(blockers)} done. Start anyway is in the ⋮ menu.`}>
        <span className="card-line-text">Waiting on {titles}</span>
      </CardLine>
    )
  }
  return (
    <Button
      kind={compact ? 'secondary' : 'primary'}
      size={compact ? 'small' : undefined}
      className="start-button"
      icon="play"
      busy={Boolean(busy)}
      tip={card.assignee ? 'Start this card now' : 'Start: the lead picks who works it'}
      onClick={click => {
        click.stopPropagation()
        void starter.start(card, false, tasks)
      }}
    >
      {busy ? BUSY_WORDS[busy] : 'Start'}
    </Button>
  )
}

const BUSY_WORDS = { drafting: 'Fleshing out…', starting: 'Starting…' } as const

/**
 * How a card's last start failed, also when the lead found nobody for it. It is over once the card has started, or has the
 * brief that couldn't be drafted.
 */
export const StartError = ({ card, starter }: Pick<StartButtonProps, 'card' | 'starter'>) => {
  const failure = starter.errors[card.id]
  const isUnstarted = isUnstartedColumn(card.column)
  const isOver = !isUnstarted || (failure?.at === 'drafting' && !isThin(card))
  const error = (!isOver && failure?.text) || card.unassigned
  return (
    error && (
      <CardLine announced="alert" tone="danger" wraps>
        {error}
      </CardLine>
    )
  )
}

/** The person started a card with nobody on it. */
export const AssigningLine = ({ card }: Pick<StartButtonProps, 'card'>) =>
  card.assigning && <CardLine busy>Lead is assigning…</CardLine>

/** Start has drafted a brief that the person has yet to look at. */
export const DraftLine = ({ card, starter, tasks }: Pick<StartButtonProps, 'card' | 'starter' | 'tasks'>) =>
  card.draftBrief &&
  canStart(card, tasks) &&
  !starter.busy[card.id] && (
    <CardLine tip="Open the card to read it, and start from there">Its drafted brief waits for you</CardLine>
  )
