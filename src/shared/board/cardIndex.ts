/** The cards of a board by what names them. A board that changes is a new list, so each list is indexed once. */
import type { BoardCard } from './board'

type CardIndex = {
  readonly get: (id: string | undefined) => BoardCard | undefined
  /** Waits name a card by its own id or by its task's. */
  readonly named: (id: string) => BoardCard | undefined
}

const indexes = new WeakMap<readonly BoardCard[], CardIndex>()

export const cardsById = (board: readonly BoardCard[]): CardIndex => {
  const known = indexes.get(board)
  if (known) return known
  const byId = new Map<string | undefined, BoardCard>()
  const byTask = new Map<string, BoardCard>()
  for (const card of board) {
    byId.set(card.id, card)
    if (card.taskId) byTask.set(card.taskId, card)
  }
  const index: CardIndex = { get: id => byId.get(id), named: id => byId.get(id) ?? byTask.get(id) }
  indexes.set(board, index)
  return index
}

/** What finds a card by its id. */
export type CardLookup = { readonly get: (id: string) => BoardCard | undefined }

/** The board's cards in a list, as the window has them, or by their ids, as the engine has them. */
export type Board = readonly BoardCard[] | CardLookup

export const lookupIn = (board: Board): CardLookup => ('get' in board ? board : cardsById(board))

/** The cards of these ids that are still on the board, in the same order. */
export const cardsOf = (
  ids: readonly string[] | undefined,
  board: readonly BoardCard[],
): readonly BoardCard[] => ids?.flatMap(id => cardsById(board).named(id) ?? []) ?? []
