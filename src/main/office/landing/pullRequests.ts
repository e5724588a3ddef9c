/** Getting a finished card's branch ready for its review, which on GitHub includes its pull request. */
import { messageOf } from '../../../shared/basics/messageOf'
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { prBody, prTitle, verdictNote } from '../../../shared/landing/texts'
import { commitsBetween } from '../../git/branchDiff'
import { LandConflict } from '../../git/checkouts/errors'
import { lockCheckout } from '../../git/checkouts/lock'
import { ghReadyLately, isAway } from '../../git/github/gh'
import { baseRef, localRef } from '../../git/names'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { askedBy, PersonNeeded } from './personNeeded'
import { tellLead } from './telling'

export const pullRequestsMethods = {
  /** Finds out by which route cards will land, for all that is said of it before one does. */
  async foreseeLanding(this: Office): Promise<void> {
    const { landing, isolation } = this.settings
    if (landing === 'auto' && isolation === 'worktree')
      this.landsOnGitHub = !this.state.cameFrom?.isKept && (await this.reachesGitHub(ghReadyLately))
  },

  async reachesGitHub(this: Office, isReady = landingOps.ghReady): Promise<boolean> {
    return (await landingOps.githubRemote(this.folder)) && isReady(this.folder)
  },

  /**
   * Commits and rebases a card's own branch, so that its review sees what will land. False when it conflicts, and the
   * card has gone back to its agent or waits for the person.
   */
  async openForReview(this: Office, { id }: BoardCard): Promise<boolean> {
    const record = this.state.worktrees.get(id)
    return !record || lockCheckout(record, () => this.openForReviewNow(id))
  },

  async openForReviewNow(this: Office, cardId: string): Promise<boolean> {
    const card = this.board.get(cardId)
    if (!card || this.disposed) return true
    try {
      await this.catchUpBranch(card)
    } catch (error) {
      if (!(error instanceof LandConflict)) {
        // It is opened as soon as GitHub answers, and at the latest when the card lands. One telling does for all cards.
        const isTold = [...this.state.worktrees.values()].some(({ pr }) => pr?.waitsFor === 'answer')
        const why = askedBy(error)
        if (isAway(error) || why instanceof PersonNeeded) this.keepStanding(cardId, { waitsFor: 'answer' })
        if (isTold) return true
        const said = why instanceof PersonNeeded ? `${why.reason}. ${why.message}` : messageOf(error)
        tellLead(this, 'error', `Couldn't open “${card.title}” for review: ${said}`)
        return true
      }
      // The person may have decided on it meanwhile.
      const now = this.board.get(cardId)
      if (this.disposed || now?.column !== card.column || now.taskId !== card.taskId) return false
      this.endReview(cardId)
      this.changeCheckout(cardId, { unreviewed: true })
      this.landConflict(cardId, error)
      return false
    }
    return true
  },

  /**
   * Has all of a card's work on its branch, and that on top of its base: here, or in a pull request. The caller holds the
   * checkout's lock.
   */
  async catchUpBranch(this: Office, card: BoardCard): Promise<void> {
    const { id, title } = card
    const intact = await this.intactCheckout(id)
    // A child is at work there. The landing does both again.
    if (!intact || this.isWorkedIn(id)) return
    this.rebaseDue.delete(id)
    const route = await this.landingRouteNow(card)
    const record = route === 'local' ? await this.restoreBase(id, intact) : intact
    await landingOps.commitAll(record, title)
    if (route === 'local') await landingOps.rebaseOnBase(this.standHere(id, record))
    else if (!(await this.waitsToPush(id))) await this.offerCard(card, true)
    this.watchPullRequests()
  },

  /** Gives what GitHub's program printed, which ends in the address. */
  async openPullRequest(this: Office, card: BoardCard, record: WorktreeRecord): Promise<string> {
    const { id } = card
    await this.pushCard(record, card.title)
    const { base, branch } = record
    const commits = await commitsBetween(this.folder, baseRef(record), localRef(branch))
    const title = prTitle(
      card,
      commits.map(({ subject }) => subject),
    )
    const body = prBody(card, this.taskById(card.taskId))
    const said = await landingOps.createPrForBranch(this.folder, { base, head: branch, title, body })
    if (this.board.get(id)) this.saveCard({ id, prUrl: said.split('\n').at(-1)?.trim() })
    this.changeCheckout(id, { pr: undefined })
    return said
  },

  /** Brings a merge on GitHub to the base here, for the person. The caller holds the folder's lock. */
  async followMerge(this: Office, base: string, remote: string | undefined): Promise<void> {
    const wasBehind = this.isBehindGitHub
    this.isBehindGitHub = !(await landingOps.pullBase(this.folder, base, remote))
    if (!this.isBehindGitHub || wasBehind) return
    const text = `Couldn't bring ${base} on this computer up to date with GitHub. New cards start from what GitHub has; pull it when you want that here too.`
    tellLead(this, 'info', text)
  },

  /** Writes a reviewer's verdict on the card's pull request. */
  postPrReview(this: Office, card: BoardCard, passed: boolean, notes: string, reviewer: string): void {
    const record = this.state.worktrees.get(this.checkoutCardOf(card) ?? '')
    if (!card.prUrl || !record) return
    const body = verdictNote(reviewer, passed, notes)
    // The card has the verdict too.
    landingOps.reviewPrForBranch(this.folder, record.branch, body).catch(() => undefined)
  },

  /** What changes on a card that runs again: once its pull request has merged, new work needs another. */
  mergedPrPatch(this: Office, { id, prUrl, column }: BoardCard): CardPatch {
    return prUrl && column === 'done' && !this.state.worktrees.has(id) ? { prUrl: undefined } : {}
  },
}
