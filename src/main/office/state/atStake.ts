/**
 * What an agent's commands delete, move or write over by their own words. Agents may do that without asking because a copy is
 * kept, as before an edit, and undoing the turn brings it back.
 */
import { type Dirent, lstatSync, readdirSync, statfsSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { isInSight } from '../../../shared/chat/work'
import { homeFolder } from '../../../shell/folders'
import { dataDir } from '../../files/dataDir'
import { mayBeTracked } from '../../files/gitIndex'
import { pathWithin, realPath } from '../../files/isWithin'
import { LARGEST_FILE } from '../../files/project/checkpoints'
import { namesInFolder } from '../../files/readFile'
import { hasCommand } from '../../steps/commandLine/commandText'
import { expandHome, LONGEST_PATH } from '../../steps/commandLine/paths'
import type { SimpleCommand } from '../../steps/commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../../steps/commandsOf'
import { isBuilt, isMadeByTools } from '../../steps/places/builtFiles'
import { changedPaths } from '../../steps/places/changedPaths'
import type { Ground, StepInput } from '../../steps/scene'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

/** Of one command line, which waits while the copies are made. */
const MOST_FILES = 50
const MOST_BYTES = 100 * 1024 ** 2
const MOST_NAMES = 1000
/** A disk with less room counts as full: the app saves more than these copies. */
const SPARE_BYTES = 1024 ** 2

export const atStakeMethods = {
  /** Keeps the person's files that a command line changes by its own words, before it runs. */
  keepAtStake(this: Office, turn: TurnRecord, callId: string, input: StepInput, ground: Ground): void {
    if (turn.runner) return
    try {
      const changed = ground.allowance.within(() => changedFiles(input, ground), [])
      const kept = keepable(this.ownersAmong(changed, turn))
      for (const path of kept) this.rememberOriginal(turn, path)
      if (kept.length) (turn.atStake ??= new Map()).set(callId, kept)
    } catch (error) {
      console.error("Couldn't keep copies for undo", error)
    }
  },

  /** The command has come back, or doesn't run yet. What it left alone isn't the turn's, whoever changes it from now on. */
  settleAtStake(this: Office, turn: TurnRecord, callId: string): void {
    for (const path of turn.atStake?.get(callId) ?? []) this.forgetUnchanged(turn, path)
    turn.atStake?.delete(callId)
  },

  /** The person's files that a command line deletes for good: they are too large or too many for copies, or the disk is full. */
  losesFiles(
    this: Office,
    { turn }: LiveAgent,
    input: StepInput,
    ground: Ground,
  ): readonly string[] | undefined {
    if (!turn || turn.runner || !hasCommand(input)) return undefined
    const deleted = ground.allowance.within(() => deletedFiles(input, ground), [])
    const files = this.ownersAmong(deleted, turn)
    if (!files.length) return undefined
    const kept = new Set(keepable(files, roomForCopies()))
    const lost = files
      .filter(path => !kept.has(path))
      .slice(0, MOST_FILES)
      .filter(path => !mayBeTracked(path))
    return lost.length ? lost.map(path => basename(path)) : undefined
  },

  /** Those of the person's files that are still as they were before a turn. */
  ownersAmong(this: Office, paths: readonly string[], turn: TurnRecord): readonly string[] {
    return (
      paths
        // A link in a checkout may lead to them.
        .map(path => (this.isOwnersFile(path) ? path : (realPath(path) ?? path)))
        .filter(path => turn.files.get(path) === undefined && this.isOwnersFile(path))
        // How a file was before a turn can't be seen any more once it was written since.
        .filter(path => (fileAt(path)?.ctimeMs ?? Infinity) < turn.startedAt)
    )
  },

  /**
   * Whether a file lies in the project's folder, and neither the app nor git keeps it there for itself, or is the person's
   * own elsewhere.
   */
  isOwnersFile(this: Office, path: string): boolean {
    const inProject = pathWithin(this.folder, path)
    return inProject === undefined ? isInSight(path, homeFolder()) : !inProject.startsWith('.')
  },
}

const roomForCopies = (): number => {
  const { bavail, bsize } = statfsSync(dataDir())
  return bavail * bsize - SPARE_BYTES
}

const keepable = (paths: readonly string[], room = MOST_BYTES): readonly string[] => {
  let bytes = 0
  return paths
    .filter(path => (fileAt(path)?.size ?? 0) <= LARGEST_FILE)
    .slice(0, MOST_FILES)
    .filter(path => (bytes += fileAt(path)?.size ?? 0) <= Math.min(room, MOST_BYTES))
}

/** The files that a command line deletes, moves or writes over. */
const changedFiles = (input: StepInput, ground: Ground): readonly string[] => {
  const written = commandsOf(input, ground).flatMap(command => {
    const names = changedPaths(command).flatMap(({ path, gets = [] }) => [
      path,
      ...gets.map(name => join(path, name)),
    ])
    return namedPlaces(names, command, ground).filter(fileAt).slice(0, MOST_FILES)
  })
  return unique([...deletedFiles(input, ground), ...written])
}

/** The files that are gone after a command line, with those in its folders, but for what tools make again. */
const deletedFiles = (input: StepInput, ground: Ground): readonly string[] =>
  commandsOf(input, ground).flatMap(command => {
    const changed = changedPaths(command)
    // What is moved is still there.
    if (changed.some(({ gets }) => gets)) return []
    const deleted = changed.filter(
      ({ path, removes }) => removes && !isBuilt(path, whereItRuns(command, ground)),
    )
    return namedPlaces(
      deleted.map(({ path }) => path),
      command,
      ground,
    )
      .filter(path => !isLink(path))
      .flatMap(path => (fileAt(path) ? [path] : filesBelow(path)))
  })

/** What a link leads to stays when that is deleted. */
const isLink = (path: string): boolean => {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true
  } catch {
    return false // No system has a file of such a name.
  }
}

/** The first thousand or so in a folder and below. */
const filesBelow = (folder: string): readonly string[] => {
  const files: string[] = []
  const folders = [folder]
  for (const at of folders) {
    for (const entry of entriesIn(at)) {
      if (entry.isFile()) files.push(join(at, entry.name))
      else if (entry.isDirectory() && !isMadeByTools(entry.name)) folders.push(join(at, entry.name))
    }
    if (files.length + folders.length > MOST_NAMES) break
  }
  return files
}

const entriesIn = (folder: string): readonly Dirent[] => {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // It isn't there, or can't be read.
  }
}

/** The whole paths of what a command names. */
const namedPlaces = (names: readonly string[], command: SimpleCommand, ground: Ground): readonly string[] => {
  const place = whereItRuns(command, ground)
  return unique(names)
    .slice(0, MOST_NAMES)
    .flatMap(name => placesAt(resolve(place.folder, expandHome(name, place))))
}

/** A path, or those that its last part stands for, as in "photos/*.jpg". */
const placesAt = (path: string): readonly string[] => {
  if (path.length > LONGEST_PATH) return []
  const [start = '', end, ...more] = basename(path).split('*')
  if (end === undefined) return [path]
  if (more.length) return []
  const folder = dirname(path)
  return namesInFolder(folder)
    .filter(name => name.startsWith(start) && name.endsWith(end) && name.length >= start.length + end.length)
    .map(name => join(folder, name))
}

const fileAt = (path: string) => {
  try {
    const file = statSync(path, { throwIfNoEntry: false })
    return file?.isFile() ? file : undefined
  } catch {
    return undefined // No system has a file of such a name.
  }
}
