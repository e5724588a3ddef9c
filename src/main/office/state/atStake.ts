/**
 * What an agent's commands may write over. A photo or a spreadsheet is only ever changed by a program, and git has nothing of
 * it where nobody commits: so a copy is kept, as before an edit, and the turn can be undone.
 */
import { type Dirent, lstatSync, readdirSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { isInSight } from '../../../shared/chat/work'
import { homeFolder } from '../../../shell/folders'
import { writeEditorFile } from '../../files/editorFiles'
import { mayBeTracked } from '../../files/gitIndex'
import { isWithin, pathWithin } from '../../files/isWithin'
import { LARGEST_FILE, textIn } from '../../files/project/checkpoints'
import { namesInFolder } from '../../files/readFile'
import { fileMark } from '../../files/replaceFile'
import { hasCommand } from '../../steps/commandLine/commandText'
import { commandWords, programName } from '../../steps/commandLine/commandWords'
import { expandHome, LONGEST_PATH } from '../../steps/commandLine/paths'
import type { SimpleCommand } from '../../steps/commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../../steps/commandsOf'
import { isBuilt, isMadeByTools } from '../../steps/places/builtFiles'
import { changedPaths } from '../../steps/places/changedPaths'
import { changesNothing, readOnlyCommand } from '../../steps/readOnlyCommand'
import type { Ground, StepInput } from '../../steps/scene'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

export type AtStake = {
  /** The files that were kept for it. */
  readonly kept: readonly string[]
  /** Since when it runs, if it does more than look at things: any program may write in the turn's files. */
  readonly writesSince: Timestamp | undefined
  /** The files and folders that it may well write in, going by its words. */
  readonly places: readonly string[]
  /** What tells the files that the turn has changed so far, or that were kept, from all others wherever they are. */
  readonly marks: ReadonlyMap<string, string>
  /** Where it moves files to, by their old paths. */
  readonly goTo: ReadonlyMap<string, readonly string[]>
}

/** Of one command line, which waits while the copies are made. */
const MOST_FILES = 50
const MOST_BYTES = 100 * 1024 ** 2
const MOST_NAMES = 1000

/** While a command runs for longer than this, the person may well write in the same files as it does. */
const BRIEF_MS = 5000

export const atStakeMethods = {
  /** Keeps the person's files that a command line may change, before it runs. */
  keepAtStake(this: Office, turn: TurnRecord, callId: string, input: StepInput, ground: Ground): void {
    if (turn.runner) return
    try {
      const { files, places } = ground.allowance.within(() => reachOf(input, ground), NOWHERE)
      const kept = keepable(this.ownersAmong(files, turn))
      for (const path of turn.left?.keys() ?? []) this.takeInOthers(turn, path)
      for (const path of kept) this.rememberOriginal(turn, path)
      const marks = new Map(
        [...turn.files].flatMap(([path, existed]) => {
          const mark = existed === undefined ? undefined : markOf(path)
          return mark === undefined ? [] : [[path, mark] as const]
        }),
      )
      const goTo = ground.allowance.within(() => newPlaces(input, ground), new Map())
      const writesSince = readOnlyCommand(input, ground) ? undefined : Date.now()
      if (kept.length || marks.size)
        (turn.atStake ??= new Map()).set(callId, { kept, writesSince, places, marks, goTo })
    } catch (error) {
      console.error("Couldn't keep copies for undo", error)
    }
  },

  /**
   * The command has come back, or doesn't run yet. What it left alone isn't the turn's, whoever changes it from now on. What
   * changed in the turn's files while it ran is the turn's, unless it only looks at things, and maybe others' as well.
   */
  settleAtStake(this: Office, turn: TurnRecord, callId: string): void {
    const atStake = turn.atStake?.get(callId)
    if (!atStake) return
    turn.atStake?.delete(callId)
    const gone = [...atStake.marks.keys()].filter(path => !fileAt(path))
    const mixed = gone.filter(path => turn.mixed?.has(path))
    for (const path of placesNow(gone, atStake, turn.cwd)) {
      this.noteMade(turn, path)
      this.noteEdit(turn, path)
    }
    for (const path of placesNow(mixed, atStake, turn.cwd)) turn.mixed?.add(path)
    for (const path of [...atStake.kept, ...gone]) this.forgetUnchanged(turn, path)
    const { writesSince } = atStake
    const written = writesSince === undefined ? [] : writtenSinceEdits(turn)
    for (const path of unique([...atStake.kept, ...gone, ...written])) this.noteEdit(turn, path)
    const changed = [...atStake.kept.filter(path => turn.files.has(path)), ...written]
    for (const path of changed) if (mayBeOthers(path, atStake)) (turn.mixed ??= new Set()).add(path)
  },

  /** Saves a file as the person has edited it in the app. Gives the time it was changed at. */
  saveFile(this: Office, file: string, content: string, readAt?: number): Promise<number> {
    return writeEditorFile(this.folder, file, content, readAt, (path, replace) =>
      this.writeAmidTurns([path], replace),
    )
  },

  /**
   * Writes files for anybody but the running turn of the agent `by`. What the turns that run have changed there up to now is
   * theirs, also by a command that isn't over, and what is written now isn't.
   */
  writeAmidTurns(this: Office, paths: readonly string[], write: () => void, by?: string): void {
    const shared = [...this.agents.values()].flatMap(({ info, turn }) =>
      turn && info.id !== by
        ? paths.filter(path => turn.files.get(path) !== undefined).map(path => ({ turn, path }))
        : [],
    )
    for (const { turn, path } of shared) this.takeInCommands(turn, path)
    write()
    for (const { turn, path } of shared) {
      try {
        this.takeInOthers(turn, path)
      } catch (error) {
        console.error("Couldn't keep a copy for undo", error)
        // It is written all the same, and undoing the turn asks first.
        ;(turn.mixed ??= new Set()).add(path)
      }
    }
  },

  /** Takes in as a turn's own what its edit or its commands that aren't over have changed in a file so far. */
  takeInCommands(this: Office, turn: TurnRecord, path: string): void {
    const left = turn.left?.get(path)
    const writing = [...(turn.atStake?.values() ?? [])].filter(({ writesSince }) => writesSince !== undefined)
    if (left && (!writing.length || left.mark === fileMark(path))) return
    this.noteEdit(turn, path)
    if (left && writing.some(atStake => mayBeOthers(path, atStake))) (turn.mixed ??= new Set()).add(path)
  },

  /** The person's files that a command line deletes for good: they are too large for copies, or too many. */
  losesFiles(
    this: Office,
    { turn }: LiveAgent,
    input: StepInput,
    ground: Ground,
  ): readonly string[] | undefined {
    if (!turn || turn.runner || !hasCommand(input)) return undefined
    const deleted = ground.allowance.within(() => deletedFiles(input, ground), [])
    const files = this.ownersAmong(deleted, turn)
    const kept = new Set(keepable(files))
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

/** A turn's files that are otherwise than its edits have left them. */
const writtenSinceEdits = ({ left }: TurnRecord): readonly string[] =>
  [...(left ?? [])].flatMap(([path, { mark }]) => (mark === fileMark(path) ? [] : path))

/** Whether others may have written in a file that has changed since a command began. */
const mayBeOthers = (path: string, { writesSince, places }: AtStake): boolean =>
  writesSince !== undefined &&
  (Date.now() - writesSince > BRIEF_MS || !places.some(place => isWithin(place, path))) &&
  textIn(path) !== undefined

const keepable = (paths: readonly string[]): readonly string[] => {
  let bytes = 0
  return paths
    .filter(path => (fileAt(path)?.size ?? 0) <= LARGEST_FILE)
    .slice(0, MOST_FILES)
    .filter(path => (bytes += fileAt(path)?.size ?? 0) <= MOST_BYTES)
}

type Reach = {
  /**
   * The files that a command line writes or takes away, and those that are no text and that it names: in its words, in code
   * among them, or in a script that it runs.
   */
  readonly files: readonly string[]
  /** All places that it names so, folders as well, but for what git only adds or commits. */
  readonly places: readonly string[]
}

const NOWHERE: Reach = { files: [], places: [] }

const reachOf = (input: StepInput, ground: Ground): Reach => {
  const deleted = deletedFiles(input, ground)
  const reaches = commandsOf(input, ground)
    .filter(mayChange)
    .map((command): Reach => {
      const placesOf = (names: readonly string[]): readonly string[] => namedPlaces(names, command, ground)
      const found = (names: readonly string[]): readonly string[] =>
        placesOf(names).filter(fileAt).slice(0, MOST_FILES)
      const written = changedPaths(command).flatMap(({ path, gets = [] }) => [
        path,
        ...gets.map(name => join(path, name)),
      ])
      const named = found(namesIn(command))
      const texts = named.map(path => textIn(path))
      const inScripts = found(texts.flatMap((text = '') => quotedIn(text)))
      const isGit = programName(commandWords(command.words)[0]) === 'git'
      return {
        files: [
          ...found(written),
          ...named.filter((_, at) => texts[at] === undefined),
          ...inScripts.filter(path => textIn(path) === undefined),
        ],
        places: [
          ...placesOf(written),
          ...(isGit ? [] : [...named, ...inScripts, ...placesOf(argumentsOf(command))]),
        ],
      }
    })
  const files = unique([...deleted, ...reaches.flatMap(reach => reach.files)])
  return { files, places: unique([...files, ...reaches.flatMap(({ places }) => places)]) }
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

/** Where a command line moves single files to, by their old paths: into a folder of that name, or to that name. */
const newPlaces = (input: StepInput, ground: Ground): AtStake['goTo'] =>
  new Map(
    commandsOf(input, ground).flatMap(command => {
      const changed = changedPaths(command)
      const target = changed.find(({ gets }) => gets)
      const place = whereItRuns(command, ground)
      const whole = (path: string): string => resolve(place.folder, expandHome(path, place))
      return changed.flatMap(({ path, removes }) => {
        if (!removes || !target) return []
        const to = [target.path, join(target.path, basename(path))].map(whole)
        return [[whole(path), to.filter(one => !fileAt(one))] as const]
      })
    }),
  )

/** Where files are now that a command has taken from their places, by whichever program it did so. */
const placesNow = (gone: readonly string[], { marks, goTo }: AtStake, folder: string): readonly string[] => {
  if (!gone.length) return []
  const sought = new Set(gone.map(path => marks.get(path)))
  const named = gone.flatMap(path => goTo.get(path) ?? [])
  const folders = unique([...[...gone, ...named].map(path => dirname(path)), folder]).slice(0, MOST_FILES)
  const found = folders.flatMap(filesBelow).filter(path => sought.has(markOf(path) ?? ''))
  // What is changed in the same command line looks like another file.
  return unique([...named.filter(fileAt), ...found])
}

/** What stays the same of a file when it is moved; nothing for a link, or where it has a second name already. */
const markOf = (path: string): string | undefined => {
  try {
    const file = lstatSync(path, { bigint: true, throwIfNoEntry: false })
    return file?.isFile() && file.nlink === 1n
      ? [file.dev, file.ino, file.size, file.mtimeNs].join()
      : undefined
  } catch {
    return undefined // No system has a file of such a name.
  }
}

/** What a link leads to stays when that is deleted. */
const isLink = (path: string): boolean => {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true
  } catch {
    return false // No system has a file of such a name.
  }
}

/** The first thousand or so in a folder and below. */
export const filesBelow = (folder: string): readonly string[] => {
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

/** What only looks at files can't lose any, but for the list of a loop, whose commands name only its variable. */
const mayChange = (command: SimpleCommand): boolean => command.sets !== undefined || !changesNothing(command)

const namesIn = ({ words, heredoc = '' }: SimpleCommand): readonly string[] => [
  ...words,
  ...[...words, heredoc].flatMap(quotedIn),
]

/**
 * What a command is given to work on, also by those before it, as in "grep -l … src | xargs sed -i …". All below a folder is
 * that folder.
 */
const argumentsOf = (command: SimpleCommand): readonly string[] =>
  [command, ...(command.piped ?? [])].flatMap(({ words }) =>
    words
      .slice(1)
      .filter(Boolean)
      .map(word => word.replace(/(?:^|\/)\*\*.*/, '')),
  )

/** What stands in quotes in some code, where it may be a file's name. */
const quotedIn = (code: string): readonly string[] =>
  Array.from(code.matchAll(/(["'])([^"'\n]{1,255})\1/g), ([, , quoted = '']) => quoted)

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
