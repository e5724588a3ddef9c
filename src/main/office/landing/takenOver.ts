/** What an agent had done of a card that a person then did themselves. */
import { withoutNote } from '../../../shared/board/doneNotes'
import { isPerson } from '../../../shared/board/people'
import type { BoardCard } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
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
   * finished isn't what they did. So it is kept on a branch aside in the place of landing. Gives whether it was. The caller
   * holds the checkout's lock.
   */
  async keepLeft(this: Office, cardId: string): Promise<boolean> {
    const card = this.board.get(cardId)
    const run = card?.merging && this.leftRun(card)
    const record = run && (await this.intactCheckout(cardId))
    if (!record || (await isWorkedOnSince(record, run))) return false
    if (await landingOps.landedIn(this.folder, record)) return false
    if (!this.isToLand(cardId) || this.isInUse(cardId)) return false
    await stopPreviewIn(record.path)
    // First, or after a kill this would be a landing without a branch.
    this.saveCard({ id: cardId, branch: undefined, prUrl: undefined, merging: undefined })
    const agent = this.nameOf(run.agentId)
    this.closeWith(card, withoutNote(agent))
    // Nobody can undo or send back on this card what isn't in it.
    if (run.status === 'done') {
      this.saveCard({ id: cardId, taskId: undefined })
      this.updateTask(run, { runOf: cardId })
    }
    this.flushBoard()
    await this.holdOnGitHub(cardId)
    const savedAs = await this.setCheckoutAside(record, Date.now()).catch((error: unknown) =>
      console.error(`Couldn't set aside what was done of “${card.title}”`, error),
    )
    if (savedAs) this.dropCheckout(cardId)
    const left = `What ${agent} had ${run.status === 'done' ? 'done' : 'begun'} of “${card.title}” isn't in it`
    const where = `${left}. It is kept on the branch ${savedAs ?? record.branch}.`
    this.tell(appView() === 'simple' ? `${left}. It is kept aside, and your manager knows where.` : where)
    this.note(this.leadId, `The user was told: ${where}`)
    await this.leaveOffer(card)
    return true
  },
}

/** Whether a checkout has more than a run has left there. Where git can't tell, it has. */
const isWorkedOnSince = (record: WorktreeRecord, { updatedAt }: Task): Promise<boolean> =>
  changedSince(record.path, (record.leftAt ?? updatedAt) + A_SECOND, baseRef(record)).catch(() => true)
