/** The questions an agent stops its turn for, each with answers to pick from. */
import { textOf } from '../basics/modelAnswers'
import { isRecord } from '../basics/shapes'

export const ASK_USER_TOOL = 'AskUserQuestion'

/** One question. Without options, it is answered in the person's own words. */
export type AskedQuestion = {
  readonly question: string
  readonly header?: string
  readonly options: readonly { readonly label: string; readonly description?: string }[]
  readonly multiSelect: boolean
}

/** What the agent hears when the person skips its questions. */
export const ASK_USER_SKIPPED =
  'The person skipped these questions. If you still need to know, ask in plain words in the chat.'

/** The questions of a tool call; nothing when one of them has no text, or there are none. */
export const readQuestions = (input: unknown): readonly AskedQuestion[] | undefined => {
  const entries = isRecord(input) && Array.isArray(input.questions) ? input.questions.map(readQuestion) : []
  const questions = entries.flatMap(question => question ?? [])
  return questions.length && questions.length === entries.length ? questions : undefined
}

const readQuestion = (entry: unknown): AskedQuestion | undefined => {
  if (!isRecord(entry)) return undefined
  const question = textOf(entry.question)
  if (!question) return undefined
  const header = textOf(entry.header)
  const options = Array.isArray(entry.options) ? entry.options.flatMap(readOption) : []
  return { question, ...(header && { header }), options, multiSelect: entry.multiSelect === true }
}

const readOption = (option: unknown): AskedQuestion['options'] => {
  const label = isRecord(option) ? textOf(option.label) : ''
  const description = isRecord(option) ? textOf(option.description) : ''
  return label ? [{ label, ...(description && { description }) }] : []
}

/** What the person chose for one question. */
export type AskPick = {
  /** The labels of the options they picked. */
  readonly picked: readonly string[]
  /** Their own words, from when they ask to write some. */
  readonly other?: string
}

/** The answer that a choice amounts to; empty while there is none. */
export const answerFor = ({ options, multiSelect }: AskedQuestion, pick?: AskPick): string => {
  const picked = options.map(({ label }) => label).filter(label => pick?.picked.includes(label))
  const words = pick?.other?.trim()
  return [...(multiSelect ? picked : picked.slice(0, 1)), ...(words ? [words] : [])].join(', ')
}

/** The answer to each question's text, once there is one to all of them. */
export const answersFor = (
  questions: readonly AskedQuestion[],
  picks: ReadonlyMap<string, AskPick>,
): Readonly<Record<string, string>> | undefined => {
  const answers = questions.map(
    asked => [asked.question, answerFor(asked, picks.get(asked.question))] as const,
  )
  return answers.every(([, answer]) => answer) ? Object.fromEntries(answers) : undefined
}

/** The tool call as it goes back to the agent, with the answer to each question's text. */
export const answeredInput = <Input extends object>(
  input: Input,
  answers: Readonly<Record<string, string>>,
): Input & { readonly answers: typeof answers } => ({ ...input, answers })
