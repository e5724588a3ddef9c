/** What git's own list of a checkout's files tells. Starting git for that would hold up the engine. */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import type { StagedFile } from '../../shared/chat/work'
import { repositoryOf } from './gitSettings'
import { realPath } from './isWithin'
import { readIfThere } from './readFile'

/** The last form of the list that has each name whole. */
const WHOLE_NAMES = 3

/** Whether git may put an earlier state of a file in its place, since it tracks it. Where that can't be told, it may. */
export const mayBeTracked = (file: string): boolean => {
  const place = repositoryOf(dirname(file))?.places[0]
  if (place === undefined) return false
  const index = listIn(place)
  return !index || !hasWholeNames(index) || index.includes(`${basename(dirname(file))}/${basename(file)}`)
}

/**
 * Where git has a file: the top of its checkout, its path from there, and git's own places. Git lists no file by a way that
 * leads through a link.
 */
export const placeInGit = (
  file: string,
): { readonly top: string; readonly name: string; readonly places: readonly string[] } | undefined => {
  const real = whereItLies(file)
  const found = repositoryOf(dirname(real))
  if (!found) return undefined
  const name = relative(found.top, real).replaceAll(sep, '/')
  // The project's folder may itself be reached through a link, and is known by that path.
  const known = repositoryOf(dirname(file))?.top
  return { ...found, name, top: known !== undefined && realPath(known) === found.top ? known : found.top }
}

const whereItLies = (file: string): string =>
  realPath(file) ?? (dirname(file) === file ? file : join(whereItLies(dirname(file)), basename(file)))

/** What git lists of a file that it doesn't have. */
export const NOTHING_STAGED = `000000 ${'0'.repeat(40)}`

/** What git has staged of a file, or has of it from the last commit. Undefined where that can't be told. */
export const stagedOf = (file: string): StagedFile | undefined => {
  const { name, places: [own, shared] = [] } = placeInGit(file) ?? {}
  if (name === undefined || own === undefined) return undefined
  try {
    const index = listIn(own)
    const head = headIn(own, shared ?? own)
    // With longer names for commits and contents, the list has another form.
    if (!index || (head && head.length > 40)) return undefined
    const entry = entryIn(index, name)
    return entry === undefined ? undefined : { entry, head }
  } catch {
    return undefined
  }
}

/** What a list has of the file with this name. Nothing where that can't be told. */
const entryIn = (index: Buffer, file: string): string | undefined => {
  const sought = Buffer.from(file)
  let length = 0
  /** So many bytes at the beginning of an entry's name are those of the sought one. */
  let alike = 0
  let at = 12
  for (let left = index.length && index.readUInt32BE(8); left > 0; left--) {
    const flags = index.readUInt16BE(at + 60)
    let from = at + (flags & HAS_MORE_FLAGS ? 64 : 62)
    let kept = 0
    if (!hasWholeNames(index)) {
      // It begins as the one before, but for so many bytes at that one's end.
      let byte = index.readUInt8(from++)
      let cut = byte & 127
      while (byte & 128) {
        byte = index.readUInt8(from++)
        cut = ((cut + 1) << 7) | (byte & 127)
      }
      kept = length - cut
    }
    const end = index.indexOf(0, from)
    length = kept + end - from
    alike = Math.min(alike, kept)
    if (alike === kept) while (alike < length && index[from + alike - kept] === sought[alike]) alike++
    if (alike === length) {
      // A sparse list has a folder in place of its files.
      if (index[end - 1] === SLASH) return undefined
      // One in conflict has no entry of its own, and one that is only announced is still empty there.
      if (length === sought.length)
        return flags & (IN_CONFLICT | HAS_MORE_FLAGS)
          ? undefined
          : `${index.readUInt32BE(at + 24).toString(8)} ${index.toString('hex', at + 40, at + 60)}`
    }
    at = hasWholeNames(index) ? end + 8 - ((end - at) % 8) : end + 1
  }
  return NOTHING_STAGED
}

const SLASH = 47
const HAS_MORE_FLAGS = 0x4000
const IN_CONFLICT = 0x3000

/** The commit that a checkout is on; nothing before the first, or where git keeps its branches in another form. */
const headIn = (own: string, shared: string): string | undefined => {
  const head = readIfThere(join(own, 'HEAD'))?.trimEnd()
  const ref = head && /^ref: (.+)/.exec(head)?.[1]
  if (!ref) return head
  const packed = (): string | undefined =>
    readIfThere(join(shared, 'packed-refs'))
      ?.split('\n')
      .find(line => line.endsWith(` ${ref}`))
      ?.split(' ')[0]
  return readIfThere(join(shared, ref))?.trimEnd() ?? packed()
}

/** The lists that were read in this step: it may ask about hundreds of files, and a list can take megabytes. */
const read = new Map<string, Buffer | undefined>()

const listIn = (place: string): Buffer | undefined => {
  if (!read.size) setImmediate(() => read.clear())
  if (!read.has(place)) read.set(place, readList(place))
  return read.get(place)
}

/** Empty where there is none yet. Nothing where it can't be read. */
const readList = (place: string): Buffer | undefined => {
  try {
    const names = readdirSync(place)
    if (!names.includes('index')) return Buffer.alloc(0)
    // It may leave most names to a second list.
    if (names.some(name => name.startsWith('sharedindex.'))) return undefined
    return readFileSync(join(place, 'index'))
  } catch {
    return undefined
  }
}

const hasWholeNames = (index: Buffer): boolean => !index.length || index.readUInt32BE(4) <= WHOLE_NAMES
