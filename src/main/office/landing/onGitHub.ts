/**
 * Cards that land by a pull request. Others work on it too: they add commits, ask for changes, merge it or close it. So
 * GitHub is asked how it stands before anything is done to it, and every few minutes while it waits.
 */
import { MINUTE } from '../../../shared/basics/durations'
import { messageOf } from '../../../shared/basics/messageOf'
import { sameValue } from '../../../shared/basics/sameValue'
import type { BoardCard } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import type { PrStanding } from '../../../shared/landing/onGitHub'
import { hasMerged } from '../../../shared/landing/outcome'
import { type LandingRoute, landingRoute } from '../../../shared/landing/rules'
import { landErrorReason, roundNote } from '../../../shared/landing/texts'
import { lockCheckout } from '../../git/checkouts/lock'
import { anotherName } from '../../git/checkouts/places'
import type { CardPr } from '../../git/github/cardPrs'
import { isAway } from '../../git/github/gh'
import { currentBranch } from '../../git/repository'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { askedBy, PersonNeeded } from './personNeeded'
import { tellLead } from './telling'

const LOOK_EVERY_MS = 2 * MINUTE

/** Whether a card's work is in its base already, and how its pull request stood, if nothing had to be sent there. */
type Offered = { readonly isLanded: boolean; readonly pr?: CardPr }

