/**
 * On a branch that has no data folder, the files that the app keeps there are new to git, which won't put another branch's
 * over them. So they give way: what is in the project's lists joins that branch's, and the files are kept beside them.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { appendLines } from '../files/jsonLines'
import { boardFile } from '../files/project/boardFile'
import { sprintList } from '../files/project/sprintsFile'
import { keepOutOfCommits } from './excludeList'
import { gitEntries } from './git'

/** What git calls files that it would have to overwrite and doesn't know. */
export const NEW_FILES = 'untracked working tree files'

/** Has git bring a commit's files to a project's folder, past new data files that this computer has of its own. */
export const pastOwnFiles = async <Result>(
  folder: string,
  ref: string,
  step: () => Promise<Result>,
): Promise<Result> => {
  try {
    return await step()
  } catch (error) {
    const settle = messageOf(error).includes(NEW_FILES) && (await setAside(folder, ref))
    if (!settle) throw error
    return await step().finally(settle)
  }
}

/** Moves them into a folder beside them; nothing when there are none. Gives what is to follow once git is done, or has failed. */
const setAside = async (folder: string, ref: string): Promise<(() => void) | undefined> => {
  const [theirs, untracked] = await Promise.all([
    gitEntries(folder, ['ls-tree', '-r', '-z', '--name-only', ref, '--', `${DATA_FOLDER}/`]),
    gitEntries(folder, ['ls-files', '-z', '--others', '--', DATA_FOLDER]),
  ])
  const known = new Set(theirs)
  const paths = untracked.filter(path => known.has(path)).map(path => path.slice(DATA_FOLDER.length + 1))
  if (!paths.length) return undefined
  const dataDir = join(folder, DATA_FOLDER)
  const backup = join(dataDir, BACKUPS, new Date().toISOString().replaceAll(/[:.]/g, '-'))
  await keepOutOfCommits(folder, [`${DATA_FOLDER}/${BACKUPS}`])
  for (const path of paths) move(join(dataDir, path), join(backup, path))
  // Known to be gone, they are no older state of what comes in their place.
  boardFile.read(folder)
  sprintList.read(folder)
  return () => {
    const replaced = paths.filter(path => existsSync(join(dataDir, path)))
    for (const path of paths) if (!replaced.includes(path)) move(join(backup, path), join(dataDir, path))
    if (replaced.includes(CHANGELOG)) addMissingLines(join(backup, CHANGELOG), join(dataDir, CHANGELOG))
    if (!replaced.length) rmSync(backup, { recursive: true })
  }
}

const BACKUPS = 'backups'
const CHANGELOG = 'changelog.jsonl'

const move = (from: string, to: string): void => {
  mkdirSync(dirname(to), { recursive: true })
  renameSync(from, to)
}

const addMissingLines = (from: string, to: string): void => {
  const [more = [], known = []] = [from, to].map(file => readFileSync(file, 'utf8').split('\n'))
  const missing = more.filter(line => line && !known.includes(line))
  if (missing.length) appendLines(to, missing)
}
