/** Cards that wait on each other in a circle, so that none of them would ever start. */

/** The first such circle that can be reached from the cards: each waits on the next, and the last on the first. */
export const findLoop = <Card>(
  cards: Iterable<Card>,
  waitsOn: (card: Card) => readonly Card[],
): readonly Card[] | undefined => {
  const seen = new Set<Card>()
  const path: Card[] = []
  const search = (some: Iterable<Card>): readonly Card[] | undefined => {
    for (const card of some) {
      if (path.includes(card)) return path.slice(path.indexOf(card))
      if (seen.has(card)) continue
      seen.add(card)
      path.push(card)
      const loop = search(waitsOn(card))
      if (loop) return loop
      path.pop()
    }
    return undefined
  }
  return search(cards)
}
