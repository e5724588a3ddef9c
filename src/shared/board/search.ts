/** Finding cards by words, on this board and on those of the person's other projects. */
import { asSought, soughtWords } from '../basics/words'
import type { Tasks } from '../tasks/taskStates'
import { findTask } from '../tasks/taskStates'
import type { BoardCard, BoardColumn } from './board'
import { BOARD_COLUMNS } from './board'

type Found = {
  readonly card: BoardCard
  /** Its column's title. */
  readonly column: string
}

type SearchGroup = {
  /** "sprint", "column:<id>" or "project:<id>". */
  readonly key: string
  readonly label: string
  /** Of another project's group. */
  readonly projectId?: string
  readonly cards: readonly Found[]
}

type Searched = { readonly board: readonly BoardCard[]; readonly tasks?: Tasks }

export type OtherProject = Searched & { readonly id: string; readonly name: string }

/** What is next comes first, then the backlog, then what is finished. */
const SECTION_ORDER: readonly BoardColumn[] = ['todo', 'doing', 'backlog', 'review', 'done']

/** The groups that have a match: the sprint's cards, the board's others by column, then each other project. */
export const searchBoards = (
  query: string,
  { board, sprintId, tasks }: Searched & { readonly sprintId?: string | undefined },
  others: readonly OtherProject[],
): readonly SearchGroup[] => {
  const here = rank(board, query, tasks)
  const inSprint = ({ card }: Found): boolean => sprintId !== undefined && card.sprintId === sprintId
  const groups: readonly SearchGroup[] = [
    { key: 'sprint', label: 'This sprint', cards: here.filter(inSprint) },
    ...SECTION_ORDER.map(column => ({
      key: `column:${column}`,
      label: titleOf(column),
      cards: here.filter(found => found.card.column === column && !inSprint(found)),
    })),
    ...others.map(other => ({
      key: `project:${other.id}`,
      label: other.name,
      projectId: other.id,
      cards: rank(other.board, query, other.tasks),
    })),
  ]
  return groups.filter(({ cards }) => cards.length > 0)
}

/** The cards that match: open ones first, then the better match, then the one that changed last. */
export const rank = (cards: readonly BoardCard[], query: string, tasks: Tasks = []): readonly Found[] => {
  const words = soughtWords(query)
  if (!words.length) return []
  const isOver = ({ column, taskId }: BoardCard): boolean =>
    column === 'done' || findTask(tasks, taskId)?.status === 'declined'
  const matches: { card: BoardCard; points: number; over: number }[] = []
  for (const card of cards) {
    const points = scoreWords(card, words)
    if (points) matches.push({ card, points, over: Number(isOver(card)) })
  }
  return matches
    .toSorted((a, b) => a.over - b.over || b.points - a.points || b.card.updatedAt - a.card.updatedAt)
    .map(({ card }) => ({ card, column: titleOf(card.column) }))
}

/** How well a card matches; 0 when it lacks one of the words. */
export const score = (card: BoardCard, query: string): number => scoreWords(card, soughtWords(query))

const scoreWords = (card: BoardCard, words: readonly string[]): number => {
  const texts = textsOf(card)
  let points = 0
  for (const word of words) {
    const at = texts.title.indexOf(word)
    if (at >= 0) points += at === 0 ? 4 : 3
    else if ((texts.body ??= bodyOf(card)).includes(word)) points += 1
    else return 0
  }
  return points
}

/** As they are sought. The body is long, and made when a word is first missing from the title. */
type SearchTexts = { readonly title: string; body?: string }

const searchTexts = new WeakMap<BoardCard, SearchTexts>()

const textsOf = (card: BoardCard): SearchTexts => {
  let texts = searchTexts.get(card)
  if (!texts) searchTexts.set(card, (texts = { title: asSought(card.title) }))
  return texts
}

const bodyOf = ({ description, problem, solution, doneWhen, id }: BoardCard): string =>
  asSought([description, problem, solution, doneWhen, id].filter(Boolean).join('\n'))

const titleOf = (column: string): string => BOARD_COLUMNS.find(({ id }) => id === column)?.title ?? column
