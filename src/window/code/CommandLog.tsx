/*
 * Shows the office's recorded shell commands in a modal, narrowed by an agent choice and a text
 * filter. Commands and agents come from OfficeContext, while both filters are local state and
 * start afresh with each mount. A render filters and reverses the list, then gives Row each entry
 * with the agent its id belongs to.
 */
import { useContext, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import type { CommandEntry } from '../../shared/chat/work'
import { Avatar } from '../agents/Avatar'
import { OfficeContext } from '../app/officeContext'
import { Button } from '../ui/buttons/Button'
import { Modal } from '../ui/overlays/Dialog'
import { Dot } from '../ui/signs/Dot'
import { timeAgo } from '../ui/format'
import { Select } from '../ui/fields/Select'
import { SearchField } from '../ui/fields/TextField'
import './CommandLog.css'

/**
 * Sits among the agent ids as a value of the Select, so no agent may have this id.
 */
const EVERYONE = 'all'

/** The shell commands that the open project's agents ran, newest first. */
export const CommandLog = ({ onClose }: { readonly onClose: () => void }) => {
  const { office } = useContext(OfficeContext)
  const [who, setWho] = useState(EVERYONE)
  const [query, setQuery] = useState('')
  // Comes after the hooks, so their order is the same with and without an office.
  if (!office) return null
  const { agents, commands } = office
  // Both sides are lowercased, so case doesn't matter. An empty query keeps every command, as
  // every string includes the empty one.
  const sought = query.toLowerCase()
  // Reversing gives newest first only as long as the office appends new commands at the end. Both
  // steps return new arrays, so the office's own list keeps its order.
  const rows = commands
    .filter(
      ({ agentId, command }) =>
        (who === EVERYONE || agentId === who) && command.toLowerCase().includes(sought),
    )
    .toReversed()
  return (
    <Modal label="Command log" width={760} onClose={onClose}>
      <header className="command-head">
        <h2>Command log</h2>
        <SearchField
          aria-label="Filter commands"
          placeholder="Filter commands"
          data-autofocus
          value={query}
          onChange={setQuery}
        />
        <Select
          aria-label="Agent"
          value={who}
          options={[
            { value: EVERYONE, label: 'Every agent' },
            ...agents.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={setWho}
        />
        <Button icon="close" label="Close" tip="Close (Esc)" onClick={onClose} />
      </header>
      <div className="command-rows">
        {rows.length > 0 ? (
          <ul>
            {rows.map(entry => (
              <Row key={entry.id} entry={entry} agent={agents.find(({ id }) => id === entry.agentId)} />
            ))}
          </ul>
        ) : (
          <p>{commands.length ? 'No matching commands.' : 'No agent has run a command yet.'}</p>
        )}
      </div>
      <p className="command-foot">
        The last 500 commands any agent ran in this project. Set what's allowed in Project settings →
        Permission rules.
      </p>
    </Modal>
  )
}

/**
 * The agent is undefined when no agent of the office has the entry's id; the row then shows the
 * bare id.
 */
type RowProps = { readonly entry: CommandEntry; readonly agent: AgentInfo | undefined }

const Row = ({ entry: { agentId, command, cwd, at, ok }, agent }: RowProps) => (
  <li>
    <Outcome ok={ok} />
    {agent ? (
      <span data-tip={agent.name}>
        <Avatar agent={agent} size={18} />
      </span>
    ) : (
      <span className="muted small">{agentId}</span>
    )}
    <code className="clip" data-tip={`${command}\n\nin ${cwd}`}>
      {command}
    </code>
    <time className="muted small num">{timeAgo(at)}</time>
  </li>
)

const Outcome = ({ ok }: Pick<CommandEntry, 'ok'>) => {
  // Has to come before the truth test below, which would show an undefined outcome as Failed.
  if (ok === undefined) return <Dot tone="free" label="Running or unknown" />
  return ok ? <Dot tone="ready" label="Succeeded" /> : <Dot tone="error" label="Failed" />
}
