/**
 * Puts whole files on disk. The text goes to a temporary file beside the real one, is flushed, and takes the
 * real one's place by a rename, so a kill, a full disk or a power cut leaves the old text or the new one,
 * never half of it. The folder is not flushed: that would only decide which of the two a power cut leaves.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { chmod, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { keepInProject, needProject } from './placeInFolder'

/**
 * Replaces what a file holds at once, creating the file and its folders where needed. Without `mode` a file
 * that exists keeps its own. `mayReplace` is asked last of all; after a no the file stays as it is.
 */
export const replaceFile = (
  file: string,
  content: string | Uint8Array,
  mode?: number,
  mayReplace: () => boolean = () => true,
): void => {
  const number = nextNumber()
  const { path, mode: present } = placeOf(file)
  const temporary = `${path}.tmp`
  needProject(file)
  try {
    patiently(() => {
      needProject(file)
      mkdirSync(dirname(path), { recursive: true })
      rmSync(temporary, { force: true })
      writeFileSync(temporary, content, freshFile(mode ?? present))
    }, isGoing)
    if (present !== undefined) chmodSync(temporary, mode ?? present) // A new file's mode is cut by the umask.
    patiently(() => {
      if (mayReplace()) takePlace(temporary, file, path, number)
    })
  } finally {
    rmSync(temporary, { force: true })
  }
}

/**
 * Replaces a file's text without blocking. Writes of one file may overlap: each lands when it is ready, unless
 * one begun later is already there. `mayReplace` is asked last of all; after a no the file stays as it is.
 */
export const replaceFileSoon = async (
  file: string,
  text: string | Uint8Array,
  mayReplace: () => boolean = () => true,
): Promise<void> => {
  const number = nextNumber()
  const { path, mode } = placeOf(file)
  const temporary = `${path}.${number}.tmp`
  needProject(file)
  // A temporary file that stays does no harm.
  await removeStrays(path).catch(() => {})
  try {
    await patientlySoon(async () => {
      needProject(file)
      // In the same step, or another folder could have the project's name by then.
      mkdirSync(dirname(path), { recursive: true })
      await rm(temporary, { force: true })
      await writeFile(temporary, text, freshFile(mode))
    }, isGoing)
    if (mode !== undefined) await chmod(temporary, mode)
    await patientlySoon(() => {
      if (mayReplace()) takePlace(temporary, file, path, number)
    })
  } finally {
    await rm(temporary, { force: true })
  }
}

/**
 * Where a file really lies, past symbolic links that a rename would replace, and its mode when it exists. Throws for
 * a device or a pipe, and for a file of a project's data that leads out of the project.
 */
export const placeOf = (file: string): { readonly path: string; readonly mode?: number } => {
  keepInProject(file)
  const found = lstatSync(file, { throwIfNoEntry: false })
  if (found && !found.isFile() && !found.isDirectory() && !found.isSymbolicLink()) {
    throw Object.assign(new Error(`${file} isn't a regular file.`), { code: 'EINVAL' })
  }
  if (!found?.isSymbolicLink()) return { path: file, mode: found && found.mode & 0o777 }
  statSync(file, { throwIfNoEntry: false }) // Throws for links that lead round in a circle.
  return placeOf(resolve(realpathSync(dirname(file)), readlinkSync(file)))
}

const PAUSES_MS = [10, 30, 90]

/**
 * Tries again when another program (a virus scanner, a sync client, an indexer) holds the file for a moment,
 * which mostly happens on Windows.
 */
export const patiently = <T>(action: () => T, mayPass = isHeld): T => {
  for (const ms of PAUSES_MS) {
    try {
      return action()
    } catch (error) {
      if (!mayPass(error)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
  }
  return action()
}

const patientlySoon = async (action: () => unknown, mayPass = isHeld): Promise<void> => {
  for (const ms of PAUSES_MS) {
    try {
      await action()
      return
    } catch (error) {
      if (!mayPass(error)) throw error
    }
    await pause(ms)
  }
  await action()
}

export const errorCode = (error: unknown): unknown =>
  error instanceof Error && 'code' in error ? error.code : undefined

const isHeld = (error: unknown) => ['EBUSY', 'EPERM', 'EACCES'].includes(String(errorCode(error)))

/** Whether the folder went right after it was made, as in a "git clean" that is still at it. */
const isGoing = (error: unknown) => errorCode(error) === 'ENOENT'

/** A new file that is on the disk when the write ends. "wx" refuses what stands there, such as a planted link. */
const freshFile = (mode?: number) => ({ flag: 'wx', flush: true, mode }) as const

/** Files whose content is kept nowhere else, each with the ending that its name gets before it is replaced. */
const precious = new Map<string, string>()

/** Has a file renamed, not overwritten, when it is next replaced; an earlier such request stands. */
export const renameFirst = (file: string, ending: string): string => {
  const agreed = precious.get(file) ?? ending
  precious.set(file, agreed)
  return agreed
}

let writes = 0

/** Numbers the writes in the order they begin. */
const nextNumber = () => (writes += 1)

/** The number of the write that each file holds, and what the file looked like right after it. */
const landed = new Map<string, { readonly number: number; readonly mark: string | undefined }>()

/** The mark of a file as this process wrote it last; nothing when it never did. */
export const ownMark = (file: string): string | undefined => landed.get(file)?.mark

/** A mark that tells one state of a file from every other without reading it; nothing when there is no file. */
export const fileMark = (file: string): string | undefined => {
  // Asked first, since a file in a folder's place, or links in a circle, would throw.
  const found = existsSync(file) ? statSync(file, { bigint: true, throwIfNoEntry: false }) : undefined
  return found && [found.dev, found.ino, found.size, found.mtimeNs].join()
}

const takePlace = (temporary: string, file: string, path: string, number: number) => {
  if ((landed.get(file)?.number ?? 0) > number) return
  const ending = precious.get(file)
  if (ending !== undefined) {
    if (existsSync(path)) renameSync(path, path + ending)
    precious.delete(file)
  }
  // A rename keeps it. Asked afterwards, it may be that of another program's file already.
  const mark = fileMark(temporary)
  renameSync(temporary, path)
  landed.set(file, { number, mark })
}

const swept = new Set<string>()

/** Removes, once, the temporary files that an earlier run left beside a file when it was killed. */
const removeStrays = async (path: string) => {
  if (swept.has(path)) return
  swept.add(path)
  const name = basename(path)
  for (const other of await readdir(dirname(path))) {
    if (!other.startsWith(name) || !/^(\.\d+)?\.tmp$/.test(other.slice(name.length))) continue
    const stray = join(dirname(path), other)
    const { mtimeMs } = await stat(stray)
    if (mtimeMs < performance.timeOrigin) await rm(stray, { force: true })
  }
}

/** Writes a file of the app's own where it is missing or holds something else. */
export const keepAs = (file: string, text: string): void => {
  try {
    if (readFileSync(file, 'utf8') === text) return
  } catch {
    // Missing; what else is wrong with it, writing it will tell.
  }
  replaceFile(file, text)
}
