/**
 * Texts that would keep the parser busy for many seconds, or nest deeper than anything can be drawn. Nobody writes them
 * to be read, and they show as plain text. Length alone is no reason: the parser's time for paragraphs, lists and tables
 * grows with their number, and `blocksApart` ends it where that isn't so.
 */

/** In characters: some 500 pages. More is no text to read, and takes the window's memory. */
const LONGEST = 1_500_000

/** Quotes and lists within each other on one line. */
const DEEP = /^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])[ \t])){30}/m

/** A list item this far to the right lies in dozens of others. */
const FAR_RIGHT = /^[ \t]{100,}(?:[*+-]|\d{1,9}[.)])[ \t]/m

/** What may end an emphasis. Where it ends none, the parser has looked through the whole paragraph for its beginning. */
const CLOSERS = /[^\s*_~][*_~]|[*_~](?=[*_~])/g
const MOST_CLOSERS = 3000

/** Where a paragraph, a list item or a table's row begins. */
const PARAGRAPH = /\n[ \t]*(?=[\n|]|(?:[*+-]|\d{1,9}[.)])[ \t])/

/** Code is copied as it stands, whatever is in it. */
const CODE_BLOCKS = /^ {0,3}(`{3,}|~{3,})[^\n]*\n(?:[^\n]*\n)*? {0,3}\1/gm

export const tooHard = (text: string): boolean => {
  if (text.length > LONGEST) return true
  const prose = text.replaceAll(CODE_BLOCKS, '')
  return (
    DEEP.test(prose) ||
    FAR_RIGHT.test(prose) ||
    prose.split(PARAGRAPH).some(paragraph => count(paragraph, CLOSERS) > MOST_CLOSERS)
  )
}

/**
 * Whether a text may be parsed while the window waits. At worst the parser goes through all of it again for each sign
 * in it; words, and single blanks between them, never set that off. Deep lists cost more than that.
 */
export const isQuick = (text: string): boolean =>
  text.length <= LONGEST_QUICK && text.length * count(text, SIGNS) <= MOST_WORK && !DEEP.test(text)

const SIGNS = /[^\p{L}\p{N} ]| (?= )/gu
const LONGEST_QUICK = 30_000
/** Some tenths of a second for the worst texts known. */
const MOST_WORK = 5_000_000

const count = (text: string, sign: RegExp): number => text.match(sign)?.length ?? 0
