import type { AgentInfo } from '../../shared/agents'
import { AvatarShape } from '../ui/AvatarShape'
import type { DotTone } from '../ui/Dot'
import { Icon } from '../ui/Icon'

/** An agent's picture: the lead has a star, the others their first letter. */
export const AgentAvatar = ({ agent, size }: { readonly agent: AgentInfo; readonly size: number }) => (
  <AvatarShape size={size} color={agent.color} ink="#fff">
    {agent.orchestrator ? <Icon name="spark" size={size * 0.5} /> : [...agent.name][0]}
  </AvatarShape>
)

/** How an agent stands, as a dot and its words. */
export const statusOf = (
  agent: AgentInfo,
  typing: boolean | undefined,
): { readonly tone: DotTone; readonly label: string } => {
  if (agent.status === 'needs_you') return { tone: 'needs', label: 'Needs you' }
  if (typing) return { tone: 'typing', label: 'Typing' }
  return agent.status === 'working' ? { tone: 'busy', label: 'Working' } : { tone: 'free', label: 'Idle' }
}
