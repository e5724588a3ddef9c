/**
 * Edits to the texts of a finished card: is one a fix of the record, or does it ask for new work? A model
 * judges it; an edit that adds something nobody verified counts as work whatever the model says.
 */
import { cutText } from '../basics/cutText'
import { wordsOf } from '../tasks/followUps'
import type { CardRevision } from './board'

/** The texts that an edit may change. Before it, one that isn't given is empty; after it, unchanged. */
export type CardTexts = CardRevision['before']

export const TEXT_KEYS = ['title', 'description', 'doneWhen'] as const

export const TEXT_LABEL = { title: 'Title', description: 'Description', doneWhen: 'Done when' } as const

/** The texts that an edit really changes. */
export const changedText = (before: CardTexts, after: CardTexts): readonly (keyof CardTexts)[] =>
  TEXT_KEYS.filter(key => after[key] !== undefined && after[key].trim() !== (before[key] ?? '').trim())

/** Whether an edit does more than remove, reorder or reword. What the report and the review say is known. */
export const addsRequirements = (before: CardTexts, after: CardTexts, verified = ''): boolean => {
  const known = wordsOf([...TEXT_KEYS.map(key => before[key]), verified].join('\n'))
  return changedText(before, after).some(key => {
    const [old = '', text = ''] = [before[key], after[key]]
    const isLonger = text.split('\n').filter(itemOf).length > old.split('\n').filter(itemOf).length
    return isLonger || [...wordsOf(text)].some(word => !known.has(word))
  })
}

/** An edit as an agent reads it, one section for each changed text. */
export const revisionDiff = (before: CardTexts, after: CardTexts): string =>
  changedText(before, after)
    .map(key => `### ${TEXT_LABEL[key]}\n\n${textDiff(before[key] ?? '', after[key] ?? '')}`)
    .join('\n\n')

const textDiff = (before: string, after: string) => {
  const [oldLines, newLines] = [linesOf(before), linesOf(after)]
  const added = missingFrom(oldLines, newLines)
  const removed = missingFrom(newLines, oldLines)
  const isRewritten = added.length === newLines.length || removed.length === oldLines.length
  if (isRewritten || !(added.length + removed.length)) {
    return `Before:\n${before.trim() || '(empty)'}\n\nNow:\n${after.trim() || '(empty)'}`
  }
  return [listed('Added:', added), listed('Removed:', removed)].filter(Boolean).join('\n\n')
}

const linesOf = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)

/** The lines that say nothing the others say. */
const missingFrom = (others: readonly string[], lines: readonly string[]) => {
  const said = new Set(others.map(itemOf))
  return lines.filter(line => !said.has(itemOf(line)))
}

const listed = (title: string, lines: readonly string[]) =>
  lines.length ? [title, ...lines.map(line => (/^[-*+] /.test(line) ? line : `- ${line}`))].join('\n') : ''

/** A line as a requirement: without its bullet, number or heading marks, letter case and extra blanks. */
const itemOf = (line: string) =>
  line
    .replace(/^\s*([-*+]|\d+[.)])(\s+|$)/, '')
    .replace(/^\s*#+(\s+|$)/, '')
    .trim()
    .toLowerCase()
    .replaceAll(/\s+/g, ' ')

export type EditJudgment = {
  /** "record" when the work already satisfies the new text. */
  readonly verdict: 'record' | 'work'
  /** One short line. */
  readonly why: string
}

/** What the model is asked about an edit. */
export const editJudgePrompt = (
  title: string,
  before: CardTexts,
  after: CardTexts,
  report: string,
  review: string,
): string =>
  `A finished card's text was edited. Decide whether the edit is a record fix or new work.

- "record": the work as reported and reviewed already satisfies the new text. The old text was stale: it named something that is gone, or put what was done in other words. Nothing in the work has to change.
- "work": the new text asks for something that the report and the review don't show as done, such as a new or changed requirement or behaviour. When you are unsure, answer work.

Card: ${title}

## The edit

${revisionDiff(before, after) || '(no change to its text)'}

## The agent's report

${cutText(report.trim(), 5000) || '(no report)'}

## The latest review notes

${cutText(review.trim(), 3000) || '(no review notes)'}

Answer with JSON only: {"verdict": "record" | "work", "why": "one short line"}`

/** Reads the model's answer. One that can't be read counts as work, which is only offered to the person. */
export const parseEditJudgment = (reply: string): EditJudgment => {
  const answer = parseObject(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1))
  const why = typeof answer.why === 'string' ? answer.why.trim() : ''
  switch (answer.verdict) {
    case 'record':
      return { verdict: 'record', why: why || 'Already true of the work.' }
    case 'work':
      return { verdict: 'work', why: why || 'It asks for something new.' }
    default:
      return {
        verdict: 'work',
        why: "Couldn't tell whether it was already done, so it counts as new work.",
      }
  }
}

const parseObject = (text: string): { readonly verdict?: unknown; readonly why?: unknown } => {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}

/** The last word on an edit: what adds something that was never verified is work. */
export const judgeEdit = (
  judgment: EditJudgment,
  before: CardTexts,
  after: CardTexts,
  verified = '',
): EditJudgment =>
  judgment.verdict === 'record' && addsRequirements(before, after, verified)
    ? { verdict: 'work', why: `It adds to the card, so it's new work (${judgment.why})` }
    : judgment

/** Begins the end of a passing review's notes when the card's done-when is outdated; the right one follows. */
export const STALE_FLAG = 'STALE DONE WHEN:'

/** Takes the corrected done-when out of a passing review's notes. */
export const parseStaleFlag = (notes: string): { readonly notes: string; readonly doneWhen?: string } => {
  const lines = notes.split('\n')
  const flag = lines.findIndex(line => line.trim().toUpperCase().startsWith(STALE_FLAG))
  if (flag < 0) return { notes }
  const corrected = lines.slice(flag).join('\n').trim().slice(STALE_FLAG.length).trim()
  return {
    notes: lines.slice(0, flag).join('\n').trim(),
    ...(corrected && { doneWhen: corrected }),
  }
}
