/**
 * A card's way onto its base. Its checkout's record says that it is to land, and later that it has merged, so a
 * landing that has to wait or is cut off goes on from where it was. docs/landing.md has the whole road.
 */
import { messageOf } from '../../../shared/basics/messageOf'
import { capitalized } from '../../../shared/basics/words'
import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import { NO_CHANGES_NOTE, NOT_MERGED_NOTE } from '../../../shared/board/doneNotes'
import { isPerson } from '../../../shared/board/people'
import type { WorktreeRecord } from '../../../shared/chat/work'
import type { LandingRoute } from '../../../shared/landing/rules'
import { mergedNote, pushProblem } from '../../../shared/landing/texts'
import { lockForLanding, lockWorktree } from '../../git/checkouts/lock'
import { isIntact } from '../../git/checkouts/places'
import { removeTemporaryCheckouts } from '../../git/onBranch'
import { Unjoined } from '../../git/joinOrigin'
import { localRef } from '../../git/names'
import { commitOf, hasBranch } from '../../git/repository'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { stopPreviewIn } from './previews'
import { steadyWords } from './retries'
import { endCall, tellLead } from './telling'

export const landingMethods = {
  /**
   * Lands a card's own branch and moves the card to Done, as soon as no agent works in its checkout. It does nothing
   * while the card itself runs: what comes of that is new work. When a `quiet` landing conflicts, nothing changes.
   */
  async land(this: Office, cardId: string, quiet = false): Promise<void> {
    const card = this.board.get(cardId)
    const record = this.state.worktrees.get(cardId)
    if (!card || !record || this.disposed) return
    if (!record.merged && !this.askToLand(card, record)) return
    if (this.landing.has(cardId)) return

    this.landing.add(cardId)
    const landed = await lockForLanding(this.folder, record, () => this.landNow(cardId, quiet))
      .catch((error: unknown) => console.error(`Couldn't land “${card.title}”`, error))
      .finally(() => this.landing.delete(cardId))
    const again = this.landAgain.delete(cardId)
    // After what nobody foresaw, a pump would only run into it again.
    if (this.disposed || landed === undefined) return
    if (again && !landed && this.board.get(cardId)?.landError) return this.land(cardId)
    if (landed) await this.afterLanding([card])
    else this.pumpSprints()
  },

  /** What can go on now that some cards' work is in its base. */
  async afterLanding(this: Office, landed: readonly BoardCard[]): Promise<void> {
    this.pumpSprints()
    for (const card of landed) {
      await this.rebaseRunning(card)
      await this.relandParked(card)
    }
    this.retryLandings(true)
    // Their base has moved on.
    this.soon(() => this.lookAtPullRequests())
  },

  /** Writes down that a card is to land; gives whether it can now. */
  askToLand(this: Office, card: BoardCard, { landAsked }: WorktreeRecord): boolean {
    const { id, title, column } = card
    if (this.isRunning(card)) return false
    this.endReview(id)
    if (column !== 'review') this.moveCard(id, 'review')
    if (!landAsked) {
      // After a kill, the card has to say what led to this.
      this.flushBoard()
      this.changeCheckout(id, { landAsked: Date.now(), unreviewed: undefined })
      this.refreshOutcome(card)
      const child = this.cardsIn(id).find(each => this.isRunning(each))
      if (child)
        tellLead(this, 'info', `“${title}” merges once “${child.title}”, on the same branch, has ended.`)
    }
    return !this.isInUse(id)
  },

  /** Takes that back, with whatever approval it had. A landing under way stops unless it has merged. */
  callOffLanding(this: Office, cardId: string): void {
    this.endLanding(cardId)
    const record = this.state.worktrees.get(cardId)
    if (!record || record.merged) return
    this.queueAnew(cardId)
    if (record.approved) this.changeCheckout(cardId, { approved: undefined })
    this.soonOnce(`hold ${cardId}`, () => this.holdOnGitHub(cardId))
  },

  /** A landing has failed, or isn't wanted any more. */
  endLanding(this: Office, cardId: string): void {
    const record = this.state.worktrees.get(cardId)
    if (record?.landAsked) {
      this.state.worktrees.set(cardId, { ...record, landAsked: undefined })
      // Only once the card says what becomes of it: after a kill in between, nothing else would take it on.
      this.soon(() => {
        this.flushBoard()
        this.changeCheckout(cardId, {})
      })
    }
    if (this.board.get(cardId)?.merging) this.saveCard({ id: cardId, merging: undefined })
    this.refreshOutcome({ id: cardId })
  },

  /** One try, under both locks. Gives whether the card has landed. */
  async landNow(this: Office, cardId: string, quiet: boolean): Promise<boolean> {
    try {
      if (!this.state.worktrees.get(cardId)?.merged) {
        const merged = await this.mergeBranch(cardId)
        if (!merged) {
          this.endFailure(cardId)
          return false
        }
        this.changeCheckout(cardId, { merged })
      }
    } catch (error) {
      await this.landingFailed(cardId, error, quiet)
      return false
    }
    await this.closeLanded(cardId)
    return true
  },

  /** Gives the route by which the work is in its base now; nothing when the landing isn't wanted at this moment. */
  async mergeBranch(this: Office, cardId: string): Promise<LandingRoute | undefined> {
    const { folder } = this
    // Asked after each wait: the card may have been sent back or closed, or a child may have started.
    const wanted = (): BoardCard | undefined =>
      this.isToLand(cardId) && !this.isInUse(cardId) ? this.board.get(cardId) : undefined
    const card = wanted()
    const known = this.state.worktrees.get(cardId)
    if (!card || !known) return undefined
    if (!isIntact(known) && !(await hasBranch(folder, known.branch))) {
      throw new Error(`Its checkout and the branch ${known.branch} are both gone.`)
    }
    const intact = (await this.intactCheckout(cardId)) ?? known
    const route = await this.landingRouteNow(card)
    await stopPreviewIn(intact.path)
    const record = route === 'local' ? await this.restoreBase(cardId, intact) : intact
    await landingOps.commitAll(record, card.title)
    if (route === 'pr')
      return (await this.mergeOnGitHub(card, () => wanted() !== undefined)) ? route : undefined
    const here = this.standHere(cardId, record)
    // By hand, or just before the app ended. A rebase would have the work conflict with itself.
    if (await landingOps.landedIn(folder, here)) return route
    // Others push there too. What conflicts with their work has to conflict here, where it gets resolved.
    await landingOps.joinNewest(folder, here.base).catch(() => undefined) // The push says what is wrong.
    await this.refuseOverTheirs(card, here)
    await landingOps.rebaseOnBase(here)
    if (!wanted()) return undefined
    this.changeCheckout(cardId, { landedAs: await landingOps.landLocally(folder, here, card.title) })
    return route
  },

  isToLand(this: Office, cardId: string): boolean {
    const isAsked = this.state.worktrees.get(cardId)?.landAsked !== undefined
    return isAsked && !this.disposed && this.board.get(cardId)?.column === 'review'
  },

  /** All that follows a merge, under both locks. None of it can fail the landing, and each step can be done twice. */
  async closeLanded(this: Office, cardId: string): Promise<void> {
    const record = this.state.worktrees.get(cardId)
    // A closed office couldn't save that it has merged, so its checkout has to stay.
    if (!record?.merged || this.disposed) return
    const { folder } = this
    const { branch, base, merged, landedAs } = record
    const title = this.board.get(cardId)?.title ?? branch
    const work = await landingOps.branchWork(folder, record).catch(() => undefined)
    const head = merged === 'pr' ? (await this.latestPr(record).catch(() => undefined))?.head : undefined
    if (merged === 'local') await this.pushLanded(base, title)
    const isWhole = async (): Promise<boolean> =>
      merged === 'local'
        ? landingOps.hasLandedWhole(folder, record)
        : head === undefined || landingOps.isMergedWhole(folder, record, head)
    // What can't be saved stays where it is, and the next sweep finds it.
    const mayGo = await this.saveLaterChanges(record, title, isWhole).then(
      () => true,
      () => false,
    )
    if (merged === 'pr') {
      const problem = mayGo && (await landingOps.cleanupMerged(folder, record, head))
      if (problem)
        tellLead(this, 'info', `Merged “${title}”, but couldn't delete ${branch} on GitHub: ${problem}`)
      await this.followMerge(base, record.remote)
    } else if (mayGo) await landingOps.removeWorktree(folder, record, true)
    const findCommit = async (): Promise<string | undefined> =>
      work && landingOps.landingCommit(folder, base, work).catch(() => undefined)
    const commit = landedAs ?? (await findCommit())
    if (this.disposed) return
    const card = this.board.get(cardId)
    const task = this.taskById(card?.taskId)
    const hadWork = !work || work.file !== undefined || work.isInHistory
    const doneNote = hadWork ? mergedNote(base) : NO_CHANGES_NOTE
    // It was closed too late to stop the merge.
    if (card?.column === 'done') this.saveCard({ id: cardId, doneNote })
    this.cardMerged(cardId, doneNote, commit)
    const how = merged === 'pr' ? ' (its pull request)' : ''
    const text = hadWork
      ? `Merged “${title}” into ${base}${how}.`
      : `“${title}” is done. It changed no files.`
    tellLead(this, 'info', text)
    if (task) this.logOutcome(task, 'landed', merged)
  },

  /** Gives origin what has landed. While it goes on failing for one reason, the person hears of that once. */
  async pushLanded(this: Office, base: string, title?: string): Promise<void> {
    const before = this.pushProblem
    this.pushProblem = undefined
    const problem = await this.pushLandedBase(base).then(
      () => undefined,
      (error: unknown) => (error instanceof Unjoined ? error.message : pushProblem(base, messageOf(error))),
    )
    if (problem === undefined) return
    const tip = await commitOf(this.folder, localRef(base))
    this.pushProblem = { said: problem, tip }
    // If they have pushed since, it has come back.
    const isKnown =
      before?.tip !== undefined &&
      steadyWords(before.said) === steadyWords(problem) &&
      !(await landingOps.isOnOrigin(this.folder, base, before.tip))
    if (isKnown) return
    const failed = `couldn't push ${base}: ${problem}`
    const text = title === undefined ? capitalized(failed) : `Merged “${title}” into ${base}, but ${failed}`
    tellLead(this, 'error', text)
    // In the Focused view, the owner is sent to their manager with it.
    this.note(this.leadId, `The user was told: ${text}`)
  },

  /** A card's work is in its base, and its checkout has gone. */
  cardMerged(this: Office, cardId: string, doneNote: string, commit?: string): void {
    const card = this.board.get(cardId)
    if (card?.landError || card?.needsInput?.reason === 'conflict') endCall(this, card)
    // It was sent back too late to stop the merge, and its new run starts from there.
    if (card && this.isRunning(card)) this.saveCard({ id: cardId, prUrl: undefined })
    else if (card && card.column !== 'done') {
      if (card.taskId) this.resolveNeeds(card.taskId, 'Merged')
      this.closeForDone(card)
      // First, or a teammate's computer with an older checkout of the card would take it for approved there.
      this.saveCard({ id: cardId, branch: undefined })
      this.closeWith(card, doneNote)
    }
    this.followWork(cardId, commit)
    this.dropCheckout(cardId)
  },

  /** Somebody takes a card's work as it is, also over the changes that are asked for on GitHub. */
  vouchFor(this: Office, cardId: string): void {
    this.endAsking(cardId)
    this.queueAnew(cardId)
    this.changeCheckout(cardId, { approved: true })
  },

  /** The person approves a card by moving it to Done. It waits in Review until it has landed. */
  approveLand(this: Office, cardId: string): void {
    const card = this.board.get(cardId)
    if (!card || !this.state.worktrees.has(cardId)) return
    if (card.column !== 'review') this.moveCard(cardId, 'review')
    this.vouchFor(cardId)
    this.saveCard({ id: cardId, merging: true })
    void this.land(cardId)
  },

  /** Whether a card's work lands once somebody calls the card done. What an agent has only begun, nobody has checked. */
  landsWhenDone(this: Office, { column, assignee, taskId }: BoardCard): boolean {
    const isAgents = assignee !== undefined && !isPerson(assignee)
    return column === 'review' || (isAgents && this.taskById(taskId)?.status === 'done')
  },

  /**
   * Lands or closes a card on its own branch in the place of moving it to Done from where it was; gives whether it does.
   */
  doneLands(this: Office, card: BoardCard): boolean {
    const { id, column, assignee } = card
    // Its agent may finish what it is at.
    if (column === 'done' || (this.isRunning(card) && !isPerson(assignee))) return false
    if (!this.state.worktrees.has(id)) return this.landCopied(card)
    if (this.landsWhenDone(card)) this.approveLand(id)
    else this.closeUnmerged(card)
    return true
  },

  /** Closes a card whose work stays on its branch, and in its checkout. */
  closeUnmerged(this: Office, card: BoardCard): void {
    const isPersons = isPerson(card.assignee ?? card.owner)
    this.closeWith(card, isPersons ? 'Done' : NOT_MERGED_NOTE)
    if (isPersons) this.soon(() => this.leaveOffer(card))
    this.tellUnmerged(card)
  },

  tellUnmerged(this: Office, { id, title }: BoardCard): void {
    const branch = this.state.worktrees.get(id)?.branch
    if (branch) tellLead(this, 'info', `“${title}” wasn't merged. Its work is on the branch ${branch}.`)
  },

  /** A card that changes its column loses its running review, and whatever was to land it. */
  beforeMove(this: Office, id: string, to: BoardColumn): void {
    const card = this.board.get(id)
    if (!card || card.column === to) return
    if (this.state.worktrees.get(id)?.refusal) this.changeCheckout(id, { refusal: undefined })
    this.endReview(id)
    if (card.column !== 'review') return
    this.callOffLanding(id)
    // Its task may be on its way again by now. Only one that stopped for the conflict still asks.
    if (card.needsInput?.reason === 'conflict' && this.taskById(card.taskId)?.status !== 'input') {
      this.saveCard({ id, needsInput: undefined })
    }
  },

  /** At opening: goes on with the landings that were cut off, tidies up, and tries again what had failed. */
  resumeLandings(this: Office): void {
    // They have left Review, and the app was killed before this was taken back.
    for (const [id, { landAsked, merged }] of this.state.worktrees) {
      const { column = 'review' } = this.board.get(id) ?? {}
      if (landAsked && !merged && column !== 'review') this.callOffLanding(id)
    }
    this.endRefusals()
    for (const id of this.state.worktrees.keys()) this.leaveCheckout(id)
    // Before any landing: one that was left behind keeps its branch from every other checkout.
    void lockWorktree(this.folder, async () => {
      await this.settled
      if (!this.runner()) await removeTemporaryCheckouts(this.folder)
    })
    this.soon(() => {
      this.retryLandings()
      return this.cleanupMergedCards()
        .finally(() => this.retryLandings(true))
        .then(() => this.lookAtPullRequests())
    })
  },
}
