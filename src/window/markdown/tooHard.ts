/**
 * Texts that would keep the parser busy for seconds, or nest deeper than anything can be drawn. No person and no
 * honest agent writes them; they show as plain text.
 */

/** In characters. */
const LONGEST = 200_000

/** Quotes and lists within each other on one line. */
const DEEP = /^(?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])[ \t])){30}/m

/** A list item this far to the right lies in dozens of others. */
const FAR_RIGHT = /^[ \t]{100,}(?:[*+-]|\d{1,9}[.)])[ \t]/m

/** What may end an emphasis. For each one the parser looks through the paragraph for its beginning. */
const CLOSERS = /[^\s*_~][*_~]+(?![*_~])/g
const MOST_CLOSERS = 1500

/** Code blocks are copied as they stand, whatever is in them. */
const CODE_BLOCKS = /^ {0,3}(`{3,}|~{3,})[^\n]*\n(?:[^\n]*\n)*? {0,3}\1/gm

export const tooHard = (text: string): boolean => {
  if (text.length > LONGEST) return true
  const prose = text.replaceAll(CODE_BLOCKS, '')
  if (DEEP.test(prose) || FAR_RIGHT.test(prose)) return true
  return prose
    .split(/\n[ \t]*\n/)
    .some(part => part.length > MOST_CLOSERS && (part.match(CLOSERS)?.length ?? 0) > MOST_CLOSERS)
}
