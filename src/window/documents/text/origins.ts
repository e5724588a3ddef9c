/** Which blocks of a text the blocks of its new version come from. */

export type Origin = {
  /** The very same block stood there. */
  readonly same?: number
  /** From the first to the last of the blocks that it takes the place of. */
  readonly first?: number
  readonly last?: number
}

/** Equal numbers stand for equal blocks. */
export const originsOf = (now: readonly number[], was: readonly number[]): readonly Origin[] => {
  const same = sameBlocks(now, was)
  const origins: Origin[] = []
  for (let at = 0; at < now.length;) {
    const place = same[at]
    if (place !== undefined) {
      origins.push({ same: place, first: place, last: place })
      at += 1
      continue
    }
    let end = at + 1
    while (end < now.length && same[end] === undefined) end += 1
    origins.push(...changedBlocks(end - at, (same[at - 1] ?? -1) + 1, same[end] ?? was.length))
    at = end
  }
  return origins
}

/** What the person didn't touch stands at both ends. In between, the order may have changed. */
const sameBlocks = (now: readonly number[], was: readonly number[]): readonly (number | undefined)[] => {
  const most = Math.min(now.length, was.length)
  let head = 0
  while (head < most && now[head] === was[head]) head += 1
  let tail = 0
  while (tail < most - head && now.at(-1 - tail) === was.at(-1 - tail)) tail += 1
  let next = head
  return now.map((block, at) => {
    if (at < head) return at
    if (at >= now.length - tail) return at - now.length + was.length
    const ahead = was.indexOf(block, next)
    if (ahead >= 0) next = ahead + 1
    const place = ahead < 0 ? was.indexOf(block) : ahead
    return place < 0 ? undefined : place
  })
}

/** So many new blocks between two known ones, where the old text had those from `first` up to `end`. */
const changedBlocks = (count: number, first: number, end: number): readonly Origin[] =>
  Array.from({ length: count }, (_, at) => {
    if (end <= first) return {}
    if (count === end - first) return { first: first + at, last: first + at }
    return { ...(at === 0 && { first }), ...(at === count - 1 && { last: end - 1 }) }
  })
