/** Each thing once, where it first stands. */
export const unique = <Thing>(things: Iterable<Thing>): Thing[] => [...new Set(things)]

export const sum = (numbers: readonly number[]): number => numbers.reduce((all, each) => all + each, 0)
