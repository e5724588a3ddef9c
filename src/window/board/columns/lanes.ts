/** The cards of each column in their order, and the places between them where a held card can be put. */
import { grouped } from '../../../shared/basics/lists'
import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import { BOARD_COLUMNS, byPlace } from '../../../shared/board/board'

export type Lane = {
  readonly id: BoardColumn
  readonly title: string
  readonly cards: readonly BoardCard[]
}

/** Before a card of a column, or at its end. */
export type DropTarget = { readonly column: BoardColumn; readonly beforeId?: string | undefined }

/**
 * A held card stays where it was lifted, whatever happens to it meanwhile: the browser never ends a drag whose
 * element is gone.
 */
export const lanesOf = (
  cards: readonly BoardCard[],
  withReview: boolean,
  held?: BoardCard,
): readonly Lane[] => {
  let all = cards
  if (held) {
    const at = cards.findIndex(({ id }) => id === held.id)
    all = at < 0 ? [...cards, held] : cards.with(at, held)
  }
  const byColumn = grouped(all, ({ column }) => column)
  return BOARD_COLUMNS.filter(({ id }) => id !== 'review' || withReview || held?.column === id).map(
    ({ id, title }) => ({
      id,
      title,
      cards: (byColumn.get(id) ?? []).toSorted(byPlace),
    }),
  )
}

/** A place among the other cards: the lane's, and how many cards stand before it. */
type Place = { readonly lane: number; readonly at: number }

/** The target, unless the held card would only be put back there. */
export const meantTarget = (
  lanes: readonly Lane[],
  held: BoardCard,
  target: DropTarget | undefined,
): DropTarget | undefined => {
  if (!target || target.beforeId === held.id) return undefined
  const [from, to] = [placeOf(lanes, held, undefined), placeOf(lanes, held, target)]
  return from.lane === to.lane && from.at === to.at ? undefined : target
}

/** Where a key takes the marker of a lifted card, and that place in words; nothing for a key that doesn't move. */
export const stepTarget = (
  lanes: readonly Lane[],
  held: BoardCard,
  target: DropTarget | undefined,
  key: string,
): { readonly target: DropTarget | undefined; readonly words: string } | undefined => {
  const step = STEPS.get(key)
  if (!step) return undefined
  const from = placeOf(lanes, held, target)
  const lane = lanes[from.lane + step.lanes] ?? lanes[from.lane]
  if (!lane) return undefined
  const others = without(lane, held)
  const at = within(from.at + step.places, others.length)
  return {
    target: meantTarget(lanes, held, { column: lane.id, beforeId: others[at]?.id }),
    words: `${lane.title}, place ${at + 1} of ${others.length + 1}`,
  }
}

/** The card that a key leads to from another. Sideways it passes over empty columns. */
export const neighbourOf = (lanes: readonly Lane[], card: BoardCard, key: string): BoardCard | undefined => {
  const step = STEPS.get(key)
  if (!step) return undefined
  const filled = lanes.filter(({ cards }) => cards.length > 0)
  const from = placeOf(filled, card, undefined)
  const { cards = [] } = filled[from.lane + step.lanes] ?? filled[from.lane] ?? {}
  return cards[within(from.at + step.places, cards.length - 1)]
}

/** The card that took the place of one that is gone. */
export const heirOf = (
  before: readonly Lane[],
  now: readonly Lane[],
  cardId: string,
): BoardCard | undefined => {
  if (now.some(({ cards }) => cards.some(({ id }) => id === cardId))) return undefined
  const lane = before.find(({ cards }) => cards.some(({ id }) => id === cardId))
  const at = lane?.cards.findIndex(({ id }) => id === cardId) ?? 0
  const left = now.find(({ id }) => id === lane?.id)?.cards ?? []
  return left[within(at, left.length - 1)]
}

const STEPS: ReadonlyMap<string, { readonly lanes: number; readonly places: number }> = new Map([
  ['ArrowUp', { lanes: 0, places: -1 }],
  ['ArrowDown', { lanes: 0, places: 1 }],
  ['Home', { lanes: 0, places: -Infinity }],
  ['End', { lanes: 0, places: Infinity }],
  ['ArrowLeft', { lanes: -1, places: 0 }],
  ['ArrowRight', { lanes: 1, places: 0 }],
])

/** Without a target, the card's own place. A target whose card has left the column is that column's end. */
const placeOf = (lanes: readonly Lane[], card: BoardCard, target: DropTarget | undefined): Place => {
  const lane = lanes.findIndex(({ id }) => id === (target ?? card).column)
  const cards = target ? without(lanes[lane], card) : (lanes[lane]?.cards ?? [])
  const at = cards.findIndex(({ id }) => id === (target ? target.beforeId : card.id))
  return { lane, at: at < 0 ? cards.length : at }
}

const without = (lane: Lane | undefined, card: BoardCard): readonly BoardCard[] =>
  lane?.cards.filter(({ id }) => id !== card.id) ?? []

const within = (at: number, last: number): number => Math.max(0, Math.min(at, last))
