/** Small pieces of sentences. */

/** "Ana", "Ana and Ben", "Ana, Ben and Cleo". */
export const andList = (words: readonly string[]): string =>
  [words.slice(0, -1).join(', '), words.at(-1)].filter(Boolean).join(' and ')

/** "1 card", "3 cards". */
export const plural = (count: number, noun = 'card'): string => `${count} ${noun}${count === 1 ? '' : 's'}`

/** The verb for a list of things. */
export const isAre = ({ length }: readonly unknown[]): string => (length > 1 ? 'are' : 'is')

/** The same with its pronoun. */
export const itsTheyre = ({ length }: readonly unknown[]): string => (length > 1 ? "they're" : "it's")
