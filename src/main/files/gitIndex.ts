/** What git's own list of a checkout's files tells. Starting git for that would hold up the engine. */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { repositoryOf } from './gitSettings'

/** The last form of the list that has each name whole. */
const WHOLE_NAMES = 3

/** Whether git may put an earlier state of a file in its place, since it tracks it. Where that can't be told, it may. */
export const mayBeTracked = (file: string): boolean => {
  const place = repositoryOf(dirname(file))?.places[0]
  if (place === undefined) return false
  const index = wholeList(place)
  return !index || index.includes(`${basename(dirname(file))}/${basename(file)}`)
}

/**
 * What git has staged of a file, or has of it from the last commit: its mode and the name of its content, or an empty text
 * for nothing. Undefined outside repositories, and where it can't be told.
 */
export const stagedOf = (file: string): string | undefined => {
  const { top, places } = repositoryOf(dirname(file)) ?? {}
  const index = top !== undefined && places?.[0] !== undefined && wholeList(places[0])
  if (!index) return undefined
  const name = Buffer.from(relative(top, file).replaceAll('\\', '/'))
  // Each entry ends with its mode, 32 bytes on, the content's name, the length of the path, and the path.
  const length = Buffer.alloc(2)
  length.writeUInt16BE(Math.min(name.length, 0xfff))
  const at = index.indexOf(Buffer.concat([length, name, Buffer.alloc(1)]))
  return at < 0 ? '' : `${index.readUInt32BE(at - 36).toString(8)} ${index.toString('hex', at - 20, at)}`
}

/** The lists that were read in this step: it may ask about hundreds of files, and a list can take megabytes. */
const read = new Map<string, Buffer | undefined>()

const wholeList = (place: string): Buffer | undefined => {
  if (!read.size) setImmediate(() => read.clear())
  if (!read.has(place)) read.set(place, readList(place))
  return read.get(place)
}

/** Empty where there is none yet. Nothing where it can't be read, or hasn't each name whole. */
const readList = (place: string): Buffer | undefined => {
  try {
    const names = readdirSync(place)
    if (!names.includes('index')) return Buffer.alloc(0)
    // It may leave most names to a second list.
    if (names.some(name => name.startsWith('sharedindex.'))) return undefined
    const index = readFileSync(join(place, 'index'))
    return index.readUInt32BE(4) > WHOLE_NAMES ? undefined : index
  } catch {
    return undefined
  }
}
