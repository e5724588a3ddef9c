/** How much around a place tells it from others. */
const AROUND = 60

/** The place in a new version of a text with the most of what stood around one in the old. */
export const samePlace = (before: ArrayLike<string>, place: number, now: ArrayLike<string>): number => {
  let best = { place: Math.min(place, now.length), same: -1 }
  for (let at = 0; at <= now.length; at++) {
    let [left, right] = [0, 0]
    while (left < Math.min(AROUND, place, at) && before[place - 1 - left] === now[at - 1 - left]) left += 1
    while (right < AROUND && place + right < before.length && before[place + right] === now[at + right]) {
      right += 1
    }
    const same = left + right
    const isNearer = same === best.same && Math.abs(at - place) < Math.abs(best.place - place)
    if (same > best.same || isNearer) best = { place: at, same }
  }
  return best.place
}
