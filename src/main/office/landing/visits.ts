/** Agents in checkouts. No turn begins while git changes a checkout, and git changes none in which an agent works. */
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { baseName } from '../../../shared/landing/onGitHub'
import { rebaseCommand } from '../../../shared/landing/texts'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { lockCheckout } from '../../git/checkouts/lock'
import { type Rebased, rebaseNow } from '../../git/checkouts/rebasing'
import type { LiveAgent, QueueItem, TurnResult } from '../agents/liveAgent'
import type { Office } from '../office'
import { tellLead } from './telling'

/** One turn in a card's checkout. */
export type Visit = { readonly cardId: string; readonly ended: Promise<unknown> }

export const visitsMethods = {
  /** Runs a turn once the checkout that it works in, if any, is ready for it. */
  async inCheckout(
    this: Office,
    agent: LiveAgent,
    { taskId, reviewCardId }: QueueItem,
    run: () => Promise<TurnResult>,
  ): Promise<TurnResult> {
    const card = this.cardForTask(taskId) ?? this.board.get(reviewCardId)
    // The turn says so itself when the whole project is gone.
    if (!card || !this.hasFolder()) return run()
    const known = this.checkoutCardOf(card)
    if (known) await this.awaitCheckout(known)
    const task = this.taskById(taskId)
    if (task?.needsCheckout) {
      const problem = await this.ensureWorktree(task.id)
      this.updateTask(task, { needsCheckout: undefined })
      if (problem) this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text: problem })
    }
    const cardId = this.checkoutCardOf(card)
    const record = this.state.worktrees.get(cardId ?? '')
    if (!cardId || !record) return run()

    const { turn } = await lockCheckout(record, async () => {
      if (task) await this.rebaseIfDue(cardId, task.id)
      const turn = run()
      this.visits.set(agent, { cardId, ended: turn.catch(() => undefined) }) // Whoever runs it hears why.
      // Within a record, or the lock would be held until it has ended.
      return { turn }
    })
    try {
      return await turn
    } finally {
      this.visits.delete(agent)
      this.soon(() => {
        this.endRefusals()
        // A landing may have waited for it.
        this.retryLandings()
      })
    }
  },

  /** Whether an agent is in a card's checkout now, or its work is being checked there. */
  isWorkedIn(this: Office, cardId: string, butForTask?: string): boolean {
    if ([...this.visits.values()].some(visit => visit.cardId === cardId)) return true
    return this.cardsIn(cardId).some(
      ({ taskId }) => taskId !== butForTask && this.taskById(taskId)?.status === 'running',
    )
  },

  /** The same, or one is about to be: then the checkout can't land or go. */
  isInUse(this: Office, cardId: string): boolean {
    const isDue = (card: BoardCard): boolean => this.isRunning(card) || card.review?.verdict === 'running'
    return this.isWorkedIn(cardId) || this.cardsIn(cardId).some(isDue)
  },

  /** Whether a card's task runs, or is about to. */
  isRunning(this: Office, { taskId }: BoardCard): boolean {
    return isActiveTask(this.taskById(taskId)?.status)
  },

  /** Waits for the end of the turns that are in a card's checkout now. */
  async visitsOver(this: Office, cardId: string): Promise<void> {
    const visits = [...this.visits].filter(([, visit]) => visit.cardId === cardId)
    await Promise.all(visits.map(([, { ended }]) => ended))
    for (const [agent, visit] of visits) if (this.visits.get(agent) === visit) this.visits.delete(agent)
  },

  /** Puts the branches of the cards in Doing on top of one that has just landed: at once, or before their next turn. */
  async rebaseRunning(this: Office, landed: BoardCard): Promise<void> {
    const others = [...this.state.worktrees].filter(([id]) => id !== landed.id)
    for (const [cardId, record] of others) {
      if (this.board.get(cardId)?.column !== 'doing') continue
      this.rebaseDue.set(cardId, landed.title)
      await lockCheckout(record, () => this.rebaseIfDue(cardId))
    }
  },

  /** Tells the card's agent what that changed. The caller holds the checkout's lock. */
  async rebaseIfDue(this: Office, cardId: string, beforeTurnOf?: string): Promise<void> {
    const landed = this.rebaseDue.get(cardId)
    const card = this.board.get(cardId)
    const record = this.state.worktrees.get(cardId)
    if (landed === undefined || !card || !record || this.disposed) return
    const agentId = this.taskById(beforeTurnOf ?? card.taskId)?.agentId ?? card.assignee
    if (!agentId || !this.agents.has(agentId) || this.isWorkedIn(cardId, beforeTurnOf)) return
    this.rebaseDue.delete(cardId)
    // It is rebased again before its review and its landing, which do say what is wrong.
    const rebased = await rebaseNow(record).catch(() => undefined)
    const news = rebased && rebaseNews(rebased, record, card.title, landed)
    if (!news) return
    this.note(agentId, news)
    if ('conflict' in rebased) {
      tellLead(
        this,
        'info',
        `“${card.title}” conflicts with “${landed}”, which just landed; its agent is resolving it.`,
      )
    }
  },
}

const NAMED_FILES = 6

const rebaseNews = (
  rebased: Rebased,
  record: WorktreeRecord,
  title: string,
  landed: string,
): string | undefined => {
  if ('conflict' in rebased) {
    const files = rebased.conflict.join(', ') || 'some files'
    const base = baseName(record)
    return `“${landed}” just landed on ${base}, and putting your branch on top of it conflicts in ${files}. Pause your current step: run \`${rebaseCommand(base)}\` in your checkout (commit your work on its branch first), resolve the conflicts keeping what both cards meant to do — yours: “${title}”; theirs: “${landed}” — rerun the checks, then carry on with your card.`
  }
  const { updated } = rebased
  if (!updated.length) return undefined
  const files = updated.slice(0, NAMED_FILES).join(', ') + (updated.length > NAMED_FILES ? ', …' : '')
  return `Rebased on “${landed}”: ${plural(updated.length, 'file')} updated (${files}). Re-read them before editing, and rerun the checks.`
}
