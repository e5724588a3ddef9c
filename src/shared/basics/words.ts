/** Small pieces of sentences. */

/** "Ana", "Ana and Ben", "Ana, Ben and Cleo". */
export const andList = (words: readonly string[]): string =>
  [words.slice(0, -1).join(', '), words.at(-1)].filter(Boolean).join(' and ')

/** The same with only the first few of them: "Ana, Ben and 3 more". */
export const andMore = (words: readonly string[], most = 5): string =>
  andList([...words.slice(0, most), ...(words.length > most ? [`${words.length - most} more`] : [])])

/** "1 card", "3 cards". */
export const plural = (count: number, noun = 'card'): string => `${count} ${noun}${count === 1 ? '' : 's'}`

/** The verb for a list of things. */
export const isAre = ({ length }: readonly unknown[]): string => (length > 1 ? 'are' : 'is')

/** The same with its pronoun. */
export const itsTheyre = ({ length }: readonly unknown[]): string => (length > 1 ? "they're" : "it's")

/** Whether two names are the same but for letter case and the space around them. */
export const sameName = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase()

/** “Plan the menu”: a title as sentences name it. */
export const quoted = (title: string): string => `“${title}”`

/** A name as an id: its letters a to z and its digits, with a hyphen for whatever stands between. It may be empty. */
export const slug = (name: string): string =>
  name
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')

/** An id itself when it is free, or else with the first free number from 2: "sales-2". */
export const freeId = (base: string, isTaken: (id: string) => boolean): string => {
  let id = base
  for (let number = 2; isTaken(id); number++) id = `${base}-${number}`
  return id
}

/** A text with each run of white space as one space. */
export const singleSpaced = (text: string): string => text.trim().replaceAll(/\s+/g, ' ')

/** A text on one line, without what nobody sees in it, such as soft hyphens. */
export const asSeen = (text: string): string =>
  singleSpaced(text.normalize().replaceAll(/[\u00AD\u200B\u2060\uFEFF]/g, ''))

/**
 * A text to search in, or to search for: as it is seen, in lower case and with a keyboard's signs, so that "l'église" finds
 * "L’Église". Each letter stands where it does in what is seen.
 */
export const asSought = (text: string): string =>
  asSeen(text)
    .toLowerCase()
    .replaceAll(/[‘’‚‛′ʼ]/g, "'")
    .replaceAll(/[“”„‟«»″]/g, '"')
    .replaceAll(/[‐‑‒–—−]/g, '-')

/** What somebody looks for, word by word, to be found in texts as they are sought. */
export const soughtWords = (query: string): readonly string[] => asSought(query).split(' ').filter(Boolean)

/** Its letters and digits alone, in any script and in lower case, with a space for whatever stands between. */
export const bareWords = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

/** Whether a text has these words in it, whatever their case: "API", but not within "rapid". */
export const hasWords = (text: string, words: string): boolean => {
  const [all, sought] = [text.toLowerCase(), words.trim().toLowerCase()]
  if (!sought) return false
  for (let at = all.indexOf(sought); at >= 0; at = all.indexOf(sought, at + 1)) {
    if (!inWord(all, at) && !inWord(all, at + sought.length)) return true
  }
  return false
}

const inWord = (text: string, place: number): boolean => {
  WITHIN.lastIndex = place
  return WITHIN.test(text)
}

/** Between two letters or digits. Some languages have no space between words, so there every letter may begin one. */
const LETTER = String.raw`(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}])[\p{L}\p{M}\p{N}_]`
const WITHIN = new RegExp(`(?<=${LETTER})(?=${LETTER})`, 'uy')

/** A text without the double quotes around it. */
export const unquoted = (text: string): string => text.replace(/^["“]/, '').replace(/["”]$/, '').trim()

/** The texts that there are, with an empty line between them. */
export const paragraphs = (...texts: readonly (string | false | undefined)[]): string =>
  texts.filter(Boolean).join('\n\n')

/** The texts that there are, on one line with a dot between them. */
export const dotted = (...texts: readonly (string | false | undefined)[]): string =>
  texts.filter(Boolean).join(' · ')

/** Dashes, arrows and Markdown's marks are no words. */
export const wordCount = (text: string): number => text.match(/[\p{L}\p{N}]\S*/gu)?.length ?? 0

/** "a Designer", "an Editor". */
export const withArticle = (noun: string): string => `${/^[aeiou]/i.test(noun) ? 'an' : 'a'} ${noun}`

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

/** A text with a full stop, unless it ends as a sentence does, or is empty. */
export const asSentence = (text: string): string => (/(?:^|[.!?。！？])$/.test(text) ? text : `${text}.`)
