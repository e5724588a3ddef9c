/** How a new session is told of a job that another one began. Its work so far is on disk. */
import { endOfText, fenced } from '../basics/cutText'
import { paragraphs } from '../basics/words'

type Job = {
  readonly title: string
  readonly brief: string
  readonly changedFiles: readonly string[]
  readonly lastReply?: string | undefined
}

type Stuck = Job & {
  /** The labels of the model that got stuck, and of the one that takes over. */
  readonly from: string
  readonly to: string
  readonly reason: string
  /** What the person would have been asked. */
  readonly question: string
  readonly checks?: { readonly command: string; readonly output: string } | undefined
}

/** For the model that takes over a card which got stuck. */
export const escalationHandoff = (stuck: Stuck): string => {
  const { title, from, to, reason, brief, question, changedFiles, checks, lastReply } = stuck
  const move = from === to ? `it gets one more go on ${to}` : `it moved up to you (${to})`
  return paragraphs(
    `[Handoff] You're taking over the card “${title}”. It ran on ${from} and got stuck (${reason}), so ${move} in a new session. The work so far is on disk.`,
    section('The brief', brief),
    section('Where it got stuck', question),
    filesSection(changedFiles),
    checks &&
      section(`Checks output (\`${checks.command}\`, end)`, fenced(endOfText(checks.output, MOST_OUTPUT))),
    replySection('Its last message', lastReply),
    'Look at the current state, find a different way past what stopped it, and finish the card. Then say what you changed.',
  )
}

/** For the plan that takes over a job from one that is used up. */
export const planHandoff = ({ title, brief, changedFiles, lastReply }: Job): string =>
  paragraphs(
    `[Handoff] You're carrying on with “${title}”. It was being done on another AI plan that is used up for now, so you continue it here in a new session. You don't have the earlier conversation; the work so far is on disk.`,
    section('The brief', brief),
    filesSection(changedFiles),
    replySection('The last message before it stopped', lastReply),
    'Look at the current state, carry on from where it stopped, and finish the job. Then say what you did.',
  )

type Revision = {
  readonly title: string
  /** The difference between the card's old text and its new one. */
  readonly change: string
  readonly files: readonly string[]
  readonly report?: string
  readonly review?: string
}

/** For a new session that does what a finished card has asked for since. */
export const revisionHandoff = ({ title, change, files, report, review }: Revision): string =>
  paragraphs(
    `[Revision] “${title}” was finished and reviewed. Its card has since changed; do only the difference below, in a new session. The earlier work is on disk.`,
    section('What changed on the card', change),
    filesSection(files, 'Files the earlier run changed', '(none recorded)'),
    replySection('Its report', report),
    replySection('The latest review notes', review, LONGEST_REVIEW),
    'Read those files, make only this change, and leave the rest as it is. Then say what you changed.',
  )

const MOST_FILES = 40
const MOST_OUTPUT = 4000
const LONGEST_REPLY = 3000
const LONGEST_REVIEW = 2000

const section = (heading: string, text: string): string => `## ${heading}\n\n${text.trim()}`

const filesSection = (
  files: readonly string[],
  heading = 'Files changed so far',
  none = '(none yet)',
): string => {
  const lines = files.slice(0, MOST_FILES).map(file => `- ${file}`)
  return section(heading, lines.join('\n') || none)
}

const replySection = (heading: string, reply = '', longest = LONGEST_REPLY): string =>
  reply.trim() && section(heading, endOfText(reply.trim(), longest))
