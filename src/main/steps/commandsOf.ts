import { allCommands } from './commandLine/allCommands'
import { commandText } from './commandLine/commandText'
import { isTooTangled } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import type { Ground, StepInput } from './scene'
import { withVariables } from './withVariables'

/** All that a step's command line runs, with the values of its variables. It is read once for all checks. */
export const commandsOf = (
  input: StepInput,
  { folder, home, user, allowance, lines }: Ground,
): readonly SimpleCommand[] => {
  const known = lines.get(input)
  if (known) return known
  const { command } = input
  if (Array.isArray(command)) {
    allowance.spend('word', command.length)
    for (const word of command) allowance.spend('pathCharacter', String(word).length)
  }
  const listed = allCommands(commandText(command) ?? '', { folder, home, user }, allowance)
  const commands = withVariables(listed, allowance)
  if (commands.some(({ words }) => isTooTangled(words))) allowance.giveUp()
  lines.set(input, commands)
  return commands
}

/** The same ground, in the folder where a command runs. */
export const whereItRuns = <Start extends Ground>({ cwd }: SimpleCommand, ground: Start): Start =>
  cwd === undefined || cwd === ground.folder ? ground : { ...ground, folder: cwd }
