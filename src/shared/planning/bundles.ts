/** Bundles: small cards on the same files, which run together in the task of the first one. */
import { cutText } from '../basics/cutText'

const LONGEST_OUTCOME = 200

type BundledWork = { readonly id: string; readonly title: string; readonly brief: string }

/** The brief of a task that does several cards. */
export const bundleBrief = (cards: readonly BundledWork[]): string =>
  [
    `This task covers ${cards.length} small cards on the same files. They run together in one session so the files are read once. Do all of them.`,
    ...cards.map(({ id, title, brief }) => `## Card ${id}: ${title}\n\n${brief.trim()}`),
    'At the end of your report, add one line per card, exactly: "<card id>: <what you did, in one line>".',
  ].join('\n\n')

/** What the report on a bundle says of one of its cards. */
export const bundleOutcome = (report: string, cardId: string): string => {
  for (const line of report.split('\n')) {
    const said = line.replace(/^[\s*-]+/, '')
    const name = [cardId, `\`${cardId}\``].find(each => said.startsWith(each))
    const outcome = name && /^\s*:\s*(.+)/.exec(said.slice(name.length))?.[1]?.trim()
    if (outcome) return cutText(outcome, LONGEST_OUTCOME)
  }
  return 'Done in the bundled task.'
}
