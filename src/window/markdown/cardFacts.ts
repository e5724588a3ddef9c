/** What a text that names a card shows of it. */
import { cardsById } from '../../shared/board/cardIndex'
import { personName } from '../../shared/board/people'
import { needOfCard, type Standings } from '../../shared/standing/cardNeeds'
import { taskWord } from '../../shared/standing/taskWords'
import { findTask } from '../../shared/tasks/taskStates'
import { agentName } from '../agents/agentName'
import { cardAgent, cardOwner } from '../board/cardPeople'
import type { CardLinkStatus, LinkableCard } from './cardLinks'
import { cardLinkStatus, draftCard, STATUS_TEXT } from './cardLinks'
import { visibleText } from './visibleText'

type CardFacts = {
  readonly title: string
  readonly status: CardLinkStatus
  /** That, in words. */
  readonly standing: string
  /** Its title, and below it who answers for it and how it stands. */
  readonly tip: string
  /** A draft has no card yet that could be opened. */
  readonly isOnBoard: boolean
}

export const cardFacts = (office: Standings, cardId: string): CardFacts | undefined => {
  const { board, tasks, agents } = office
  const onBoard = cardsById(board).get(cardId)
  const draft = findTask(tasks, cardId)
  const card: LinkableCard | undefined =
    onBoard ?? (draft?.status === 'proposed' ? draftCard(draft) : undefined)
  if (!card) return undefined
  const task = findTask(tasks, card.taskId)
  const need = onBoard && needOfCard(onBoard, office)
  const status = need && need.kind !== 'failed' ? 'needs-you' : cardLinkStatus(card, task, office)
  // A failed card has the same word everywhere.
  const standing = status === 'blocked' && !card.blocked && task ? taskWord(task) : STATUS_TEXT[status]
  const title = visibleText(card.title)
  const whose = [holder(card, agents), STATUS_TEXT[card.column], status !== card.column && standing]
  return {
    title,
    status,
    standing,
    tip: `${title}\n${whose.filter(Boolean).join(' · ')}`,
    isOnBoard: onBoard !== undefined,
  }
}

/** Who answers for a card, or else does its work. */
const holder = (card: LinkableCard, agents: Standings['agents']): string => {
  const owner = cardOwner(card)
  if (owner) return owner === 'me' ? 'You' : personName(owner)
  const agent = cardAgent(card)
  return agent ? agentName(agents, agent) : 'Unassigned'
}
