/** A job's brief and its result, in a line or two. */
import { cutAtWord, shorten } from '../../basics/cutText'
import { singleSpaced } from '../../basics/words'
import type { BoardCard } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import { wasCancelled } from '../../board/doneNotes'
import { reportOf } from '../../board/workReport'
import type { Note } from '../../documents/notes'
import { withoutMarks } from '../../documents/withoutMarks'
import type { Task } from '../../tasks/tasks'
import { findTask, type Tasks } from '../../tasks/taskStates'
import { plainWords } from '../plainWords'

const LONGEST_SENTENCE = 220
const LONGEST_PREVIEW = 160
const HEADING = /^#{1,6}\s/
const HEADINGS = /^#{1,6}\s.*$/gm
/** It ends without a full stop too, but not at the colon before a list. */
const FIRST_PARAGRAPH = /^\s*(\S[^]*?)(?:(?<!:[ \t]*)\n[ \t]*\n|$)/

/** The first plain sentence of a brief. */
export const briefSentence = (brief = ''): string | undefined => {
  const [, paragraph = ''] = FIRST_PARAGRAPH.exec(brief.replaceAll(HEADINGS, '\n')) ?? []
  const text = singleSpaced(withoutMarks(paragraph))
  if (!text) return undefined
  const end = text.search(/[.!?](?= |$)/)
  const sentence = end < 0 ? text : text.slice(0, end + 1)
  return plainWords(sentence.length > LONGEST_SENTENCE ? cutAtWord(sentence, LONGEST_SENTENCE - 3) : sentence)
}

/** What a job was asked to do. A brief in parts begins with what is wrong. */
export const askedOf = (card?: BoardCard, task?: { readonly brief: string }): string | undefined =>
  briefSentence(card?.solution || task?.brief || card?.description)

/** Which files a job may change, and how its branch clashes with others: these tell an owner nothing. */
const TECHNICAL = /^## (?:Touches|Merge conflict \(try \d+\))\n(?:(?!## ).*(?:\n|$))*/gm

/** What the app adds to a brief as its job goes on, and the documents that it gives along. */
const ADDED =
  /^## (?:Review notes \(|Change to make$|Revision$|Updated plan$|Your answer$|Follow-up$|Review comments$|Added from “|Note: )/m

/** A brief as it was first written, and what was added to it. One that opens with a heading has sections of its own. */
export const splitBrief = (text: string): { readonly brief: string; readonly later?: string } => {
  const whole = text.replaceAll(TECHNICAL, '').trim()
  const at = whole.search(/^#{1,4}\s/.test(whole) ? ADDED : /^#{1,4}\s/m)
  return at > 0 ? { brief: whole.slice(0, at).trim(), later: whole.slice(at) } : { brief: whole }
}

/** The notes that are linked with a job, newest first, without those of the whole team. */
export const jobNotes = (card: BoardCard, notes: readonly Note[]): readonly Note[] =>
  notes
    .filter(({ id, team, cardIds }) => !team && (cardIds.includes(card.id) || card.noteIds.includes(id)))
    .toSorted((a, b) => b.updatedAt - a.updatedAt)

/** The document that a job made. Its card also links what its hire was given to read, which is older. */
export const jobDocument = (card: BoardCard, notes: readonly Note[] = []): Note | undefined =>
  jobNotes(card, notes).find(({ kind, updatedAt }) => kind === 'document' && updatedAt >= card.createdAt)

export type SoFar = { readonly text: string; readonly noteId?: string; readonly title?: string }

/** How far a job got. Finished work may still be stopped, by a clash with other work. */
export const soFarOf = (
  card: BoardCard,
  notes?: readonly Note[],
  task?: Pick<Task, 'status' | 'changedFiles'>,
): SoFar => {
  const draft = jobDocument(card, notes)
  const done = task?.status === 'done' && 'The work is done'
  if (draft) return { text: done || 'A draft is started', noteId: draft.id, title: draft.title }
  return { text: done || (task?.changedFiles?.length ? 'The work is started' : 'Nothing written yet') }
}

type ResultLead = {
  readonly sentence: string
  /** The first picture. */
  readonly shot: string | undefined
  /** There is no picture, but a live preview. */
  readonly preview: boolean
}

/** What a finished job leads with. */
export const resultOf = (
  card: BoardCard,
  tasks: Tasks,
  shots: readonly string[],
  hasPreview: boolean,
): ResultLead => {
  const lead = withoutMarks(findTask(tasks, card.taskId)?.result ?? '')
    .split('\n')
    .map(line => line.replace(/^[#>*\s-]+/, '').trim())
    .find(Boolean)
  const without = wasCancelled(card) ? 'Cancelled.' : 'This is finished.'
  return {
    sentence: lead ? plainWords(shorten(lead, LONGEST_SENTENCE)) : without,
    shot: shots[0],
    preview: !shots.length && hasPreview,
  }
}

/** The start of what a job made, and the document that it is from. */
export type JobPreview = { readonly text?: string; readonly docId?: string; readonly docTitle?: string }

type Work = { readonly board: readonly BoardCard[]; readonly tasks: Tasks; readonly notes: readonly Note[] }

export const cardPreview = ({ board, tasks, notes }: Work, cardId: string | undefined): JobPreview => {
  const card = cardsById(board).get(cardId)
  if (!card) return {}
  const doc = jobDocument(card, notes)
  const all = (doc?.body.trim() || reportOf(card, findTask(tasks, card.taskId)) || '').split('\n')
  const lines = all
    .slice(all.findIndex((line, at) => at > 0 && opensTheWork(line)) + 1)
    .filter(line => !HEADING.test(line) && !/^\*\*[^*]{1,30}:\*\*/.test(line))
    .map(plainLine)
    .filter(Boolean)
  const [first = '', ...rest] = lines
  const isTitle =
    rest.length > 0 && [doc?.title, card.title].some(title => title && sameLetters(title, first))
  const text = cutAtWord((isTitle ? rest : lines).join(' ').replace(/;$/, ''), LONGEST_PREVIEW)
  return { ...(text && { text }), ...(doc && { docId: doc.id, docTitle: doc.title }) }
}

/** A heading like "## The post" stands between a hire's remarks and the thing itself. */
const opensTheWork = (line: string): boolean =>
  /^#{2,6}\s/.test(line) &&
  /\b(?:post|draft|email|message|letter|words|copy|update)\b/i.test(line) &&
  !/\b(?:notes?|check|brief|changed|status)\b/i.test(line)

const sameLetters = (a: string, b: string): boolean => lettersOf(a) === lettersOf(b)
const lettersOf = (text: string): string => text.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, '')

/** A line of Markdown as plain text. A table's rows and a list's points stay apart from what follows them. */
const plainLine = (line: string): string => {
  const isRow = /^\s*\|/.test(line)
  const text = withoutMarks(line.replace(/^\s*\d+[.)]\s+/, ''))
  if (/^[\s|:-]*$/.test(text)) return ''
  const cells = text.split('|').map(singleSpaced).filter(Boolean)
  const plain = cells.join(isRow ? ' · ' : ' ')
  return (isRow || POINT.test(line)) && !/[.!?:;,…]$/.test(plain) ? `${plain};` : plain
}

const POINT = /^\s*(?:[-*+]|\d+[.)])\s/
