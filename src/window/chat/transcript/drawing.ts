/** What the parts of a transcript are drawn with. It stays the same object while none of it changes. */
import type { ReactNode } from 'react'
import type { Settings } from '../../../shared/app/settings'
import type { View } from '../../../shared/app/view'
import type { ChatMessage } from '../../../shared/chat/chat'
import type { Portrayed } from '../../agents/Avatar'

export type ChatPrefs = Pick<Settings['chat'], 'toolDisplay' | 'rawSteps'>

/** What a chat view gives its transcript for the messages that aren't replies or steps. */
export type MessageRules = {
  /** Draws a message of the person that heads a turn. */
  readonly renderUser: (message: ChatMessage) => ReactNode
  readonly renderOther: (message: ChatMessage) => ReactNode
  /** The words by which a reply names a message's card; null for what is no card. */
  readonly cardKeys?: (message: ChatMessage) => readonly string[] | null
  /** How many of the project's files these turns changed. */
  readonly filesChanged?: (turnIds: readonly string[]) => number
}

export type Drawing = MessageRules & {
  readonly view: View
  readonly prefs: ChatPrefs
  readonly agent: Portrayed & { readonly id: string }
}
