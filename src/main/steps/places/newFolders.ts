/** The folders that a step has git make. What lies there comes from what git reads for it. */
import { commandWords, programName } from '../commandLine/commandWords'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../commandsOf'
import type { Ground, StepInput } from '../scene'
import { madeByGit } from './changedPaths'
import { wholePath } from './places'

/** For a clone or a further checkout. */
export const newFolders = (command: SimpleCommand, ground: Ground): readonly string[] => {
  const here = whereItRuns(command, ground)
  return madeByGit(gitArguments(command))
    .map(path => wholePath(path, here))
    .filter(path => !ground.disk.exists(path))
}

/** For further checkouts alone. */
export const newCheckouts = (input: StepInput, ground: Ground): readonly string[] =>
  commandsOf(input, ground).flatMap(command => {
    const args = gitArguments(command)
    return args[gitSubcommand(args)] === 'worktree' ? newFolders(command, ground) : []
  })

const gitArguments = ({ words }: SimpleCommand): readonly string[] => {
  const [program, ...args] = commandWords(words)
  return programName(program) === 'git' ? args : []
}
