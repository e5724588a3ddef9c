/** A task's report made short: one line for a list, one paragraph for a card. */
import { cutText } from '../basics/cutText'
import { singleSpaced } from '../basics/words'
import { withoutMarks } from '../documents/withoutMarks'

/** The first sentence of a report's first paragraph or list item, as plain text. */
export const outcomeLine = (report: string | undefined, longest = 140): string => {
  const text = singleSpaced(withoutMarks(firstPassage(report ?? '').replaceAll(/!\[[^\]]*\]\([^)]*\)/g, '')))
  const sentence = /^.*?[.!?](?=\s|$)/.exec(text)?.[0] ?? text
  return sentence.length > longest ? `${cutText(sentence, longest - 1).trimEnd()}…` : sentence
}

const FENCE = /^(?:```|~~~)/
const HEADING = /^#{1,6}\s/
const RULE_START = /^(?:-{3}|\*{3}|_{3})/
const LIST_ITEM = /^(?:[-*+]|\d+[.)])\s/
const LINE_MARK = /^(?:[-*+]\s+(?:\[[ xX]\]\s+)?|\d+[.)]\s+|>\s?)/

const firstPassage = (report: string): string => {
  const lines: string[] = []
  let inFence = false
  for (const line of report.split('\n').map(each => each.trim())) {
    if (FENCE.test(line)) {
      inFence = !inFence
      continue
    }
    const isBreak = inFence || !line || RULE_START.test(line) || HEADING.test(line)
    if (lines.length && (isBreak || LIST_ITEM.test(line))) break
    if (!isBreak) lines.push(line.replace(LINE_MARK, ''))
  }
  return lines.join(' ')
}

type ReportSummary = {
  /** Markdown. */
  readonly summary: string
  /** The report says something else too, before the summary or after it. */
  readonly more: boolean
}

/** A report's first paragraph of prose. */
export const reportSummary = (report: string | undefined): ReportSummary => {
  const blocks = (report ?? '')
    .trim()
    .split(/\n\s*\n/)
    .map(block => block.trim())
  const at = Math.max(0, blocks.findIndex(isProse))
  return {
    summary: blocks[at] ?? '',
    more: blocks.some((block, place) => place !== at && saysSomething(block)),
  }
}

const RULE = /^-{3,}$/

const isProse = (block: string): boolean => !HEADING.test(block) && !FENCE.test(block) && !RULE.test(block)

const saysSomething = (block: string): boolean =>
  block.split('\n').some(line => !HEADING.test(line.trim()) && !RULE.test(line.trim()))
