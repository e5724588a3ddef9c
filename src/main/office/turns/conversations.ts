/**
 * Which conversation a turn goes on with. Only what the person writes goes on with an agent's chat, which would cost more
 * with every task: each of those has a conversation from its first turn to its last, and so has each piece of news.
 */
import { CLAUDE } from '../../../shared/accounts/plans'
import type { LiveAgent, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

export const conversationsMethods = {
  /** The session that a turn goes on with; nothing when it starts one. */
  resumedSession(this: Office, agent: LiveAgent, item: QueueItem): string | undefined {
    const { fresh, taskId } = item
    if (fresh) return undefined
    const wtCard = taskId === undefined ? undefined : this.worktreeCardFor(taskId)
    const own = wtCard === undefined ? this.taskById(taskId)?.session : undefined
    if (own !== undefined) return own
    if (this.runtimeOf(agent) !== CLAUDE)
      return this.savedAcpSessions(agent)[this.workplaceOf(agent, item).cwd]
    const sessions = this.state.worktrees.get(wtCard ?? '')?.sessions
    if (!sessions) return agent.info.sessionId
    return Object.hasOwn(sessions, agent.info.id) ? sessions[agent.info.id] : undefined
  },

  /**
   * A turn that no person writes and no card needs, in a conversation of its own. What IT is asked to do begins a talk with
   * the owner, so that stays in its chat.
   */
  apartFromChat(this: Office, { config }: LiveAgent, item: QueueItem): QueueItem {
    const isNews = item.source === 'update' && !config.builtIn
    return isNews || item.silent ? { ...item, fresh: true, keepSession: true } : item
  },

  /** Notes for an agent's chat what it does just now, where that is outside it. */
  noteForChat(this: Office, agentId: string, text: string): void {
    if (this.agents.get(agentId)?.turn?.keepSession) this.note(agentId, text)
  },

  /** Keeps the session of a turn's task, unless that is its agent's chat. */
  keepTaskSession(this: Office, { taskId, wtCard, isApart }: TurnRecord, session: string): void {
    const task = this.taskById(taskId)
    if (task && (isApart || wtCard) && task.session !== session) this.updateTask(task, { session })
  },

  /** The session that a turn was to go on with isn't there any more. */
  forgetSession(this: Office, agent: LiveAgent, { taskId, wtCard, isApart }: TurnRecord): void {
    const { id: agentId } = agent.info
    const checkout = this.state.worktrees.get(wtCard ?? '')
    if (taskId && isApart) return this.updateTask({ id: taskId }, { session: undefined })
    if (wtCard && checkout) {
      const { [agentId]: _, ...sessions } = checkout.sessions
      this.state.worktrees.set(wtCard, { ...checkout, sessions })
      this.persist()
    } else {
      agent.info = { ...agent.info, sessionId: undefined }
      this.saveAgent(agentId, { sessionId: undefined })
    }
  },
}
