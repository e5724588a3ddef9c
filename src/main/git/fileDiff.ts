/** One changed file: its diff, and its two sides. Paths are from the repository's top. */
import { existsSync } from 'node:fs'
import { lstat, readFile, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { assertNever } from '../../shared/basics/assertNever'
import { cutText } from '../../shared/basics/cutText'
import type { FileVersions, GitDiffMode } from '../../shared/channels/branches'
import { isWithin } from '../files/isWithin'
import { entryAt } from '../files/placeInFolder'
import { checkoutOn } from './checkouts/places'
import { beginningOf, MOST_OUTPUT, tryGit } from './git'
import { literal } from './names'
import { commitOf, comparedRefs, forkPoint, root } from './repository'
import { statusEntries } from './status'

/** A diff in the form that git can apply again, whatever the person's settings make of diffs. */
export const PLAIN_DIFF: readonly string[] = [
  'diff',
  '--no-color',
  '--no-ext-diff',
  '--src-prefix=a/',
  '--dst-prefix=b/',
]

const LONGEST_NEW_FILE = 200_000

/** A file's staged or unstaged changes; all of an untracked file is new. A renamed one was `from` before. */
export const gitDiff = async (
  folder: string,
  file: string,
  staged: boolean,
  from = file,
): Promise<string> => {
  const top = await root(folder)
  const side = staged ? ['--cached', '--find-renames'] : []
  const diff = await beginningOf(top, [...PLAIN_DIFF, ...side, '--', literal(from), literal(file)])
  if (diff.trim()) return diff
  const isNew = await tryGit(top, ['ls-files', '--others', '--exclude-standard', '--', literal(file)])
  const text = isNew ? await onDisk(top, file) : undefined
  if (text === undefined) return ''
  if (text.includes('\0')) return '(binary file)'
  return `new file\n@@ -0,0 +1 @@\n+${cutText(text, LONGEST_NEW_FILE).replaceAll('\n', '\n+')}`
}

export const gitFileVersions = async (
  folder: string,
  file: string,
  mode: GitDiffMode,
  from = file,
): Promise<FileVersions> => {
  const top = await root(folder)
  const [original, modified = ''] = await sidesOf(top, file, mode, from)
  const binary = original.includes('\0') || modified.includes('\0')
  if (binary) return { original: '', modified: '', binary }
  const isLink = mode.kind === 'working' && entryAt(join(top, file))?.isSymbolicLink()
  return { original, modified, binary, ...(isLink && { isLink }) }
}

const STAGED = ':0'

const sidesOf = async (
  top: string,
  file: string,
  mode: GitDiffMode,
  before: string,
): Promise<[string, string | undefined]> => {
  const at = async (revision: string, path = file): Promise<string> =>
    (await tryGit(top, ['cat-file', 'blob', `${revision}:${path}`])) || submoduleAt(top, revision, path)
  switch (mode.kind) {
    case 'working': {
      const counts = (await isInConflict(top, file)) ? 'HEAD' : STAGED
      return Promise.all([at(counts), onDisk(top, file)])
    }
    case 'staged':
      return Promise.all([at('HEAD', before), at(STAGED)])
    case 'branch': {
      const { from, to } = await comparedRefs(top, mode.base, mode.head)
      // Without its branch, all of the file would read as deleted.
      if (!(await commitOf(top, to))) throw new Error(`${mode.head ?? 'The branch'} isn't there any more.`)
      const original = forkPoint(top, from, to).then(fork => at(fork, before))
      return Promise.all([original, atWork(top, mode.head, file).then(text => text ?? at(to))])
    }
    default:
      return assertNever(mode)
  }
}

/** A submodule has no text, so git's own words for its commit stand in. */
const asText = (commit: string | undefined): string => (commit ? `Subproject commit ${commit}\n` : '')

const submoduleAt = async (top: string, revision: string, path: string): Promise<string> => {
  const list =
    revision === STAGED ? ['ls-files', '--stage', '--', literal(path)] : ['ls-tree', revision, path]
  return asText(/^160000 (?:commit )?([\da-f]+)/.exec(await tryGit(top, list))?.[1])
}

/** A file of a card's branch as its checkout has it, when that isn't committed. */
const atWork = async (top: string, branch: string | undefined, file: string): Promise<string | undefined> => {
  const checkout = await checkoutOn(top, branch)
  const isEdited = checkout && (await statusEntries(checkout, { paths: [literal(file)] })).length > 0
  return isEdited ? ((await onDisk(checkout, file)) ?? '') : undefined
}

/** Then the index has both sides' versions, and none that counts. */
const isInConflict = async (top: string, file: string): Promise<boolean> =>
  Boolean(await tryGit(top, ['ls-files', '--unmerged', '--', literal(file)]))

/** A file as git would store it: of a link, where it points. Nothing outside the repository is read. */
const onDisk = async (top: string, file: string): Promise<string | undefined> => {
  try {
    const named = resolve(top, file)
    const path = join(await realpath(dirname(named)), basename(named))
    if (!isWithin(await realpath(top), path)) return undefined
    const stats = await lstat(path)
    if (stats.isSymbolicLink()) return await readlink(path)
    if (existsSync(join(path, '.git'))) return asText(await commitOf(path, 'HEAD'))
    return stats.isFile() && stats.size <= MOST_OUTPUT ? await readFile(path, 'utf8') : undefined
  } catch {
    return undefined // Mostly it was deleted.
  }
}
