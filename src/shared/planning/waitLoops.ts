/** Cards that wait on each other in a circle, so that none of them would ever start. */

/** The first such circle that can be reached from the cards: each waits on the next, and the last on the first. */
export const findLoop = (
  cardIds: Iterable<string>,
  waitsOn: (cardId: string) => readonly string[],
): readonly string[] | undefined => {
  const seen = new Set<string>()
  const path: string[] = []
  const search = (ids: Iterable<string>): readonly string[] | undefined => {
    for (const id of ids) {
      if (path.includes(id)) return path.slice(path.indexOf(id))
      if (seen.has(id)) continue
      seen.add(id)
      path.push(id)
      const loop = search(waitsOn(id))
      if (loop) return loop
      path.pop()
    }
    return undefined
  }
  return search(cardIds)
}
