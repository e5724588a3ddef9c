/** The section of a hire's own instructions that keeps what it was told when it got started: one line an answer. */
import type { StartItem } from '../agents/agents'
import { paragraphs, singleSpaced } from '../basics/words'

export const ANSWERS_HEAD = '## What the owner told you'

/** The section without its heading; empty when there is none. */
export const ownerToldIn = (instructions: string): string => partsOf(instructions).told.join('\n').trim()

/** The instructions with one more line at the end of the section, or in the place of the line that `replaces` picks. */
export const withAnswer = (
  instructions: string,
  line: string,
  replaces: (line: string) => boolean = () => false,
): string => {
  const { before, told, after } = partsOf(instructions)
  const at = told.findIndex(replaces)
  const lines = at < 0 ? [told.join('\n').trimEnd(), singleSpaced(line)] : told.with(at, singleSpaced(line))
  return [before.join('\n'), ANSWERS_HEAD, lines.join('\n'), after.join('\n')]
    .map(part => part.trim())
    .filter(Boolean)
    .join('\n\n')
}

/** An agent's instructions as another business gets them: what it was told is about its own. */
export const withoutAnswers = (instructions: string): string => {
  if (!instructions.includes(ANSWERS_HEAD)) return instructions
  const { before, after } = partsOf(instructions)
  return paragraphs(before.join('\n').trim(), after.join('\n').trim())
}

/** Another version of an agent's instructions, with what it was told by `own` ones. */
export const withAnswersOf = (own: string, instructions: string): string => {
  const told = ownerToldIn(own)
  return told
    ? paragraphs(withoutAnswers(instructions).trim(), ANSWERS_HEAD, told)
    : withoutAnswers(instructions)
}

/** Whether a line holds a row's answer. One that begins with a longer row's text is that row's. */
export const isAnswerTo = (
  line: string,
  { text, answer }: StartItem,
  rows: readonly StartItem[],
): boolean => {
  const begins = (start: string): boolean => line.startsWith(`- ${start} `)
  if (!answer || !begins(text) || rows.some(row => row.text.length > text.length && begins(row.text)))
    return false
  return line.slice(`- ${text} `.length).includes(singleSpaced(answer))
}

const partsOf = (instructions: string): Record<'before' | 'told' | 'after', readonly string[]> => {
  const lines = instructions.split(/\r?\n/)
  const head = lines.findIndex(line => line.trim() === ANSWERS_HEAD)
  if (head < 0) return { before: lines, told: [], after: [] }
  const next = lines.findIndex((line, at) => at > head && line.startsWith('## '))
  const end = next < 0 ? lines.length : next
  return { before: lines.slice(0, head), told: lines.slice(head + 1, end), after: lines.slice(end) }
}
