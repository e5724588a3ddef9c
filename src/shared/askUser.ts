/** The questions an agent stops its turn for, each with answers to pick from. */
import { isRecord, isText } from './shapes'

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
  const question = trimmed(entry.question)
  if (!question) return undefined
  const header = trimmed(entry.header)
  const options = Array.isArray(entry.options) ? entry.options.flatMap(readOption) : []
  return { question, ...(header && { header }), options, multiSelect: entry.multiSelect === true }
}

const readOption = (option: unknown): AskedQuestion['options'] => {
  const label = isRecord(option) ? trimmed(option.label) : ''
  const description = isRecord(option) ? trimmed(option.description) : ''
  return label ? [{ label, ...(description && { description }) }] : []
}

const trimmed = (value: unknown) => (isText(value) ? value.trim() : '')

/** The tool call as it goes back to the agent, with the answer to each question's text. */
export const answeredInput = <Input extends object>(
  input: Input,
  answers: Readonly<Record<string, string>>,
): Input & { readonly answers: typeof answers } => ({ ...input, answers })
