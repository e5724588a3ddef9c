/** Where a push goes, as far as its command line tells. */
import { repositoryPlace } from '../../shared/permissions/webHosts'
import { hasCommand } from './commandLine/commandText'
import { commandWords, programName } from './commandLine/commandWords'
import { gitFolder, gitSubcommand } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf, whereItRuns } from './commandsOf'
import { plainOf } from './programs/programArguments'
import type { StepInput, StepScene } from './scene'

type Pushed = {
  /** Where git runs. */
  readonly folder: string
  /** The remote or the address that is named; git knows the usual one. */
  readonly to?: string | undefined
  /** The step itself may change first what that stands for. */
  readonly isSetHere: boolean
}

/** What the first push on a command line is given; nothing when it has none. */
export const pushedBy = (input: StepInput, scene: StepScene): Pushed | undefined => {
  const commands = hasCommand(input) ? commandsOf(input, scene) : []
  const at = commands.findIndex(command => gitCall(command)?.action === 'push')
  const [command, call] = [commands[at], gitCall(commands[at])]
  if (!command || !call) return undefined
  const { given, plain } = call
  const isSetHere =
    commands.slice(0, at).some(other => SETS_REMOTES.test(gitCall(other)?.action ?? '')) ||
    given.includes('-c') ||
    command.words.some(word => word.startsWith('GIT_'))
  const folder = gitFolder(given, whereItRuns(command, scene).folder)
  return { folder, to: plain[0], isSetHere }
}

/** The repositories on servers that a step names to git. */
export const placesNamed = (input: StepInput, scene: StepScene): readonly string[] =>
  (hasCommand(input) ? commandsOf(input, scene) : []).flatMap(command =>
    gitCall(command)
      ? command.words.filter(word => /[:/]/.test(word)).flatMap(word => repositoryPlace(word) ?? [])
      : [],
  )

const SETS_REMOTES = /^(?:remote|config|clone|init)$/

export const gitCall = (command: SimpleCommand | undefined) => {
  const [program, ...args] = commandWords(command?.words ?? [])
  const at = gitSubcommand(args)
  return programName(program) === 'git' && at >= 0
    ? {
        action: args[at] ?? '',
        given: args.slice(0, at),
        args: args.slice(at + 1),
        plain: plainOf(args.slice(at + 1)),
      }
    : undefined
}
