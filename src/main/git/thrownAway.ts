/** Whether git has thrown something away that was nowhere else. */
import { agreedText } from '../files/conflictMarks'
import { contentIds } from './contentIds'
import { gitEntries, tryGit } from './git'
import { literal } from './names'

type Replaced = { readonly path: string; readonly before: Buffer; readonly now?: Buffer }

/**
 * Those of the replaced or deleted files whose content a "git clean", "restore" or "reset" took, and that no branch and no
 * stash holds. An edit or a deletion by hand is none, and what is stashed comes back only where nothing is in its way.
 * Nor is the text of a conflict, which git made itself: whoever takes one side whole, or ends the merge, is done with it.
 * `places` are where such files lie. Their paths are given from the folder.
 */
export const thrownAway = async <File extends Replaced>(
  folder: string,
  replaced: readonly File[],
  places: readonly string[],
): Promise<readonly File[]> => {
  const [staged, others] = await Promise.all([
    gitEntries(folder, ['ls-files', '-s', '-z', '--', ...places]),
    gitEntries(folder, ['ls-files', '-z', '--others', '--exclude-standard', '--', ...places]),
  ])
  const index = new Map(
    staged.map(entry => [entry.slice(entry.indexOf('\t') + 1), entry.split(' ', 2)[1] ?? '']),
  )
  const gone = replaced.filter(({ path, now }) => !now && !index.has(path))
  // A clean leaves no new file. Where there are others, somebody deleted this one, or git took back its commit.
  const dropped = others.length ? await thoseKnown(folder, gone) : new Set(gone)
  const fromGit = replaced.filter(file =>
    file.now
      ? contentIds(file.now).includes(index.get(file.path) ?? '') && !hasConflict(file.before)
      : dropped.has(file),
  )
  if (!fromGit.length) return []
  const held = await heldIn(folder, fromGit)
  return fromGit.filter(({ before }) => !contentIds(before).some(id => held.has(id)))
}

const hasConflict = (content: Buffer): boolean => {
  const text = content.toString()
  return agreedText(text) !== text
}

/** Those whose content git has seen at some time. */
const thoseKnown = async <File extends Replaced>(
  folder: string,
  files: readonly File[],
): Promise<ReadonlySet<File>> => {
  const input = files.map(({ before }) => `${contentIds(before)[0]}\n`).join('')
  const answers = input ? (await tryGit(folder, ['cat-file', '--batch-check'], { input })).split('\n') : []
  return new Set(files.filter((_, at) => answers[at]?.includes(' blob ')))
}

/** What these files ever held in a commit that a branch, a tag or a stash leads to. */
const heldIn = async (folder: string, files: readonly Replaced[]): Promise<ReadonlySet<string>> => {
  const stashes = (await tryGit(folder, ['stash', 'list', '--format=%H'])).split('\n').filter(Boolean)
  const changes = await tryGit(folder, [
    'log',
    '--all',
    '--full-history',
    '-m',
    '--format=',
    '--raw',
    '--no-abbrev',
    '--no-renames',
    ...stashes,
    '--',
    ...files.map(({ path }) => literal(path)),
  ])
  return new Set(changes.match(/\b[\da-f]{40}\b/g))
}
