/** What a driver knows of a teammate's agent, as it comes from the owner's computer. */
import { assertNever } from '../../../shared/basics/assertNever'
import { MINUTE } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { ChatMessage } from '../../../shared/chat/chat'
import type { DrivenAgent, DriveEvent } from '../../../shared/server/teamServer'

type Driven = {
  /** Nothing until the owner's computer has answered. */
  readonly agent?: DrivenAgent
  readonly messages: readonly ChatMessage[]
  /** The reply that the agent is writing. */
  readonly writing: string
  /** Why the owner's computer doesn't share the agent any more. */
  readonly ended?: string
}

export const UNKNOWN: Driven = { messages: [], writing: '' }

export const applyDriveEvent = (driven: Driven, event: DriveEvent): Driven => {
  const { messages } = driven
  switch (event.type) {
    case 'snapshot':
      // What is being written comes after it, whole.
      return { agent: event.agent, messages: event.messages, writing: '' }
    case 'message':
      if (messages.some(({ id }) => id === event.message.id)) return driven
      return { ...driven, messages: [...messages, event.message] }
    case 'message_update':
      return {
        ...driven,
        messages: messages.map(message => (message.id === event.message.id ? event.message : message)),
      }
    case 'delta':
      return { ...driven, writing: driven.writing + event.text }
    case 'delta_clear':
      return { ...driven, writing: '' }
    case 'agent':
      return { ...driven, agent: event.agent }
    case 'ended':
      return { ...driven, ended: event.reason }
    default:
      return assertNever(event)
  }
}

/** How long a grant goes on: "12m left", "1h 5m left". */
export const left = (expiresAt: Timestamp, now: Timestamp): string => {
  const minutes = Math.max(0, Math.round((expiresAt - now) / MINUTE))
  const hours = Math.floor(minutes / 60)
  return `${hours ? `${hours}h ` : ''}${minutes % 60}m left`
}
