/** The person's last message, when all that came of it is an error. */
import { createContext, useMemo } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { ChatMessage, UserMessage } from '../../../shared/chat/chat'

type Unanswered = {
  /** The note that stands in the place of an answer. */
  readonly noteId: string
  readonly sendAgain: () => void
}

export const UnansweredContext = createContext<Unanswered | undefined>(undefined)

export const useUnanswered = (
  agentId: string,
  messages: readonly ChatMessage[],
  act: (action: OfficeAction) => void,
): Unanswered | undefined => {
  const [asked, note] = messages.slice(-2)
  const text = asked?.kind === 'user' ? textAgain(asked) : undefined
  const noteId = note?.kind === 'note' && note.tone === 'error' ? note.id : undefined
  return useMemo(
    () => (text && noteId ? { noteId, sendAgain: () => act({ type: 'send', agentId, text }) } : undefined),
    [agentId, text, noteId, act],
  )
}

/** Its files lie in the project already, where the agent can read them. */
const textAgain = ({ text, attachments = [] }: UserMessage): string =>
  [text, ...attachments.map(({ path }) => `Attached: ${path}`)].join('\n').trim()
