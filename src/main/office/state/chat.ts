/** The agents' chats: what is loaded of them, and how messages come and change. */
import { randomUUID } from 'node:crypto'
import { type ChatMessage, isOwn, type NewMessage } from '../../../shared/chat/chat'
import { withClarifyHeader } from '../../../shared/chat/clarify'
import type { Office } from '../office'
import { Records } from './records'

/** A chat grows for as long as the app runs, and the window gets all that is loaded of it with each snapshot. */
const MOST_LOADED = 4000
const STAYS_LOADED = 1000

export const chatMethods = {
  /** An agent's chat, as far as it is loaded: at first its newest part. */
  chatOf(this: Office, agentId: string): Records<ChatMessage> {
    const loaded = this.messages.get(agentId)
    if (loaded) return loaded
    const { messages, more } = this.log.load(agentId)
    const chat = new Records(messages)
    this.messages.set(agentId, chat)
    this.olderMessages.set(agentId, more)
    return chat
  },

  /** Adds a message to an agent's chat, shows it and keeps it. */
  addMessage(this: Office, agentId: string, message: NewMessage): ChatMessage {
    const agent = isOwn(message) ? this.agents.get(agentId) : undefined
    const runStart = agent?.info.runStart
    const wtCard = agent?.turn?.wtCard
    const added: ChatMessage = {
      ...this.clarified(agentId, message),
      ...(runStart && { runStart }),
      ...(wtCard && { wtCard }),
      id: randomUUID(),
      at: Date.now(),
    }
    const chat = this.chatOf(agentId)
    chat.put(added)
    this.emit({ type: 'message', agentId, message: added })
    if (!this.disposed) this.log.add(agentId, added)
    // Not at every message, since a full disk keeps all of it loaded.
    const isLong = chat.size >= MOST_LOADED && chat.size % STAYS_LOADED === 0
    if (isLong) this.soonOnce(`unload ${agentId}`, () => this.unloadOldest(agentId))
    return added
  },

  /** Leaves a chat's older part to its log, as at the next opening. What couldn't be saved there stays. */
  unloadOldest(this: Office, agentId: string): void {
    const chat = this.chatOf(agentId)
    const older = chat.ids.slice(0, -STAYS_LOADED)
    const [first = ''] = chat.ids.slice(-STAYS_LOADED)
    const [saved] = this.log.older(agentId, first, 1).messages
    if (!saved || saved.id !== older.at(-1)) return
    for (const id of older) chat.delete(id)
    this.olderMessages.set(agentId, true)
    this.emitSnapshot()
  },

  /** Puts a changed message in the place of the one with its id. */
  changeMessage(this: Office, agentId: string, message: ChatMessage): void {
    this.chatOf(agentId).put(message)
    this.emit({ type: 'message_update', agentId, message })
    if (!this.disposed) this.log.update(agentId, message)
  },

  /** What an agent said last. */
  lastReply(this: Office, agentId: string): string | undefined {
    return this.chatOf(agentId).list.findLast(message => message.kind === 'assistant')?.text
  },

  /** A message that waited while its agent was busy has gone to it. */
  sent(this: Office, agentId: string, messageId: string): void {
    const message = this.messages.get(agentId)?.get(messageId)
    if (message?.kind !== 'user' || !message.whileWorking) return
    this.changeMessage(agentId, { ...message, whileWorking: undefined })
  },

  /** The first answer after a request for a clarifying one says what it is. */
  clarified(this: Office, agentId: string, message: NewMessage): NewMessage {
    const agent = this.agents.get(agentId)
    if (message.kind !== 'assistant' || !agent?.clarifying) return message
    agent.clarifying = false
    return { ...message, text: withClarifyHeader(message.text) }
  },
}
