/** Words between single asterisks. */
export const EMPHASIS = /(?<![\p{L}\p{N}*])\*(?=[^\s*])([^*\n]+?)(?<=[^\s*])\*(?![\p{L}\p{N}*])/gu

/** Markdown as the words that a reader sees. Signs that mark nothing stay: "12 * 30", "sales_report.md", "Issue #12". */
export const withoutMarks = (markdown: string): string =>
  markdown
    .replaceAll(/^[ \t]*\|(.*)\|[ \t]*$/gm, (_, row: string) => cellsIn(row))
    .replaceAll(/^[ \t]*(?:(?:#{1,6}(?=\s)|>|[-*+](?=\s)(?:\s+\[[ xX]\](?=\s))?)[ \t]*)+/gm, '')
    .replaceAll(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replaceAll(/`+([^`]+)`+/g, '$1')
    .replaceAll(/(\*\*|~~)(?=\S)(.+?)(?<=\S)\1/g, '$2')
    .replaceAll(EMPHASIS, '$1')
    .replaceAll(/(?<![\p{L}\p{N}_])(__?)(?=[^\s_])(.+?)(?<=[^\s_])\1(?![\p{L}\p{N}_])/gu, '$2')
    .replaceAll(/\\([!-/:-@[-`{-~])/g, '$1')

/** A table's row reads as its cells, and the line under its heading as nothing. */
const cellsIn = (row: string): string =>
  row
    .split('|')
    .map(cell => cell.trim())
    .filter(cell => cell && !/^:?-+:?$/.test(cell))
    .join(' · ')

/** The first line of a Markdown text that says something, as plain words. */
export const openingLine = (markdown: string): string => {
  for (const line of markdown.split('\n')) {
    const words = withoutMarks(line).trim()
    if (!ONLY_MARKS.test(words)) return words
  }
  return ''
}

/** An empty line, a rule, or one at which a block of code begins or ends. */
const ONLY_MARKS = /^(?:[-*_`~]*|[`~]{3}.*)$/
