/** Work that git ignores is on no branch: a film, an archive for the printer, or what was exported into an ignored folder. */
import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, rename } from 'node:fs/promises'
import { dirname, join, parse, posix, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { unique } from '../../../shared/basics/lists'
import { opensAsDocument } from '../../../shared/documents/fileKinds'
import { FileRefused, placeInFolder } from '../../files/inFolder'
import { entryAt } from '../../files/placeInFolder'
import { timeInName } from '../../files/timeInName'
import { isBuildFolder, isMadeByTools } from '../../steps/places/builtFiles'
import { gitEntries } from '../git'
import { type Checkout, isIntact, readySince } from './places'

const LISTED = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory', '--', '.']

/**
 * Moves such files into the project's folder, where agents without a checkout leave theirs, and gives their paths there. That
 * is all that was made or changed since work began in the checkout. Of what was installed or built there, which tools make
 * again, it takes only the files that `report` names.
 */
export const bringIgnoredWork = async (
  folder: string,
  checkout: Checkout,
  report: string,
): Promise<readonly string[]> => {
  const { path: from } = checkout
  if (!isIntact(checkout)) return []
  const entries = await gitEntries(from, LISTED)
  const folders = entries.filter(entry => entry.endsWith('/'))
  const named = namedIn(report, [from, folder]).filter(
    path => entries.includes(path) || folders.some(each => path.startsWith(each)),
  )
  const since = readySince(checkout)
  const found = (await filesAmong(from, entries)).filter(
    path =>
      isWork(path) &&
      (isBuilt(from, path)
        ? saysName(report, posix.basename(path))
        : (entryAt(join(from, path))?.ctimeMs ?? 0) >= since),
  )
  const brought: string[] = []
  for (const path of unique([...found, ...named]).filter(isWork)) {
    if (path.startsWith(`${DATA_FOLDER}/`) || !isOwnFile(from, path) || (await isThere(from, folder, path)))
      continue
    const target = freePlace(folder, path)
    await mkdir(dirname(target), { recursive: true })
    // The project may be on another drive.
    await rename(join(from, path), target).catch(() => copyFile(join(from, path), target))
    brought.push(relative(folder, target))
  }
  return brought
}

/** Not what a tool leaves behind, such as its log or its cache. */
const isWork = (path: string): boolean => opensAsDocument(path) || /\.(?:svg|zip|dmg|avi|mkv)$/i.test(path)

/** The files among some entries and in their folders, but for what is installed or kept for a tool. */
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
    if (!within.some(isInstalled)) sort(path, isFolder)
  }
  for (const folder of folders) {
    const inside = await readdir(join(from, folder), { withFileTypes: true }).catch(() => [])
    // Another repository, or an environment of Python's.
    if (inside.some(({ name }) => name === '.git' || name === 'pyvenv.cfg')) continue
    for (const entry of inside) {
      const isFolder = entry.isDirectory()
      if (!(isFolder && isInstalled(entry.name))) sort(`${folder}/${entry.name}`, isFolder)
    }
  }
  return files
}

const isInstalled = (folder: string): boolean =>
  folder.startsWith('.') || isMadeByTools(folder) || /^(?:vendor|Pods|bower_components)$/.test(folder)

/** Whether a file lies where builds and tests put what they make at each run. */
const isBuilt = (from: string, path: string): boolean =>
  path
    .split('/')
    .slice(0, -1)
    .some(
      (name, at, steps) =>
        /^(?:test-results|playwright-report)$/.test(name) ||
        [from, join(from, ...steps.slice(0, at))].some(place =>
          isBuildFolder(name, file => existsSync(join(place, file))),
        ),
    )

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

/** The paths that a text may name, from a project's folder. */
const namedIn = (text: string, roots: readonly string[]): readonly string[] =>
  Array.from(
    text.matchAll(/`([^`\n]+)`|\]\(([^)\n]+)\)|([^\s`()[\]"'<>]+)/g),
    ([, code, link, word = '']) => {
      const path = code ?? link ?? word
      const root = roots.find(each => path.startsWith(`${each}/`))
      return posix.normalize((root ? path.slice(root.length + 1) : path).replace(/[.,;:!?]+$/, ''))
    },
  )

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

/** What the project has under that name stays. */
const freePlace = (folder: string, path: string): string => {
  const place = placeInFolder(folder, path)
  if (!entryAt(place)) return place
  const { dir, name, ext } = parse(place)
  return join(dir, `${name} ${timeInName()}${ext}`)
}
