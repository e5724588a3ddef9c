/** Turns that the app asks for itself, and whose reply it reads. A restart doesn't go on with them. */
import { after } from '../../basics/timers'
import type { LiveAgent, QueueItem, TurnResult } from '../agents/liveAgent'
import type { Office } from '../office'

/**
 * Gets a turn's reply; nothing when it failed, said nothing, never ran or came too late. One that somebody stopped isn't to
 * be asked for again.
 */
export type Hear = (reply: string | undefined, isStopped?: boolean) => void

export const appTurnsMethods = {
  /**
   * Queues a turn, and calls `hear` once, unless the project closes first. After `timeoutMs` a turn that still waits is
   * taken off the queue, and one that runs goes on unheard.
   */
  enqueueAndHear(this: Office, agent: LiveAgent, asked: QueueItem, hear: Hear, timeoutMs?: number): void {
    const item: QueueItem = timeoutMs === undefined ? asked : { ...asked, expires: true }
    let isHeard = false
    const waiter = ({ ok, text, isStopped }: TurnResult): void => {
      if (isHeard) return
      isHeard = true
      cancel?.()
      // A project that closes empties its queues a moment before it counts as closed.
      this.soon(() => hear((ok && text.trim()) || undefined, isStopped))
    }
    const giveUp = (): void => {
      // Routing may have put a changed turn in this one's place.
      agent.queue = agent.queue.filter(queued => this.turnDone.get(queued) !== waiter)
      waiter({ ok: false, text: '' })
    }
    const cancel = timeoutMs === undefined ? undefined : after(timeoutMs, giveUp, { keepAlive: false })
    this.turnDone.set(item, waiter)
    this.enqueue(agent, item)
  },

  /** The same for a turn of which nothing shows in the chat. */
  askSilently(
    this: Office,
    agentId: string,
    turn: Pick<QueueItem, 'prompt' | 'nextStep' | 'seenAt'>,
    hear: Hear,
    timeoutMs?: number,
  ): void {
    const agent = this.onTeam(agentId)
    if (!agent) return this.soon(() => hear(undefined))
    const item: QueueItem = { ...turn, source: 'system', silent: true, purpose: 'onboarding' }
    this.enqueueAndHear(agent, item, hear, timeoutMs)
  },
}
