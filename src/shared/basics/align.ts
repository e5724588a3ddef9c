/** Lines two lists up along the longest run of things that both have in the same order. */

/** The most things of a side that are worth lining up: the work grows with the product of the two. */
export const MAX_ALIGNED = 1500

export type ChangeKind = 'same' | 'del' | 'add'

/** One thing of the old list or the new. Of two that are the same it is the new one. */
type Aligned<Thing> = { readonly kind: ChangeKind; readonly thing: Thing }

/** `onTie` comes first where a removal and an addition keep equally much. */
export const align = <Thing>(
  before: readonly Thing[],
  after: readonly Thing[],
  keyOf: (thing: Thing) => string,
  onTie: 'del' | 'add',
): readonly Aligned<Thing>[] => {
  const [old, now] = [before.map(keyOf), after.map(keyOf)]
  const kept = commonLengths(old, now)
  const aligned: Aligned<Thing>[] = []
  let [i, j] = [0, 0]
  const next = (): ChangeKind => {
    if (i === old.length) return 'add'
    if (j === now.length) return 'del'
    if (old[i] === now[j]) return 'same'
    const lead = kept(i + 1, j) - kept(i, j + 1)
    return lead === 0 ? onTie : lead > 0 ? 'del' : 'add'
  }
  while (i < old.length || j < now.length) {
    const kind = next()
    const thing = kind === 'del' ? before[i] : after[j]
    if (thing !== undefined) aligned.push({ kind, thing })
    if (kind !== 'add') i++
    if (kind !== 'del') j++
  }
  return aligned
}

/** How much two lists have in common from two places on. */
const commonLengths = (old: readonly string[], now: readonly string[]) => {
  const width = now.length + 1
  const table = new Uint32Array((old.length + 1) * width)
  const at = (i: number, j: number): number => table[i * width + j] ?? 0
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      table[i * width + j] = old[i] === now[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1))
    }
  }
  return at
}
