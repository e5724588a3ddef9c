/** The board as the project's folder holds it: "board.json" in the data folder. */
import { BOARD_COLUMNS, type BoardCard, type BoardColumn } from '../shared/board'
import { isRecord, isText } from '../shared/shapes'
import { ListFile } from './listFile'

/** The file of every project's board, with all that keeps outside changes and one's own apart. */
export const boardFile = new ListFile<BoardCard>('board.json', 'cards', card => {
  const { id, title, description, column, order, noteIds, createdAt, updatedAt } = card
  if (!isText(id) || !id) return undefined
  return {
    ...withoutWrongKinds(card),
    id,
    title: isText(title) ? title : 'Untitled',
    description: isText(description) ? description : '',
    column: isColumn(column) ? column : 'todo',
    order: numberOf(order),
    noteIds: Array.isArray(noteIds) ? noteIds.filter(isText) : [],
    createdAt: numberOf(createdAt),
    updatedAt: numberOf(updatedAt),
  }
})

export const boardPath = (folder: string): string => boardFile.path(folder)

/** A project's cards in the order they were added; none when there is no board that can be read. */
export const readBoard = (folder: string): readonly BoardCard[] => boardFile.read(folder) ?? []

/** Writes the board now. */
export const writeBoard = (folder: string, cards: readonly BoardCard[]): void =>
  boardFile.write(folder, cards)

/** The optional fields, by what they hold. */
const TEXTS = `problem solution doneWhen scope originalNote sprintId parentId bundledWith mergedInto splitFrom
  owner assignee reviewer createdBy unsure issueUrl taskId blocked overlapWait earlierRun doneNote branch prUrl`
const LISTS = `files blockedBy runsWith mergedFrom splitInto workNotes claims touchMisses ownerAnswers`
const RECORDS = `draftBrief estimate actual needsInput waiting claimWait pulledForward plan revision review landError`

const CHECKS = new Map<string, (value: unknown) => boolean>([
  ...TEXTS.split(/\s+/).map(key => [key, isText] as const),
  ...LISTS.split(/\s+/).map(key => [key, Array.isArray] as const),
  ...RECORDS.split(/\s+/).map(key => [key, isRecord] as const),
])

const withoutWrongKinds = (card: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> => {
  const wrong = Object.keys(card).filter(key => CHECKS.get(key)?.(card[key]) === false)
  return wrong.length
    ? Object.fromEntries(Object.entries(card).filter(([key]) => !wrong.includes(key)))
    : card
}

const isColumn = (value: unknown): value is BoardColumn => BOARD_COLUMNS.some(({ id }) => id === value)

const numberOf = (value: unknown): number => (typeof value === 'number' ? value : 0)
