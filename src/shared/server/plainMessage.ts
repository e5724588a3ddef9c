/** A message of a team's chat where Markdown isn't drawn: links are their words, and code is only mentioned. */
export const plainMessage = (markdown: string): string =>
  linksAsWords(markdown.replaceAll(CODE, '[code]')).trim()

const CODE = /```[^]*?(```|$)/g

/** The words may hold brackets, each behind a backslash. */
export const linksAsWords = (markdown: string): string =>
  markdown.replaceAll(/\[((?:\\.|[^\\\]])*)\]\([^)]*\)/g, (_link, words: string) =>
    words.replaceAll(/\\([!-/:-@[-`{-~])/g, '$1'),
  )
