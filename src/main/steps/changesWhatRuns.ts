/**
 * The files in a project that decide which programs start there and what agents may do. Whoever writes them could
 * have anything run later, unasked.
 */
import { DATA_FOLDER } from '../../shared/brand'
import { allCommands } from '../../shared/shell/allCommands'
import { commandText } from '../../shared/shell/commandText'
import { commandWords, programName } from '../../shared/shell/commandWords'
import { gitSubcommand } from '../../shared/shell/gitSubcommand'
import type { SimpleCommand } from '../../shared/shell/shellCommands'
import { WRITE_TOOLS } from '../../shared/tools'
import { changedPaths } from './changedPaths'
import { followLinks, type Ground, wholePath } from './places'
import { writtenFile } from './stepRisk'
import { withVariables } from './withVariables'

/** Whether a step changes such a file, by a file tool or a command. */
export const changesWhatRuns = (
  tool: string,
  input: Readonly<Record<string, unknown>>,
  ground: Ground,
): boolean => {
  if (WRITE_TOOLS.has(tool)) return decidesWhatRuns(writtenFile(input), ground)
  return withVariables(allCommands(commandText(input.command) ?? '', ground)).some(command => {
    const here = { ...ground, folder: command.cwd ?? ground.folder }
    return setsGitProgram(command) || writtenBy(command, here).some(path => decidesWhatRuns(path, here))
  })
}

const writtenBy = (command: SimpleCommand, ground: Ground): readonly string[] =>
  changedPaths(command).flatMap(({ path, gets = [] }) => {
    const whole = wholePath(path, ground)
    return gets.length && ground.disk.isFolder(whole)
      ? [whole, ...gets.map(name => `${whole}/${name}`)]
      : whole
  })

const decidesWhatRuns = (path: string, ground: Ground): boolean => {
  if (ground.disk.isSpent()) return true
  const whole = wholePath(path, ground)
  const places = [
    [whole, ground.roots],
    [followLinks(whole, ground.disk), ground.roots.map(root => followLinks(root, ground.disk))],
  ] as const
  return places.some(([place, roots]) => {
    // A card's own working folder may itself lie in one of these folders.
    const inRoots = roots.filter(root => place.startsWith(`${root}/`)).map(root => place.slice(root.length))
    const shortest = inRoots.toSorted((a, b) => a.length - b.length)[0]
    return shortest !== undefined && DECIDING.test(shortest)
  })
}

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
