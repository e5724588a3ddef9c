/** What the lines of a script show without a parser. */

/** The names and keywords in a line, each with its place. */
export const wordsOf = (line = ''): readonly RegExpExecArray[] => [...line.matchAll(/[\p{ID_Continue}$#]+/gu)]

/** A line, counted from 1; for a name in a list of several lines, the line that opens the list. */
export const statementAt = (lines: readonly string[], line: number): string =>
  lines.slice(0, line).findLast(text => !/^\s+(?:type )?[\w$]+(?: as [\w$]+)?,?$/.test(text)) ?? ''
