/** What the composer offers while the person types "/" or "@". */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { View } from '../../../shared/app/view'
import type { ListedCompletion } from './CompletionList'
import { localCommands, SKIP_AGENT_COMMANDS } from './localCommands'

/** The command or mention that is being typed. */
export type CompletionToken = {
  readonly trigger: '/' | '@'
  /** What follows the trigger, up to the caret. */
  readonly query: string
  /** Where the trigger stands, and the caret. */
  readonly start: number
  readonly end: number
}

/** One entry of the menu. */
export type Completion = ListedCompletion & {
  /** "command" is one of the window's own. */
  readonly kind: 'command' | 'agent-command' | 'agent' | 'file'
  /** Takes the place of the token. */
  readonly insert: string
  /** Picked with Enter or the mouse, it runs at once. */
  readonly runOnPick?: true
}

const TOKEN = /(?:^|\s)([/@])([^\s@]*)$/

/** The token that ends at the caret. A command only counts at the very start of the text. */
export const tokenAt = (text: string, caret: number): CompletionToken | undefined => {
  const [, trigger, query = ''] = TOKEN.exec(text.slice(0, caret)) ?? []
  const start = caret - query.length - 1
  if (trigger === '@') return { trigger, query, start, end: caret }
  return trigger === '/' && start === 0 ? { trigger, query, start, end: caret } : undefined
}

const MOST_AGENT_COMMANDS = 40

/**
 * The commands that fit what was typed: the window's own, then the agent's. What its program brings by itself is for
 * people who write code.
 */
export const commandCompletions = (
  query: string,
  agent: Pick<AgentInfo, 'name' | 'slashCommands' | 'addedCommands'>,
  view: View = 'developer',
): readonly Completion[] => {
  const sought = query.toLowerCase()
  const local = localCommands(view)
    .filter(({ name }) => name.startsWith(sought))
    .map(({ name, args, description }): Completion => ({
      key: `local:${name}`,
      label: `/${name}`,
      detail: args ? `${args}  ·  ${description}` : description,
      kind: 'command',
      insert: args ? `/${name} ` : `/${name}`,
      ...(!args && { runOnPick: true }),
    }))
  const beginsSo = (command: string): boolean => command.toLowerCase().startsWith(sought)
  const own = ((view === 'simple' ? agent.addedCommands : agent.slashCommands) ?? [])
    .filter(command => !command.startsWith('_') && !SKIP_AGENT_COMMANDS.has(command))
    .filter(command => command.toLowerCase().includes(sought))
    .toSorted((one, other) => Number(beginsSo(other)) - Number(beginsSo(one)) || one.localeCompare(other))
    .slice(0, MOST_AGENT_COMMANDS)
    .map((command): Completion => ({
      key: `agent:${command}`,
      label: `/${command}`,
      detail: `${agent.name}'s command`,
      kind: 'agent-command',
      insert: `/${command} `,
    }))
  return [...local, ...own]
}

type Mentionable = Pick<AgentInfo, 'id' | 'name' | 'role' | 'orchestrator'>

/** Who and what can be mentioned: the agents whose name begins so, then the files that a search found. */
export const mentionCompletions = (
  query: string,
  agents: readonly Mentionable[],
  files: readonly string[],
): readonly Completion[] => {
  const sought = query.toLowerCase()
  const people = agents
    .filter(({ id, name }) => name.toLowerCase().startsWith(sought) || id.startsWith(sought))
    .map(({ id, name, role, orchestrator }): Completion => ({
      key: `agent:${id}`,
      label: `@${name}`,
      detail: role || (orchestrator ? 'Lead' : 'Specialist'),
      kind: 'agent',
      insert: `@${name.replaceAll(/\s/g, '')} `,
    }))
  return [...people, ...files.map(fileCompletion)]
}

const fileCompletion = (path: string): Completion => {
  const nameStart = path.lastIndexOf('/') + 1
  return {
    key: `file:${path}`,
    label: path.slice(nameStart),
    ...(nameStart > 1 && { detail: path.slice(0, nameStart - 1) }),
    kind: 'file',
    icon: 'file',
    insert: `@${path} `,
  }
}
