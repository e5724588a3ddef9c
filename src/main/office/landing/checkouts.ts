/** A card's own checkout from its making to its end. A card with a parent has none: it works in its parent's. */
import { join } from 'node:path'
import { messageOf } from '../../../shared/basics/messageOf'
import type { BoardCard } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { ensureWorkBranch } from '../../git/branches'
import { nameNow } from '../../git/formerTips'
import { lockCheckout, lockForLanding, lockWorktree } from '../../git/checkouts/lock'
import { createWorktree, restoreWorktree } from '../../git/checkouts/making'
import { checkoutName, checkoutsFolder, isIntact } from '../../git/checkouts/places'
import { hasBranch, isRepo, needGit } from '../../git/repository'
import type { Office } from '../office'

export const checkoutsMethods = {
  /** The card in whose checkout a card works: itself or its parent. */
  checkoutCardOf(this: Office, card: BoardCard | undefined): string | undefined {
    return [card?.id, card?.parentId].find(id => id !== undefined && this.state.worktrees.has(id))
  },

  worktreeCardFor(this: Office, taskId: string): string | undefined {
    return this.checkoutCardOf(this.cardForTask(taskId))
  },

  /** The cards that work in a card's checkout, itself first. */
  cardsIn(this: Office, cardId: string): readonly BoardCard[] {
    const children = this.board.childrenOf(cardId).filter(({ id }) => !this.state.worktrees.has(id))
    return [this.board.get(cardId) ?? [], children].flat()
  },

  /** Gives a task's card its checkout, where the project has one for each. Says why when it has to do without. */
  async ensureWorktree(this: Office, taskId: string): Promise<string | undefined> {
    const card = this.cardForTask(taskId)
    if (!card || this.runner()) return undefined
    const { id } = (!this.state.worktrees.has(card.id) && this.board.get(card.parentId)) || card
    if (this.state.worktrees.has(id)) await this.takeInForTask(id, taskId)
    else if (this.settings.isolation !== 'worktree') return undefined
    // Two children may start together, and a checkout's name follows a title that can change meanwhile.
    return lockWorktree(`${this.folder}#${id}`, async () => {
      await this.awaitCheckout(id)
      const owner = this.board.get(id)
      if (!owner || this.state.worktrees.has(id) || this.settings.isolation !== 'worktree') return undefined
      try {
        if (!(await isRepo(this.folder))) {
          await needGit(this.folder)
          return "This project isn't a git repo, so the card works in the project folder."
        }
        await this.makeCheckout(owner, owner.branch && (await this.branchWithWork(owner)))
        return undefined
      } catch (error) {
        return `Couldn't make a worktree, so the card works in the project folder: ${messageOf(error)}`
      }
    })
  },

  async makeCheckout(this: Office, card: BoardCard, branch?: string): Promise<void> {
    const { id, prUrl } = card
    const { folder, projectName } = this
    const { worktreeSetup: command, workBranch } = this.settings
    const remote = await this.remoteFor(card)
    await this.catchUpWork(remote)
    const record = await lockWorktree(join(checkoutsFolder(projectName), checkoutName(card)), () =>
      createWorktree(folder, { projectName, card, command, workBranch, branch, remote }),
    )
    this.keepCheckout(id, record)
    this.endAskOfWork(id)
    const pr = prUrl ? await this.latestPr(record).catch(() => undefined) : undefined
    // New work needs a pull request of its own.
    const isOver = pr !== undefined && pr.state !== 'OPEN'
    if (this.board.get(id)) this.saveCard({ id, branch: record.branch, ...(isOver && { prUrl: undefined }) })
  },

  /** Waits for whatever git does to a card's checkout. Afterwards that can be worked in, or has gone. */
  async awaitCheckout(this: Office, cardId: string): Promise<void> {
    const record = this.state.worktrees.get(cardId)
    if (!record) return
    if (record.merged) await lockForLanding(this.folder, record, () => this.closeLanded(cardId))
    else await lockCheckout(record, () => this.intactCheckout(cardId))
  },

  /** A card's checkout, made anew on its branch when its folder has gone. The caller holds its lock. */
  async intactCheckout(this: Office, cardId: string): Promise<WorktreeRecord | undefined> {
    const record = this.state.worktrees.get(cardId)
    if (!record || isIntact(record)) return record
    const restored = await restoreWorktree(this.folder, record, this.settings.worktreeSetup)
    const { path, top, sessions, setup } = restored
    this.changeCheckout(cardId, { path, top, sessions, setup })
    return restored
  },

  /**
   * The person may delete a branch once it is merged, while a card that was cut from it still runs. Only the work branch
   * is sure to be wanted again: what merged into another unasked might never be seen. Gives the record with the name that
   * the work branch has now.
   */
  async restoreBase(this: Office, cardId: string, record: WorktreeRecord): Promise<WorktreeRecord> {
    const { base } = record
    const { workBranch } = this.settings
    if (await hasBranch(this.folder, base)) return record
    if (base === workBranch) {
      await ensureWorkBranch(this.folder, base)
      return record
    }
    if (workBranch && (await nameNow(this.folder, base)) === workBranch) {
      this.changeCheckout(cardId, { base: workBranch })
      return { ...record, base: workBranch }
    }
    throw new Error(
      `This merges into ${base}, and that branch is gone. Make it again with “git branch ${base}” in the project's folder, then try again.`,
    )
  },

  /** Saves a checkout's record at once, since what a kill leaves of a landing is read from it. */
  keepCheckout(this: Office, cardId: string, record: WorktreeRecord | undefined): void {
    const { worktrees } = this.state
    if (record) worktrees.set(cardId, record)
    else worktrees.delete(cardId)
    this.saveLive()
    this.persist()
    this.emit({ type: 'work', worktrees: Object.fromEntries(worktrees) })
  },

  changeCheckout(this: Office, cardId: string, patch: Partial<WorktreeRecord>): void {
    const record = this.state.worktrees.get(cardId)
    if (record) this.keepCheckout(cardId, { ...record, ...patch })
  },

  /** Forgets a checkout that has gone, with all that its card said of landing it. */
  dropCheckout(this: Office, cardId: string): void {
    const record = this.state.worktrees.get(cardId)
    if (record) void this.codenav.stop(record.path)
    this.rebaseDue.delete(cardId)
    for (const { taskId } of this.cardsIn(cardId)) {
      const task = this.taskById(taskId)
      if (task && isUnderWay(task)) this.updateTask(task, { needsCheckout: true })
    }
    const card = this.board.get(cardId)
    if (card) {
      const needsInput = this.isConflictParked(card) ? undefined : card.needsInput
      const ofLanding = { landTries: undefined, landError: undefined, merging: undefined }
      this.saveCard({ id: cardId, branch: undefined, ...ofLanding, needsInput })
      // The record goes last: without it, nothing would put the card right after a kill.
      this.flushBoard()
    }
    this.keepCheckout(cardId, undefined)
  },
}
