/** Work that git ignores is on no branch: a film, a trained model, or what was exported into an ignored folder. */
import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, rename } from 'node:fs/promises'
import { basename, dirname, join, parse, posix, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { unique } from '../../../shared/basics/lists'
import { isCode } from '../../agents/detection/listing'
import { FileRefused, placeInFolder } from '../../files/inFolder'
import { entryAt } from '../../files/placeInFolder'
import { timeInName } from '../../files/timeInName'
import { isBuildFolder, isMadeByTools } from '../../steps/places/builtFiles'
import { keepOutOfCommits, keptOutOfCommits } from '../excludeList'
import { gitEntries } from '../git'
import { ignoredAmong } from '../status'
import { type Checkout, isIntact, readySince } from './places'

const LISTED = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory', '--', '.']

/**
 * Moves such files into the project's folder, where agents without a checkout leave theirs, and gives their paths there. That
 * is all that was made or changed since work began in the checkout. Of what builds and running programs make again, it takes
 * only the files that `report` names.
 */
export const bringIgnoredWork = async (
  folder: string,
  checkout: Checkout,
  report: string,
): Promise<readonly string[]> => {
  const { path: from } = checkout
  if (!isIntact(checkout)) return []
  // What was too large for a commit is no tool's, wherever it lies.
  const large = keptOutOfCommits(from).filter(path => !path.startsWith(`${DATA_FOLDER}/`))
  const since = readySince(checkout)
  const time = timeInName()
  const found = unique([...(await filesAmong(from, await gitEntries(from, LISTED))), ...large])
  const files = found.filter(path => !posix.basename(path).startsWith('.env'))
  const made = new Set<string>()
  for (const path of files) {
    if ((entryAt(join(from, path))?.ctimeMs ?? 0) < since) continue
    if (isBuilt(from, path) && !large.includes(path) && !saysName(report, posix.basename(path))) continue
    if (isOwnFile(from, path) && !(await isThere(from, folder, path))) made.add(wholeOf(path))
  }
  const places = files
    .filter(path => made.has(wholeOf(path)) && isOwnFile(from, path))
    .map(path => [path, freePlace(folder, path, time)] as const)
  const brought: string[] = []
  const renamed = new Set<string>()
  for (const [path, target] of places) {
    await mkdir(dirname(target), { recursive: true })
    // The project may be on another drive.
    await rename(join(from, path), target).catch(() => copyFile(join(from, path), target))
    const place = relative(folder, target)
    brought.push(place)
    if (place !== path) renamed.add(wholeOf(place))
  }
  // A rule that names one file doesn't ignore it under another name.
  const ignored = await ignoredAmong(folder, [...renamed])
  await keepOutOfCommits(
    folder,
    [...renamed].filter(path => !ignored.includes(path)),
  )
  return brought
}

/**
 * The files among some entries and in their folders, but for what is installed or kept for a tool. A dataset's folder may
 * have files that begin with a dot and tell how to read the others.
 */
const filesAmong = async (from: string, entries: readonly string[]): Promise<readonly string[]> => {
  const files: string[] = []
  const folders: string[] = []
  const sort = (path: string, isFolder: boolean): void => {
    if (isFolder) folders.push(path)
    else files.push(path)
  }
  for (const entry of entries) {
    const isFolder = entry.endsWith('/')
    const path = isFolder ? entry.slice(0, -1) : entry
    const within = path.split('/').slice(0, isFolder ? undefined : -1)
    const isHidden = !isFolder && posix.basename(path).startsWith('.')
    if (!isHidden && !within.some(isInstalled)) sort(path, isFolder)
  }
  for (const folder of folders) {
    const inside = await readdir(join(from, folder), { withFileTypes: true }).catch(() => [])
    // Another repository, or an environment of Python's.
    if (inside.some(({ name }) => /^(?:\.git|pyvenv\.cfg|conda-meta)$/.test(name))) continue
    for (const entry of inside) {
      const isFolder = entry.isDirectory()
      if (!(isFolder && isInstalled(entry.name))) sort(`${folder}/${entry.name}`, isFolder)
    }
  }
  return files
}

const isInstalled = (folder: string): boolean =>
  folder.startsWith('.') || isMadeByTools(folder) || /^(?:vendor|Pods|bower_components)$/.test(folder)

/** Whether builds, tests and running programs make a file again, by its name or by where it lies. */
const isBuilt = (from: string, path: string): boolean => {
  const steps = path.split('/')
  const name = steps.pop() ?? ''
  return (
    isMadeByTools(name) ||
    name.endsWith('.log') ||
    steps.some(
      (step, at) =>
        MADE_AGAIN.test(step) ||
        [from, join(from, ...steps.slice(0, at))].some(place =>
          isBuildFolder(step, file => existsSync(join(place, file))),
        ),
    )
  )
}

/** A name that is missing here costs the person some clutter. */
const MADE_AGAIN = /^(?:test-results|playwright-report|tmp|temp|logs?|bin|obj|deps|build|_build|_site)$/

/** Whether a text has a file's name, which may have spaces, and not only as the end of another one. */
const saysName = (text: string, name: string): boolean =>
  text
    .normalize()
    .split(name.normalize())
    .slice(0, -1)
    .some(before => !/[\p{L}\p{N}_-]$/u.test(before))

/** Whether the project has the same file already. It may be a film. */
const isThere = async (from: string, folder: string, path: string): Promise<boolean> => {
  const files = [from, folder].map(place => join(place, path))
  const [made, known] = files.map(entryAt)
  if (!known?.isFile() || made?.size !== known.size) return false
  const [ours, theirs] = await Promise.all(files.map(digestOf))
  return ours === theirs
}

const digestOf = async (file: string): Promise<string> => {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}

/** A link would lead to what the person has already, or out of the project. */
const isOwnFile = (folder: string, path: string): boolean => {
  try {
    placeInFolder(folder, path)
    return entryAt(join(folder, path))?.isFile() === true
  } catch (error) {
    if (error instanceof FileRefused) return false
    throw error
  }
}

/** Some datasets are a folder of many files, which are of no use beside those of another one. */
const wholeOf = (path: string): string => /^.*?\.(?:parquet|zarr)(?=\/)/.exec(path)?.[0] ?? path

/** What the project has under that name stays, a dataset as a whole. Where a link there leads out of the project, the file comes beside that. */
const freePlace = (folder: string, path: string, time: string): string => {
  const [first = '', ...rest] = path.split('/')
  try {
    const whole = wholeOf(path)
    const place = placeInFolder(folder, whole)
    const free = entryAt(place) ? join(dirname(place), timed(basename(place), time)) : place
    return join(free, path.slice(whole.length))
  } catch (error) {
    if (error instanceof FileRefused) return join(folder, timed(first, time), ...rest)
    throw error
  }
}

/** Code gets the time behind its ending, or the project would be built with both files. */
const timed = (file: string, time: string): string => {
  if (isCode(file)) return `${file} ${time}`
  const { name, ext } = parse(file)
  return `${name} ${time}${ext}`
}
