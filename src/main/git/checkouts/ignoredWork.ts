/** Work that git ignores is on no branch: a film, an archive for the printer, or what was exported into an ignored folder. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { copyFile, mkdir, rename } from 'node:fs/promises'
import { dirname, join, parse, posix, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { unique } from '../../../shared/basics/lists'
import { opensAsDocument } from '../../../shared/documents/fileKinds'
import { FileRefused, placeInFolder } from '../../files/inFolder'
import { entryAt } from '../../files/placeInFolder'
import { timeInName } from '../../files/timeInName'
import { gitEntries } from '../git'
import { type Checkout, isIntact } from './places'

const LISTED = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory', '--', '.']

/**
 * Moves such files into the project's folder, where agents without a checkout leave theirs, and gives their paths there. What
 * tools build again at each run is like that too: texts, what lies in ignored folders, and what the project has under that
 * name. Of those it takes only the files that `report` names.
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
  const made = entries.filter(path => isNoText(path) && !entryAt(join(folder, path)))
  const brought: string[] = []
  for (const path of unique([...made, ...named]).filter(isWork)) {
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

const isNoText = (path: string): boolean => !/\.(?:txt|md|csv|tsv|svg)$/i.test(path)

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
