import type { AgentInfo } from '../../../shared/agents/agents'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import { isPerson, personName } from '../../../shared/board/people'
import type { CardEdit, CardMessage } from '../../../shared/chat/chat'
import { asItStands } from '../../../shared/standing/taskWords'
import type { Task } from '../../../shared/tasks/tasks'
import { findTask } from '../../../shared/tasks/taskStates'
import { agentName } from '../../agents/agentName'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { draftAsCard } from '../../board/draftCard'

/** What a message shows of a card, as the office has it now. */
export type ShownFacts = {
  /** The one on the board; a draft may have none yet. */
  readonly real: BoardCard | undefined
  /** That one, or the card that the draft will make. */
  readonly card: BoardCard
  /** As it stands for the person. */
  readonly task: Task | undefined
  readonly agent: AgentInfo | undefined
  /** The proposed edit, while it is undecided. */
  readonly edit: CardEdit | undefined
  readonly offersRevision: boolean
}

/** Nothing once the card is gone. */
export const shownFacts = (msg: CardMessage, office: OfficeState): ShownFacts | undefined => {
  const { board, tasks, agents } = office
  const real = cardsById(board).named(msg.cardId)
  const task = findTask(tasksById(tasks), real ? real.taskId : msg.cardId)
  const card = real ?? (task?.status === 'proposed' ? draftAsCard(task) : undefined)
  return (
    card && {
      real,
      card,
      task: task && asItStands(task, real, standingsOf(office)),
      agent: agents.find(({ id }) => id === card.assignee),
      edit: msg.resolved ? undefined : msg.changes,
      offersRevision: Boolean(msg.revision && !msg.resolved && card.revision),
    }
  )
}

/** What became of the edit or the revision that a message offered. `todo` is the view's word for that column. */
export const outcomeOf = ({ revision, resolved }: CardMessage, todo: string): string | undefined => {
  if (!resolved) return undefined
  if (!revision) return resolved === 'applied' ? 'Changes applied' : 'Changes dismissed'
  if (resolved === 'revised') return 'Revising'
  return resolved === 'queued' ? `Sent back to ${todo}` : 'Left as it is'
}

export const holderName = (assignee: string | undefined, agents: readonly AgentInfo[]): string => {
  if (!assignee) return 'Nobody'
  if (assignee === 'me') return 'You'
  return isPerson(assignee) ? personName(assignee) : agentName(agents, assignee)
}
