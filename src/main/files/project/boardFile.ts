/** The board as the project's folder holds it: "board.json" in the data folder. */
import {
  isListOf,
  isRecord,
  isText,
  isTextList,
  isTime,
  withSound,
  withTexts,
} from '../../../shared/basics/shapes'
import { BOARD_COLUMNS, type BoardCard } from '../../../shared/board/board'
import { ListFile } from '../listFile'

/** The file of every project's board, with what keeps outside changes and one's own apart. */
export const boardFile = new ListFile<BoardCard>('board.json', 'cards', card => {
  // A sound card comes back as the same object, so the repair below is left to cards with a bad or
  // lacking field.
  if (isCard(card)) return card
  const { id } = card
  // There is no default for an id, so a missing, empty or non-text one gives up the whole card.
  if (!isText(id) || !id) return undefined
  // `usablePart` answers with a list of pairs, and an empty list makes its field vanish here:
  // `estimate: { usd: '1' }` leaves no trace.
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

type Test = (value: unknown) => boolean

/**
 * The second test runs only when the first passed. Both get the bare value, so neither may count
 * on its type.
 */
const both =
  (first: Test, second: Test): Test =>
  value =>
    first(value) && second(value)

/**
 * `Number.isFinite` converts nothing, so the text '1' fails. So does 1e999, which is valid JSON
 * but parses to Infinity.
 */
const isCost = withSound({ usd: Number.isFinite, minutes: Number.isFinite })
const isWait = both(value => isRecord(value) && isTextList(value.on), withTexts('label'))
const areTexts = withSound({ title: isText, description: isText, doneWhen: isText })

/** The texts that each outcome of the background planner comes with. */
const PLAN_TEXTS: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['queued', []],
  ['planning', []],
  ['failed', ['error']],
  ['duplicate', ['of', 'reason']],
  ['merge', ['into', 'reason']],
  ['done', ['by', 'reason']],
  ['no-fit', ['reason']],
])

/**
 * A plan stands or falls as a whole. `{ status: 'merge', into: 'sound' }` looks up `into` and
 * `reason`, lacks the second, and is dropped along with its status.
 */
const isPlan: Test = value => {
  // An unknown status finds no list and fails, while 'queued' finds an empty one and passes this
  // step. So the check below compares with undefined.
  const texts = isRecord(value) ? PLAN_TEXTS.get(value.status) : undefined
  return (
    texts !== undefined &&
    withTexts(...texts)(value) &&
    withSound({ merged: withTexts('problem', 'solution', 'doneWhen') })(value)
  )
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
  unassigned: isText,
  reviewer: isText,
  createdBy: isText,
  plannedBy: isText,
  unsure: isText,
  issueUrl: isText,
  taskId: isText,
  stoppedRun: isText,
  blocked: isText,
  overlapWait: isText,
  earlierRun: isText,
  doneNote: isText,
  branch: isText,
  landedAs: isText,
  prUrl: isText,
  draftBrief: withSound({
    problem: isText,
    solution: isText,
    doneWhen: isText,
    files: isTextList,
    scope: isText,
  }),
  estimate: isCost,
  actual: isCost,
  needsInput: both(
    withTexts('reason', 'question'),
    withSound({
      options: isTextList,
      since: isTime,
      resumeAt: isTime,
      suggest: isText,
      pending: both(withTexts('agentId', 'toolName'), withSound({ input: isRecord })),
    }),
  ),
  waiting: both(isWait, withSound({ since: isTime, blocked: withTexts('cardId', 'reason') })),
  claimWait: isWait,
  pulledForward: withSound({ fromSprint: isText, at: isTime }),
  plan: isPlan,
  revision: both(
    withTexts('why', 'by'),
    value => isRecord(value) && areTexts(value.before) && areTexts(value.after),
  ),
  review: both(withTexts('verdict'), withSound({ notes: isText, by: isText, at: isTime })),
  report: both(withTexts('text', 'at'), value => isRecord(value) && isTextList(value.files)),
  landError: both(
    withTexts('reason'),
    withSound({ detail: isText, files: isTextList, ignored: isTextList, at: isTime }),
  ),
  order: Number.isFinite,
  reviewCycles: Number.isFinite,
  reviewPasses: Number.isFinite,
  reviewFails: Number.isFinite,
  landTries: Number.isFinite,
  startedAt: isTime,
  createdAt: isTime,
  updatedAt: isTime,
  difficulty: isText,
  size: isText,
  kind: isText,
  stakes: isText,
  column: value => BOARD_COLUMNS.some(({ id }) => id === value),
}

/** What the entries of each list are. */
const ENTRIES: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  ...['noteIds', 'files', 'blockedBy', 'runsWith', 'mergedFrom', 'splitInto', 'claims', 'touchMisses'].map(
    field => [field, isText] as const,
  ),
  ['workNotes', both(withTexts('id', 'title', 'body'), withSound({ by: isText, at: isTime }))],
  ['ownerAnswers', withTexts('question', 'answer')],
])

/**
 * The strict answer for a whole field: one bad entry fails its list. A field that neither table
 * names passes, so a card keeps what this code doesn't know.
 */
const isUsable = (field: string, value: unknown): boolean => {
  const isEntry = ENTRIES.get(field)
  return isEntry ? isListOf(isEntry, value) : (KINDS_BY_NAME.get(field)?.(value) ?? true)
}

/** A list loses only the entries that can't be used. */
const usablePart = ([field, value]: readonly [string, unknown]): readonly (readonly [string, unknown])[] => {
  const isEntry = ENTRIES.get(field)
  // `noteIds: ['a', 5]` fails in `isCard`, which leads to the repair, and comes out here as
  // `['a']`. A value that is no array goes on to the check below.
  if (isEntry && Array.isArray(value)) return [[field, value.filter(isEntry)]]
  return isUsable(field, value) ? [[field, value]] : []
}

/**
 * Field names come from the file. In a plain object, a name such as 'constructor' would find an
 * inherited function; a map finds just its own keys. It must stand after `KINDS`, which it reads
 * while the module loads.
 */
const KINDS_BY_NAME = new Map(Object.entries(KINDS))

/**
 * The id is tested apart because `isText` alone doesn't rule out an empty one. Fields with a
 * default must be there, others may be missing, and those present must all be usable.
 */
const isCard = (entry: Readonly<Record<string, unknown>>): entry is BoardCard =>
  Boolean(entry.id) &&
  Object.keys(EMPTY_CARD).every(field => field in entry) &&
  Object.keys(entry).every(field => isUsable(field, entry[field]))
