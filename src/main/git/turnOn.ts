/** Making a plain folder a repository. */
import { existsSync, realpathSync } from 'node:fs'
import { lstat, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { tooLargeForGit } from '../../shared/git/largeFiles'
import { ignoreBlock } from '../../shared/git/quietIgnores'
import { homeFolder } from '../../shell/folders'
import { readInFolder, writeInFolder } from '../files/inFolder'
import { isWithin } from '../files/isWithin'
import { isEnvFile } from './checkouts/setup'
import { keepInstalledOut, keepOutOfCommits, keepOwnListsOut } from './excludeList'
import { git, gitCommitting, gitEntries, TWO_MINUTES } from './git'
import { hasHead } from './repository'

/**
 * Leaves the folder on "main" with all but its secrets, installed packages and what is too large in a first commit. Gives the
 * paths of the latter. `ignoreMedia` is for when nobody asked: films and the like stay out whatever their size, and a failure
 * leaves no repository behind.
 */
export const turnOnGit = async (folder: string, { ignoreMedia = false } = {}): Promise<readonly string[]> => {
  const gitDir = join(folder, '.git')
  const existed = existsSync(gitDir)
  if (!existed && holdsHome(folder)) throw new Error(NOT_FOR_HOME)
  // A second click would commit whatever the person has changed since the first.
  if (existed && (await hasHead(folder))) return []
  if (ignoreMedia) appendIgnores(folder)
  try {
    await git(folder, ['init', '-b', 'main'])
    const omitted = await beforeFirstCommit(folder)
    await git(folder, ['add', '-A'], TWO_MINUTES)
    await gitCommitting(folder, ['commit', '--allow-empty', '-m', 'First commit'])
    return omitted
  } catch (error) {
    if (ignoreMedia && !existed) await rm(gitDir, { recursive: true, force: true })
    throw error
  }
}

/** The first commit would take in the person's keys and passwords, and all their other projects would lie in its repository. */
const NOT_FOR_HOME =
  'This project holds your whole home folder, with your keys and passwords, so it gets no version control. Make a project of the folder that you work in instead.'

const holdsHome = (folder: string): boolean => {
  const home = homeFolder()
  return existsSync(home) && isWithin(realpathSync(folder), realpathSync(home))
}

/** Has a new repository leave out what is nobody's work, secrets, and what is too large. Gives the paths of the latter. */
export const beforeFirstCommit = async (folder: string): Promise<readonly string[]> => {
  await keepOwnListsOut(folder)
  await keepInstalledOut(folder)
  await keepOutEnvFiles(folder)
  return keepOutLargeFiles(folder)
}

/** The app itself never writes over a file that git ignores, nor deletes it. */
const keepOutLargeFiles = async (folder: string): Promise<readonly string[]> => {
  const paths = await gitEntries(folder, ['ls-files', '-z', '--others', '--exclude-standard'])
  const files = await Promise.all(
    paths.map(async path => {
      const file = await lstat(join(folder, path)).catch(() => undefined)
      return { path, size: file?.isFile() ? file.size : 0 }
    }),
  )
  const large = tooLargeForGit(files)
  await keepOutOfCommits(folder, large)
  return large
}

/** A history goes wherever the project is pushed, and nothing can be taken out of it again. */
const keepOutEnvFiles = async (folder: string): Promise<void> => {
  const named = await gitEntries(folder, [
    'ls-files',
    '-z',
    '--others',
    '--exclude-standard',
    ':(glob)**/.env*',
  ])
  await keepOutOfCommits(
    folder,
    named.filter(path => isEnvFile(basename(path))),
  )
}

const IGNORE_FILE = '.gitignore'
const LARGEST_IGNORE_FILE = 10 * 1024 * 1024

const appendIgnores = (folder: string): void => {
  const has = (name: string): boolean => existsSync(join(folder, name))
  const existing = has(IGNORE_FILE) ? readInFolder(folder, IGNORE_FILE, LARGEST_IGNORE_FILE) : Buffer.alloc(0)
  // Where nothing builds it, "dist" is the site itself.
  const block = ignoreBlock(existing.toString(), has('dist') && !has('package.json') ? ['dist/'] : [])
  if (block) writeInFolder(folder, IGNORE_FILE, Buffer.concat([existing, Buffer.from(block)]))
}
