/** What a driver gets to see of the agent that they were lent: its chat and how it stands, and nothing else. */
import { basename, isAbsolute } from 'node:path'
import type { AgentInfo } from '../../shared/agents/agents'
import type { WindowEvent } from '../../shared/channels/officeEvents'
import type { ChatMessage, ToolMessage } from '../../shared/chat/chat'
import type { DrivenAgent, DriveEvent } from '../../shared/server/teamServer'
import { throttled } from '../basics/throttled'
import type { Office } from '../office/office'
import { commandWords, programName } from '../steps/commandLine/commandWords'
import { shellCommands } from '../steps/commandLine/shellCommands'
import { withoutSecrets } from '../steps/commandLine/withoutSecrets'

const MOST_MESSAGES = 200
/** A team server may drop what is longer than 256 KB. */
const MOST_BYTES = 200_000

export const agentSnapshot = (office: Office, agentId: string): DriveEvent | undefined => {
  const agent = office.agents.get(agentId)?.info
  const messages = office.chatOf(agentId).list.flatMap(message => forDriver(message) ?? [])
  return (
    agent && {
      type: 'snapshot',
      agent: drivenAgent(agent),
      messages: newestOf(messages.slice(-MOST_MESSAGES)),
    }
  )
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
    return event.agent.id === agentId ? { type: 'agent', agent: drivenAgent(event.agent) } : undefined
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

const drivenAgent = ({ id, name, role, color, icon, status }: AgentInfo): DrivenAgent => ({
  id,
  name,
  role,
  color,
  status,
  ...(icon !== undefined && { icon }),
})

/**
 * What is said in the chat. All that the owner decides on there is theirs, and so is their profile: no driver gets the
 * call that offers something for it. Of other calls they see one line.
 */
const forDriver = (message: ChatMessage): ChatMessage | undefined => {
  switch (message.kind) {
    case 'assistant':
    case 'note':
      return message
    case 'user':
      // The files lie on this computer.
      return { ...message, attachments: undefined }
    case 'tool':
      if (`${message.name} ${message.summary}`.includes('profile_suggest')) return undefined
      return { ...message, summary: lineOf(message), input: '', output: undefined }
    default:
      return undefined
  }
}

/** A call without what may be private: all that a tool or a program was given, and where files lie. */
const lineOf = ({ name, summary, input }: ToolMessage): string => {
  if (name === 'Bash' || name === 'execute') return programsIn(input)
  if (summary.startsWith('{')) return ''
  return isAbsolute(summary) ? basename(summary) : withoutSecrets(summary).split(' ').map(fileName).join(' ')
}

const fileName = (word: string): string => (isAbsolute(word) ? basename(word) : word)

const programsIn = (command: string): string => {
  if (command.startsWith('{')) return '' // It came in a form of the program's own.
  const programs = shellCommands(command)
    .filter(({ unreadable }) => unreadable === undefined)
    .map(({ words }) => programName(commandWords(words)[0]))
  return [...new Set(programs)].join(', ')
}
