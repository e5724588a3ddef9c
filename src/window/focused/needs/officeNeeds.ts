/** What needs the owner in an office. Every screen and count reads this one result, so they can't disagree. */
import { sum } from '../../../shared/basics/lists'
import type { BoardCard } from '../../../shared/board/board'
import { needCounts } from '../../../shared/focused/needs/counts'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { NEEDS_FIELDS, needsYouItems } from '../../../shared/focused/needs/list'
import { askerOf } from '../../../shared/standing/cardNeeds'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf, whileSame } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'

type NeedsOfOffice = {
  /** The most pressing first. */
  readonly items: readonly NeedsYouItem[]
  /** How many of them each person owns. */
  readonly by: ReadonlyMap<string, number>
  readonly cardIds: ReadonlySet<string>
}

export const officeNeeds = whileSame(NEEDS_FIELDS, (office): NeedsOfOffice => {
  const { board, tasks, agents } = office
  const items = needsYouItems(office, tasksById(tasks))
  return {
    items,
    by: needCounts(items, board, agents),
    cardIds: new Set(items.flatMap(({ cardId }) => cardId ?? [])),
  }
})

export const needsCount = (office: OfficeState): number => officeNeeds(office).items.length

export const teamNeeds = (office: OfficeState, agentIds: readonly string[]): number =>
  sum(agentIds.map(id => officeNeeds(office).by.get(id) ?? 0))

/** What a card's agent asks in a turn that waits for the answer. */
export const askOfCard = (office: OfficeState, card: BoardCard): NeedsYouItem | undefined => {
  const asker = askerOf(card, standingsOf(office))
  if (!asker) return undefined
  const asked = officeNeeds(office).items.find(
    ({ cardId, ask, step }) => cardId === undefined && (ask ?? step)?.agentId === asker.id,
  )
  // Which job it is for is known where this shows.
  return asked && { ...asked, sentence: '' }
}

/** The row that asks the owner about a card. A changed plan names the card that it began with, but asks nothing of that one. */
export const rowOfCard = (office: OfficeState, id: string): NeedsYouItem | undefined =>
  officeNeeds(office).items.find(item => item.cardId === id && !item.id.startsWith('replan:'))
