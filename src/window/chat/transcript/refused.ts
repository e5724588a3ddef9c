/** What the person sent in vain: all that came of it is that there is no connection to a model. */
import { createContext, useMemo } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import { refusedEnd } from '../../../shared/chat/refusedEnd'
import type { ChatMessage, NoteMessage } from '../../../shared/chat/chat'

type Refused = {
  /** The last note that says so. */
  readonly note: NoteMessage
  /** Nothing where an agent was refused in the middle of its work, or on work of its own. */
  readonly sendAgain: (() => void) | undefined
}

export const RefusedContext = createContext<Refused | undefined>(undefined)

export const useRefused = (
  { id: agentId, status }: Partial<Pick<AgentInfo, 'id' | 'status'>> = {},
  messages: readonly ChatMessage[],
  act: (action: OfficeAction) => void,
): Refused | undefined => {
  // The next message may be on its way already.
  const isBusy = status === 'working'
  return useMemo(() => {
    const end = isBusy ? undefined : refusedEnd(messages)
    if (!end || !agentId) return undefined
    const { note, texts } = end
    const sendAgain = (): void => {
      for (const text of texts) act({ type: 'send', agentId, text })
    }
    return { note, sendAgain: texts.length ? sendAgain : undefined }
  }, [agentId, isBusy, messages, act])
}
