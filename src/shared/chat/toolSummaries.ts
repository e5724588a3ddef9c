/** How a tool call is written into the chat. */
import { cutText } from '../basics/cutText'
import { isRecord, isText } from '../basics/shapes'

const TELLING = ['command', 'file_path', 'pattern', 'query', 'url', 'description', 'prompt']
const LONGEST_SUMMARY = 140

/** The one line of a call that says most. */
export const summarizeTool = (input: unknown): string => {
  const told = isRecord(input)
    ? TELLING.map(key => input[key]).find(value => value !== undefined && value !== null)
    : undefined
  const summary = isText(told) ? told : json(input)
  return summary.length > LONGEST_SUMMARY ? `${cutText(summary, LONGEST_SUMMARY)}…` : summary
}

/** What a tool was given, for reading: its command, or all of it. */
export const prettyInput = (input: unknown): string =>
  isRecord(input) && isText(input.command) ? input.command : json(input, 2)

const json = (value: unknown, indent?: number) => JSON.stringify(value ?? {}, null, indent)

/** The text of a tool's result. */
export const resultText = (content: unknown): string => {
  if (isText(content)) return content
  return Array.isArray(content) ? content.map(blockText).join('\n') : ''
}

const blockText = (block: unknown) => {
  if (!isRecord(block)) return ''
  if (block.type === 'image') return '[image]'
  return block.type === 'text' && isText(block.text) ? block.text : ''
}
