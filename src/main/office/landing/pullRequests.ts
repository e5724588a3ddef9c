/** Getting a finished card's branch ready for its review, which on GitHub includes its pull request. */
import { messageOf } from '../../../shared/basics/messageOf'
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { type LandingRoute, landingRoute } from '../../../shared/landing/rules'
import { prBody } from '../../../shared/landing/texts'
import { LandConflict } from '../../git/checkouts/errors'
import { lockCheckout } from '../../git/checkouts/lock'
import { ghReadyLately } from '../../git/github/gh'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { tellLead } from './telling'

export const pullRequestsMethods = {
  async landingRouteNow(this: Office): Promise<LandingRoute> {
    const { landing } = this.settings
    if (landing === 'auto') this.landsOnGitHub = await this.reachesGitHub()
    return landingRoute(landing, this.landsOnGitHub)
  },

  /** Finds out by which route cards will land, for all that is said of it before one does. */
  async foreseeLanding(this: Office): Promise<void> {
    const { landing, isolation } = this.settings
    if (landing === 'auto' && isolation === 'worktree')
      this.landsOnGitHub = await this.reachesGitHub(ghReadyLately)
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
      const record = await this.catchUpBranch(card)
      if (!record) return true
      if (card.prUrl) await this.pushCard(record)
      else if ((await this.landingRouteNow()) === 'pr') {
        await this.openPullRequest(card, record, prBody(card, this.taskById(card.taskId)))
      }
    } catch (error) {
      if (!(error instanceof LandConflict)) {
        tellLead(this, 'error', `Couldn't open “${card.title}” for review: ${messageOf(error)}`)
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

  /** Has all of a card's work on its branch, and that on top of its base. The caller holds the checkout's lock. */
  async catchUpBranch(this: Office, { id, title }: BoardCard): Promise<WorktreeRecord | undefined> {
    const record = await this.intactCheckout(id)
    // A child is at work there. The landing does both again.
    if (!record || this.isWorkedIn(id)) return record
    this.rebaseDue.delete(id)
    await this.restoreBase(record)
    await landingOps.commitAll(record, title)
    await landingOps.rebaseOnBase(record)
    return record
  },

  /** Gives what GitHub's program printed, which ends in the address. */
  async openPullRequest(
    this: Office,
    { id, title }: BoardCard,
    record: WorktreeRecord,
    body: string,
  ): Promise<string> {
    await this.pushCard(record)
    const said = await landingOps.createPrForBranch(this.folder, {
      base: record.base,
      head: record.branch,
      title,
      body,
    })
    if (this.board.get(id)) this.saveCard({ id, prUrl: said.split('\n').at(-1)?.trim() })
    return said
  },

  /** Brings a merge on GitHub to the base here, from which the next cards are cut. The caller holds the folder's lock. */
  async followMerge(this: Office, base: string): Promise<void> {
    if (await landingOps.pullBase(this.folder, base)) return
    const text = `Couldn't bring ${base} on this computer up to date with GitHub. Until you pull it, new cards start without what has merged there.`
    tellLead(this, 'error', text)
  },

  /** Writes a reviewer's verdict on the card's pull request. */
  postPrReview(this: Office, card: BoardCard, passed: boolean, notes: string, reviewer: string): void {
    const record = this.state.worktrees.get(this.checkoutCardOf(card) ?? '')
    if (!card.prUrl || !record) return
    const body = `${reviewer}: ${passed ? 'passed' : 'changes needed'}.${notes && `\n\n${notes}`}`
    // The card has the verdict too.
    landingOps.reviewPrForBranch(this.folder, record.branch, body).catch(() => undefined)
  },

  /** What changes on a card that runs again: once its pull request has merged, new work needs another. */
  mergedPrPatch(this: Office, { id, prUrl, column }: BoardCard): CardPatch {
    return prUrl && column === 'done' && !this.state.worktrees.has(id) ? { prUrl: undefined } : {}
  },
}
