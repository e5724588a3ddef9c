/**
 * Where messages are slow, two windows may bring the same saved text into their note, neither knowing of the other. What
 * is new in it then stands there twice, side by side.
 */
import {
  createID,
  type Doc,
  getItemCleanStart,
  getState,
  Item,
  type Transaction,
  XmlFragment,
  XmlText,
} from 'yjs'

/** How many changes of each window were in the note when one had brought the text in. */
type Counts = ReadonlyMap<number, number>

/** The changes of some windows, from one count up to another. */
type Parts = ReadonlyMap<number, { readonly from: number; readonly upTo: number }>

/**
 * Takes out what a window wrote then, where another's says the same beside it. The one with the lower id keeps its own,
 * whatever else the two have brought in.
 */
export const dropTwins = (doc: Doc, window: number, one: Counts, other: Counts, origin: unknown): void => {
  const sides = [newIn(one, other), newIn(other, one)] as const
  const [mine, theirs] = sides[0].has(window) ? sides : sides.toReversed()
  const own = mine?.get(window)
  if (!own || !theirs || ![...theirs.keys()].some(id => id < window)) return
  doc.transact(change => {
    const written = itemsOf(new Map([[window, own]]), change)
    const brought = new Set([...written, ...itemsOf(theirs, change)])
    const first = new Map([...written].map(item => [item.parent, item]))
    for (const [parent, item] of first) {
      if (!(parent instanceof XmlText || parent instanceof XmlFragment)) continue
      const runs = runsAround(item, brought)
      const twins = runs.filter(({ by, things }, at) => {
        const words = JSON.stringify(things)
        const isTwin = (run: Run | undefined): boolean =>
          run?.by !== undefined && run.by < window && JSON.stringify(run.things) === words
        return by === window && (isTwin(runs[at - 1]) || isTwin(runs[at + 1]))
      })
      // From the end, so that the places before stay what they are.
      for (const { place, things } of twins.toReversed()) parent.delete(place, things.length)
    }
  }, origin)
}

const newIn = (counts: Counts, before: Counts): Parts =>
  new Map(
    [...counts].flatMap(([window, upTo]) => {
      const from = before.get(window) ?? 0
      return upTo > from ? [[window, { from, upTo }] as const] : []
    }),
  )

/** What was written later may have become one with them, and is parted from them. */
const itemsOf = (parts: Parts, change: Transaction): ReadonlySet<Item> => {
  const items = new Set<Item>()
  for (const [window, { from, upTo }] of parts) {
    const count = getState(change.doc.store, window)
    if (upTo < count) getItemCleanStart(change, createID(window, upTo))
    for (let at = from; at < Math.min(upTo, count);) {
      const item = getItemCleanStart(change, createID(window, at))
      if (item instanceof Item) items.add(item)
      at = item.id.clock + item.length
    }
  }
  return items
}

/** Letters and blocks that stand beside each other, and the window that has brought them in, if one has. */
type Run = { readonly by: number | undefined; readonly place: number; readonly things: readonly unknown[] }

/** All that stands in the same block. */
const runsAround = (one: Item, brought: ReadonlySet<Item>): readonly Run[] => {
  let item: Item | null = one
  while (item.left) item = item.left
  const runs: Run[] = []
  let place = 0
  for (; item; item = item.right) {
    if (item.deleted || !item.countable) continue
    const by = brought.has(item) ? item.id.client : undefined
    const things: readonly unknown[] = item.content.getContent()
    const last = runs.at(-1)
    if (by !== undefined && last?.by === by)
      runs.splice(-1, 1, { ...last, things: [...last.things, ...things] })
    else runs.push({ by, place, things })
    place += things.length
  }
  return runs
}
