/** A landing that failed for another reason than a conflict waits in Review, says why, and tries again by itself. */
import { DATA_FOLDER } from '../../../shared/app/brand'
import { MINUTE } from '../../../shared/basics/durations'
import { unique } from '../../../shared/basics/lists'
import { messageOf } from '../../../shared/basics/messageOf'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { waitsOnGitHub } from '../../../shared/landing/outcome'
import { landRetryWait } from '../../../shared/landing/rules'
import { landErrorReason } from '../../../shared/landing/texts'
import { LandBlocked } from '../../git/checkouts/errors'
import { lockIndex, lockWorktree } from '../../git/checkouts/lock'
import { MessageRefused } from '../../git/messageRules'
import { root } from '../../git/repository'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { PersonNeeded } from './personNeeded'
import { callPerson, tellLead, tellNeed } from './telling'

/** The first wait and the longest, and how often the project's folder is looked at meanwhile. */
export const landRetry = { baseMs: MINUTE, maxMs: 30 * MINUTE, pollMs: 5000 }

export const retriesMethods = {
  /** `status` is that of the project's folder as the landing failed. The person hears of each failure once. */
  landFailed(this: Office, id: string, error: unknown, status: string | undefined): void {
    const card = this.board.get(id)
    if (!card) return
    const { title, prUrl, landError: before } = card
    const files = error instanceof LandBlocked && error.files.length ? error.files : undefined
    const detail = messageOf(error)
    const { staged = false, ignored } = error instanceof LandBlocked ? error : {}
    const titleRefused = error instanceof MessageRefused || undefined
    const because = error instanceof PersonNeeded ? error.reason : undefined
    const reason = landErrorReason(files, { staged, hasPr: Boolean(prUrl), titleRefused, because })
    if (card.column !== 'review') this.moveCard(id, 'review')
    this.saveCard({
      id,
      landError: {
        reason,
        detail,
        files,
        ignored,
        titleRefused,
        onGitHub: because === undefined ? undefined : true,
        tries: (before?.tries ?? 0) + 1,
        at: Date.now(),
      },
      // It has got past its conflict, and a parked card isn't tried again.
      ...(this.isConflictParked(card) && { needsInput: undefined }),
    })
    // A watch that is on may not have seen yet what the person changed for another card's sake.
    if (!this.landPoll) this.landStatus = status
    this.watchFolderForLandings()
    const isKnown = files
      ? before?.detail === detail
      : before?.reason === reason && steadyWords(before.detail) === steadyWords(detail)
    if (isKnown) return
    const why = because ? `${because}. ${detail}` : detail
    tellNeed(this, card, `Couldn't merge “${title}”: ${why}`)
    callPerson(this, card, `Couldn't merge: ${title}`, this.taskById(card.taskId)?.agentId)
  },

  /** A landing that only waits for GitHub needs nobody, whatever had failed before. */
  endFailure(this: Office, id: string): void {
    const card = this.board.get(id)
    if (card?.landError && waitsOnGitHub(card, this.state.worktrees))
      this.saveCard({ id, landError: undefined })
  },

  /** The person has what failed tried again. */
  landAnew(this: Office, id: string): void {
    this.queueAnew(id)
    void this.land(id)
  },

  /** A card whose title was refused has another one. */
  landRenamed(this: Office, { id, title, landError }: BoardCard): void {
    if (landError?.titleRefused && this.board.get(id)?.title !== title) void this.land(id)
  },

  /** What is to be done next to have a card land. Whoever lands cards by themselves asks here. */
  nextStep(this: Office, cardId: string): 'land' | 'ask GitHub' | 'wait for the person' | 'nothing' {
    const card = this.board.get(cardId)
    const { merged, landAsked, pr } = this.state.worktrees.get(cardId) ?? {}
    if (!card || !this.state.worktrees.has(cardId) || this.landing.has(cardId)) return 'nothing'
    // Only its end is left.
    if (merged) return 'land'
    if (card.column !== 'review' || this.isInUse(cardId)) return 'nothing'
    if (landAsked) return pr?.waitsFor ? 'ask GitHub' : 'land'
    const isDue = !card.needsInput && (card.landError ?? card.merging ?? this.landsUnreviewed(card))
    return isDue ? 'land' : 'wait for the person'
  },

  /** The cards whose work should have landed and hasn't, in the order in which they were to. */
  stuckLandings(this: Office): readonly BoardCard[] {
    const since = ({ id }: BoardCard): number =>
      this.state.worktrees.get(id)?.landAsked ?? Number.MAX_SAFE_INTEGER
    return this.board
      .withIds([...this.state.worktrees.keys()])
      .filter(({ id }) => this.nextStep(id) === 'land')
      .toSorted((one, other) => since(one) - since(other))
  },

  /** Whether a card is finished work that nobody reviews, and that nothing else would land. */
  landsUnreviewed(this: Office, card: BoardCard): boolean {
    if (this.reviewsFocused() || card.review || card.firstJobs) return false
    if (this.state.worktrees.get(card.id)?.unreviewed) return false
    return !this.isReviewed(card) && this.taskById(card.taskId)?.status === 'done'
  },

  /** Lands each stuck card whose wait is over; with `now`, all of them. */
  retryLandings(this: Office, now = false): void {
    if (this.disposed || !this.state.worktrees.size || this.runner()) return
    if (now) for (const id of this.landing) if (this.board.get(id)?.landError) this.landAgain.add(id)
    const isDue = ({ id, landError }: BoardCard): boolean =>
      !landError ||
      this.isToLand(id) ||
      Date.now() - landError.at >= landRetryWait(landError.tries, landRetry.baseMs, landRetry.maxMs)
    for (const card of this.stuckLandings()) {
      if (now || isDue(card)) void this.land(card.id, this.isConflictParked(card))
    }
  },

  /**
   * While a landing waits, tries again once its wait is over, and as soon as the person has committed, stashed or undone
   * something.
   */
  watchFolderForLandings(this: Office): void {
    if (this.landPoll) return
    this.landPoll = true
    const look = async (): Promise<void> => {
      if (!this.landing.size) {
        this.landPoll = [...this.state.worktrees.keys()].some(id => this.board.get(id)?.landError)
        if (!this.landPoll) return
        const before = this.landStatus
        this.landStatus = await landingOps.folderStatus(this.folder)
        const failures = [...this.state.worktrees.keys()].flatMap(id => this.board.get(id)?.landError ?? [])
        const inTheWay = failures.flatMap(({ files = [] }) => files)
        const ignored = unique(failures.flatMap(each => each.ignored ?? []))
        const hasChanged =
          before !== undefined && personsPart(before, inTheWay) !== personsPart(this.landStatus, inTheWay)
        // No status has these.
        const isClear =
          ignored.length > 0 &&
          (await landingOps.ignoredAmong(await root(this.folder), ignored)).length < ignored.length
        // After a night without a network, nothing else may ask for it.
        this.retryLandings(hasChanged || isClear)
      }
      lookLater()
    }
    const lookLater = (): void => this.setTimer('landing', landRetry.pollMs, () => this.soon(look))
    lookLater()
  },

  /** Commits the person's own edits that are in a card's way, and lands it. */
  async saveEditsAndMerge(this: Office, cardId: string): Promise<void> {
    const { title, landError } = this.board.get(cardId) ?? {}
    const base = this.state.worktrees.get(cardId)?.base
    const files = landError?.files
    if (!base || !files) return
    const message = `Your edits before ${title}`
    try {
      const saved = await lockWorktree(this.folder, () =>
        lockIndex(this.folder, () => landingOps.commitOwnEdits(this.folder, base, files, message)),
      )
      const text = `Saved your edits to ${plural(saved, 'file')} on ${base} as “${message}”. Merging it now.`
      if (saved) tellLead(this, 'info', text)
    } catch (error) {
      const said = messageOf(error)
      // It counts as one more failure, so that whoever shows the last one offers its buttons again.
      const still = this.board.get(cardId)?.landError
      const reason = `Couldn't save your edits: ${said.split('\n')[0]}`
      if (still) this.saveCard({ id: cardId, landError: { ...still, reason, at: Date.now() } })
      return tellLead(this, 'error', `Couldn't save your edits for “${title}”: ${said}`)
    }
    if (this.board.get(cardId)?.landError) await this.land(cardId)
  },
}

/** A failure's words, but for those that differ at each try: how long a hook took, or a temporary folder's name. */
export const steadyWords = (detail: string): string =>
  detail
    .split(/\s+/)
    .filter(word => !/\d/.test(word))
    .join(' ')

/** A status without the app's own files, which come and go at every save, but for those that are in a landing's way. */
const personsPart = (status: string, inTheWay: readonly string[]): string =>
  status
    .split('\0')
    .filter(entry => !`/${entry.slice(3)}`.includes(`/${DATA_FOLDER}/`) || inTheWay.includes(entry.slice(3)))
    .join('\0')
