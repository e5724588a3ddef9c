/** Enough to keep the disk busy, and far from the number of files that a process may have open. */
const AT_ONCE = 32

/** Does something slow for each of many items, some at a time. The results keep the items' order. */
export const inBatches = async <Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<readonly Result[]> => {
  const results: Result[] = []
  for (let from = 0; from < items.length; from += AT_ONCE) {
    results.push(...(await Promise.all(items.slice(from, from + AT_ONCE).map(work))))
  }
  return results
}
