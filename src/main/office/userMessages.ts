/** What the person writes to an agent, or a teammate who drives it, and the way it takes there. */
import type { QueueItem } from './liveAgent'
import type { Office } from './office'
import { userContent } from './pending'

export const userMessagesMethods = {
  /**
   * A message stands in the chat at once. It goes into the turn under way when that is the same person's, and else
   * waits for its own.
   */
  sendUserMessage(this: Office, agentId: string, text: string, driver?: string): void {
    const agent = this.mustGet(agentId)
    const input = agent.turn?.driver === driver ? agent.turn?.input : undefined
    const steers = input?.isOpen === true
    const whileWorking = steers ? 'steered' : agent.running ? 'waiting' : undefined
    const { id } = this.addMessage(agentId, { kind: 'user', text, whileWorking })
    const item: QueueItem = {
      prompt: text,
      source: 'user',
      driver,
      waitingMessageId: whileWorking && id,
    }
    if (!steers) return this.enqueue(agent, item)
    input.add(item, userContent(text, undefined))
    this.persist()
  },
}
