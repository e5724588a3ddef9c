/**
 * The files in a project that decide which programs start there and what agents may do. Whoever writes them could
 * have anything run later, unasked.
 */
import { DATA_FOLDER } from '../../shared/app/brand'
import { WRITE_TOOLS } from '../../shared/permissions/tools'
import { changedPaths } from './changedPaths'
import { commandWords, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import { isInside } from './commandLine/paths'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { wholePath } from './places'
import type { Ground, StepInput } from './scene'
import { writtenFile } from './stepRisk'

/** Whether a step changes such a file, by a file tool or a command, or is too much to rule that out. */
export const changesWhatRuns = (tool: string, input: StepInput, ground: Ground): boolean =>
  ground.allowance.within(() => {
    if (WRITE_TOOLS.has(tool)) return decidesWhatRuns(wholePath(writtenFile(input), ground), ground)
    return commandsOf(input, ground).some(
      command =>
        setsGitProgram(command) ||
        writtenBy(command, whereItRuns(command, ground)).some(path => decidesWhatRuns(path, ground)),
    )
  }, true)

/** The whole paths of what a command changes. */
const writtenBy = (command: SimpleCommand, ground: Ground): readonly string[] =>
  changedPaths(command).flatMap(({ path, gets = [] }) => {
    const whole = wholePath(path, ground)
    const names = gets.length && ground.disk.isFolder(whole) ? gets : []
    return [whole, ...names.map(name => wholePath(`${path}/${name}`, ground))]
  })

const decidesWhatRuns = (path: string, { places, disk }: Ground): boolean =>
  [path, disk.followLinks(path)].some(place => {
    if (!DECIDING.test(place)) return false
    // A card's own working folder may itself lie in one of these folders.
    const roots = places.own.filter(root => isInside(place, [root], disk))
    return roots.length > 0 && roots.every(root => DECIDING.test(place.slice(root.length)))
  })

const DECIDING = new RegExp(
  `/(?:\\.mcp\\.json$|\\.(?:claude|git|husky|vscode)(?:/|$)|\\${DATA_FOLDER}/(?:settings\\.json$|agents(?:/|$)))`,
  // On some systems, names in capitals are the same files.
  'i',
)

/** Whether git is told of a program to run from now on. That is kept in one of these files too. */
const setsGitProgram = ({ words }: SimpleCommand) => {
  const [program, ...args] = commandWords(words)
  const at = gitSubcommand(args)
  return (
    programName(program) === 'git' &&
    args[at] === 'config' &&
    args.slice(at + 1, -1).some(arg => GIT_PROGRAMS.test(arg))
  )
}

const GIT_PROGRAMS =
  /^(?:core\.(?:hookspath|fsmonitor|editor|pager|sshcommand|askpass)|(?:alias|credential|filter|include|includeif|pager)\.|.*\.(?:cmd|command|driver|textconv|program)$)/i
