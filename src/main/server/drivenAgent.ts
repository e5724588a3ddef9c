/** What a driver gets to see of the agent that they were lent: its chat and how it stands, and nothing else. */
import type { WindowEvent } from '../../shared/channels/officeEvents'
import type { ChatMessage } from '../../shared/chat/chat'
import type { DriveEvent } from '../../shared/server/teamServer'
import { throttled } from '../basics/timers'
import type { Office } from '../office/office'

const MOST_MESSAGES = 200
/** A team server may drop what is longer than 256 KB. */
const MOST_BYTES = 200_000

export const agentSnapshot = (office: Office, agentId: string): DriveEvent | undefined => {
  const agent = office.agents.get(agentId)?.info
  const messages = office.chatOf(agentId).list.flatMap(message => forDriver(message) ?? [])
  return agent && { type: 'snapshot', agent, messages: newestOf(messages.slice(-MOST_MESSAGES)) }
}

const newestOf = (messages: readonly ChatMessage[]): readonly ChatMessage[] => {
  let left = MOST_BYTES
  const tooOld = messages.findLastIndex(message => {
    left -= Buffer.byteLength(JSON.stringify(message))
    return left < 0
  })
  return messages.slice(tooOld + 1)
}

export const driveEvent = (event: WindowEvent, agentId: string): DriveEvent | undefined => {
  if (event.type === 'agent') {
    return event.agent.id === agentId ? { type: 'agent', agent: event.agent } : undefined
  }
  if (!('agentId' in event) || event.agentId !== agentId) return undefined
  switch (event.type) {
    case 'message':
    case 'message_update': {
      const message = forDriver(event.message)
      return message && { type: event.type, message }
    }
    case 'delta':
      return { type: 'delta', text: event.text }
    case 'delta_clear':
      return { type: 'delta_clear' }
    default:
      return undefined
  }
}

/** The reply that the agent is writing. */
export type GrowingReply = {
  readonly add: (text: string) => void
  readonly clear: () => void
  /** For a driver who knows nothing of it yet. */
  readonly sendWhole: () => void
}

/** A team server takes only so many messages a second, so words go out some at a time. */
const REPLY_MS = 100

export const growingReply = (send: (event: DriveEvent) => void): GrowingReply => {
  let text = ''
  let sent = 0
  const sendRest = (): void => {
    if (text.length > sent) send({ type: 'delta', text: text.slice(sent) })
    sent = text.length
  }
  const sendSoon = throttled(REPLY_MS, sendRest)
  return {
    add: more => {
      text += more
      sendSoon()
    },
    clear: () => {
      text = ''
      sent = 0
    },
    sendWhole: () => {
      sent = 0
      sendRest()
    },
  }
}

/**
 * The owner's profile is private: no driver gets what an agent offers for it, nor the call that offers it. Of other
 * calls they see one line, so what a tool was given and what it answered stay here.
 */
const forDriver = (message: ChatMessage): ChatMessage | undefined => {
  if (message.kind === 'profile_offer') return undefined
  if (message.kind !== 'tool') return message
  if (`${message.name} ${message.summary}`.includes('profile_suggest')) return undefined
  return { ...message, input: '', output: undefined }
}
