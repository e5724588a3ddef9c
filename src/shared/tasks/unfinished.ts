/** How an agent's turn on a card ended: with the work done, or with a question that only the person can answer. */
import { cutText } from '../basics/cutText'
import { textOf } from '../basics/modelAnswers'
import type { ParkOption } from '../board/board'

/** The answers to a card that an agent left unfinished, when it names none itself. */
export const UNFINISHED_OPTIONS = ['Carry on', 'Stop, unfinished'] as const satisfies readonly ParkOption[]

type EndingVerdict =
  | { readonly status: 'done' }
  | { readonly status: 'needs_input'; readonly question: string; readonly options?: readonly string[] }

/**
 * Judges an agent's final report on a card. Only a report that may hold a question costs a call of the model;
 * when that gives no answer, the report's own last words decide.
 */
export const classifyEnding = async (
  title: string,
  report: string,
  ask: (prompt: string) => Promise<string>,
): Promise<EndingVerdict> => {
  if (!mayNeedInput(report)) return { status: 'done' }
  const verdict = parseEnding(await ask(endingPrompt(title, report)).catch(() => ''))
  if (verdict) return verdict
  const last = lastParagraph(report)
  return endsInQuestion(last)
    ? { status: 'needs_input', question: cutText(last, LONGEST_QUESTION) }
    : { status: 'done' }
}

const LONGEST_QUESTION = 600

const lastParagraph = (report: string): string =>
  report
    .trim()
    .split(/\n\s*\n/)
    .at(-1)
    ?.trim() ?? ''

/** Whether a report may ask the person something. Errs towards yes. */
const mayNeedInput = (report: string): boolean =>
  endsInQuestion(lastParagraph(report)) ||
  /\b(still to do|should i|waiting for your go-ahead)\b/i.test(report)

/** The question mark may stand inside emphasis, code or brackets. */
const endsInQuestion = (paragraph: string) => /\?[*_`)\]}>\s]*$/.test(paragraph)

const LONGEST_REPORT = 6000

export const endingPrompt = (title: string, report: string): string =>
  `An agent working on the card “${title}” ended its turn with this report:

<report>
${report.trim().slice(-LONGEST_REPORT)}
</report>

Is the card's work done? Or did the agent stop with work left and a question for the user: whether to carry on, which way to go, or for something only the user can supply? A report that merely offers optional extras after the work is finished counts as done.

Answer with JSON only, in one of these two forms:
{"status": "done"}
{"status": "needs_input", "question": "the question for the user, in a sentence or two", "options": ["up to 4 short answers, when it is a choice"]}`

const MOST_OPTIONS = 6

/** Reads the model's answer; nothing when it can't be used. */
export const parseEnding = (answer: string): EndingVerdict | undefined => {
  let verdict: { readonly status?: unknown; readonly question?: unknown; readonly options?: unknown }
  try {
    verdict = JSON.parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
  } catch {
    return undefined
  }
  if (verdict.status === 'done') return { status: 'done' }
  const question = textOf(verdict.question)
  if (verdict.status !== 'needs_input' || !question) return undefined
  const answers = Array.isArray(verdict.options) ? verdict.options.map(textOf).filter(Boolean) : []
  const options = answers.slice(0, MOST_OPTIONS)
  return { status: 'needs_input', question, ...(options.length && { options }) }
}
