import type { BoardCard } from './board'

export type CardLookup = { readonly get: (id: string) => BoardCard | undefined }

/** The board's cards in a list, as the window has them, or by their ids, as the engine has them. */
export type Board = readonly BoardCard[] | CardLookup

export const cardsById = (board: Board): CardLookup =>
  'get' in board ? board : new Map(board.map(card => [card.id, card]))

/** The dollars spent on a card so far. */
export const spentOn = (card: Pick<BoardCard, 'actual'> | undefined): number => card?.actual?.usd ?? 0
