/** Handing finished work to whoever looks at it. `verdicts.ts` has what follows a reviewer's reply. */
import { REVIEWER_ID } from '../../../../shared/agents/reviewer'
import type { BoardCard } from '../../../../shared/board/board'
import {
  doneNoteFor,
  NOT_CHECKED_NOTE,
  NOT_MERGED_NOTE,
  wasCancelled,
} from '../../../../shared/board/doneNotes'
import { type JobDoc, reviewPrompt } from '../../../../shared/landing/reviewPrompt'
import type { Task } from '../../../../shared/tasks/tasks'
import { addReviewer } from '../../../agents/newAgents'
import { branchFiles } from '../../../git/checkouts/work'
import type { LiveAgent, QueueItem } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { tellLead } from '../telling'
import type { Triage } from './reviewers'

/** How a card ends whose branch the person didn't want landed. */
const UNMERGED_ENDS: ReadonlySet<string | undefined> = new Set([
  NOT_MERGED_NOTE,
  NOT_CHECKED_NOTE,
  'Unfinished',
])

export const reviewsMethods = {
  /** The way into `reviewCard`: until the card has found its place, a run doesn't take it to wait for the person. */
  handToReview(
    this: Office,
    card: BoardCard,
    task: Task,
    triage: Triage | undefined = this.focusedReview(card, task),
  ): Promise<void> {
    return this.whileSettling(card.id, () => this.reviewCard(card, task, triage))
  },

  /** A card's task has finished well. */
  async reviewCard(this: Office, card: BoardCard, task: Task, triage: Triage | undefined): Promise<void> {
    const { id } = card
    this.bringBackParent(card)
    // The settings don't say that a job is to be checked: with its check stopped, the other view would land it.
    const unreviewed = triage === 'review' || undefined
    if (this.state.worktrees.get(id)?.unreviewed !== unreviewed) this.changeCheckout(id, { unreviewed })
    if (triage === 'owner') return this.showOwner(card, this.settlingIn(task.agentId))
    const { reviewMode } = this.settings
    // The owner has asked to approve every piece of work, whether or not it is checked first.
    if (triage === 'skip' && reviewMode === 'agent+human') return this.showOwner(card, false)
    const byPerson = this.personReviews(card)
    if (triage === 'skip' || (!triage && !this.isReviewed(card))) {
      this.doneUnreviewed(card)
      if (triage) this.soon(() => this.afterJobDone(card))
      return
    }

    if (triage) this.hireChecker()
    return this.beginReview(card, task, byPerson && reviewMode !== 'agent+human')
  },

  /** Opens a card's work to whoever looks at it first: a person, or else the reviewer, whose turn is queued. */
  async beginReview(this: Office, card: BoardCard, task: Task, isPersonFirst: boolean): Promise<void> {
    const { id } = card
    const reviewer = isPersonFirst ? undefined : this.reviewerFor(card)
    // Opening the branch can take a while, in which the app may end and the person may decide.
    if (reviewer) {
      this.saveCard({ id, review: { verdict: 'running', notes: '', by: reviewer.config.id, at: Date.now() } })
      this.refreshOutcome(card)
    }
    const start = Symbol(id)
    this.reviewStarts.set(id, start)
    const isOpen = await this.openForReview(card)
    const files = isOpen && reviewer ? await this.filesToReview(card, task) : []
    if (this.reviewStarts.get(id) !== start) return
    this.reviewStarts.delete(id)
    const now = this.board.get(id)
    if (!now || !isOpen || this.disposed) return
    if (isPersonFirst) this.messageReviewer(id)
    else if (!reviewer) {
      const text = `“${now.title}” is ready for review, but there's no reviewer on the team. Add one in project settings → Sprints.`
      tellLead(this, 'info', text)
    } else if (this.agents.get(reviewer.config.id) !== reviewer) {
      this.finishReview(id, reviewer, { ok: false, text: '' })
    } else this.enqueue(reviewer, this.reviewTurn(now, task, reviewer, files))
  },

  /** A child's work lands only with its parent's branch, so a parent that has landed has to once more. */
  bringBackParent(this: Office, child: BoardCard): void {
    const parent = this.board.get(this.checkoutCardOf(child))
    if (!parent || parent.id === child.id || parent.column !== 'done') return
    if (UNMERGED_ENDS.has(parent.doneNote)) return
    this.moveCard(parent.id, 'review')
    const text = `“${parent.title}” is back in Review: it now has the work of “${child.title}” to merge.`
    tellLead(this, 'info', text)
    if (parent.review) void this.openForReview(parent)
  },

  /** A job that nobody checks waits for the owner's own look. */
  showOwner(this: Office, card: BoardCard, isNewHires: boolean): void {
    const { id, title, column } = card
    if (column !== 'review') this.moveCard(id, 'review')
    this.saveCard({ id, firstJobs: isNewHires || undefined })
    this.askOwner(card, `${isNewHires ? "New hire's job" : 'Ready to look at'}: ${title}`)
    this.refreshOutcome(card)
  },

  /** A finished card that nobody reviews. For one on its own branch, Done means landed. */
  doneUnreviewed(this: Office, card: BoardCard): void {
    const checkoutCard = this.checkoutCardOf(card)
    // Whoever sent it back spoke of the last round.
    if (card.review?.verdict === 'fail') this.saveCard({ id: card.id, review: undefined })
    if (checkoutCard === card.id) void this.land(card.id)
    if (checkoutCard) return
    const worker = this.agents.get(this.taskById(card.taskId)?.agentId ?? '')?.info.name
    this.closeWith(card, this.reviewsFocused() ? doneNoteFor(card, worker) : 'Done · no reviewer assigned')
  },

  /** Moves a card to Done, with how it ended. */
  closeWith(this: Office, card: BoardCard, doneNote: string): void {
    this.moveCard(card.id, 'done')
    this.saveCard({ id: card.id, doneNote })
    this.refreshOutcome(card)
    if (wasCancelled({ doneNote }) || doneNote === NOT_CHECKED_NOTE) this.soon(() => this.leaveOffer(card))
  },

  /**
   * Has work that is to be checked show so before it shows as finished: in between, the person could approve it. Gives
   * where the Focused view sends it, since a spot check is drawn by lot.
   */
  readyReview(this: Office, task: Task): Triage | undefined {
    const card = this.cardForTask(task.id)
    if (!card) return undefined
    const triage = this.focusedReview(card, task)
    if (card.column === 'done' || !this.isCheckedFirst(card, triage)) return triage
    try {
      if (triage) this.hireChecker()
    } catch (error) {
      // The job is done all the same, and its review tries again.
      console.error(`Couldn't add a checker to ${this.projectName}`, error)
    }
    const by = this.reviewerFor(card)?.config.id
    if (!by) return triage
    if (card.column !== 'review') this.moveCard(card.id, 'review')
    this.saveCard({ id: card.id, review: { verdict: 'running', notes: '', by, at: Date.now() } })
    return triage
  },

  /** A business gets its checker with the first job that needs one. */
  hireChecker(this: Office): void {
    if (this.agents.has(REVIEWER_ID) || this.isTeamElsewhere() || !addReviewer(this.folder)) return
    this.takeInTeam()
    this.nameChecker()
  },

  async filesToReview(this: Office, card: BoardCard, task: Task): Promise<readonly string[]> {
    const record = this.state.worktrees.get(this.checkoutCardOf(card) ?? '')
    // The reviewer is then asked to look for the result itself.
    if (record) return branchFiles(this.folder, record).catch(() => [])
    return [...(task.changedFiles ?? this.changedBy(task.id) ?? []), ...(task.madeFiles ?? [])]
  },

  /** The documents that are linked to a job's card, or that its agent has written to since it began. */
  jobDocs(this: Office, card: BoardCard, { agentId, createdAt }: Task): readonly JobDoc[] {
    const written = new Set(
      this.state.outputs.flatMap(
        output => (output.agentId === agentId && output.at >= createdAt && output.docId) || [],
      ),
    )
    return this.notes
      .filter(
        ({ id, kind, cardIds }) => kind === 'document' && (cardIds.includes(card.id) || written.has(id)),
      )
      .map(({ title, body }) => ({ title: title || 'Untitled', body }))
  },

  reviewTurn(
    this: Office,
    card: BoardCard,
    task: Task,
    reviewer: LiveAgent,
    files: readonly string[],
  ): QueueItem {
    const { agentId } = task
    const plain = this.reviewsFocused()
    const prompt = reviewPrompt(card, files, {
      docs: this.jobDocs(card, task),
      plain,
      known: plain ? this.ownerToldOf(agentId) : undefined,
      context: [plain && this.checkContext(agentId), this.whereLanded(card, task)]
        .filter(Boolean)
        .join('\n\n'),
      unsure: card.unsure,
      added: task.added,
    })
    const turn = { prompt, source: 'task', reviewCardId: card.id, fresh: true } as const
    if (!plain || reviewer.config.builtIn) return turn
    // A team's lead has a conversation of its own, which a check neither shows in nor replaces.
    const worker = this.agents.get(agentId)?.info.name ?? 'your teammate'
    const opening = `You're ${reviewer.info.name}, ${worker}'s team lead. ${worker} finished this job; check it before it counts as done. `
    return { ...turn, prompt: opening + prompt, silent: true }
  },

  /** Work that is checked after it has landed is on the work branch, and the project's folder may not be. */
  whereLanded(this: Office, card: BoardCard, task: Task): string | undefined {
    const { workBranch } = this.settings
    const hadBranch = this.changelogFor(card.id).some(
      ({ taskId, diff }) => taskId === task.id && diff?.branch,
    )
    if (!workBranch || !hadBranch || this.checkoutCardOf(card)) return undefined
    return `## Where the work is\n\nIt has been merged into the branch ${workBranch}. If this folder is on another branch, read its files with \`git show ${workBranch}:./<file>\`.`
  },

  /** Ends a card's review without a verdict. One that still comes finds none running. */
  endReview(this: Office, cardId: string): void {
    this.reviewStarts.delete(cardId)
    if (this.board.get(cardId)?.review?.verdict !== 'running') return
    this.saveCard({ id: cardId, review: undefined })
    this.stopReviewers(cardId)
  },

  /** Ends the turns that review a card, and drops those that were to. */
  stopReviewers(this: Office, cardId: string): void {
    for (const agent of this.agents.values()) {
      agent.queue = agent.queue.filter(({ reviewCardId }) => reviewCardId !== cardId)
      if (agent.info.reviewing === cardId) agent.abort?.abort()
    }
  },

  /** Starts the reviews again that have lost their turn: to the last quit, or to a run's cap. */
  resumeReviews(this: Office, cards: readonly BoardCard[] = this.board.inColumn('review')): void {
    for (const { id, taskId, review } of cards) {
      const task = this.taskById(taskId)
      if (task?.status !== 'done' || review?.verdict !== 'running') continue
      // Whoever did it may have left since: then it is another's.
      const reviewer = this.agents.get(review.by)
      if (reviewer?.info.reviewing === id || this.isReviewAhead(id, reviewer)) continue
      const card = this.saveCard({ id, review: undefined })
      // That it is checked was decided, by lot or by the owner.
      this.handToReview(card, task, this.focusedReview(card, task, true)).catch((error: unknown) => {
        console.error(`Couldn't go on with the review of “${card.title}”`, error)
      })
    }
  },

  /** Whether a turn that reviews a card is yet to begin. */
  isReviewAhead(this: Office, cardId: string, reviewer?: LiveAgent): boolean {
    const isQueued = reviewer?.queue.some(({ reviewCardId }) => reviewCardId === cardId)
    return this.reviewStarts.has(cardId) || isQueued === true
  },
}
