/** The links of a team's chat, as Markdown: to people, agents, cards, notes and pull requests. */

/** Marks in the words are written so that they stay words. */
export const chatLink = (words: string, target: string): string =>
  `[${words.replaceAll(/[!*<[\\\]_`~]/g, String.raw`\$&`)}](${target.replaceAll('(', '%28').replaceAll(')', '%29')})`

const WEB = /^https?:\/\//i

/** Where a link of a message may lead, beside what any text may link to. Empty for all others. */
export const safeUrl = (target: string): string => {
  if (target.startsWith('ref:pr:')) return WEB.test(target.slice('ref:pr:'.length)) ? target : ''
  return /^(?:mention:(?:user|agent)|ref:(?:card|note)):/.test(target) ? target : ''
}
