/**
 * Cards that can't begin, or go on, before others are done. `waitRequests.ts` has how agents ask for that, and
 * `blockers.ts` what happens when the others don't get done.
 */
import { HOUR } from '../../../shared/basics/durations'
import { unique } from '../../../shared/basics/lists'
import { isAre, itsTheyre } from '../../../shared/basics/words'
import type { BoardCard, CardWait } from '../../../shared/board/board'
import type { Task } from '../../../shared/tasks/tasks'
import { contextFor, entryText } from '../../files/project/changelog'
import type { Office } from '../office'

/** A card that changed no later than this after it was made is as it was made. */
const UNTOUCHED_MS = 1000

/** After a longer wait a card goes on in a new session: the old one would be paid for in full. */
const SESSION_FRESH_MS = HOUR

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

  /** The same wait, for other cards. */
  waitOn(this: Office, wait: CardWait, on: readonly string[]): CardWait {
    const isBlocked = wait.blocked && on.includes(wait.blocked.cardId)
    return isBlocked ? { ...wait, on } : { ...wait, on, label: this.waitLabel(on), blocked: undefined }
  },

  /** Has a card's task wait until others are done. */
  park(
    this: Office,
    { id, title, blockedBy = [] }: BoardCard,
    task: Pick<Task, 'id' | 'agentId'>,
    on: readonly string[],
    wait: Pick<CardWait, 'reason' | 'kind'> & { readonly label?: string },
  ): void {
    const label = this.waitLabel(on)
    const waiting: CardWait = { on, label, ...wait, since: Date.now() }
    this.saveCard({ id, blockedBy: [...new Set([...blockedBy, ...on])], waiting })
    this.updateTask(task, { status: 'waiting' })
    const text = `${label} (${wait.reason}). “${title}” picks up by itself when ${itsTheyre(on)} done.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
    this.refreshWaiting(task.agentId)
    this.pumpSoon()
  },

  /** Something happened that may end a wait: a card is done or gone, or there is room for one more to run. */
  freeWaiting(this: Office): void {
    this.soonOnce('resume waiting', () => {
      this.resumeWaiting()
      this.recoverSkipped()
    })
    this.queueWaitCheck()
  },

  /** Looks again at the waiting cards, once for all that changes now. */
  queueWaitCheck(this: Office): void {
    this.soonOnce('check waiters', () => this.checkWaiters())
  },

  /** Goes on with the cards whose wait is over, the longest wait first, as far as that many may run at once. */
  resumeWaiting(this: Office): void {
    const isReady = ({ taskId, waiting }: BoardCard): boolean =>
      waiting !== undefined &&
      this.taskById(taskId)?.status === 'waiting' &&
      !this.unfinished(waiting.on).length
    const ready = this.board.waiting.filter(isReady)
    if (!ready.length) return
    const { n } = this.parallelNow()
    for (const { id } of ready.toSorted((a, b) => (a.waiting?.since ?? 0) - (b.waiting?.since ?? 0))) {
      if (this.busyAgents().size >= n) return
      const card = this.board.get(id)
      const task = this.taskById(card?.taskId)
      if (card && task) this.resumeCard(card, task)
    }
  },

  /** Has a card's task go on, or start, whose wait is over. */
  resumeCard(this: Office, card: BoardCard, task: Task): void {
    const { title, waiting } = card
    if (waiting?.kind !== 'parked') return this.endWait(card, task)
    const { on, since } = waiting
    const why = on.length ? `${this.titles(on)} ${isAre(on)} done` : 'it waits for nothing any more'
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text: `Resuming “${title}”: ${why}.` })
    const isCold = Date.now() - since > SESSION_FRESH_MS
    if (isCold) this.updateTask(task, { freshSession: true })
    const done = on.flatMap(id => this.board.get(id) ?? [])
    const names = done.map(other => other.title).join(', ') || 'What you were waiting for'
    const prompt = [
      `${names} ${isAre(done)} done. Pick up where you left off on “${title}”.`,
      ...done.map((other, at) =>
        this.handoffFor(
          other,
          done.slice(0, at).flatMap(({ noteIds }) => noteIds),
        ),
      ),
      ...(isCold ? [freshSessionLine(this.changedBy(task.id)), 'The brief:', this.fullBrief(task)] : []),
    ]
    this.endWait(card, task, prompt.join('\n\n'))
  },

  /** Takes a card's wait away. A task that hasn't begun starts; one that has goes on with the prompt. */
  endWait(this: Office, { id, waiting }: BoardCard, task: Task, prompt?: string): void {
    const agent = this.agents.get(task.agentId)
    this.saveCard({ id, waiting: undefined })
    if (waiting?.kind !== 'parked' || !agent || !prompt) this.startTask(task)
    else {
      // The turn that asked for the wait may not have ended yet.
      this.updateTask(task, { status: 'queued', ...(agent.running && { answeredMidTurn: true }) })
      this.enqueue(agent, { prompt, source: 'task', taskId: task.id })
    }
    this.refreshWaiting(task.agentId)
  },

  /** What a finished card left for those that needed it. Of the notes that were told before, only the title. */
  handoffFor(
    this: Office,
    { id, title, taskId, workNotes = [], noteIds }: BoardCard,
    toldNotes: readonly string[],
  ): string {
    const entries = contextFor(this.changelogFor(id), id)
    const finish = entries.find(({ kind }) => kind === 'finished')
    const report = finish?.summary || this.taskById(taskId)?.result
    const files = finish?.files?.length ? finish.files : this.changedBy(taskId ?? '')
    return [
      `## ${title}`,
      report && `Their report:\n${report}`,
      ...entries.flatMap(entry => (entry === finish ? [] : entryText(entry, this.nameOf(entry.agentId)))),
      ...workNotes.map(note => `### Work note: ${note.title}\n\n${note.body}`),
      ...this.teamNotes.flatMap(note =>
        noteIds.includes(note.id)
          ? `### Note: ${note.title}\n\n${toldNotes.includes(note.id) ? 'The same as above.' : note.body}`
          : [],
      ),
      files && ['Files they changed:', ...files.map(file => `- ${file}`)].join('\n'),
    ]
      .filter(Boolean)
      .join('\n\n')
  },

  /** Shows on an agent which of its cards wait. */
  refreshWaiting(this: Office, agentId: string): void {
    const agent = this.agents.get(agentId)
    if (!agent) return
    agent.info = { ...agent.info, waiting: this.waitingCards(agentId) }
    this.emitAgent(agent)
  },

  /** What waited on one id waits on others: a draft got its card, or a card was merged or split. None waits on itself. */
  relinkDep(this: Office, from: string, ...to: readonly string[]): void {
    const relinked = (ids: readonly string[], own: string | undefined): readonly string[] =>
      unique(ids.flatMap(id => (id === from ? to : id))).filter(id => id !== own)
    for (const task of this.state.tasks.list) {
      if (!task.after?.includes(from)) continue
      this.updateTask(task, { after: relinked(task.after, this.cardForTask(task.id)?.id) })
    }
    for (const { id, blockedBy, waiting } of this.board.list) {
      if (!blockedBy?.includes(from) && !waiting?.on.includes(from)) continue
      this.saveCard({
        id,
        ...(blockedBy && { blockedBy: relinked(blockedBy, id) }),
        ...(waiting && { waiting: this.waitOn(waiting, relinked(waiting.on, id)) }),
      })
    }
  },

  /** At opening: older versions gave every draft a card at once. Those that nobody touched are drafts again. */
  dropUntouchedDraftCards(this: Office): void {
    const untouched = this.state.tasks.list.flatMap(task => {
      const card = task.status === 'proposed' ? this.cardForTask(task.id) : undefined
      return card && isUntouched(card, task, task.fromId ?? this.leadId) ? { card, task } : []
    })
    for (const { card, task } of untouched) {
      this.relinkDep(card.id, task.id)
      this.deleteCard(card.id)
    }
  },
}

const freshSessionLine = (files: readonly string[] | undefined): string =>
  `This is a fresh session. Your work so far is in the card's files${files ? ` (${files.join(', ')})` : ''}: read them before you go on.`

const isUntouched = (card: BoardCard, draft: Task, proposer: string): boolean =>
  card.id !== draft.cardId &&
  card.column === 'todo' &&
  card.createdBy === proposer &&
  card.createdAt >= draft.createdAt &&
  card.updatedAt - card.createdAt < UNTOUCHED_MS &&
  !(card.sprintId || card.workNotes?.length || card.noteIds.length || card.waiting)
