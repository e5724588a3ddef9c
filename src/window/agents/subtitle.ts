/** The line under an agent's name. */
import type { AgentInfo } from '../../shared/agents/agents'
import { roleOf } from '../../shared/agents/roleOf'
import type { Settings } from '../../shared/app/settings'
import { dotted } from '../../shared/basics/words'
import type { ChatMessage } from '../../shared/chat/chat'
import { agentState } from './agentState'

/** As the person chose it; nothing for rows of one line. */
export const subtitle = (
  shows: Settings['view']['agentSubtitle'],
  agent: AgentInfo,
  messages: readonly ChatMessage[],
  typing: boolean,
): string | undefined => {
  switch (shows) {
    case 'role':
      return roleOf(agent)
    case 'status': {
      const { label, detail } = agentState(agent, typing)
      return dotted(label, detail)
    }
    case 'last':
      return latestMessage(messages)
    case 'none':
      return undefined
    default:
      return shows satisfies never
  }
}

/** The latest of what the two said, as plain words. */
const latestMessage = (messages: readonly ChatMessage[]): string => {
  const latest = messages.findLast(({ kind }) => kind === 'user' || kind === 'assistant')
  if (latest?.kind !== 'user' && latest?.kind !== 'assistant') return 'No messages yet'
  const words = latest.text
    .replaceAll(/[#*`_>[\]]/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim()
  return latest.kind === 'user' ? `You: ${words}` : words
}
