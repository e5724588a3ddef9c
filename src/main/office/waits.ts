/** Cards that can't begin, or go on, before others are done. */
import type { BoardCard, CardWait } from '../../shared/board'
import type { Task } from '../../shared/tasks'
import type { Office } from './office'

/** How long a session is worth resuming. */
const SESSION_FRESH_MS = 3_600_000

export const waitsMethods = {
  /**
   * Those of the ids that still hold a card up. A draft without a card, named by its task's id, does so until the person
   * puts it somewhere; what is gone holds nothing up.
   */
  unfinished(this: Office, ids: readonly string[] = []): readonly string[] {
    return ids.filter(id => {
      const card = this.board.get(id)
      if (card) return card.column !== 'done'
      const status = this.taskById(id)?.status
      return status === 'proposed' || status === 'declined'
    })
  },

  /** What a card or a draft without one is called. */
  titleOf(this: Office, id: string): string {
    return this.board.get(id)?.title ?? this.taskById(id)?.title ?? id
  },

  /** The titles of cards and drafts as they stand in a sentence. */
  titles(this: Office, ids: readonly string[]): string {
    return ids.map(id => `“${this.titleOf(id)}”`).join(', ')
  },

  /** What a card shows that waits for others, with who is at work on each. */
  waitLabel(this: Office, ids: readonly string[]): string {
    const parts = ids.map(id => {
      const agent = this.agents.get(this.board.get(id)?.assignee ?? '')
      return agent ? `${agent.info.name}: ${this.titleOf(id)}` : this.titleOf(id)
    })
    return `Waiting on ${parts.join('; ')}`
  },

  /** Has a card's task wait until others are done. */
  park(
    this: Office,
    { id, title, blockedBy = [] }: BoardCard,
    task: Pick<Task, 'id' | 'agentId'>,
    on: readonly string[],
    { reason, kind }: Pick<CardWait, 'reason' | 'kind'>,
  ): void {
    const label = this.waitLabel(on)
    const waiting: CardWait = { on, reason, label, kind, since: Date.now() }
    this.saveCard({ id, blockedBy: [...new Set([...blockedBy, ...on])], waiting })
    this.updateTask(task, { status: 'waiting' })
    const text = `${label} (${reason}). “${title}” picks up by itself when ${on.length === 1 ? "it's" : "they're"} done.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
    const agent = this.agents.get(task.agentId)
    if (agent) this.refreshWaiting(agent)
    this.soon(() => this.pumpSprints())
  },

  /** Goes on with the cards whose wait is over, the longest wait first, as far as that many may run at once. */
  resumeWaiting(this: Office): void {
    const isReady = ({ taskId, waiting }: BoardCard): boolean =>
      waiting !== undefined &&
      this.taskById(taskId)?.status === 'waiting' &&
      !this.unfinished(waiting.on).length
    const ready = this.board.list.filter(isReady)
    if (!ready.length) return
    const running = this.state.tasks.list.filter(({ status }) => status === 'running').length
    const next = ready
      .toSorted((a, b) => (a.waiting?.since ?? 0) - (b.waiting?.since ?? 0))
      .slice(0, Math.max(0, this.parallelNow().n - running))
    for (const { id } of next) {
      const card = this.board.get(id)
      const task = this.taskById(card?.taskId)
      if (card && task) this.resumeCard(card, task)
    }
  },

  /** Has a card's task go on, or start, whose wait is over. */
  resumeCard(this: Office, { id, title, waiting }: BoardCard, task: Task): void {
    const agent = this.agents.get(task.agentId)
    if (!agent) return
    this.saveCard({ id, waiting: undefined })
    if (waiting?.kind !== 'parked') this.startTask(task)
    else {
      const { on, since } = waiting
      const areDone = on.length === 1 ? 'is done' : 'are done'
      this.updateTask(task, {
        status: 'queued',
        ...(Date.now() - since > SESSION_FRESH_MS && { freshSession: true }),
      })
      const text = `Resuming “${title}”: ${this.titles(on)} ${areDone}.`
      this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
      const done = on.flatMap(other => this.board.get(other) ?? [])
      const names = done.map(card => card.title).join(', ') || 'What you were waiting for'
      const prompt = [
        `${names} ${done.length > 1 ? 'are' : 'is'} done. Pick up where you left off on “${title}”.`,
        ...done.map(card => this.handoffFor(card)),
      ].join('\n\n')
      this.enqueue(agent, { prompt, source: 'task', taskId: task.id })
    }
    this.refreshWaiting(agent)
  },

  /** What waited on one id waits on another: a draft got its card. */
  relinkDep(this: Office, from: string, to: string): void {
    const relinked = (ids: readonly string[]): readonly string[] => [
      ...new Set(ids.map(id => (id === from ? to : id))),
    ]
    for (const task of this.state.tasks.list) {
      if (task.after?.includes(from)) this.updateTask(task, { after: relinked(task.after) })
    }
    for (const { id, blockedBy, waiting } of this.board.list) {
      if (!blockedBy?.includes(from) && !waiting?.on.includes(from)) continue
      const on = waiting && relinked(waiting.on)
      this.saveCard({
        id,
        ...(blockedBy && { blockedBy: relinked(blockedBy) }),
        ...(on && { waiting: { ...waiting, on, label: this.waitLabel(on) } }),
      })
    }
  },
}
