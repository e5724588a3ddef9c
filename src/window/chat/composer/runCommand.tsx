/*
 * Splits a slash line into a name and an argument, and carries out the window's own commands
 * through the callbacks of its target. The result is true as soon as the line has been dealt with,
 * also when the view refuses the command or a question is still open; false leaves the line to the
 * caller. Answers go out through `onHint`, as plain text or as one of the two components at the
 * end.
 */
import { Fragment } from 'react'
import type { ReactNode } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { View } from '../../../shared/app/view'
import type { OfficeAction } from '../../../shared/channels/actions'
import { ADVANCED_ONLY_COMMANDS, localCommands } from './localCommands'

/** What a command can act on. */
type CommandTarget = {
  readonly agent: AgentInfo
  readonly view: View
  readonly act: (action: OfficeAction) => void
  readonly onShowPane: (id: string) => void
  readonly onSettings: () => void
  /** Asks whether the chat may go. */
  readonly mayClear: () => Promise<boolean>
  /** Shows the command's answer above the composer; nothing takes an earlier one away. */
  readonly onHint: (hint: ReactNode) => void
}

/** Carries out a line that begins with "/". False when it isn't the window's: then it is for the agent. */
export const runCommand = (line: string, target: CommandTarget): boolean => {
  // The `s` flag lets the argument run over line breaks. "/model opus" gives "model" and " opus"
  // with its space, hence the trim further down. A line without a leading slash gives an empty
  // name and ends in false.
  const [, name = '', argument = ''] = /^\/(\S*)(.*)$/s.exec(line) ?? []
  const { agent, view, act, onShowPane, onSettings, onHint, mayClear } = target
  const agentId = agent.id
  if (view === 'simple' && ADVANCED_ONLY_COMMANDS.has(name)) {
    onHint(`/${name} is in Advanced view.`)
    return true
  }
  switch (name) {
    case 'clear':
      // `runCommand` has returned true before this answer comes. On a no, nothing is sent and no
      // hint appears.
      void mayClear().then(yes => {
        if (!yes) return
        act({ type: 'clear', agentId })
        onHint(`Started a fresh conversation with ${agent.name}.`)
      })
      return true
    case 'stop':
      act({ type: 'stop', agentId })
      return true
    case 'model': {
      const model = argument.trim()
      if (!model) {
        onHint(<ModelHint agent={agent} />)
        return true
      }
      // "/model default" sends the action without a `model` key; any other argument goes along as
      // the model.
      act({ type: 'set_model', agentId, ...(model !== 'default' && { model }) })
      // Takes away an earlier hint, which might still name the model used before.
      onHint(undefined)
      return true
    }
    case 'context':
      onShowPane('overview')
      return true
    case 'tasks':
    case 'browser':
      // The names of these two commands double as the ids of their panes.
      onShowPane(name)
      return true
    case 'settings':
      onSettings()
      return true
    case 'help':
      onHint(<HelpHint view={view} />)
      return true
    default:
      return false
  }
}

const ModelHint = ({ agent }: Pick<CommandTarget, 'agent'>) => (
  <>
    {agent.name} is using <code>{agent.model ?? agent.context?.model ?? 'the default model'}</code>. Type{' '}
    <code>/model opus</code>, <code>sonnet</code>, <code>haiku</code>, a model id, or <code>default</code>.
  </>
)

/**
 * The list comes from the same view that `runCommand` checks, so help doesn't offer a command that
 * would be refused.
 */
const HelpHint = ({ view }: Pick<CommandTarget, 'view'>) => (
  <>
    {localCommands(view).map(({ name, description }) => (
      <Fragment key={name}>
        <code>/{name}</code> {description}
        <br />
      </Fragment>
    ))}
    <code>@name</code> mentions an agent, <code>@path</code> points the agent at a project file. The agent's
    own commands (skills, project commands) also show up after <code>/</code>.
  </>
)
