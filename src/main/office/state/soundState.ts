/** What an office can work with of its saved state. One odd entry must not keep a whole project shut. */
import { isListOf, isRecord, isText, isTextList, isTime, withTexts } from '../../../shared/basics/shapes'
import { isChatMessage } from '../../files/project/messageLog'
import { keepAsDamaged } from '../../files/readFile'
import { readJson } from '../../files/store'
import type { LiveState, ProjectState } from './projectState'

/** A state file without the entries that their readers would fail on. A copy of one that had any is kept. */
export const readSound = <Saved extends object>(file: string): Partial<Saved> => {
  const saved = readJson<Partial<Saved>>(file, {})
  // Only fields whose value changes are collected, so a file that is sound in full comes back as
  // it was read.
  const mended = Object.entries(saved).flatMap(([key, value]: [string, unknown]) => {
    // A null counts as a field that isn't there: it turns into undefined, but is no loss, so null
    // alone has no copy kept. A key without a sieve passes as it is.
    const sound = value === null ? undefined : (SIEVES.get(key) ?? (same => same))(value)
    // Compares by identity, not by content. A sieve that rebuilt an equal list would pass for a
    // loss here, and the file would be kept as damaged for nothing.
    return sound === value ? [] : [{ key, sound, isLoss: value !== null }]
  })
  if (mended.some(({ isLoss }) => isLoss)) keepAsDamaged(file)
  // The mended fields come last, to replace the raw ones. A `team` of 5 stays as a key with the
  // value undefined, which would overwrite a default if spread over it.
  return { ...saved, ...Object.fromEntries(mended.map(({ key, sound }) => [key, sound])) }
}

type Test = (value: unknown) => boolean

/** Gives the very same value when all of it is sound. */
type Sieve = (value: unknown) => unknown

/**
 * All or nothing: one flaw inside drops the whole field.
 */
const one =
  (isSound: Test): Sieve =>
  value =>
    isSound(value) ? value : undefined

/**
 * Drops bad entries singly and keeps the order of the rest; what is no array at all becomes
 * undefined.
 */
const list =
  (isSound: Test): Sieve =>
  value => {
    if (!Array.isArray(value)) return undefined
    return isListOf(isSound, value) ? value : value.filter(entry => isSound(entry))
  }

/**
 * Judges each key's value as a whole: an `inbox` entry of ['a', 5] goes with its key, 'a'
 * included.
 */
const map =
  (isSound: Test): Sieve =>
  value => {
    if (!isRecord(value)) return undefined
    const sound = Object.entries(value).filter(([, entry]) => isSound(entry))
    // Equal counts mean that nothing was dropped, so the same object goes back. With two sound
    // entries of three, a new one is built.
    return sound.length === Object.keys(value).length ? value : Object.fromEntries(sound)
  }

/**
 * `isRecord` comes first, since reading a field of null would throw. A missing field reaches
 * `second` as undefined. Nest it to check more fields.
 */
const both =
  (first: Test, field: string, second: Test): Test =>
  value =>
    isRecord(value) && first(value) && second(value[field])

const listWith =
  (isSound: Test): Test =>
  value =>
    isListOf(isSound, value)

/**
 * One file without a text path drops the whole entry, its sound files too.
 */
const changes = list(both(withTexts('id', 'agentId'), 'files', listWith(withTexts('path'))))

const isMetered = both(
  both(isRecord, 'usd', Number.isFinite),
  'lines',
  listWith(both(isRecord, 'tokens', isRecord)),
)

/** A field that is added to the state gets its line here. What only a newer version knows stays as it is. */
const KINDS: { readonly [Key in keyof ProjectState | keyof LiveState | 'messages']?: Sieve } = {
  agents: map(isRecord),
  team: list(withTexts('id', 'name', 'role', 'color', 'prompt', 'cwd', 'file')),
  messages: map(listWith(isChatMessage)),
  tasks: list(withTexts('id', 'agentId', 'title', 'brief', 'status')),
  folder: one(isText),
  worktrees: map(withTexts('path', 'branch', 'base')),
  inbox: map(listWith(isText)),
  inFlight: list(withTexts('agentId')),
  keptQuestions: list(both(isRecord, 'request', withTexts('id', 'agentId', 'toolName'))),
  waiting: list(both(withTexts('agentId'), 'item', withTexts('prompt'))),
  pushPlaces: list(isText),
  cameFrom: one(both(isRecord, 'places', listWith(isText))),
  madeCheckouts: list(isText),
  unsavedNotes: list(both(isRecord, 'note', withTexts('id', 'title', 'body'))),
  me: one(isText),
  autopilot: one(both(withTexts('status'), 'plan', listWith(withTexts('cardId')))),
  proposals: list(withTexts('id')),
  taskInbox: list(withTexts('id')),
  shownTasks: list(isText),
  turns: changes,
  edits: changes,
  commands: list(withTexts('id', 'command')),
  outputs: list(withTexts('path')),
  deletedCards: list(isText),
  deletedNotes: list(isText),
  reviewAsked: list(isText),
  toAssign: list(isText),
  cardsInPlanning: list(isText),
  startedSprints: list(isText),
  spare: list(isText),
  closedSprints: map(isTime),
  teamRules: one(
    both(both(withTexts('maxPermissionMode'), 'denyRules', isTextList), 'allowedModels', isTextList),
  ),
  teamSpend: one(both(withTexts('month'), 'spend', isRecord)),
  pausedNote: one(isText),
  spend: map(Number.isFinite),
  tokens: map(isRecord),
  openBills: list(both(withTexts('agentId', 'day'), 'call', isMetered)),
  sessionUsage: map(both(isRecord, 'usage', isRecord)),
  told: map(isRecord),
  startShifts: map(isRecord),
  outcomes: list(withTexts('agentId')),
  touchStats: map(isRecord),
  former: list(withTexts('id', 'name')),
  areas: list(withTexts('id', 'name')),
  welcome: one(isRecord),
  suggestions: list(withTexts('id')),
  week: one(isRecord),
  rhythmRuns: list(isRecord),
  lessons: list(withTexts('id')),
  drive: one(isRecord),
  learning: one(isRecord),
}

/**
 * A Map, because a saved key such as "constructor" would find an inherited member on a plain
 * object.
 */
const SIEVES = new Map(Object.entries(KINDS))
