/** Decide for me: what a run does about a card that would stop for the person, and how it finds an answer. */
import { cutText } from '../../basics/cutText'
import { textOf } from '../../basics/modelAnswers'
import { isRecord } from '../../basics/shapes'
import { isQuestion, type ParkReason } from '../../board/board'
import type { AutopilotDecision } from '../autopilot'

/** Why a card is skipped, by what stopped it. None of these is the run's to settle. */
export const SKIP_REASON: Readonly<Partial<Record<ParkReason, string>>> = {
  checks: 'its checks still fail',
  review: 'it failed review twice',
  conflict: 'its branch still conflicts with the work branch',
  turns: 'it used all its turns',
  loop: 'it was going in circles',
  budget: 'it reached its budget, and spending more needs you',
  permission: 'it needs a permission only you can give',
  destructive: 'it wanted to do something only you can approve',
  branch: 'the project has uncommitted changes of yours',
}

export const onPark = (reason: ParkReason, retryLeft: boolean): 'answer' | 'leave' | 'retry' | 'skip' => {
  if (isQuestion({ reason })) return 'answer'
  if (reason === 'usage-limit') return 'leave'
  return retryLeft && (reason === 'turns' || reason === 'loop') ? 'retry' : 'skip'
}

/** The option that its agent marked as the best, without that mark. */
export const recommendedOption = (options: readonly string[] = []): string | undefined =>
  options
    .find(option => MARK.test(option) || LEADING_MARK.test(option))
    ?.replace(MARK, ' ')
    .replace(LEADING_MARK, '')
    .trim()

const MARK = /\s*\(recommended\)\s*/i
const LEADING_MARK = /^\s*recommended\s*[:–—-]\s*/i

type Question = {
  readonly question: string
  readonly options?: readonly string[] | undefined
  /** Of the card that asks. */
  readonly title: string
  readonly brief: string
  /** Of the sprint under way. */
  readonly goal?: string | undefined
  readonly instructions?: string | undefined
  readonly facts?: string | undefined
  /** The names of the project's plan documents. */
  readonly plans?: readonly string[]
}

export const decidePrompt = (asked: Question): string => {
  const { question, options = [], title, brief, goal, instructions = '', facts = '', plans = [] } = asked
  const offered = options.length ? ['Options:', ...options.map(option => `- ${option}`)] : []
  return [
    `An unattended Autopilot run has reached a question on the card “${title}”, and the user asked you to decide for them. Pick the answer that the project's own instructions, facts and plans point to. When they say nothing, pick the safest answer: one that keeps the work small and reversible.`,
    [`Question: ${question}`, ...offered].join('\n'),
    `The card's brief:\n${cutText(brief, 4000)}`,
    goal && `The goal: ${goal}`,
    instructions.trim() && `Project instructions:\n${cutText(instructions.trim(), 6000)}`,
    facts.trim() && `Project facts:\n${cutText(facts.trim(), 3000)}`,
    plans.length && `Plans: ${plans.join(', ')}`,
    'Answer with JSON only: {"answer": "...", "why": "one short line"}. If there are options, the answer is one of them, as written.',
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** Reads the model's reply; nothing when it holds no answer. */
export const parseDecision = (reply: string): Pick<AutopilotDecision, 'answer' | 'why'> | undefined => {
  try {
    const parsed: unknown = JSON.parse(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1))
    if (!isRecord(parsed) || !textOf(parsed.answer)) return undefined
    return { answer: textOf(parsed.answer), why: textOf(parsed.why) }
  } catch {
    return undefined // The card is then left for the person.
  }
}

export const decisionLine = ({
  question,
  answer,
  why,
}: Pick<AutopilotDecision, 'question' | 'answer' | 'why'>): string =>
  `Decided for you: ${question} → ${answer}${why && ` (${why})`}`
