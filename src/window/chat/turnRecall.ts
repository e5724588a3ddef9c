/** The person's own messages in a chat, to find one again. */
import type { ChatMessage, UserMessage } from '../../shared/chat/chat'
import { firstLine, splitReply } from '../../shared/chat/reply'

export type RecallTurn = {
  /** The message's. */
  readonly id: string
  readonly text: string
}

/** What the person wrote in a chat, oldest first, a line each. */
export const userTurns = (messages: readonly ChatMessage[]): readonly RecallTurn[] =>
  messages.flatMap(message => {
    const text = message.kind === 'user' && lineOf(message)
    return text ? { id: message.id, text } : []
  })

/** Its first line, or the name of its first file when it has no words. */
const lineOf = ({ text, attachments }: UserMessage): string | undefined =>
  firstLine(splitReply(text).words) || attachments?.[0]?.name

/** The message that the bar shows, and the one that a click on it goes to: the one before. */
export const recallBar = (
  turns: readonly RecallTurn[],
  shownId?: string,
): { readonly shown: RecallTurn; readonly target: RecallTurn } | undefined => {
  const found = turns.findIndex(({ id }) => id === shownId)
  const place = found < 0 ? turns.length - 1 : found
  const shown = turns[place]
  return shown && { shown, target: turns[place - 1] ?? shown }
}
