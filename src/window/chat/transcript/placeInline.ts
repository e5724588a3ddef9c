/** Finds which reply of a finished turn holds which of its cards. */
import type { AssistantMessage, ChatMessage } from '../../../shared/chat/chat'
import { placeCards } from './cardPlacement'
import type { MessageRules } from './drawing'
import type { TranscriptTurn, TurnFold } from './turns'

/** By a reply's id: the cards under each of its blocks. */
export type InlineCards = ReadonlyMap<string, ReadonlyMap<number, readonly ChatMessage[]>>

export type Inline = {
  readonly cards: InlineCards
  /** The ids of the messages that are drawn in a reply. */
  readonly placed: ReadonlySet<string>
}

const NOTHING: Inline = { cards: new Map(), placed: new Set() }

export const placeInline = (
  turn: TranscriptTurn,
  fold: TurnFold | null,
  cardKeys: MessageRules['cardKeys'],
): Inline => {
  const cards = (fold?.after ?? turn.items).flatMap(message => {
    const keys = cardKeys?.(message)
    return keys ? [{ id: message.id, keys, message }] : []
  })
  if (!cards.length) return NOTHING
  const replies: readonly AssistantMessage[] =
    fold?.summary ?? turn.items.filter(message => message.kind === 'assistant')
  const { placed } = placeCards(replies, cards)

  const byReply = new Map<string, Map<number, ChatMessage[]>>()
  for (const { id, message } of cards) {
    const place = placed.get(id)
    if (!place) continue
    const blocks = byReply.get(place.replyId) ?? new Map<number, ChatMessage[]>()
    byReply.set(place.replyId, blocks)
    blocks.set(place.block, [...(blocks.get(place.block) ?? []), message])
  }
  return { cards: byReply, placed: new Set(placed.keys()) }
}
