/** What the person does with changed files: stage, discard and commit them. Paths are from the repository's top. */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isWithin } from '../files/isWithin'
import { entryAt } from '../files/placeInFolder'
import { keepOwnListsOut } from './excludeList'
import { git, type GitOptions, tryGit, TWO_MINUTES, WITH_HOOKS } from './git'
import { literal } from './names'
import { commitOf, hasHead, root } from './repository'
import { isAnnounced, isStaged, isUntracked, statusEntries, trackedWithoutConflict } from './status'
import { beforeFirstCommit } from './turnOn'

/** Gives the paths of the files that are too large for a commit, and are left out of every one. */
export const gitInit = async (folder: string): Promise<readonly string[]> => {
  await git(folder, ['init'])
  return beforeFirstCommit(folder)
}

export const gitStage = async (folder: string, paths: readonly string[]): Promise<void> => {
  if (!paths.length) return
  const top = await root(folder)
  await stage(args => onPaths(top, args, paths, TWO_MINUTES))
}

export const stageAll = async (folder: string): Promise<void> => {
  // The repository may be younger than the project's opening.
  await keepOwnListsOut(folder)
  await stage(args => git(folder, args, TWO_MINUTES))
}

/** In a sparse checkout git leaves out new files beyond its part, and fails, unless it is told to take them. */
const stage = async (run: (args: readonly string[]) => Promise<string>): Promise<void> => {
  const add = ['add', '-A']
  await run(add).catch((error: unknown) => {
    if (!String(error).includes('sparse-checkout')) throw error
    return run([...add, '--sparse'])
  })
}

export const gitUnstage = async (folder: string, paths: readonly string[]): Promise<void> => {
  if (!paths.length) return
  const top = await root(folder)
  // Without "-f", git keeps a file staged that has changed again since. Either way it stays on disk.
  await onPaths(
    top,
    (await hasHead(top)) ? ['restore', '--staged'] : ['rm', '--cached', '-r', '-q', '-f'],
    paths,
  )
}

/** Puts tracked files back as they are staged, and deletes untracked ones. It asks nobody. */
export const gitDiscard = async (folder: string, paths: readonly string[]): Promise<void> => {
  const top = await root(folder)
  const entries = await statusEntries(top)
  const announced = new Set(entries.filter(isAnnounced).map(entry => entry.path))
  const added = new Set([...announced, ...entries.filter(isUntracked).map(entry => entry.path)])
  const inside = paths.filter(path => isWithin(top, resolve(top, path)))
  const repository = inside.find(path => added.has(path) && path.endsWith('/'))
  if (repository) throw new Error(`${repository} is a repository of its own, so nothing was discarded.`)
  const tracked = inside.filter(path => !added.has(path))
  const folders = tracked.filter(path => entryAt(join(top, path))?.isDirectory())
  const kept = [...added].find(
    path => folders.some(folder => path.startsWith(`${folder}/`)) && !inside.includes(path),
  )
  // Git would delete it with the folder that has taken the file's place.
  if (kept) throw new Error(`${kept} is in the way, so nothing was discarded.`)
  if (tracked.length) await onPaths(top, ['restore', '--worktree'], tracked, TWO_MINUTES)
  for (const path of inside) if (added.has(path) && entryAt(join(top, path))) await rm(join(top, path))
  await gitUnstage(
    top,
    inside.filter(path => announced.has(path)),
  )
  const submodule = folders.find(path => existsSync(join(top, path, '.git')))
  if (submodule) throw new Error(`${submodule} is a repository of its own, so it stays as it is.`)
}

/** Takes one hunk back out of a file; the patch is the file's diff header and that hunk. */
export const gitDiscardHunk = async (folder: string, patch: string): Promise<void> => {
  const input = patch.endsWith('\n') ? patch : `${patch}\n`
  await git(await root(folder), ['apply', '-R', '--recount', '--whitespace=nowarn'], { input })
}

/** Commits everything, and gives git's output. */
export const gitCommit = async (folder: string, message: string): Promise<string> => {
  await trackedWithoutConflict(folder)
  return commitAll(folder, message)
}

/** Commits what is staged, or everything when nothing is, unless it is said which of them was `meant`. */
export const gitCommitStaged = async (
  folder: string,
  message: string,
  meant?: 'staged' | 'all',
): Promise<string> => {
  const top = await root(folder)
  const hasStaged = (await trackedWithoutConflict(top)).some(isStaged)
  if (meant === 'staged' && !hasStaged)
    throw new Error('Nothing is staged any more, so nothing was committed.')
  return (meant ?? (hasStaged ? 'staged' : 'all')) === 'staged'
    ? commit(top, message)
    : commitAll(top, message)
}

/** When a hook refuses, what was staged is as before: the person mends a file, and means that one by the next commit. */
const commitAll = async (folder: string, message: string): Promise<string> => {
  const [staged, head] = await Promise.all([git(folder, ['write-tree']), commitOf(folder, 'HEAD')])
  await stageAll(folder)
  try {
    return await commit(folder, message)
  } catch (error) {
    // One that took too long may have made the commit.
    if ((await commitOf(folder, 'HEAD')) === head) await tryGit(folder, ['read-tree', '-m', staged.trim()])
    throw error
  }
}

const commit = (folder: string, message: string): Promise<string> =>
  git(folder, ['commit', '-m', message], WITH_HOOKS)

/** The paths go in on standard input, since a command line holds only so many. */
const onPaths = (
  top: string,
  args: readonly string[],
  paths: readonly string[],
  options?: GitOptions,
): Promise<string> =>
  git(top, [...args, '--pathspec-from-file=-', '--pathspec-file-nul'], {
    ...options,
    input: paths.map(literal).join('\0'),
  })
