/*
 * Shows free agents as a row of buttons, each with avatar, name and status. AgentChips makes the
 * list and binds each agent's id to onOpen, so a single button needs no argument. An empty list
 * renders nothing at all.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import { roleOf } from '../../../shared/agents/roleOf'
import { dotted } from '../../../shared/basics/words'
import { Status } from '../../ui/signs/Dot'
import { agentState } from '../agentState'
import { Avatar } from '../Avatar'

type AgentChipsProps = { readonly agents: readonly AgentInfo[]; readonly onOpen: (id: string) => void }

/** Agents without a card in progress, each of whom opens their chat. */
export const AgentChips = ({ agents, onOpen }: AgentChipsProps) =>
  agents.length > 0 && (
    <ul className="idle-agents">
      {agents.map(agent => (
        <li key={agent.id}>
          <IdleAgent agent={agent} onOpen={() => onOpen(agent.id)} />
        </li>
      ))}
    </ul>
  )

type IdleAgentProps = { readonly agent: AgentInfo; readonly onOpen: () => void }

/** They may still be talking with the person. */
const IdleAgent = ({ agent, onOpen }: IdleAgentProps) => {
  // A plainly idle agent has no detail, so the second line of its tip falls back to the label
  // "Idle". One that is working without an activity shows "Active" and the tip "Thinking".
  const { tone, label, detail } = agentState(agent)
  const who = dotted(agent.name, roleOf(agent))
  return (
    <button
      type="button"
      className="idle-agent card"
      data-item
      data-tip={`${who}\n${detail ?? label}`}
      onClick={onOpen}
    >
      <Avatar agent={agent} size={22} />
      <span className="clip">{agent.name}</span>
      <Status tone={tone}>{label}</Status>
    </button>
  )
}
