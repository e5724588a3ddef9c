type Pieces = readonly string[]

/** The places of the lines that stand once in each text: as many as follow each other in both. */
export const sharedLines = (before: Pieces, after: Pieces): readonly (readonly [number, number])[] => {
  const places = placesOfSingle(after)
  type Line = { readonly old: number; readonly now: number; readonly above: Line | undefined }
  /** The last line of the best row of each length: the one that leaves most room behind it. */
  const rows: Line[] = []
  for (const [line, old] of placesOfSingle(before)) {
    const now = places.get(line)
    if (now === undefined) continue
    let [low, high] = [0, rows.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((rows[middle]?.now ?? 0) < now) low = middle + 1
      else high = middle
    }
    rows[low] = { old, now, above: rows[low - 1] }
  }
  const shared: [number, number][] = []
  for (let line = rows.at(-1); line; line = line.above) shared.push([line.old, line.now])
  return shared.toReversed()
}

const placesOfSingle = (lines: Pieces): ReadonlyMap<string, number> => {
  const places = new Map<string, number>()
  const several = new Set<string>()
  for (const [at, line] of lines.entries()) {
    if (places.has(line)) several.add(line)
    else places.set(line, at)
  }
  for (const line of several) places.delete(line)
  return places
}
