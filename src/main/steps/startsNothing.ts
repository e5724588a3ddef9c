import { dirname } from 'node:path'
import { commandWords, programName } from './commandLine/commandWords'
import { isInside } from './commandLine/paths'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { filesBefore, writesOf } from './lineFiles'
import { wholePath } from './places/places'
import { launched } from './programs/launchers'
import { programArguments, valuesOf } from './programs/programArguments'
import { programsOf } from './programs/programsOf'
import { changesNothing } from './readOnlyCommand'
import type { Ground, StepInput, StepScene } from './scene'

/**
 * Whether a step's command line only looks at files, or moves and removes them. Any other may start what lies in the
 * folder: by its name, as its settings or as a module.
 */
export const startsNothing = (input: StepInput, ground: Ground): boolean =>
  ground.allowance.within(() => !commandsOf(input, ground).some(mayStart), false)

const mayStart = (command: SimpleCommand): boolean =>
  !changesNothing({ ...command, redirects: [] }) &&
  (command.unreadable !== undefined || !MOVES.test(command.words[0] ?? ''))

const MOVES = /^(?:mkdir|touch|cp|mv|rm|rmdir|chmod)$/

/**
 * The places whose programs a step may start: the folders in which its commands run, and what they name as a program in
 * the working folders and those for temporary files. Elsewhere, installed tools have their repositories too.
 */
export const startsIn = (input: StepInput, scene: StepScene): readonly string[] => {
  const places = new Set<string>()
  const find = () => {
    const commands = commandsOf(input, scene)
    const writes = writesOf(commands, scene)
    commands.forEach((command, at) => {
      if (!mayStart(command)) return
      const here = whereItRuns(command, scene)
      places.add(here.folder)
      if (command.unreadable !== undefined) return
      const programs = programsOf(command, filesBefore(writes, at, { scene: here, outer: undefined }))
      const named = [...foldersGiven(command), ...programs.flatMap(each => ('file' in each ? each.file : []))]
      for (const place of named.map(path => wholePath(path, here)))
        if (isInside(place, scene.places.writable, scene.disk)) places.add(folderOf(place, scene))
    })
  }
  scene.allowance.within(find, undefined)
  return [...places]
}

/** Where a program really lies, or the folder itself. */
const folderOf = (place: string, { disk }: StepScene) => {
  const real = disk.followLinks(place)
  return disk.isFolder(real) ? real : dirname(real)
}

/** The folders in which a build tool is told to work. */
const foldersGiven = ({ words }: SimpleCommand): readonly string[] => {
  const [first, ...args] = launched(commandWords(words))
  return BUILDS.test(programName(first))
    ? valuesOf(programArguments(args, 'C:', FOLDER_OPTIONS), 'C', ...FOLDER_OPTIONS)
    : []
}

const BUILDS = /^(?:g?make|just|ninja|npm|pnpm|yarn|bun|go|cargo|uv|poetry)$/
const FOLDER_OPTIONS = ['directory', 'prefix', 'dir', 'cwd']
