/** What a document wants of the owner: to be sent, to be read, or answers to its questions. */
import { quoted, singleSpaced } from '../basics/words'
import type { BoardCard } from '../board/board'
import { cardsOf } from '../board/cardIndex'
import { isBeingChecked, isInTheWorks } from '../board/reviewMarks'
import type { Note } from './notes'

export const DOC_KIND_LABEL = {
  send: 'Draft for you to send',
  review: 'For your review',
  internal: 'Internal note',
} as const

type DocKind = keyof typeof DOC_KIND_LABEL

const GOES_OUT =
  /\b(?:email|post|linkedin|newsletter|ad|message to|reply to|letter|caption|updates? for|client update)/i

/** The titles of what the manager writes about the team itself. */
export const ABOUT_THE_TEAM = /getting started|how the team is doing|operating plan|look-?back/i

export const docKind = (
  { title, body }: Pick<Note, 'title' | 'body'>,
  card: Pick<BoardCard, 'sensitive' | 'column' | 'review'> | undefined,
): DocKind | undefined => {
  if (card?.sensitive || (/\bdraft/i.test(title) && GOES_OUT.test(`${title} ${body.slice(0, 600)}`)))
    return 'send'
  if (ABOUT_THE_TEAM.test(title)) return 'internal'
  return (card?.column === 'review' && !isBeingChecked(card)) || /for your (?:review|ok)/i.test(title)
    ? 'review'
    : undefined
}

/** Whether the job that a document came from may still change it. Later jobs were only given it to read. */
export const isDocInTheWorks = (
  { cardIds, createdAt }: Pick<Note, 'cardIds' | 'createdAt'>,
  board: readonly BoardCard[],
): boolean => cardsOf(cardIds, board).some(card => card.createdAt <= createdAt && isInTheWorks(card))

const MOST_QUESTIONS = 8

/** The items under the first heading like "Questions for you" that has any. */
export const docQuestions = (body: string): readonly string[] => {
  const lines = body.split(/\r?\n/)
  for (const [at, line] of lines.entries()) {
    const level = levelOf(line)
    if (!level || !/question/i.test(line) || !/\b(?:open|your?|owner|need)\b/i.test(line)) continue
    const end = lines.findIndex((other, place) => place > at && (levelOf(other) ?? Infinity) <= level)
    const items = listItems(lines.slice(at + 1, end < 0 ? undefined : end))
    if (items.length) return items.slice(0, MOST_QUESTIONS)
  }
  return []
}

const levelOf = (line: string): number | undefined => /^(#{1,6}) /.exec(line)?.[1]?.length

const listItems = (lines: readonly string[]): readonly string[] => {
  const items: string[][] = []
  let open: string[] | undefined
  for (const line of lines) {
    const start = /^ {0,3}(?:[-*+]|\d+[.)]) +(.*)/.exec(line)?.[1]
    if (start !== undefined) items.push((open = [start]))
    else if (!line.trim()) open = undefined
    else if (line.startsWith('  ')) open?.push(line)
  }
  return items.map(item => singleSpaced(item.join(' ').replaceAll(/\*\*|__|`/g, ''))).filter(Boolean)
}

/** The owner's answers, as one message to the document's author. */
export const answersMessage = (
  title: string,
  answers: readonly { readonly question: string; readonly answer: string }[],
): string =>
  [
    `Answers to the questions in ${quoted(title)}:`,
    '',
    ...answers
      .filter(({ answer }) => answer.trim())
      .map(({ question, answer }, at) => `${at + 1}. ${question}\n   Answer: ${answer}`),
    '',
    'Please update the document with these.',
  ].join('\n')
