/** What an agent had done of a card that a person then did themselves. */
import { withoutNote } from '../../../shared/board/doneNotes'
import { isPerson } from '../../../shared/board/people'
import type { BoardCard } from '../../../shared/board/board'
import type { LeftWork, WorktreeRecord } from '../../../shared/chat/work'
import type { Task } from '../../../shared/tasks/tasks'
import { appView } from '../../basics/appView'
import { baseRef } from '../../git/names'
import { changedSince } from '../../git/since'
import type { Office } from '../office'
import { isNoFailure } from '../tasks/cardRuns'
import { landingOps } from './landingOps'
import { stopPreviewIn } from './previews'

/** Git counts a commit's time in whole seconds, and nobody is quicker than that. */
const A_SECOND = 1000

export const takenOverMethods = {
  /**
   * The run that a person has taken a card over from, or stopped, where nobody has finished its work since, or they didn't
   * take that.
   */
  leftRun(this: Office, { id, assignee, taskId }: BoardCard): Task | undefined {
    // What was done on its children lands with it.
    if (this.cardsIn(id).some(child => child.id !== id && child.taskId !== undefined)) return undefined
    const known = new Set([taskId, ...this.changelogFor(id).map(entry => entry.taskId)])
    const runs = this.state.tasks.list.filter(task => task.runOf === id || known.has(task.id))
    // One that never began was to do anew what had been finished.
    const { status, result = '' } = runs.at(-1) ?? {}
    const isStopped = status === 'superseded' || (status === 'failed' && isNoFailure(result))
    const isLeft =
      status === 'done' ? this.state.worktrees.get(id)?.isReplaced : isPerson(assignee) || isStopped
    if (!isLeft) return undefined
    return runs.findLast(task => task.turnsUsed !== undefined)
  },

  /**
   * A person says that they have done a card: what only its agent had begun is unfinished and unchecked, and what it had
   * finished isn't what they did. So it is kept on a branch aside in the place of landing. Gives whether it is. The caller
   * holds the checkout's lock.
   */
  async keepLeft(this: Office, cardId: string): Promise<boolean> {
    if (this.state.worktrees.get(cardId)?.left) {
      await this.setLeftAside(cardId)
      return true
    }
    const card = this.board.get(cardId)
    const { approved } = this.state.worktrees.get(cardId) ?? {}
    const run = card && (card.merging || approved?.mayBeLeft) ? this.leftRun(card) : undefined
    const known = run && (await this.intactCheckout(cardId))
    if (!run || !known) return false
    try {
      const record = known.remote ? known : await this.restoreBase(cardId, known)
      if (await isWorkedOnSince(record, run)) return false
      if (await landingOps.landedIn(this.folder, record)) return false
    } catch (error) {
      // Git may have been ended with the app. The next try has to ask again, or it would land this.
      if (approved) this.changeCheckout(cardId, { approved: { ...approved, mayBeLeft: true } })
      throw error
    }
    if (!this.isToLand(cardId) || this.isInUse(cardId)) return false
    const left = { by: this.nameOf(run.agentId), isFinished: run.status === 'done', since: Date.now() }
    // Before anything is done: after a kill, the next start goes on from there.
    this.changeCheckout(cardId, { left: { ...left, prUrl: card?.prUrl } })
    await this.setLeftAside(cardId)
    return true
  },

  /** Closes a card without the work in its checkout, and keeps that on a branch aside. Each step can be done twice. */
  async setLeftAside(this: Office, cardId: string): Promise<void> {
    const record = this.state.worktrees.get(cardId)
    if (!record?.left || this.disposed) return
    const { by, isFinished, since, prUrl, isTold } = record.left
    const card = this.board.get(cardId)
    if (card && this.isToLand(cardId)) this.closeWithout(card, record.left)
    await stopPreviewIn(record.path)
    await this.holdOnGitHub(cardId)
    const title = this.titleOf(cardId)
    const savedAs = await this.setCheckoutAside(record, since).catch((error: unknown) =>
      console.error(`Couldn't set aside what was done of “${title}”`, error),
    )
    if (this.disposed || (!savedAs && isTold)) return
    if (card && !isTold) await this.leaveOffer({ ...card, prUrl, branch: record.branch })
    if (this.disposed) return
    const left = `What ${by} had ${isFinished ? 'done' : 'begun'} of “${title}” isn't in it`
    const where = `${left}. It is kept on the branch ${savedAs ?? record.branch}.`
    this.tell(appView() === 'simple' ? `${left}. It is kept aside, and your manager knows where.` : where)
    this.note(this.leadId, `The user was told: ${where}`)
    if (savedAs) this.dropCheckout(cardId)
    else this.changeCheckout(cardId, { left: { ...record.left, isTold: true } })
  },

  closeWithout(this: Office, card: BoardCard, { by, isFinished }: LeftWork): void {
    const { id, taskId } = card
    // First, or after a kill this would be a landing without a branch.
    this.saveCard({ id, branch: undefined, prUrl: undefined, merging: undefined })
    this.closeWith(card, withoutNote(by))
    // Nobody can undo or send back on this card what isn't in it.
    const task = isFinished ? this.taskById(taskId) : undefined
    if (task) {
      this.saveCard({ id, taskId: undefined })
      this.updateTask(task, { runOf: id })
    }
    this.flushBoard()
  },
}

/** Whether a checkout has more than a run has left there. It fails when git can't tell. */
const isWorkedOnSince = (record: WorktreeRecord, { updatedAt }: Task): Promise<boolean> =>
  changedSince(record.path, (record.leftAt ?? updatedAt) + A_SECOND, baseRef(record))
