/** The line under an agent's name. */
import type { AgentInfo } from '../../shared/agents/agents'
import { roleOf } from '../../shared/agents/roleOf'
import type { Settings } from '../../shared/app/settings'
import { cutText } from '../../shared/basics/cutText'
import { dotted, singleSpaced } from '../../shared/basics/words'
import type { ChatMessage } from '../../shared/chat/chat'
import { withoutMarks } from '../../shared/documents/withoutMarks'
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

/** More of it than the line has room for. */
const MOST_SHOWN = 400

/** The latest of what the two said, as plain words. */
const latestMessage = (messages: readonly ChatMessage[]): string => {
  const latest = messages.findLast(({ kind }) => kind === 'user' || kind === 'assistant')
  if (latest?.kind !== 'user' && latest?.kind !== 'assistant') return 'No messages yet'
  const words = singleSpaced(withoutMarks(cutText(latest.text, MOST_SHOWN)))
  return latest.kind === 'user' ? `You: ${words}` : words
}
