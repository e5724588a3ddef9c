/** Each thing once, where it first stands. */
export const unique = <Thing>(things: Iterable<Thing>): Thing[] => [...new Set(things)]

export const sum = (numbers: readonly number[]): number => numbers.reduce((all, each) => all + each, 0)

/** The things by their keys, all in the order given. */
export const grouped = <Thing, Key>(
  things: Iterable<Thing>,
  keyOf: (thing: Thing) => Key,
): Map<Key, Thing[]> => {
  const groups = new Map<Key, Thing[]>()
  for (const thing of things) {
    const key = keyOf(thing)
    if (!groups.get(key)?.push(thing)) groups.set(key, [thing])
  }
  return groups
}
