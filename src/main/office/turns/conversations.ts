/**
 * Which conversation a turn goes on with: its agent's chat with the person, the one in a card's checkout, or one of its
 * own. What each costs grows with its length, and is paid in full once the model's service has forgotten it.
 */
import { CLAUDE } from '../../../shared/accounts/plans'
import { HOUR } from '../../../shared/basics/durations'
import type { Task } from '../../../shared/tasks/tasks'
import { isAnotherRun } from '../../../shared/tasks/taskStates'
import type { LiveAgent, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

/** How long after its last turn a conversation is worth going on with. */
export const SESSION_FRESH_MS = HOUR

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
   * Whether a task that begins in the project's folder gets a conversation of its own. What comes back by itself always
   * does, or it would cost more every time.
   */
  beginsApart(this: Office, agent: LiveAgent, task: Task): boolean {
    if (task.turnsUsed || this.worktreeCardFor(task.id)) return false
    return isAnotherRun(task) || this.isChatCold(agent)
  },

  /**
   * A turn that brings news, or that needs only the end of the talk, in a conversation of its own when the chat would cost
   * more than that. What IT is asked to do begins a talk with the owner, so that stays in its chat.
   */
  apartFromColdChat(this: Office, agent: LiveAgent, item: QueueItem): QueueItem {
    const mayLeave = item.needsOnlyEnd || (item.source === 'update' && !agent.config.builtIn)
    return mayLeave && this.isChatCold(agent) ? { ...item, fresh: true, keepSession: true } : item
  },

  /** Notes for an agent's chat what it does just now, where that is outside it. */
  noteForChat(this: Office, agentId: string, text: string): void {
    if (this.agents.get(agentId)?.turn?.keepSession) this.note(agentId, text)
  },

  /**
   * Whether an agent has a chat that the model's service has forgotten by now. It remembers each for the account that paid
   * for it, and for no other.
   */
  isChatCold(this: Office, agent: LiveAgent): boolean {
    const saved = this.state.agents.get(agent.info.id)
    const { lastActiveAt = 0, chattedAt = lastActiveAt, chattedBy } = saved ?? {}
    const chat = this.resumedSession(agent, { prompt: '', source: 'user' })
    if (chat === undefined) return false
    const account = this.plans?.account(this.runtimeOf(agent))
    if (account !== undefined && chattedBy !== undefined && account !== chattedBy) return true
    const { rememberedMs = SESSION_FRESH_MS } = this.state.sessionUsage.get(chat) ?? {}
    return Date.now() - chattedAt > rememberedMs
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

  /**
   * Notes when the model last answered in a turn that went on with the agent's chat, and who paid for it. The turn may have
   * waited since, such as for the person or while the computer slept.
   */
  noteChatted(this: Office, { info }: LiveAgent, turn: TurnRecord): void {
    const { wtCard, isApart, keepSession, acp, account: chattedBy } = turn
    const chattedAt = turn.answeredAt ?? (acp?.isHeard ? Date.now() : undefined)
    if (chattedAt === undefined || wtCard || isApart || keepSession) return
    this.saveAgent(info.id, { chattedAt, chattedBy })
  },
}
