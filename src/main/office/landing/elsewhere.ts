/**
 * Work that was done on another computer: a teammate's, or another one of the person's. A card travels and its branch
 * doesn't, so a start here would do it all once more, beside what is there. Only the person decides on that, and is told
 * what it means.
 */
import { messageOf } from '../../../shared/basics/messageOf'
import { type BoardCard, isUnstartedColumn, PARK_OPTIONS, parkChoice } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { cardsInCommits } from '../../../shared/git/promote'
import { ELSEWHERE_OPTIONS, WORK_ELSEWHERE } from '../../../shared/landing/texts'
import { BRANCH_PREFIX, checkoutName, idEnding } from '../../git/checkouts/places'
import { lockCheckout, lockWorktree } from '../../git/checkouts/lock'
import { hasBranch } from '../../git/repository'
import type { Office } from '../office'
import { landingOps } from './landingOps'
import { stopPreviewIn } from './previews'
import { callPerson, endCall } from './telling'

export const elsewhereMethods = {
  /** Whether a card has work that isn't on this computer, as far as is known: nothing but the person's word starts it. */
  isWorkElsewhere(this: Office, card: BoardCard): boolean {
    if (this.isElsewhere(card)) return true
    if (this.state.worktrees.has(card.id)) return false
    // Where cards have no branches of their own, only the task tells.
    return (card.column === 'review' && this.isTeammates(card)) || this.lacksBranch(card)
  },

  /** Whether a card has a branch with work on it, and this computer hasn't. One that last ran here has no work elsewhere. */
  lacksBranch(this: Office, card: BoardCard): boolean {
    const { id, branch, taskId } = card
    if (this.state.worktrees.has(id) || this.taskById(taskId)) return false
    return isBranchOf(card, branch) && !this.isBranchHere(branch)
  },

  /** Git is asked once for each. In a project that was copied with its branches, such a card may start by itself then. */
  isBranchHere(this: Office, branch: string): boolean {
    const known = this.branchesHere.get(branch)
    if (known === undefined) {
      this.branchesHere.set(branch, 'asked')
      this.soon(async () => {
        this.branchesHere.set(branch, await hasBranch(this.folder, branch).catch(() => false))
        this.pumpSoon()
      })
    }
    return known === true
  },

  /** Whether git has yet to say of a branch that it is here. Until then nobody is told that it isn't. */
  asksForBranches(this: Office): boolean {
    return [...this.branchesHere.values()].includes('asked')
  },

  /** The branch that has a card's work, where no checkout here is known to have it. */
  async branchWithWork(this: Office, card: BoardCard): Promise<string | undefined> {
    const { branch: known } = card
    // A landing deletes the branch, and the board may name any.
    const named = isBranchOf(card, known) ? [known] : []
    for (const branch of [...named, BRANCH_PREFIX + checkoutName(card)]) {
      if (await hasBranch(this.folder, branch)) return branch
    }
    return undefined
  },

  /** Whether what was done on a card here doesn't count: another computer has run it since, or was first. */
  hasGivenWay(this: Office, { id, column, taskId }: BoardCard): boolean {
    if (isUnstartedColumn(column) || !taskId || this.taskById(taskId)) return false
    return this.state.tasks.list.some(({ runOf }) => runOf === id)
  },

  /**
   * Lets go of a checkout that has given way, or it would land in the place of the work that counts. It stays on disk and
   * on its branch, where the card finds it should it run here again.
   */
  leaveCheckout(this: Office, cardId: string): void {
    const record = this.state.worktrees.get(cardId)
    const hasGivenWay = (): boolean => {
      const card = this.board.get(cardId)
      return card !== undefined && !this.disposed && this.hasGivenWay(card)
    }
    if (!record || !hasGivenWay()) return
    this.soon(() =>
      lockCheckout(record, async () => {
        await this.visitsOver(cardId)
        if (!hasGivenWay() || this.isInUse(cardId)) return
        await stopPreviewIn(record.path)
        void this.codenav.stop(record.path)
        this.rebaseDue.delete(cardId)
        this.keepCheckout(cardId, undefined)
      }),
    )
  },

  /** Gives a card whose checkout's record was lost one on the branch that has its work; false when that isn't here. */
  async findWork(this: Office, card: BoardCard): Promise<boolean> {
    const { id } = card
    // Whatever is here then is an earlier run's.
    if (this.isElsewhere(card) || this.hasGivenWay(card)) return false
    if (this.state.worktrees.has(id)) return true
    return lockWorktree(`${this.folder}#${id}`, async () => {
      const branch = await this.branchWithWork(card)
      if (branch && !this.state.worktrees.has(id)) await this.makeCheckout(card, branch)
      return branch !== undefined
    })
  },

  /**
   * Lands finished work that came with a copy of the project, without the app's own records of it. Gives whether that is so: no
   * teammate's computer lands it then. A card that has said already that its work isn't here is none.
   */
  landCopied(this: Office, card: BoardCard): boolean {
    const { id, column, branch, taskId, needsInput } = card
    const isKnown = this.state.worktrees.has(id) || this.taskById(taskId) || this.isShared()
    if (isKnown || column !== 'review' || needsInput?.reason === 'elsewhere') return false
    if (!isBranchOf(card, branch) || this.hasGivenWay(card)) return false
    this.soon(async () => {
      if (await this.findWorkOrAsk(card)) this.approveLand(id)
    })
    return true
  },

  /** Finds a card's work, or has the card ask what is to become of it. Gives whether the card can go on here. */
  async findWorkOrAsk(this: Office, { id }: Pick<BoardCard, 'id'>): Promise<boolean> {
    const card = this.board.get(id)
    if (!card) return false
    // The person may have moved or deleted it meanwhile.
    const hasMovedOn = (): boolean => this.disposed || this.board.get(id)?.column !== card.column
    try {
      const isFound = await this.findWork(card)
      if (hasMovedOn()) return false
      if (!isFound) this.askOfWork(id, { question: WORK_ELSEWHERE, options: ELSEWHERE_OPTIONS })
      return isFound
    } catch (error) {
      const question = `Its branch couldn't be checked out:\n${messageOf(error)}\nCarry on tries again.`
      if (!hasMovedOn()) this.askOfWork(id, { question, options: PARK_OPTIONS })
      return false
    }
  },

  /** The card stays where it is: on the computer that has its work, nothing has changed. */
  askOfWork(
    this: Office,
    id: string,
    asked: { readonly question: string; readonly options: readonly string[] },
  ): void {
    const card = this.saveCard({ id, needsInput: { reason: 'elsewhere', ...asked, since: Date.now() } })
    callPerson(this, card, `Needs input: ${card.title}`)
    this.pumpSoon()
  },

  /** Takes that question back: the work is here now, or the person has decided otherwise. */
  endAskOfWork(this: Office, id: string): void {
    const card = this.board.get(id)
    if (card?.needsInput?.reason !== 'elsewhere') return
    endCall(this, card)
    this.saveCard({ id, needsInput: undefined })
  },

  /** Starts a card whose work is elsewhere once that is found, and otherwise has it ask. Gives whether it is on its way. */
  async startFound(this: Office, id: string): Promise<boolean> {
    const isFound = await this.findWorkOrAsk({ id })
    const card = this.board.get(id)
    return isFound && card !== undefined && this.startCard(card, { now: true })
  },

  answerElsewhere(this: Office, card: BoardCard, answer: string): void {
    const { id, column } = card
    const choice = parkChoice(answer)
    if (choice === 'Back to To do' || choice === 'Stop, unfinished') return this.answerConflict(card, answer)
    const [leave, startAgain] = ELSEWHERE_OPTIONS.map(option => option.toLowerCase())
    const said = answer.toLowerCase()
    this.endAskOfWork(id)
    if (said === startAgain) this.startOver(card)
    else if (said === leave) this.pumpSoon()
    else void (column === 'review' ? this.carryOnLanding(id) : this.startFound(id))
  },

  /**
   * Fails when a teammate has landed the same card meanwhile. Without the team server nobody could hear of the other's run,
   * and what landed first would be gone unseen. Once the person knows of it, this lands over it if they say so.
   */
  async refuseOverTheirs(
    this: Office,
    card: BoardCard,
    { base, theirs: known }: WorktreeRecord,
  ): Promise<void> {
    if (!this.isShared()) return
    const task = this.taskById(card.taskId)
    const since = task?.isAgain ? task.createdAt : card.createdAt
    const brought = await landingOps.broughtSince(this.folder, base, since)
    const theirs = brought.find(commit => cardsInCommits([card], [commit]).length)
    if (!theirs || (known?.isOver && known.sha === theirs.sha)) return
    this.changeCheckout(card.id, { theirs: { sha: theirs.sha } })
    throw new LandedByOther(
      `${theirs.author} has merged “${theirs.subject}” into ${base} already, so this may be the same work once more. Carry on merges it over theirs.`,
    )
  },

  /** Does a card anew on this computer. A run of it that still goes on elsewhere ends by that. */
  startOver(this: Office, { id, taskId }: BoardCard): void {
    const isTheirs = taskId !== undefined && !this.taskById(taskId)
    this.saveCard({
      id,
      branch: this.state.worktrees.get(id)?.branch,
      prUrl: undefined,
      blocked: undefined,
      landTries: undefined,
      ...(isTheirs && { taskId: undefined, stoppedRun: taskId }),
    })
    this.moveCard(id, 'todo')
    const card = this.board.get(id)
    if (card && this.isAgentCard(card)) this.startCard(card, { now: true })
  },
}

/** The card's work has landed from another computer. The message asks the person what is to become of this one's. */
export class LandedByOther extends Error {}

/** Whether a branch is one that the app made for a card. The board may name any. */
const isBranchOf = ({ id }: BoardCard, branch: string | undefined): branch is string =>
  branch !== undefined && branch.startsWith(BRANCH_PREFIX) && branch.endsWith(idEnding(id))
