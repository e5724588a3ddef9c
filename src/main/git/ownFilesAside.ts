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
import { patiently, placeOf } from '../files/replaceFile'
import { timeInName } from '../files/timeInName'
import { keepOutOfCommits } from './excludeList'
import { gitEntries } from './git'

/** What git calls files that it would have to overwrite and doesn't know. */
export const NEW_FILES = 'untracked working tree files'

/**
 * Has git bring a commit's files to a project's folder, past new data files that this computer has of its own. `again` is
 * the second try: the agents' files may be away during it, so it should take but a moment.
 */
export const pastOwnFiles = async <Result>(
  folder: string,
  ref: string,
  step: () => Promise<Result>,
  again = step,
): Promise<Result> => {
  try {
    return await step()
  } catch (error) {
    const settle = messageOf(error).includes(NEW_FILES) && (await setAside(folder, ref))
    if (!settle) throw error
    return await again().finally(settle)
  }
}

/** Moves them into a folder beside them; nothing when there are none. Gives what is to follow once git is done, or has failed. */
const setAside = async (folder: string, ref: string): Promise<(() => void) | undefined> => {
  const [theirs, untracked] = await Promise.all([
    // A clone of one branch keeps no copies of the others.
    gitEntries(folder, ['ls-tree', '-r', '-z', '--name-only', ref, '--', `${DATA_FOLDER}/`]).catch(() => []),
    gitEntries(folder, ['ls-files', '-z', '--others', '--', DATA_FOLDER]),
  ])
  const known = new Set(theirs)
  const paths = untracked.filter(path => known.has(path)).map(path => path.slice(DATA_FOLDER.length + 1))
  if (!paths.length) return undefined
  const dataDir = join(folder, DATA_FOLDER)
  const backup = join(dataDir, BACKUPS, timeInName())
  await keepOutOfCommits(folder, [`${DATA_FOLDER}/${BACKUPS}`])
  const settle = (): void => {
    const replaced = paths.filter(path => existsSync(join(dataDir, path)))
    for (const path of paths) if (!replaced.includes(path)) move(join(backup, path), join(dataDir, path))
    if (existsSync(join(backup, CHANGELOG)))
      addMissingLines(join(backup, CHANGELOG), join(dataDir, CHANGELOG))
    if (!replaced.length) rmSync(backup, { recursive: true })
  }
  try {
    for (const path of paths) move(join(dataDir, path), join(backup, path))
  } catch (error) {
    // Another program may hold one of them. Then all stay, and the person hears from git what is in the way.
    console.error(`Couldn't move the new files in ${dataDir}`, error)
    settle()
    return undefined
  }
  // Known to be gone, they are no older state of what comes in their place.
  for (const list of [boardFile, sprintList]) if (!existsSync(list.path(folder))) list.read(folder)
  return settle
}

const BACKUPS = 'backups'
const CHANGELOG = 'changelog.jsonl'

const move = (from: string, to: string): void => {
  mkdirSync(dirname(to), { recursive: true })
  patiently(() => renameSync(from, to))
}

const addMissingLines = (from: string, to: string): void => {
  try {
    // What a teammate's branch brings may be a link that leads out of the project.
    const { path } = placeOf(to)
    const known = new Set(linesOf(path))
    const missing = linesOf(from).filter(line => line && !known.has(line))
    if (missing.length) appendLines(path, missing)
  } catch (error) {
    console.error(`Couldn't add what ${from} has to ${to}`, error)
  }
}

/** Git may have given the file other line ends. */
const linesOf = (file: string): readonly string[] => readFileSync(file, 'utf8').split(/\r?\n/)
