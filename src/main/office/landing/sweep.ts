/** Checkouts don't pile up. One goes only when its work is in its base, or has been kept on a branch. */
import { existsSync } from 'node:fs'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import { DAY } from '../../../shared/basics/durations'
import { messageOf } from '../../../shared/basics/messageOf'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { unique } from '../../../shared/basics/lists'
import { andMore } from '../../../shared/basics/words'
import { type BoardCard, isUnstartedColumn } from '../../../shared/board/board'
import { setAsideName } from '../../../shared/landing/outcome'
import { sweepVerdict } from '../../../shared/landing/rules'
import { mergedNote, sweepNote, type Swept } from '../../../shared/landing/texts'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { lockCheckout, lockWorktree } from '../../git/checkouts/lock'
import { type Checkout, idEnding, topOf } from '../../git/checkouts/places'
import type { CardPr } from '../../git/github/cardPrs'
import { currentBranch, hasBranch, isRepo } from '../../git/repository'
import type { Office } from '../office'
import { MOST_NAMED } from '../tasks/madeFiles'
import { landingOps } from './landingOps'
import { stopPreviewIn } from './previews'
import { tellLead } from './telling'

const SWEEP_EVERY_MS = DAY

/** One of the project's checkouts, with the id of its card if that is known. Git may list one that has no record. */
type Found = { readonly checkout: Checkout; readonly cardId?: string | undefined; readonly base?: string }

const SAVED = `Saved by ${PRODUCT_NAME} before setting this checkout aside`

