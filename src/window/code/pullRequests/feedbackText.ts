/** What checks and reviewers said about a pull request, as a message to an agent. */
import { plural } from '../../../shared/basics/words'
import type { PrCheck, PrComment, PrFeedback } from '../../../shared/channels/github'

export type Remark = Omit<PrComment, 'url'> & {
  /** It asks for changes before anything merges. */
  readonly isRequest?: boolean
}

/** The reviews come first. */
export const remarksOf = ({ reviews, comments }: PrFeedback): readonly Remark[] => [
  ...reviews.map(({ author, state, body }) => {
    const isRequest = state === 'CHANGES_REQUESTED'
    return { author, body: body.trim() ? body : 'Asked for changes.', ...(isRequest && { isRequest }) }
  }),
  ...comments,
]

/** The same feedback without what an agent has been sent. A check that fails again on a newer commit is new. */
export const newsIn = (feedback: PrFeedback, sent: readonly string[]): PrFeedback => ({
  ...feedback,
  checks: feedback.checks.filter(check => !sent.includes(checkId(feedback, check))),
  reviews: feedback.reviews.filter(({ id }) => !sent.includes(id)),
  comments: feedback.comments.filter(({ url }) => !sent.includes(url)),
})

/** What tells an agent's feedback apart from what comes later. */
export const idsIn = (feedback: PrFeedback): readonly string[] => [
  ...failingChecks(feedback).map(check => checkId(feedback, check)),
  ...feedback.reviews.map(({ id }) => id),
  ...feedback.comments.map(({ url }) => url),
]

const checkId = ({ head }: PrFeedback, { name }: PrCheck): string => `${head} ${name}`

const failingChecks = ({ checks }: PrFeedback): readonly PrCheck[] =>
  checks.filter(({ state }) => state === 'fail')

/** "1 failing check and 2 comments". */
export const countFeedback = (feedback: PrFeedback): string => {
  const [failing, remarks] = [failingChecks(feedback).length, remarksOf(feedback).length]
  return [failing && plural(failing, 'failing check'), remarks && plural(remarks, 'comment')]
    .filter(Boolean)
    .join(' and ')
}

/** How much of a failed check's log goes along, in characters. */
const MOST_LOG = 4000

/** For an agent that doesn't work in the pull request's checkout, with the place of that if there is one. */
export const feedbackMessage = (feedback: PrFeedback, checkout?: string): string => {
  const failing = failingChecks(feedback)
  const remarks = remarksOf(feedback)
  return [
    `Feedback on PR #${feedback.number} (${feedback.url}). Address it on the PR's branch${checkout ? `, which is checked out in ${checkout}` : ''}, then say what you changed.`,
    failing.length && `## Failing checks\n${failing.map(checkText).join('\n\n')}`,
    remarks.length && `## Review comments\n${remarks.map(remarkText).join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

const checkText = ({ name, url, log }: PrCheck): string =>
  `### ${name}${url ? ` (${url})` : ''}\n${log ? `\`\`\`\n${log.slice(-MOST_LOG)}\n\`\`\`` : '(No log available.)'}`

const remarkText = ({ author, path, line, body }: Remark): string =>
  `- ${author}${path ? ` on ${path}${line ? `:${line}` : ''}` : ''}: ${body.trim()}`
