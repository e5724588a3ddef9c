/** Joining two states of the lists that the app keeps in a project's data folder, where a repository tracks them. */
import { writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Timestamp } from '../../shared/basics/timestamp'
import { AREA_NOTES_FOLDER } from '../files/project/areaNotes'
import { boardFile } from '../files/project/boardFile'
import { joinedNote, type Sides } from '../files/project/noteFiles'
import { sprintList } from '../files/project/sprintsFile'
import { replaceWhole } from '../files/replaceWhole'
import { OWN_LISTS } from './excludeList'
import { git, gitEntries, tryGit } from './git'
import { literal } from './names'

/**
 * A list with the changes of both sides; of a record that both changed, the newer. Of a note, both sides' words. Nothing
 * where one of them can't be read whole.
 */
export const joinedList = (path: string, sides: Sides): string | Uint8Array | undefined => {
  switch (OWN_LISTS.find(name => name === basename(path))) {
    case 'board.json':
      return boardFile.joinedText(sides)
    case 'sprints.json':
      return sprintList.joinedText(sides)
    case 'changelog.jsonl':
      return withMissingLines(sides)
    case 'claims.json':
      return sides.mine // It says what runs on this computer.
    case undefined:
      return basename(dirname(path)) === NOTES ? joinedNote(sides) : undefined
  }
}

const NOTES = 'notes'

/** The notes of the project in a folder, and its agents'. A team's change on all its computers, whoever commits them. */
export const NOTE_PATHS = [NOTES, AREA_NOTES_FOLDER].map(name => literal(`${DATA_FOLDER}/${name}`))

/** The lists of the project in a folder, as git is asked for them there. */
export const OWN_LIST_PATHS = OWN_LISTS.map(name => literal(`${DATA_FOLDER}/${name}`))

/** Whether a repository has any of them. Where git can't tell, it may. */
export const tracksOwnLists = async (folder: string): Promise<boolean> => {
  const found = gitEntries(folder, ['ls-files', '-z', '--', ...OWN_LIST_PATHS])
  return (await found.catch(() => OWN_LIST_PATHS)).length > 0
}

/** When the newest stash was made that set any of them back, or took them away; 0 when there is none. */
export const lastStashOfLists = async (folder: string): Promise<Timestamp> => {
  const newest = ['log', '--first-parent', '-m', '--format=%ct', '--max-count=1']
  const found = await Promise.all([
    tryGit(folder, [...newest, '--walk-reflogs', 'refs/stash', '--', ...OWN_LIST_PATHS]),
    // "git stash --all" keeps what isn't tracked in a commit of its own.
    tryGit(folder, [...newest, 'refs/stash^3', '--', ...OWN_LIST_PATHS]),
  ])
  return Math.max(...found.map(Number)) * 1000
}

/** Git may have given one side other line ends. */
const withMissingLines = ({ mine, theirs }: Sides): string => {
  const known = new Set(theirs.split(/\r?\n/))
  const missing = mine.split(/\r?\n/).filter(line => !known.has(line))
  const end = theirs && !theirs.endsWith('\n') ? '\n' : ''
  return missing.length ? `${theirs}${end}${missing.join('\n')}\n` : theirs
}

/** What a file was before the two sides of a conflict, and what each has made of it; empty texts where there is none. */
export const conflictStages = async (folder: string, path: string): Promise<Sides> => {
  const stage = (number: number): Promise<string> => tryGit(folder, ['show', `:${number}:./${path}`])
  const [base, mine, theirs] = await Promise.all([stage(1), stage(2), stage(3)])
  return { base, mine, theirs }
}

/** Ends a merge's conflicts when they are in these lists alone. Gives whether it did. */
export const settleOwnConflicts = async (checkout: string): Promise<boolean> => {
  const paths = await gitEntries(checkout, ['diff', '--name-only', '--diff-filter=U', '-z'])
  if (!paths.length || !paths.every(isOwnList)) return false
  for (const path of paths) {
    const { base, mine, theirs } = await conflictStages(checkout, path)
    // Where one side has stopped tracking it, the other's stays as it is.
    const joined = mine && theirs ? joinedList(path, { base, mine, theirs }) : mine || theirs
    if (joined === undefined) return false
    await replaceWhole(join(checkout, path), part => writeFile(part, joined))
    // The repository's own list of ignored files has it.
    await git(checkout, ['add', '--force', '--', literal(path)])
  }
  return true
}

const isOwnList = (path: string): boolean =>
  OWN_LISTS.some(name => `/${path}`.endsWith(`/${DATA_FOLDER}/${name}`))