export const onGitHubMethods = {
  /** By which way a card lands. The settings decide that, and not whether GitHub happened to answer before. */
  async landingRouteNow(this: Office, card: BoardCard): Promise<LandingRoute> {
    const { landing } = this.settings
    // The person may have offered this one by hand.
    if (card.prUrl && !this.state.worktrees.get(card.id)?.pr?.isClosed) return 'pr'
    const isReviewed = card.review !== undefined || this.isReviewed(card)
    if (landing === 'auto') {
      this.landsOnGitHub = !this.state.cameFrom?.isKept && (await this.reachesGitHub())
    }
    return landingRoute(landing, { canPr: this.landsOnGitHub, isReviewed })
  },

  /** The remote on whose base a card's new branch is to stand; none for the base as it is here. */
  async remoteFor(this: Office, card: BoardCard): Promise<string | undefined> {
    const base = this.settings.workBranch ?? (await currentBranch(this.folder))
    if (!base || (await this.landingRouteNow(card)) !== 'pr') return undefined
    // Once it is to be offered, a base that GitHub lacks is pushed there.
    return landingOps.knownBase(this.folder, base).catch(() => undefined)
  },

  /** The pull request of a card's work, if it has one. An earlier run's may have had the same branch. */
  async prOf(this: Office, card: BoardCard, record: WorktreeRecord): Promise<CardPr | undefined> {
    const pr = await this.latestPr(record)
    return pr && (await this.isPrOf(card, record, pr)) ? pr : undefined
  },

  async latestPr(this: Office, { branch }: WorktreeRecord): Promise<CardPr | undefined> {
    return (await landingOps.cardPrs(this.folder, [branch])).get(branch)
  },

  async isPrOf(this: Office, { id, prUrl }: BoardCard, record: WorktreeRecord, pr: CardPr): Promise<boolean> {
    if (pr.state === 'OPEN' && pr.url !== prUrl && this.board.get(id)) this.saveCard({ id, prUrl: pr.url })
    if (pr.state === 'MERGED')
      return landingOps.isMergedWhole(this.folder, { ...record, base: pr.base }, pr.head)
    return pr.state === 'OPEN' || pr.url === prUrl
  },

  /**
   * Has an open pull request with all of a card's work, which is committed. One that was closed gets a successor for new work,
   * or when that `isAsked` for. The caller holds the checkout's lock.
   */
  async offerCard(this: Office, card: BoardCard, isAsked: boolean): Promise<Offered> {
    await this.checkOrigin()
    const found = await this.latestPr(this.checkoutToOffer(card.id))
    // First, since its old base may have gone there.
    if (found) this.followBase(card.id, found)
    const based = await this.standOnGitHub(card.id)
    const isOthers = found?.state === 'OPEN' && found.url !== card.prUrl
    const isTheirs = isOthers && (await landingOps.isTheirCopy(based, found.head))
    const record = isTheirs ? await this.renameBranch(card, based) : based
    const latest = isTheirs ? undefined : found
    const pr = latest && (await this.isPrOf(card, record, latest)) ? latest : undefined
    if (pr?.state === 'MERGED') return { isLanded: true, pr }
    if (pr?.state === 'CLOSED' && !isAsked && (await landingOps.isSent(record)))
      throw new PersonNeeded('closed')
    if (!pr && latest?.state === 'MERGED') await landingOps.leaveMerged(record, latest.head)
    else {
      await landingOps.takeInOthers(record)
      if (pr?.state === 'OPEN' && (await landingOps.isSent(record))) return { isLanded: false, pr }
      await landingOps.rebaseOnBase(record)
    }
    if (pr?.state !== 'OPEN') {
      // GitHub opens none for a branch without changes.
      if (await landingOps.landedIn(this.folder, record)) return { isLanded: true }
      await this.openPullRequest(card, record)
      return { isLanded: false }
    }
    // It may have been approved before, and then GitHub would merge what nobody has seen.
    if (pr.mergesLater || pr.isQueued) await landingOps.holdCardPr(this.folder, pr)
    await this.pushCard(record, card.title)
    const note = roundNote(this.taskById(card.taskId))
    // Without it the pull request is as good.
    if (note) await landingOps.commentOnPr(this.folder, pr, note).catch(() => undefined)
    return { isLanded: false }
  },

  /** Leaves the name of a card's branch to a teammate, who has offered their work on the card under it. */
  async renameBranch(this: Office, { id }: BoardCard, record: WorktreeRecord): Promise<WorktreeRecord> {
    const branch = anotherName(record.branch, id)
    await landingOps.renameBranch(record, branch)
    this.changeCheckout(id, { branch })
    if (this.board.get(id)) this.saveCard({ id, branch, prUrl: undefined })
    return { ...record, branch }
  },

  checkoutToOffer(this: Office, cardId: string): WorktreeRecord {
    const known = this.state.worktrees.get(cardId)
    if (!known) throw new Error('Its checkout has gone.')
    return known
  },

  /** Somebody may have given a card's pull request another base, as for a release. That is where its work goes then. */
  followBase(this: Office, cardId: string, { url, state, base }: CardPr): void {
    const isIts = state === 'OPEN' && url === this.board.get(cardId)?.prUrl
    if (isIts && base !== this.state.worktrees.get(cardId)?.base) this.changeCheckout(cardId, { base })
  },

  /** From now on a card's branch stands on the base as GitHub has it. */
  async standOnGitHub(this: Office, cardId: string): Promise<WorktreeRecord> {
    const known = this.checkoutToOffer(cardId)
    const remote = await landingOps.publishedBase(this.folder, known.base)
    if (known.remote !== remote) this.changeCheckout(cardId, { remote })
    return { ...known, remote }
  },

  /** The same for the base as it is here. */
  standHere(this: Office, cardId: string, record: WorktreeRecord): WorktreeRecord {
    if (!record.remote) return record
    this.changeCheckout(cardId, { remote: undefined })
    return { ...record, remote: undefined }
  },

  /**
   * Has GitHub merge a card's pull request, or notes what that waits for. Gives whether it has merged; `wanted` tells
   * whether it still should.
   */
  async mergeOnGitHub(this: Office, card: BoardCard, wanted: () => boolean): Promise<boolean> {
    const { id } = card
    const look = async (): Promise<CardPr | undefined> => {
      const now = this.state.worktrees.get(id)
      const pr = now && (await this.prOf(this.board.get(id) ?? card, now))
      // GitHub may take a moment to show what it has just opened.
      if (!pr) this.keepStanding(id, { waitsFor: 'answer' })
      return pr
    }
    if (await this.waitsToPush(id)) return false
    const offered = await this.offerCard(card, false)
    if (offered.isLanded) return this.noteMerge(id, offered.pr)
    let pr = offered.pr ?? (await look())
    const record = this.state.worktrees.get(id)
    if (pr?.isOutdated && !pr.isQueued && record) {
      await landingOps.rebaseOnBase(record)
      await this.pushCard(record, card.title)
      pr = await look()
    }
    if (pr?.state === 'MERGED') return this.noteMerge(id, pr)
    if (!pr || !wanted()) return false
    const { waitsFor, queued } = this.seeStanding(id, pr)
    const needed = this.personNeededFor(id, pr)
    if (needed && queued === pr.head && record && (await landingOps.landedIn(this.folder, record))) {
      // It may take GitHub a moment to show what its queue has just merged.
      this.keepStanding(id, { waitsFor: 'answer' })
      return false
    }
    if (needed) throw needed
    if (waitsFor) return false

    const failure = await landingOps.mergePrForBranch(this.folder, pr).then(
      () => undefined,
      (error: unknown) => error,
    )
    pr = await look()
    if (!pr) return false
    if (pr.state === 'MERGED') return this.noteMerge(id, pr)
    const after = this.seeStanding(id, pr)
    // Just after its base has moved on, GitHub says that only now.
    const refusal = failure && (this.personNeededFor(id, pr) ?? (after.waitsFor ? undefined : failure))
    if (refusal) throw refusal
    if (!after.waitsFor) this.keepStanding(id, { waitsFor: 'rules' })
    return false
  },

  /** What only the person can do about a pull request that is to merge; call it once its standing is noted. */
  personNeededFor(this: Office, cardId: string, pr: CardPr): PersonNeeded | undefined {
    const { approved, pr: { queued } = {} } = this.state.worktrees.get(cardId) ?? {}
    if (pr.state === 'CLOSED') return new PersonNeeded('closed')
    if (pr.hasFailed) return new PersonNeeded('checks')
    if (pr.isObjectedTo && !approved) return new PersonNeeded('changes', pr.objectors)
    // In there it would fail again, and have the checks of all behind it start anew each time.
    return pr.hasQueue && !pr.isQueued && queued === pr.head ? new PersonNeeded('queue') : undefined
  },

  /** Has a pull request join GitHub's queue again, whatever took it out. */
  queueAnew(this: Office, cardId: string): void {
    if (this.state.worktrees.get(cardId)?.pr?.queued) this.keepStanding(cardId, { queued: undefined })
  },

  /** Whether another card already asks the person for what holds up all of them, such as a new sign-in. */
  isAskedElsewhere(this: Office, cardId: string, why: unknown): boolean {
    if (!(why instanceof PersonNeeded) || !why.isForAll) return false
    const reason = landErrorReason([], { because: why.reason })
    return this.board
      .inColumn('review')
      .some(({ id, landError }) => id !== cardId && landError?.onGitHub && landError.reason === reason)
  },

  noteMerge(this: Office, cardId: string, pr?: CardPr): true {
    if (pr)
      this.changeCheckout(cardId, { base: pr.base, ...(pr.mergeCommit && { landedAs: pr.mergeCommit }) })
    return true
  },

  /** Notes how an open or closed pull request stands, and gives that. */
  seeStanding(this: Office, cardId: string, pr: CardPr): PrStanding {
    this.followBase(cardId, pr)
    const { approved, pr: { queued } = {} } = this.state.worktrees.get(cardId) ?? {}
    const hasPassed = pr.isApproved || this.board.get(cardId)?.review?.verdict === 'pass'
    const isSeen = !this.isToLand(cardId) || approved || (hasPassed && !pr.objectors.length)
    const isOpen = pr.state === 'OPEN'
    return this.keepStanding(cardId, {
      isClosed: isOpen ? undefined : true,
      waitsFor: isOpen ? (pr.waitsFor ?? (isSeen || pr.isOutdated ? undefined : 'look')) : undefined,
      objectors: pr.objectors.length ? pr.objectors : undefined,
      // One that left the queue because it lacks something, such as a check, goes back there once it has that.
      queued: pr.isQueued ? pr.head : pr.waitsFor ? undefined : queued,
    })
  },

  keepStanding(this: Office, cardId: string, change: PrStanding): PrStanding {
    const before = this.state.worktrees.get(cardId)?.pr
    const pr = { ...before, ...change }
    if (!sameValue(before, pr)) {
      this.changeCheckout(cardId, { pr })
      this.refreshOutcome({ id: cardId })
    }
    this.watchPullRequests()
    return pr
  },

  /** Has GitHub no longer merge work that has been sent back, or isn't wanted. */
  async holdOnGitHub(this: Office, cardId: string): Promise<void> {
    const card = this.board.get(cardId)
    const record = this.state.worktrees.get(cardId)
    if (!card?.prUrl || !record || this.isToLand(cardId)) return
    try {
      const pr = await this.prOf(card, record)
      if (pr?.state === 'OPEN' && (pr.mergesLater || pr.isQueued))
        await landingOps.holdCardPr(this.folder, pr)
    } catch (error) {
      const text = `GitHub may still merge “${card.title}” by itself: ${messageOf(error)}\n${card.prUrl}`
      tellLead(this, 'error', text)
    }
  },

  /** The cards whose pull requests others may change while nothing is done to them here. */
  offeredCards(this: Office): readonly (readonly [string, WorktreeRecord])[] {
    return [...this.state.worktrees].filter(([id, { merged, pr }]) => {
      const card = this.board.get(id)
      return card?.column === 'review' && !merged && Boolean(card.prUrl ?? pr)
    })
  },

  watchPullRequests(this: Office): void {
    if (this.timers.has('pull requests') || !this.offeredCards().length) return
    this.setTimer('pull requests', LOOK_EVERY_MS, () => this.soon(() => this.lookAtPullRequests()))
  },

  /** Looks how all of them stand, and goes on with each as that allows. Those who ask meanwhile share that look. */
  lookAtPullRequests(this: Office): Promise<void> {
    this.prLook ??= this.lookOnGitHub().finally(() => (this.prLook = undefined))
    return this.prLook
  },

  async lookOnGitHub(this: Office): Promise<void> {
    const offered = this.offeredCards()
    if (!offered.length || this.disposed) return
    try {
      const branches = offered.map(([, { branch }]) => branch)
      const prs = await landingOps.cardPrs(this.folder, branches)
      await this.cleanupMergedPrs(prs)
      for (const [id, { branch }] of offered) await this.followPr(id, prs.get(branch))
    } catch (error) {
      const why = askedBy(error)
      // The card that asked for it may be gone, or it happened only while all wait there.
      const next = offered.find(([id]) => this.isToLand(id))?.[0]
      if (why instanceof PersonNeeded) {
        if (next !== undefined && !this.isAskedElsewhere(next, why))
          await this.landingFailed(next, error, false)
      } else if (!isAway(error)) {
        console.error(`Couldn't look at the pull requests of ${this.projectName}`, error)
      }
    } finally {
      this.watchPullRequests()
    }
  },

  async followPr(this: Office, id: string, pr: CardPr | undefined): Promise<void> {
    const card = this.board.get(id)
    if (!card || this.disposed || this.nextStep(id) === 'nothing') return
    const open = pr?.state === 'MERGED' ? undefined : pr
    if (open) this.seeStanding(id, open)
    const needed = open && this.personNeededFor(id, open)
    const isNext = this.nextStep(id) === 'land'
    const isDue = this.isToLand(id)
      ? isNext || !open || open.isOutdated || needed
      : isNext && card.landError?.onGitHub && !needed
    if (isDue) void this.land(id)
    // GitHub didn't answer when it was to be opened.
    else if (!open && this.state.worktrees.get(id)?.pr?.waitsFor === 'answer') await this.openForReview(card)
    else this.endFailure(id)
  },

  /** Closes the pull request of work that is thrown away, and deletes its branch there. */
  async closeOffer(this: Office, card: BoardCard, record: WorktreeRecord): Promise<void> {
    if (!card.prUrl) return
    try {
      const pr = await this.prOf(card, record)
      if (pr?.state !== 'OPEN') return
      await landingOps.closeCardPr(this.folder, pr)
      await landingOps.deleteRemoteBranch(this.folder, record.branch, pr.head).catch(() => undefined)
    } catch (error) {
      const text = `The pull request of “${card.title}” is still open, so its work could be merged there: ${messageOf(error)}\nClose it on GitHub: ${card.prUrl}`
      tellLead(this, 'error', text)
    }
  },

  /**
   * A card has been closed, undone or deleted, while its pull request belongs to everybody: the person hears that it is
   * still open. Where the card stays, `callOffLanding` has GitHub no longer merge it by itself.
   */
  async leaveOffer(this: Office, card: BoardCard): Promise<void> {
    const { id, title, prUrl } = card
    const branch = this.state.worktrees.get(id)?.branch ?? card.branch
    if (!prUrl || !branch || hasMerged(card)) return
    try {
      const pr = (await landingOps.cardPrs(this.folder, [branch])).get(branch)
      if (pr?.state !== 'OPEN' || pr.url !== prUrl) return
      if (!this.board.get(id) && (pr.mergesLater || pr.isQueued)) await landingOps.holdCardPr(this.folder, pr)
      this.tell(
        `The pull request of “${title}” is still open, so its work could be merged there. If nobody needs it, close it on GitHub: ${prUrl}`,
      )
    } catch (error) {
      const text = `The pull request of “${title}” may still be open, and its work be merged there: ${messageOf(error)}\nLook at it on GitHub: ${prUrl}`
      this.tell(text, 'error')
    }
  },

  /** Brings others' commits to a card's branch before its agent goes on there, which is told of them. */
  async takeInForTask(this: Office, cardId: string, taskId: string): Promise<void> {
    const card = this.board.get(cardId)
    const record = this.state.worktrees.get(cardId)
    const agentId = this.taskById(taskId)?.agentId
    if (!card?.prUrl || !record || !agentId || this.isWorkedIn(cardId)) return
    await lockCheckout(record, async () => {
      if (!(await landingOps.hasNews(record))) return
      await landingOps.commitAll(record, card.title)
      const files = await landingOps.takeInOthers(record)
      if (files.length) this.note(agentId, othersNews(files))
    }).catch((error: unknown) => {
      // It is tried again before its review, which says what is wrong.
      console.error(`Couldn't bring what others did on GitHub to “${card.title}”`, error)
    })
  },
}

const NAMED_FILES = 6

const othersNews = (files: readonly string[]): string => {
  const named = files.slice(0, NAMED_FILES).join(', ') + (files.length > NAMED_FILES ? ', …' : '')
  return `Others have added commits to this branch on GitHub, which changed ${named}. Re-read those files before you edit them, and keep what was done there.`
}
