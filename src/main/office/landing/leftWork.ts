/**
 * Finished work whose person has left the team. No computer has it any more, but its pull request does: whoever decides on
 * it goes on from there. Until then, everybody's computer looks whether somebody has merged it on GitHub.
 */
import { newId } from '../../../shared/basics/newId'
import type { BoardCard } from '../../../shared/board/board'
import { isLeftOnGitHub } from '../../../shared/board/leftWork'
import { setAsideName } from '../../../shared/landing/outcome'
import { mergedNote } from '../../../shared/landing/texts'
import type { Task } from '../../../shared/tasks/tasks'
import type { CardPr } from '../../git/github/cardPrs'
import type { Office } from '../office'
import { isBranchOf } from './elsewhere'
import { landingOps } from './landingOps'

export const leftWorkMethods = {
  /** Such cards that nobody has taken up here. */
  leftCards(this: Office): readonly BoardCard[] {
    const { worktrees } = this.state
    return this.board.inColumn('review').filter(card => isLeftOnGitHub(card) && !worktrees.has(card.id))
  },

  /**
   * Whether finished work came with a copy of the project, without the app's own records of it. No teammate's computer lands
   * it, so that is for this one, unless the card has said already that it isn't here.
   */
  isCopied(this: Office, card: BoardCard): boolean {
    const { id, column, branch, taskId, needsInput } = card
    const isKnown = this.state.worktrees.has(id) || this.taskById(taskId) || this.isShared()
    if (isKnown || column !== 'review' || needsInput?.reason === 'elsewhere') return false
    return isBranchOf(card, branch) && !this.hasGivenWay(card)
  },

  /** Takes up such a card, or one that was copied, and then does with it what the person has decided. Gives whether it is one. */
  goOnWithLeft(this: Office, id: string, decision: 'approve' | 'other', decide: () => void): boolean {
    const known = this.board.get(id)
    const isCopied = known !== undefined && decision === 'approve' && this.isCopied(known)
    const card = isCopied ? known : this.leftCards().find(left => left.id === id)
    if (!card) return false
    if (decision === 'approve') this.saveCard({ id, merging: true })
    this.soon(async () => {
      const isHere = await this.findWorkOrAsk(card)
      if (decision === 'approve') this.saveCard({ id, merging: undefined })
      if (isHere) decide()
    })
    return true
  },

  /** Gives this repository the branch of such a card as it is on GitHub. What an earlier run left here is kept beside it. */
  async fetchLeft(this: Office, branch: string): Promise<void> {
    const { folder, projectName } = this
    const earlier = (await landingOps.listWorktrees(folder, projectName)).find(one => one.branch === branch)
    if (earlier) await this.setCheckoutAside(earlier, Date.now())
    await landingOps.takeUpCopy(folder, branch, setAsideName(branch, Date.now()))
  },

  /** From now on the card's work counts as done here. */
  ownLeft(this: Office, { id, title, description, assignee = '', report }: BoardCard): void {
    const now = Date.now()
    const task: Task = {
      id: newId(),
      agentId: this.agents.has(assignee) ? assignee : this.leadId,
      title,
      brief: description,
      status: 'done',
      endedDone: true,
      createdAt: now,
      updatedAt: now,
      finishedAt: now,
      result: report?.text,
      changedFiles: report?.files,
    }
    this.state.tasks.put(task)
    this.emit({ type: 'task', task })
    this.saveTasks()
    this.saveCard({ id, taskId: task.id, ...(report && { report: { ...report, at: 'me' } }) })
  },

  /** Closes those whose pull request somebody has merged. */
  closeMergedLeft(this: Office, prs: ReadonlyMap<string, CardPr>): void {
    for (const { id, branch = '', prUrl } of this.leftCards()) {
      const pr = prs.get(branch)
      if (pr?.state !== 'MERGED' || pr.url !== prUrl) continue
      this.cardMerged(id, mergedNote(pr.base), pr.mergeCommit)
    }
  },
}
