import type { Portrayed } from './Avatar'
import { Avatar } from './Avatar'
import './AgentLink.css'

type AgentLinkProps = {
  readonly agent: Portrayed & { readonly id: string }
  /** Of the avatar, in pixels. */
  readonly size?: number
  /** Under the name. */
  readonly line?: string | undefined
  readonly onOpen: (agentId: string) => void
}

/** An agent by avatar and name, which leads to its chat. */
export const AgentLink = ({ agent, size = 22, line, onOpen }: AgentLinkProps) => (
  <button
    type="button"
    className="agent-link"
    data-tip={`Open ${agent.name}'s chat`}
    onClick={() => onOpen(agent.id)}
  >
    <Avatar agent={agent} size={size} />
    <span className="clip">
      {agent.name}
      {line && <span className="agent-link-line clip muted small">{line}</span>}
    </span>
  </button>
)
