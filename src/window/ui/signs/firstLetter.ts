/** The first character of a name as a capital, whole even when it is an emoji; "" when there is none. */
export const firstLetter = (name: string): string =>
  letters.segment(name)[Symbol.iterator]().next().value?.segment.toUpperCase() ?? ''

const letters = new Intl.Segmenter()
