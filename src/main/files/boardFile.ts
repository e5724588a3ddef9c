/** The board as the project's folder holds it: "board.json" in the data folder. */
import { isListOf, isRecord, isText, withTexts } from '../../shared/basics/shapes'
import { BOARD_COLUMNS, type BoardCard } from '../../shared/board/board'
import { ListFile } from './listFile'

/** The file of every project's board, with what keeps outside changes and one's own apart. */
export const boardFile = new ListFile<BoardCard>('board.json', 'cards', card => {
  if (isCard(card)) return card
  const { id } = card
  if (!isText(id) || !id) return undefined
  const usable = Object.entries(card).flatMap(usablePart)
  return { ...EMPTY_CARD, ...Object.fromEntries(usable), id }
})

export const boardPath = (folder: string): string => boardFile.path(folder)

/** A project's cards in the order they were added; none when there is no board that can be read. */
export const readBoard = (folder: string): readonly BoardCard[] => boardFile.read(folder) ?? []

/** Writes the board now. */
export const writeBoard = (folder: string, cards: readonly BoardCard[]): void =>
  boardFile.write(folder, cards)

/** What a card has that doesn't say otherwise. */
const EMPTY_CARD: Omit<BoardCard, 'id'> = {
  title: 'Untitled',
  description: '',
  column: 'todo',
  order: 0,
  noteIds: [],
  createdAt: 0,
  updatedAt: 0,
}

/** What the fields hold whose readers would fail on anything else. */
const KINDS: { readonly [Field in keyof BoardCard]?: (value: unknown) => boolean } = {
  id: isText,
  title: isText,
  description: isText,
  problem: isText,
  solution: isText,
  doneWhen: isText,
  scope: isText,
  originalNote: isText,
  sprintId: isText,
  parentId: isText,
  bundledWith: isText,
  mergedInto: isText,
  splitFrom: isText,
  owner: isText,
  assignee: isText,
  reviewer: isText,
  createdBy: isText,
  unsure: isText,
  issueUrl: isText,
  taskId: isText,
  blocked: isText,
  overlapWait: isText,
  earlierRun: isText,
  doneNote: isText,
  branch: isText,
  prUrl: isText,
  draftBrief: isRecord,
  estimate: isRecord,
  actual: isRecord,
  needsInput: withTexts('reason', 'question'),
  waiting: value => isRecord(value) && isListOf(isText, value.on),
  claimWait: value => isRecord(value) && isListOf(isText, value.on),
  pulledForward: isRecord,
  plan: isRecord,
  revision: isRecord,
  review: isRecord,
  landError: isRecord,
  order: Number.isFinite,
  createdAt: Number.isFinite,
  updatedAt: Number.isFinite,
  column: value => BOARD_COLUMNS.some(({ id }) => id === value),
}

/** What the entries of each list are. */
const ENTRIES: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  ...['noteIds', 'files', 'blockedBy', 'runsWith', 'mergedFrom', 'splitInto', 'claims', 'touchMisses'].map(
    field => [field, isText] as const,
  ),
  ['workNotes', withTexts('id', 'title', 'body')],
  ['ownerAnswers', withTexts('question', 'answer')],
])

const isUsable = (field: string, value: unknown): boolean => {
  const isEntry = ENTRIES.get(field)
  return isEntry ? isListOf(isEntry, value) : (KINDS_BY_NAME.get(field)?.(value) ?? true)
}

/** A list loses only the entries that can't be used. */
const usablePart = ([field, value]: readonly [string, unknown]): readonly (readonly [string, unknown])[] => {
  const isEntry = ENTRIES.get(field)
  if (isEntry && Array.isArray(value)) return [[field, value.filter(isEntry)]]
  return isUsable(field, value) ? [[field, value]] : []
}

const KINDS_BY_NAME = new Map(Object.entries(KINDS))

const isCard = (entry: Readonly<Record<string, unknown>>): entry is BoardCard =>
  Boolean(entry.id) &&
  Object.keys(EMPTY_CARD).every(field => field in entry) &&
  Object.keys(entry).every(field => isUsable(field, entry[field]))
