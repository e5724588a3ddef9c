/** The slash commands that the window carries out itself. */
import type { View } from '../../../shared/app/view'

type LocalCommand = {
  readonly name: string
  /** What may follow the name, as the menu shows it. */
  readonly args?: string
  readonly description: string
}

const LOCAL_COMMANDS = [
  { name: 'clear', description: 'Delete this chat and start a fresh conversation' },
  { name: 'stop', description: 'Stop what this agent is doing' },
  {
    name: 'model',
    args: '[opus | sonnet | haiku | default | model id]',
    description: "Show or change this agent's model",
  },
  { name: 'compact', description: 'Summarize the conversation to free up context' },
  { name: 'context', description: 'Show context usage (opens Overview)' },
  { name: 'tasks', description: 'Show the task board' },
  { name: 'browser', description: 'Show the built-in browser' },
  { name: 'settings', description: 'Chime, notification and switching settings' },
  { name: 'help', description: 'List commands and mentions' },
] as const satisfies readonly LocalCommand[]

/** Models, and what opens a pane beside the chat: the Focused view has neither. */
export const ADVANCED_ONLY_COMMANDS: ReadonlySet<string> = new Set(['model', 'context', 'tasks', 'browser'])

/** The commands that a view offers. */
export const localCommands = (view: View): readonly LocalCommand[] =>
  LOCAL_COMMANDS.filter(({ name }) => view === 'developer' || !ADVANCED_ONLY_COMMANDS.has(name))

/**
 * The command that a line begins with, when words follow that it has no use for. The line is rather a message, such as
 * "/settings shows an error" or "/model shows the wrong name".
 */
export const commandInMessage = (line: string): string | undefined => {
  const [, name, several] = /^\/(\S+)\s+\S+(\s+\S)?/.exec(line) ?? []
  const command: LocalCommand | undefined = LOCAL_COMMANDS.find(known => known.name === name)
  // The agent summarizes with an eye to what follows.
  return command && (several || !command.args) && name !== 'compact' ? name : undefined
}

/** The agent's own commands that are never offered: the window has its own, or no use for them. */
export const SKIP_AGENT_COMMANDS: ReadonlySet<string> = new Set([
  ...LOCAL_COMMANDS.map(({ name }) => name),
  'exit',
  'quit',
  'login',
  'logout',
  'statusline',
  'terminal-setup',
  'vim',
  'theme',
  'config',
  'ide',
  'resume',
])