export const sweepMethods = {
  /** At opening and each day after: closes the cards whose pull request has merged, and sweeps. */
  async cleanupMergedCards(this: Office): Promise<void> {
    if (this.runner() || this.disposed) return
    try {
      await this.cleanupMergedPrs()
    } finally {
      await this.sweepWorktrees()
    }
  },

  async findCheckouts(this: Office): Promise<readonly Found[]> {
    const listed = await landingOps.listWorktrees(this.folder, this.projectName)
    const recorded = [...this.state.worktrees].map(([cardId, record]) => ({
      checkout: record,
      cardId,
      base: record.base,
    }))
    const others = listed.filter(one =>
      recorded.every(({ checkout }) => checkout.branch !== one.branch && topOf(checkout) !== topOf(one)),
    )
    const cardOf = (branch: string): BoardCard | undefined =>
      this.board.list.find(card => card.branch === branch || branch.endsWith(idEnding(card.id)))
    return [...recorded, ...others.map(checkout => ({ checkout, cardId: cardOf(checkout.branch)?.id }))]
  },

  /** Whether a checkout that was found is still as it was, with no task under way in it. The caller holds its lock. */
  isUntouched(this: Office, { checkout, cardId = '', base }: Found): boolean {
    if (this.disposed || this.landing.has(cardId)) return false
    // One that waits for an answer has work there too.
    const hasWork = (card: BoardCard): boolean =>
      this.isRunning(card) || (card.column === 'doing' && isUnderWay(this.taskById(card.taskId)))
    if (this.cardsIn(cardId).some(hasWork)) return false
    const isRecorded = [...this.state.worktrees.values()].some(({ branch }) => branch === checkout.branch)
    return isRecorded === (base !== undefined)
  },

  /** Closes the cards whose pull request was merged on GitHub without the app: of all, or of those that are given by branch. */
  async cleanupMergedPrs(this: Office, known?: ReadonlyMap<string, CardPr>): Promise<void> {
    const { folder } = this
    const mayHaveMerged = ({ cardId }: Found): boolean => {
      const card = this.board.get(cardId)
      // One that is to land does so by itself, and what was sent back is to go on.
      if (!card || card.column === 'doing' || this.isToLand(card.id)) return false
      if (isUnstartedColumn(card.column) && card.review?.verdict === 'fail') return false
      return Boolean(card.prUrl) || card.column === 'done'
    }
    const isAsked = ({ checkout }: Found): boolean => !known || known.get(checkout.branch)?.state === 'MERGED'
    const candidates = (await this.findCheckouts()).filter(found => isAsked(found) && mayHaveMerged(found))
    if (!candidates.length || !(known ?? (await this.reachesGitHub()))) return
    const branches = candidates.map(({ checkout }) => checkout.branch)
    const prs = known ?? (await landingOps.cardPrs(folder, branches))
    const bases = new Map<string, string | undefined>()
    const merged: BoardCard[] = []
    for (const found of candidates) {
      const pr = prs.get(found.checkout.branch)
      if (pr?.state !== 'MERGED') continue
      await lockCheckout(found.checkout, async () => {
        const isDue = (): boolean => mayHaveMerged(found) && this.isUntouched(found)
        const { base } = pr
        const hasAll =
          isDue() && (await landingOps.isMergedWhole(folder, { ...found.checkout, base }, pr.head))
        if (!hasAll || !isDue()) return
        const card = this.board.get(found.cardId)
        const { remote } = this.state.worktrees.get(found.cardId ?? '') ?? {}
        if (!(await this.closeMergedPr(found, pr))) return
        bases.set(base, remote)
        if (card) merged.push(card)
      })
    }
    for (const [base, remote] of bases) await lockWorktree(folder, () => this.followMerge(base, remote))
    if (merged.length) await this.afterLanding(merged)
  },

  async closeMergedPr(this: Office, found: Found, { base, head, mergeCommit }: CardPr): Promise<boolean> {
    const { checkout, cardId = '' } = found
    const title = this.titleOf(cardId)
    try {
      for (const { id } of this.cardsIn(cardId)) this.endReview(id)
      await this.visitsOver(cardId)
      await stopPreviewIn(checkout.path)
      await this.saveLaterChanges(checkout, title, () =>
        landingOps.isMergedWhole(this.folder, { ...checkout, base }, head),
      )
      // A branch that stays on origin does no harm.
      await landingOps.cleanupMerged(this.folder, checkout, head)
    } catch (error) {
      tellLead(this, 'error', `Couldn't clean up “${title}” after its PR merged: ${messageOf(error)}`)
      return false
    }
    if (this.isCardsCheckout(found)) this.cardMerged(cardId, mergedNote(base), mergeCommit)
    return true
  },

  /**
   * Somebody may have gone on in a checkout while its work merged, and `isWhole` tells whether all that is committed there
   * has. The person hears where the rest is now.
   */
  async saveLaterChanges(
    this: Office,
    checkout: Checkout,
    title: string,
    isWhole: () => Promise<boolean>,
  ): Promise<void> {
    await this.bringIgnoredWork(checkout)
    // A new environment file is in no commit.
    const hasMore =
      (await landingOps.hasUncommitted(checkout)) &&
      (await landingOps.commitAll(checkout, SAVED, { hooks: false }))
    if (!hasMore && (await isWhole())) return
    const savedAs = await this.setCheckoutAside(checkout, Date.now())
    const text = `“${title}” has merged, but its checkout had changes since. They are saved on the branch ${savedAs}.`
    tellLead(this, 'info', text)
  },

  /** What git ignores would go with the checkout. The person hears where it is now. */
  async bringIgnoredWork(this: Office, checkout: Checkout): Promise<void> {
    const [cardId = ''] = [...this.state.worktrees].find(([, { branch }]) => branch === checkout.branch) ?? []
    const tasks = this.cardsIn(cardId).flatMap(({ taskId }) => this.taskById(taskId) ?? [])
    const report = tasks.map(({ result }) => result).join('\n')
    const files = await landingOps.bringIgnoredWork(this.folder, checkout, report)
    if (!files.length) return
    const task = this.taskById(this.board.get(cardId)?.taskId)
    const madeFiles = unique([...(task?.madeFiles ?? []), ...files]).slice(0, MOST_NAMED)
    if (task) this.updateTask(task, { madeFiles })
    const text = `Git ignores ${andMore(files)}, which “${this.titleOf(cardId)}” made. You find ${files.length > 1 ? 'them' : 'it'} in the project's folder.`
    tellLead(this, 'info', text)
  },

  /** Closes the checkouts that nobody needs any more, now and again after a day. */
  async sweepWorktrees(this: Office, now: Timestamp = Date.now()): Promise<void> {
    if (this.disposed) return
    this.setTimer('sweep', SWEEP_EVERY_MS, () => this.soon(() => this.cleanupMergedCards()))
    // A board without cards may be one that couldn't be read.
    if (this.runner() || !this.board.size) return
    const closed: Swept[] = []
    for (const found of await this.findCheckouts()) {
      try {
        const swept = await lockCheckout(found.checkout, () => this.sweepCheckout(found, now))
        if (swept) closed.push(swept)
      } catch (error) {
        const { branch } = found.checkout
        tellLead(this, 'error', `Couldn't clean up the leftover checkout ${branch}: ${messageOf(error)}`)
      }
    }
    if (closed.length) tellLead(this, 'info', sweepNote(closed))
  },

  async sweepCheckout(this: Office, found: Found, now: Timestamp): Promise<Swept | undefined> {
    const { folder } = this
    const { checkout, cardId = '' } = found
    const { branch } = checkout
    const { column, title } = this.board.get(cardId) ?? {}
    const mayGo = (): boolean =>
      this.isUntouched(found) && !this.isInUse(cardId) && this.board.get(cardId)?.column === column
    if (column === 'doing' || column === 'review' || !mayGo()) return undefined
    if (!existsSync(topOf(checkout)) && (await isRepo(folder)) && !(await hasBranch(folder, branch))) {
      // The person has removed both.
      if (mayGo()) this.dropCheckout(cardId)
      return undefined
    }

    const base = found.base ?? this.settings.workBranch ?? (await currentBranch(folder))
    const landed =
      column === 'done' &&
      base !== undefined &&
      (await landingOps.landedIn(folder, { ...checkout, base })) &&
      !(await landingOps.hasUncommitted(checkout).catch(() => true))
    const lastActivity = await landingOps.lastActivity(folder, checkout).catch(() => now) // Then it stays.
    const judged = sweepVerdict({ column, runs: !mayGo(), lastActivity, landed }, now)
    if (judged.verdict === 'keep') return undefined
    await stopPreviewIn(checkout.path)
    const savedAs = judged.verdict === 'setAside' ? await this.setCheckoutAside(checkout, now) : undefined
    if (!savedAs) {
      await this.bringIgnoredWork(checkout)
      await landingOps.removeWorktree(folder, checkout, true)
    }
    if (this.isCardsCheckout(found)) this.dropCheckout(cardId)
    return { title, branch, reason: judged.reason, savedAs }
  },

  /** A card may have got another checkout since, under a new title. */
  isCardsCheckout(this: Office, { cardId, base }: Found): boolean {
    return cardId !== undefined && (base !== undefined || !this.state.worktrees.has(cardId))
  },

  /** Keeps all of a checkout's work on a branch of another name, which it gives, and removes the checkout. */
  async setCheckoutAside(this: Office, checkout: Checkout, now: Timestamp): Promise<string> {
    await this.bringIgnoredWork(checkout)
    return landingOps.setAsideWorktree(this.folder, checkout, setAsideName(checkout.branch, now), SAVED)
  },
}
