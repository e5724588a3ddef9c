/** How wide the work that hasn't started can run: as it is, and with suggestions of Optimize applied. */
import { unique } from '../basics/lists'
import { plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import { cardsOf } from '../board/cardIndex'
import type { BundleSuggestion, SplitSuggestion } from './consolidation'
import { isConsolidatable } from './consolidation'
import type { LaneCard } from './lanes'
import { width } from './lanes'

/**
 * `parallel` is the size of the fullest round, so it doesn't exceed the slots.
 */
type Breadth = { readonly cards: number; readonly parallel: number }

type LanesPreview = { readonly before: Breadth; readonly after: Breadth }

type Group = Pick<BundleSuggestion, 'cardIds'>

type Applied = {
  readonly merges: readonly Group[]
  readonly bundles: readonly Group[]
  readonly splits: readonly Pick<SplitSuggestion, 'cardId' | 'children'>[]
}

export const lanesPreview = (
  board: readonly BoardCard[],
  { merges, bundles, splits }: Applied,
  slots = 6,
  hot?: readonly string[],
): LanesPreview => {
  // A card that already has a task is left out even if its column says unstarted. Waits on cards
  // outside this set are dropped below, so they don't hold a lane back.
  const open = board.filter(card => isConsolidatable(card) && !card.taskId)
  const isOpen = new Set(open.map(({ id }) => id))
  const before = open.map(({ id, title, files, blockedBy = [] }) => ({
    id,
    title,
    files,
    after: blockedBy.filter(other => isOpen.has(other)),
  }))

  // Maps a card that disappears to the one that stays in its group, so that waits on it can be
  // redirected.
  const foldedInto = new Map<string, string>()
  const filesOf = new Map<string, readonly string[]>()
  for (const { cardIds } of [...merges, ...bundles]) {
    // The first id that is still open stays, which need not be the first one listed. A group with
    // no open card changes nothing.
    const [stays, ...others] = cardIds.filter(id => isOpen.has(id))
    if (!stays) continue
    for (const id of others) foldedInto.set(id, stays)
    filesOf.set(stays, unique(cardsOf(cardIds, board).flatMap(({ files = [] }) => files)))
  }
  const childrenOf = new Map(splits.map(({ cardId, children }) => [cardId, children]))

  const after = before.flatMap((lane): readonly LaneCard[] => {
    const { id } = lane
    if (foldedInto.has(id)) return []
    // Folding comes before splitting: if `b` folded into `a` and `a` splits in two, a wait on `b`
    // becomes waits on `a#0` and `a#1`. The filter removes a lane's wait on itself, which arises
    // when it waited for a card folded into it.
    const waits = unique(lane.after.map(other => foldedInto.get(other) ?? other))
      .filter(other => other !== id)
      .flatMap(other => childrenOf.get(other)?.map((_, at) => `${other}#${at}`) ?? other)
    return (
      childrenOf.get(id)?.map(({ title, files, after: siblings = [] }, at) => ({
        id: `${id}#${at}`,
        title,
        files,
        after: [...waits, ...siblings.map(sibling => `${id}#${sibling}`)],
      })) ?? [{ ...lane, files: filesOf.get(id) ?? lane.files, after: waits }]
    )
  })
  // `width` ignores waits on lanes that it hasn't placed yet, so the lanes must be sorted by
  // `topo` first.
  const measure = (lanes: readonly LaneCard[]): Breadth => ({
    cards: lanes.length,
    parallel: width(topo(lanes), slots, hot),
  })
  return { before: measure(before), after: measure(after) }
}

/** Each lane after those it waits for. A loop is broken where it is entered. */
export const topo = (lanes: readonly LaneCard[]): readonly LaneCard[] => {
  const left = new Map(lanes.map(lane => [lane.id, lane]))
  const ordered: LaneCard[] = []
  const place = (id: string): void => {
    const lane = left.get(id)
    if (!lane) return
    // Removing the lane before following its waits is what ends a loop; done afterwards, two lanes
    // that wait for each other would recurse forever.
    left.delete(id)
    for (const other of lane.after ?? []) place(other)
    ordered.push(lane)
  }
  for (const { id } of lanes) place(id)
  return ordered
}

/**
 * A count that didn't change is told once, without its earlier value.
 */
export const lanesText = ({ before, after }: LanesPreview): string => {
  const cards = before.cards === after.cards ? plural(after.cards) : `${before.cards} cards → ${after.cards}`
  const was = before.parallel === after.parallel ? '' : ` (was ${before.parallel})`
  return `${cards}; up to ${after.parallel} can run at once${was}`
}
