/** How agents look at the board, the tasks and the notes: what a query finds, and what they are shown of it. */
import { cutText, shorten } from '../../shared/basics/cutText'
import { asSeen, asSought, soughtWords } from '../../shared/basics/words'
import type { BoardCard, BoardColumn } from '../../shared/board/board'
import type { Note } from '../../shared/documents/notes'
import type { Task, TaskStatus } from '../../shared/tasks/tasks'

type CardQuery = {
  readonly id?: string
  readonly taskId?: string
  readonly column?: BoardColumn
  /** An agent's id, "me" or "person:<name>". */
  readonly assignee?: string
  /** A sprint's id. */
  readonly sprint?: string
  readonly text?: string
}

/** The cards that a query asks for, in board order. One that names a card or a task by its id asks for nothing else. */
export const findCards = (board: readonly BoardCard[], query: CardQuery): readonly BoardCard[] => {
  const { id, taskId, column, assignee, sprint, text = '' } = query
  if (id || taskId) return board.filter(card => card.id === id || (taskId && card.taskId === taskId))
  const words = soughtWords(text)
  return board.filter(
    card =>
      (!column || card.column === column) &&
      (!assignee || card.assignee === assignee) &&
      (!sprint || card.sprintId === sprint) &&
      holds([card.title, card.description, card.problem, card.solution, card.doneWhen].join(' '), words),
  )
}

const MOST_REPORT_IN_CARD = 4000

/** A card as an agent sees it. What it doesn't have is undefined, and so left out of the agent's JSON. */
export const cardView = (
  card: BoardCard,
  tasks: { readonly get: (id: string) => Task | undefined },
  detail = false,
) => {
  const task = card.taskId ? tasks.get(card.taskId) : undefined
  return {
    id: card.id,
    title: card.title,
    column: card.column,
    assignee: card.assignee,
    sprint: card.sprintId,
    task: card.taskId,
    taskStatus: task?.status,
    doneNote: card.doneNote || undefined,
    waiting: card.waiting?.label,
    needsInput: card.needsInput?.question,
    blocked: card.blocked,
    blockedBy: card.blockedBy,
    notes: card.noteIds,
    workNotes: card.workNotes?.length
      ? card.workNotes.map(({ id, title, by, body }) => ({ id, title, by, ...(detail && { body }) }))
      : undefined,
    doneWhen: card.doneWhen,
    ...(detail && {
      brief: card.description,
      problem: card.problem,
      solution: card.solution,
      files: card.files,
      scope: card.scope,
      result: task?.result && cutText(task.result, MOST_REPORT_IN_CARD),
    }),
  }
}

/**
 * How many characters a list takes at most. Of a longer answer, Claude Code makes a file that its agent has to read in
 * pieces, all of it, at each look.
 */
const LONGEST_LIST = 50_000

/** Those that fit into one answer, of some that are given by their importance. */
export const thatFit = <View extends object>(views: readonly View[]): ReadonlySet<View> => {
  let room = LONGEST_LIST
  const end = views.findIndex(view => (room -= JSON.stringify(view, null, 2).length) < 0)
  return new Set(end < 0 ? views : views.slice(0, end))
}

/** What a list says in the place of what it lacks. */
export const omittedNote = (count: number): string | undefined =>
  count ? `${count} more are too many for one list. Filter to see them.` : undefined

type TaskQuery = {
  readonly status?: TaskStatus
  /** An agent's id. */
  readonly agent?: string
  /** Show whole reports, not only their first lines. */
  readonly full?: boolean
}

/** The tasks that a query asks for, in the order given, each with the card that it works on. */
export const taskViews = (
  tasks: readonly Task[],
  board: readonly BoardCard[],
  { status, agent, full = false }: TaskQuery,
) => {
  // Of several cards the first one counts.
  const cards = new Map(board.toReversed().map(card => [card.taskId, card]))
  return tasks
    .filter(task => (!status || task.status === status) && (!agent || task.agentId === agent))
    .map(task => {
      const card = cards.get(task.id)
      return {
        id: task.id,
        agent: task.agentId,
        title: task.title,
        status: task.status,
        inLine: task.status === 'queued' ? task.queuePos : undefined,
        card: card?.id,
        column: card?.column,
        result: reportText(task.result, full),
      }
    })
}

const MOST_REPORT = 8000
const LONGEST_LINE = 160

const reportText = (report = '', full: boolean): string | undefined => {
  const text = report.trim()
  if (full) return cutText(text, MOST_REPORT) || undefined
  const [line = ''] = text.split(/\s*\n/, 1)
  return shorten(line, LONGEST_LINE) || undefined
}

/** A note as an agent sees it in a list. */
export const noteView = (note: Note) => ({
  id: note.id,
  title: note.title,
  cards: note.cardIds,
  updated: lastEdit(note),
})

export const lastEdit = ({ updatedAt }: Note): string => new Date(updatedAt).toISOString()

const MOST_NOTES = 20
const MOST_SNIPPETS = 3

/** The notes that hold every word of a text, each with the places where the words stand. */
export const searchNotes = (notes: readonly Note[], text: string, most = MOST_NOTES) => {
  const words = soughtWords(text)
  if (words.length === 0) return []
  return notes
    .filter(({ title, body }) => holds(`${title}\n${body}`, words))
    .slice(0, most)
    .map(note => ({ ...noteView(note), snippets: snippets(asSeen(note.body), words) }))
}

const snippets = (body: string, words: readonly string[]): readonly string[] => {
  const lowered = asSought(body)
  const places = new Set(words.map(word => lowered.indexOf(word)).filter(place => place >= 0))
  return [...places]
    .toSorted((a, b) => a - b)
    .slice(0, MOST_SNIPPETS)
    .map(place => snippet(body, place))
}

const BEFORE = 60
const AFTER = 100

const snippet = (body: string, place: number): string => {
  const start = Math.max(0, place - BEFORE)
  const end = place + AFTER
  // Half an emoji at either end would spoil the agent's whole request.
  const text = cutText(body.slice(start, end).replace(/^[\uDC00-\uDFFF]/, ''), BEFORE + AFTER).trim()
  return `${start > 0 ? '…' : ''}${text}${end < body.length ? '…' : ''}`
}

const holds = (text: string, words: readonly string[]): boolean => {
  const sought = asSought(text)
  return words.every(word => sought.includes(word))
}
