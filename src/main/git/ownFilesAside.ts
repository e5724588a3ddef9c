/**
 * The files that the app keeps in a project's data folder change all the time, and git won't put another commit's over
 * them. So they give way, and what is in the project's lists and notes joins what comes. Files that are new to git are kept
 * beside those that took their place.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { areTeamNotes } from '../documents/libraries'
import { appendLines } from '../files/jsonLines'
import { leaveToGit } from '../files/listFile'
import { AREA_NOTES_FOLDER, joinIntoAreaNote } from '../files/project/areaNotes'
import { boardFile } from '../files/project/boardFile'
import { sprintList } from '../files/project/sprintsFile'
import { readIfThere } from '../files/readFile'
import { patiently, placeOf } from '../files/replaceFile'
import { replaceWhole } from '../files/replaceWhole'
import { writeText } from '../files/store'
import { timeInName } from '../files/timeInName'
import { BACKUPS, keepOwnListsOut } from './excludeList'
import { git, gitEntries } from './git'
import { literal } from './names'
import { joinedList, NOTE_PATHS, OWN_LIST_PATHS } from './ownLists'

/** What git calls files that it would have to overwrite and doesn't know. */
export const NEW_FILES = 'untracked working tree files'

const IN_THE_WAY = /untracked working tree files|local changes to the following files/

type Options = {
  /** For what would write over ignored files without a word. */
  readonly atOnce?: boolean
}

/**
 * Has git bring a commit's files to a project's folder, past the data files that this computer has changed or made. The
 * agents' files may be away during the step, so it should take but a moment.
 */
export const pastOwnFiles = async <Result>(
  folder: string,
  ref: string,
  step: () => Promise<Result>,
  { atOnce = false }: Options = {},
): Promise<Result> => {
  if (!atOnce) {
    try {
      return await step()
    } catch (error) {
      if (!IN_THE_WAY.test(messageOf(error))) throw error
      return await leaveToGit(folder, async () => {
        const settle = await setAside(folder, ref)
        if (!settle) throw error
        return await step().finally(settle)
      })
    }
  }
  return await leaveToGit(folder, async () => {
    const settle = await setAside(folder, ref)
    return await step().finally(settle)
  })
}

type Settle = () => Promise<void>

const setAside = async (folder: string, ref: string): Promise<Settle | undefined> => {
  const lists = await resetLists(folder, ref)
  const files = await moveNewFiles(folder, ref)
  if (!lists && !files) return undefined
  return async () => {
    files?.()
    await lists?.()
  }
}

/**
 * Sets the tracked lists and notes that the commit has otherwise back to how git knows them. What changed in them comes
 * back afterwards.
 */
const resetLists = async (folder: string, ref: string): Promise<Settle | undefined> => {
  const differing = (...commits: readonly string[]): Promise<readonly string[]> =>
    gitEntries(folder, [
      'diff',
      '--name-only',
      '-z',
      '--no-renames',
      '--relative',
      ...commits,
      '--',
      ...OWN_LIST_PATHS,
      ...NOTE_PATHS,
    ])
  // Before the first commit there is none to compare with.
  const changed = await differing('HEAD').catch(() => [])
  const theirs = changed.length ? await differing('HEAD', ref) : []
  const paths = changed.filter(path => theirs.includes(path))
  if (!paths.length) return undefined
  const textAt = (path: string): string => textOf(join(folder, path))
  const mine = new Map(paths.map(path => [path, textAt(path)]))
  await git(folder, ['restore', '--source=HEAD', '--staged', '--worktree', '--', ...paths.map(literal)])
  const base = new Map(paths.map(path => [path, textAt(path)]))
  return async () => {
    for (const [path, own] of mine) {
      const now = textAt(path)
      if (isAreaNote(path)) {
        const place = join(folder, path)
        // On a branch that has none, git doesn't know the note. It meets its old text again on the way back.
        if (own && !existsSync(place)) writeText(startOf(place), base.get(path) ?? '')
        joinIntoAreaNote(place, own, base.get(path))
        continue
      }
      // On a branch that has none, it stays whole.
      const sides = { base: base.get(path) ?? '', mine: own, theirs: now, isTeams: areTeamNotes(folder) }
      const joined = (now && joinedList(path, sides)) || own
      // Not by the store: an open project has to take in what came.
      if (own && !Buffer.from(joined).equals(Buffer.from(now)))
        await replaceWhole(join(folder, path), part => writeFile(part, joined))
    }
  }
}

/** Moves new files into a folder beside them; nothing when there are none. Gives what is to follow once git is done, or has failed. */
const moveNewFiles = async (folder: string, ref: string): Promise<(() => void) | undefined> => {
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
  await keepOwnListsOut(folder)
  const settle = (): void => {
    const replaced = paths.filter(path => {
      const [own, place] = [join(backup, path), join(dataDir, path)]
      const isTaken = existsSync(place)
      if (!isTaken) move(own, place)
      else if (isAreaNote(path)) {
        joinIntoAreaNote(place, textOf(own), textOf(startOf(place)))
        rmSync(startOf(place), { force: true })
      }
      return isTaken
    })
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

const isAreaNote = (path: string): boolean => basename(dirname(path)) === AREA_NOTES_FOLDER

/** Where the text is kept that an area note was made from which came along to a branch without one. */
const startOf = (place: string): string =>
  join(dirname(dirname(place)), BACKUPS, AREA_NOTES_FOLDER, basename(place))

const textOf = (file: string): string => readIfThere(file) ?? ''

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
