/** How the Focused view words and thins what stands in a chat. */
import { daysAgo } from '../basics/localDay'
import type { Timestamp } from '../basics/timestamp'
import type { ChatMessage, NoteMessage, TaskMessage } from '../chat/chat'
import { isUnexplained, plainTurnError } from '../chat/turnErrors'
import { plainWords } from './plainWords'

/** Notes from before they were marked. */
const TECHNICAL = [
  /^Switched the project to \S+ \(from [^]*?\) for “/,
  /^“[^]*?” runs on \S+: the project has uncommitted changes, so it didn't switch to /,
  /^Closed the earlier run of “[^]*?”: the card was /,
]

/** Whether a note only tells how branches and runs get on. */
export const technicalNote = ({ text, technical, tone, needs }: Omit<NoteMessage, 'id' | 'at'>): boolean =>
  technical === true || (tone !== 'error' && !needs && TECHNICAL.some(shape => shape.test(text)))

/** What went wrong, in an owner's words. Titles stay as they are. */
export const plainProblem = (text: string): string =>
  PROBLEMS.reduce((said, [shape, plain]) => said.replace(shape, plain), text)
    .split(/(“[^“”]*”)/)
    .map((part, at) => (at % 2 ? part : plainWords(part)))
    .join('')

/** What holds up the plan that Go started, one job, or finished work on its way online. */
const PROBLEMS: readonly (readonly [RegExp, string])[] = [
  [
    /^Merged “[^]*” into \S+, but couldn't push \S+: [^]*$/,
    "The team's finished work is saved on this computer, but the copy online couldn't be updated. Ask your manager to see why.",
  ],
  [
    /^Couldn't open (“[^]*”) for review: [^]*$/,
    "$1 is finished, but couldn't be put online for your team to look at. Ask your manager to see why.",
  ],
  [
    /^Autopilot planning failed[^:]*: The planner finished without a plan\.$/,
    "The plan couldn't start, because your manager didn't finish preparing it. Press Go to try again.",
  ],
  [/^Autopilot planning failed(?: at “[^”]*”)?: /, "The plan couldn't start: "],
  [
    /^Autopilot update failed[^:]*: The planner finished without placing the new cards\.$/,
    "The new jobs couldn't be added to the plan.",
  ],
  [/^Autopilot update failed(?: at “[^”]*”)?: /, "The new jobs couldn't be added to the plan: "],
  [
    /^Autopilot (?:paused: [^]* cap is used|is at its cap)\.[^]*$/,
    'The team reached your spending limit and stopped. Raise the limit under Needs you to go on.',
  ],
  [
    /^Sprint paused: "([^]*)" has used its (\S+) budget\.[^]*$/,
    'The goal “$1” has used its $2 budget. What that stops waits under Needs you.',
  ],
  // An owner can't assign a card. Their manager can do the job, and hire.
  [
    /^(“[^]*”) has no agent to (?:send it back to|revise it|retry it)\.[^]*$/,
    'Nobody on the team can take on $1 now. Ask your manager to do it, or to hire someone for it.',
  ],
  [/^Autopilot paused: /, 'The team stopped: '],
]

/** A note of the app's own, without the names of tools and branches. */
export const plainParkText = (text: string): string =>
  text
    .replace(
      /Wanted to use [^,\n]*, and nobody answered for (\d+) minutes\./,
      'Stopped waiting for an answer: nobody answered for $1 minutes.',
    )
    .replace(/ is kept on the branch \S+\.$/, ' is kept.')

const SPEAKS = /\b(?:i|i'm|i'll|i've|i'd|me|my|we|we're|we'll|our|us|you|your|you're)\b/i

/** Whether a reply is really a model's summary of its own reasoning, which speaks to nobody. */
export const looksLikeWorkingNotes = (text: string): boolean => {
  const notes = text.trim()
  if (notes.length < 120 || /^[-*#>\d]/.test(notes) || /VERDICT|\?/.test(notes)) return false
  if (SPEAKS.test(notes.replaceAll('’', "'"))) return false
  return (notes.match(/[.!](?=\s|$)/g)?.length ?? 0) >= 2
}

/**
 * Leaves one row for each job, that of its latest run. `jobOf` names the job that a run belongs to, or nothing for
 * one that shows nowhere. With nothing left out, the same list comes back.
 */
export const onceEachJob = (
  messages: readonly ChatMessage[],
  jobOf: (row: TaskMessage) => string | undefined = ({ taskId }) => taskId,
): readonly ChatMessage[] => {
  const latest = new Map<string, ChatMessage>()
  const dropped = new Set<ChatMessage>()
  for (const message of messages) {
    if (message.kind !== 'task') continue
    const job = jobOf(message)
    const earlier = job === undefined ? message : latest.get(job)
    if (earlier) dropped.add(earlier)
    if (job !== undefined) latest.set(job, message)
  }
  return dropped.size ? messages.filter(message => !dropped.has(message)) : messages
}

/**
 * Leaves out that something went wrong with a job, which its row says too. `isOwnJob` tells the jobs of the agent whose
 * chat it is from those that it handed out.
 */
export const withoutFailedJobs = (
  messages: readonly ChatMessage[],
  isOwnJob: (row: TaskMessage) => boolean,
): readonly ChatMessage[] => {
  let isJobs = false
  const kept = messages.filter(message => {
    if (message.kind === 'user') isJobs = false
    if (message.kind === 'task') isJobs = isOwnJob(message)
    return !(isJobs && message.kind === 'note' && message.endsTurn && isUnexplained(message.text))
  })
  return kept.length < messages.length ? kept : messages
}

/** Leaves out an error that the next message tells once more, as when several messages fail one after another. */
export const withoutRepeatedErrors = (messages: readonly ChatMessage[]): readonly ChatMessage[] => {
  const kept = messages.filter((message, at) => {
    const error = plainErrorOf(message)
    return error === undefined || error !== plainErrorOf(messages[at + 1])
  })
  return kept.length < messages.length ? kept : messages
}

const plainErrorOf = (message: ChatMessage | undefined): string | undefined =>
  message?.kind === 'note' && message.tone === 'error' && !message.needs
    ? plainTurnError(message.text)?.sentence
    : undefined

/** The divider before a day's first turn: "Today", "Yesterday" or "Mon, Dec 14". */
export const dayLabel = (at: Timestamp, now: Timestamp = Date.now()): string => {
  const days = daysAgo(at, now)
  if (days === 0) return 'Today'
  if (days === 1) return 'Yesterday'
  const thisYear = new Date(at).getFullYear() === new Date(now).getFullYear()
  return new Date(at).toLocaleDateString('en-US', {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    ...(!thisYear && { year: 'numeric' }),
  })
}
