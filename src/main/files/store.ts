/**
 * The engine's one way of keeping files: whole reads, whole writes, and saves that wait a moment so that a
 * burst of changes costs one write. Whatever still waits is written when the app quits. All projects share
 * the tables below, which are keyed by the file's full path; nothing here knows what a file means.
 */
import { messageOf } from '../../shared/basics/messageOf'
import { isText } from '../../shared/basics/shapes'
import { after } from '../basics/timers'
import { besideState } from './dataDir'
import { readParsed } from './readFile'
import { errorCode, replaceFile, replaceFileSoon } from './replaceFile'

/** A file's text, or nothing when it is missing or can't be read. */
export const readText = (file: string): string | undefined => readParsed(file, text => text)

/**
 * A file's JSON, or the fallback when it is missing or damaged. A list where a record is expected, or the
 * other way round, counts as damage; whatever is deeper is the caller's to check.
 */
export const readJson = <T>(file: string, fallback: T): T =>
  readParsed(file, text => {
    const value: T = JSON.parse(text)
    if (fallback !== null && fallback !== undefined && shape(value) !== shape(fallback)) {
      throw new TypeError(`Expected a ${shape(fallback)}`)
    }
    return value
  }) ?? fallback

const shape = (value: unknown) => (Array.isArray(value) ? 'list' : value === null ? 'null' : typeof value)

/** A file's text, which may be encoded already. */
type Content = string | Uint8Array

/**
 * Writes a file at once, whole or not at all. `mode` is for secrets: 0o600 lets only their owner read them;
 * without it an existing file keeps its mode. `mayReplace` is asked right before the file is replaced.
 */
export const writeText = (
  file: string,
  text: Content,
  mode?: number,
  mayReplace?: SaveOptions['mayReplace'],
): void => {
  replaceFile(file, text, mode, mayReplace)
  inFlight.delete(file)
  failing.delete(file)
}

/** Writes a value as compact JSON at once, for what only the app reads. */
export const writeJson = (file: string, value: unknown, mode?: number): void =>
  writeText(file, JSON.stringify(value), mode)

/** The latest background write of each file, until it has ended. */
const inFlight = new Map<string, { readonly text: Content }>()

/** Writes a file in the background. Of several writes the last one begun wins; a failure is logged. */
export const writeTextSoon = (file: string, text: Content): Promise<void> =>
  writeLatest(file, text).catch((error: unknown) => logFailure(file, error))

/** Fails only while no later write has taken over. */
const writeLatest = async (file: string, text: Content, mayReplace?: () => boolean): Promise<void> => {
  const write = { text }
  const isLatest = () => inFlight.get(file) === write
  inFlight.set(file, write)
  try {
    await replaceFileSoon(file, text, mayReplace)
    failing.delete(file)
  } catch (error) {
    if (isLatest()) throw error
  } finally {
    if (isLatest()) inFlight.delete(file)
  }
}

type SaveOptions = {
  /** For a file that others change too: asked right before it is replaced. Whoever says no saves again. */
  readonly mayReplace?: () => boolean
  /** Hears why the file can't be saved, once until it could be again. */
  readonly onFailure?: (reason: string) => void
}

type Save = SaveOptions & { readonly produce: () => Content; readonly cancelTimer: () => void }

/** The saves that wait for their time, one for each file. */
const waiting = new Map<string, Save>()

/** The files whose last save failed. */
const failing = new Set<string>()

const SAVE_AFTER_MS = 250
const TRY_AGAIN_MS = 2000

/**
 * Saves text a moment from now, made at that time by `produce`. A later request replaces the text, not the
 * time, so a steady stream of changes is still written once per wait. A save that fails stays due, and is tried
 * again until it succeeds or is flushed.
 */
export const saveTextSoon = (
  file: string,
  produce: () => Content,
  wait = SAVE_AFTER_MS,
  options: SaveOptions = {},
): void => {
  const cancelTimer = waiting.get(file)?.cancelTimer ?? after(wait, () => writeWaiting(file))
  waiting.set(file, { ...options, produce, cancelTimer })
}

/** Saves a value as compact JSON a moment from now; a function is called for its value at that time. */
export const saveSoon = (file: string, value: unknown, wait?: number): void =>
  saveTextSoon(file, () => JSON.stringify(typeof value === 'function' ? value() : value), wait)

/** Writes a value as compact JSON at once, in place of any waiting save: for what must survive a crash. */
export const saveNow = (file: string, value: unknown): void => {
  takeWaiting(file)
  writeJson(file, value)
}

/** Whether what is on disk is about to change. */
export const saving = (file: string): boolean => waiting.has(file) || inFlight.has(file)

/** Writes a file's waiting or unfinished save now, and not a moment later. One that fails stays due all the same. */
export const hurrySave = (file: string): void => {
  const save = takeWaiting(file)
  try {
    const text = save?.produce() ?? inFlight.get(file)?.text
    if (text !== undefined) writeText(file, text)
  } catch (error) {
    // A write under way tells of its own failure.
    if (save) keepDue(file, save, error)
  }
}

/** The same for a file that is closed, or as the app quits. That is its last try: a failure is logged. */
export const flushSave = (file: string): void => {
  try {
    const text = takeWaiting(file)?.produce() ?? inFlight.get(file)?.text
    if (text !== undefined) writeText(file, text)
  } catch (error) {
    inFlight.delete(file)
    failing.delete(file)
    logFailure(file, error)
  }
}

/** Writes every waiting or unfinished save now, each by itself: one that fails doesn't keep back the others. */
export const flushSaves = (): void => {
  for (const file of new Set([...waiting.keys(), ...inFlight.keys()])) flushSave(file)
}

/** The small file beside a state file that is written at once and survives a crash. */
export const liveFile = (stateFile: string): string => besideState(stateFile, '.live.json')

/** Gives up a file's save, as its folder has another name by now. Gives whether there was one. */
export const dropSave = (file: string): boolean => {
  const isDue = saving(file)
  takeWaiting(file)
  inFlight.delete(file)
  failing.delete(file)
  return isDue
}

const writeWaiting = (file: string) => {
  const save = takeWaiting(file)
  if (!save) return
  try {
    writeLatest(file, save.produce(), save.mayReplace).catch((error: unknown) => keepDue(file, save, error))
  } catch (error) {
    keepDue(file, save, error)
  }
}

const keepDue = (file: string, save: Save, error: unknown) => {
  if (!waiting.has(file)) {
    const cancelTimer = after(TRY_AGAIN_MS, () => writeWaiting(file), { keepAlive: false })
    waiting.set(file, { ...save, cancelTimer })
  }
  if (failing.has(file)) return
  failing.add(file)
  logFailure(file, error)
  save.onFailure?.(reasonOf(error))
}

/** Why a file can't be written, in a word or two for a sentence: "ENOSPC". */
export const reasonOf = (error: unknown): string => {
  const code = errorCode(error)
  return isText(code) ? code : messageOf(error)
}

const takeWaiting = (file: string) => {
  const save = waiting.get(file)
  save?.cancelTimer()
  waiting.delete(file)
  return save
}

const logFailure = (file: string, error: unknown) => console.error(`Couldn't save ${file}`, error)
