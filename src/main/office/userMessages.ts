/** What the person writes to an agent, or a teammate who drives it, and the way it takes there. */
import type { Upload } from '../../shared/chat'
import { clarifyPrompt } from '../../shared/clarify'
import type { QueueItem } from './liveAgent'
import type { Office } from './office'
import { saveUpload, userContent } from './pending'

export type SentAlong = {
  readonly uploads?: readonly Upload[]
  /** The teammate who drives the agent. */
  readonly driver?: string
  /** The person asks what a reply means. */
  readonly clarify?: boolean
}

export const userMessagesMethods = {
  /**
   * A message stands in the chat at once. It goes into the turn under way when that is the same person's, and else
   * waits for its own.
   */
  sendUserMessage(
    this: Office,
    agentId: string,
    text: string,
    { uploads = [], driver, clarify = false }: SentAlong = {},
  ): void {
    const agent = this.mustGet(agentId)
    const attachments = uploads.flatMap(upload => saveUpload(this.folder, upload) ?? [])
    const input = !clarify && agent.turn?.driver === driver ? agent.turn?.input : undefined
    const steers = input?.isOpen === true
    const whileWorking = steers ? 'steered' : agent.running ? 'waiting' : undefined
    const files = attachments.length ? { attachments } : {}
    const { id } = this.addMessage(agentId, { kind: 'user', text, whileWorking, ...files })
    const item: QueueItem = {
      prompt: clarify ? clarifyPrompt(text) : text,
      ...files,
      source: 'user',
      driver,
      ...(clarify && { clarify }),
      waitingMessageId: whileWorking && id,
    }
    if (!steers) return this.enqueue(agent, item)
    input.add(item, userContent(text, item.attachments))
    this.persist()
  },
}
