/**
 * What an agent's commands may write over. A photo or a spreadsheet is only ever changed by a program, and git has nothing of
 * it where nobody commits: so a copy is kept, as before an edit, and the turn can be undone.
 */
import { statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { pathWithin } from '../../files/isWithin'
import { textIn } from '../../files/project/checkpoints'
import { namesInFolder } from '../../files/readFile'
import { expandHome, LONGEST_PATH } from '../../steps/commandLine/paths'
import type { SimpleCommand } from '../../steps/commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../../steps/commandsOf'
import { changedPaths } from '../../steps/places/changedPaths'
import { changesNothing } from '../../steps/readOnlyCommand'
import type { Ground, StepInput } from '../../steps/scene'
import type { TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

/** Of one command line, which waits while the copies are made. */
const MOST_FILES = 50
const MOST_BYTES = 100 * 1024 ** 2
const MOST_NAMES = 1000

export const atStakeMethods = {
  /** Keeps the files of the project that a command line may change, before it runs. */
  keepAtStake(this: Office, turn: TurnRecord, callId: string, input: StepInput, ground: Ground): void {
    if (turn.runner) return
    try {
      let bytes = 0
      const kept = ground.allowance
        .within(() => filesAtStake(input, ground), [])
        .filter(path => !turn.files.has(path) && this.isOwnersFile(path))
        // How a file was before a turn can't be seen any more once it was written since.
        .filter(path => (fileAt(path)?.ctimeMs ?? Infinity) < turn.startedAt)
        .slice(0, MOST_FILES)
        .filter(path => (bytes += fileAt(path)?.size ?? 0) <= MOST_BYTES)
      for (const path of kept) this.rememberOriginal(turn, path)
      if (kept.length) (turn.atStake ??= new Map()).set(callId, kept)
    } catch (error) {
      console.error("Couldn't keep copies for undo", error)
    }
  },

  /** The command has come back, or doesn't run yet. What it left alone isn't the turn's, whoever changes it from now on. */
  settleAtStake(this: Office, turn: TurnRecord, callId: string): void {
    for (const path of turn.atStake?.get(callId) ?? []) {
      this.forgetUnchanged(turn, path)
      this.noteEdit(turn, path)
    }
    turn.atStake?.delete(callId)
  },

  /** Whether a file lies in the project's folder, and neither the app nor git keeps it there for itself. */
  isOwnersFile(this: Office, path: string): boolean {
    return pathWithin(this.folder, path)?.startsWith('.') === false
  },
}

/**
 * The files that a command line writes or takes away, and those that are no text and that it names: in its words, in code
 * among them, or in a script that it runs.
 */
const filesAtStake = (input: StepInput, ground: Ground): readonly string[] =>
  unique(
    commandsOf(input, ground)
      .filter(mayChange)
      .flatMap(command => {
        const place = whereItRuns(command, ground)
        const found = (names: readonly string[]): readonly string[] =>
          unique(names)
            .slice(0, MOST_NAMES)
            .flatMap(name => filesAt(resolve(place.folder, expandHome(name, place))))
            .slice(0, MOST_FILES)
        const written = changedPaths(command).flatMap(({ path, gets = [] }) => [
          path,
          ...gets.map(name => join(path, name)),
        ])
        const named = found(namesIn(command))
        const texts = named.map(path => textIn(path))
        const inScripts = found(texts.flatMap((text = '') => quotedIn(text)))
        return [
          ...found(written),
          ...named.filter((_, at) => texts[at] === undefined),
          ...inScripts.filter(path => textIn(path) === undefined),
        ]
      }),
  )

/** What only looks at files can't lose any, but for the list of a loop, whose commands name only its variable. */
const mayChange = (command: SimpleCommand): boolean => command.sets !== undefined || !changesNothing(command)

const namesIn = ({ words, heredoc = '' }: SimpleCommand): readonly string[] => [
  ...words,
  ...[...words, heredoc].flatMap(quotedIn),
]

/** What stands in quotes in some code, where it may be a file's name. */
const quotedIn = (code: string): readonly string[] =>
  Array.from(code.matchAll(/(["'])([^"'\n]{1,255})\1/g), ([, , quoted = '']) => quoted)

/** The file at a path, or those that its last part stands for, as in "photos/*.jpg". */
const filesAt = (path: string): readonly string[] => {
  if (path.length > LONGEST_PATH) return []
  const [start = '', end, ...more] = basename(path).split('*')
  if (end === undefined) return fileAt(path) ? [path] : []
  if (more.length) return []
  const folder = dirname(path)
  return namesInFolder(folder)
    .filter(name => name.startsWith(start) && name.endsWith(end) && name.length >= start.length + end.length)
    .map(name => join(folder, name))
    .filter(fileAt)
}

const fileAt = (path: string) => {
  try {
    const file = statSync(path, { throwIfNoEntry: false })
    return file?.isFile() ? file : undefined
  } catch {
    return undefined // No system has a file of such a name.
  }
}
