/** A message of a team's chat where Markdown isn't drawn: links are their words, and code is only mentioned. */
export const plainMessage = (markdown: string): string =>
  markdown
    .replaceAll(/```[^]*?(```|$)/g, '[code]')
    .replaceAll(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .trim()
