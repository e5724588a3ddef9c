/**
 * Reads files that will later be saved over. A file that is missing is simply new. One that exists but can't
 * be read or parsed is damaged: its reader goes on without it, so what it holds is kept beside it, where no
 * save reaches it, and the person is told.
 */
import { closeSync, openSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { FileRefused } from './placeInFolder'
import { errorCode, patiently, placeOf, renameFirst, replaceFile } from './replaceFile'
import { timeInName } from './timeInName'

/** What a file holds. No link may lead to a device or a pipe, whose reading may never end, nor out of a project. */
export const readRegular = (file: string): Buffer => readFileSync(placeOf(file).path)

/** The text of a file that the app does without: nothing when it is missing or can't be read. */
export const readIfThere = (file: string): string | undefined => {
  try {
    return readRegular(file).toString()
  } catch {
    return undefined // Mostly there is none.
  }
}

/** The names in a folder: none when it is missing or can't be read. */
export const namesInFolder = (folder: string): readonly string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** What a file's text parses to, or nothing when the file is missing or damaged. Never throws. */
export const readParsed = <T>(file: string, parse: (text: string) => T): T | undefined => {
  let content: Buffer
  try {
    content = patiently(() => readRegular(file))
  } catch (error) {
    const code = String(errorCode(error))
    if (error instanceof FileRefused) report(file, 'it is a link that leads out of the project')
    else if (!['ENOENT', 'ENOTDIR'].includes(code))
      report(file, `it can't be opened (${code})`, keepLater(file))
    return undefined
  }
  try {
    // The decoder also drops the mark that some editors put before the first character.
    const value = parse(new TextDecoder().decode(content))
    reported.delete(file)
    return value
  } catch (error) {
    // A parser's message quotes the text, which may be a secret.
    if (error instanceof PartlyDamaged)
      report(file, 'parts of it are damaged, and were left out', keep(file, content))
    else if (content.length) report(file, 'it is damaged', keep(file, content))
    else report(file, 'it is empty')
    return undefined
  }
}

/**
 * What a reader makes of an open file; nothing when that fails or it gives nothing. Nobody is told then: `readParsed`
 * finds out what is wrong.
 */
export const readOpened = <T>(file: string, read: (descriptor: number) => T | undefined): T | undefined => {
  try {
    const descriptor = openSync(placeOf(file).path, 'r')
    try {
      const value = read(descriptor)
      if (value !== undefined) reported.delete(file)
      return value
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined
  }
}

/** What a parser throws that has taken what it can use of a file. */
export class PartlyDamaged extends Error {}

/** Keeps a copy of a file whose reader had to leave parts out, and has the person told. */
export const keepAsDamaged = (file: string): void =>
  readParsed(file, () => {
    throw new PartlyDamaged()
  })

type DamagedFile = {
  readonly file: string
  /** What is wrong and where the content is kept, for the person. */
  readonly message: string
}

const listeners = new Set<(damaged: DamagedFile) => void>()

/** Calls back once for each damage that is met from now on; gives the function that ends it. */
export const onDamagedFile = (listener: (damaged: DamagedFile) => void): (() => void) => {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/** The last message about each damaged file: one that is read again and again is reported once. */
const reported = new Map<string, string>()

const report = (file: string, reason: string, kept = '') => {
  const message = `Couldn't read ${file}: ${reason}.${kept}`
  if (reported.get(file) === message) return
  reported.set(file, message)
  console.error(message)
  for (const listener of listeners) {
    try {
      listener({ file, message })
    } catch (error) {
      console.error(`Couldn't tell about ${file}`, error)
    }
  }
}

/** Copies damaged content beside its file, unless an earlier start already did. */
const keep = (file: string, content: Buffer): string => {
  try {
    const { path, mode } = placeOf(file)
    const earlier = readdirSync(dirname(path))
      .filter(name => name.startsWith(basename(path) + DAMAGED))
      .find(name => readFileSync(join(dirname(path), name)).equals(content))
    if (earlier) return ` What it held is kept in ${earlier}.`
    const copy = path + ending()
    replaceFile(copy, content, mode)
    return ` What it held is kept in ${basename(copy)}.`
  } catch {
    return keepLater(file)
  }
}

/** For what can't be copied now: the next save renames the file first, which needs neither space nor reading. */
const keepLater = (file: string): string =>
  ` Before it is saved again, it is kept as ${basename(file)}${renameFirst(file, ending())}.`

const DAMAGED = '.damaged-'

let lastEnding = 0

/** Names a copy by the time, never twice the same. It comes last, so nobody takes the copy for a note or settings. */
const ending = (): string => {
  lastEnding = Math.max(Date.now(), lastEnding + 1)
  return DAMAGED + timeInName(lastEnding)
}
