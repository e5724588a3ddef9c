/** Who looks at finished work, and in the Focused view whether anyone does. */
import { isReviewer, REVIEWER_ID } from '../../../../shared/agents/reviewer'
import type { ProjectSettings } from '../../../../shared/app/projectSettings'
import type { BoardCard } from '../../../../shared/board/board'
import { sizeOfDifficulty } from '../../../../shared/board/jobs'
import { agentReviews, isPerson, reviewerOf } from '../../../../shared/board/people'
import { needsCheck, stillSettling } from '../../../../shared/landing/needsCheck'
import type { Task } from '../../../../shared/tasks/tasks'
import { appView } from '../../../basics/appView'
import type { LiveAgent } from '../../agents/liveAgent'
import type { Office } from '../../office'

export const reviewersMethods = {
  /** Whether jobs are checked the Focused view's way, and not by the project's settings alone. */
  reviewsFocused(this: Office): boolean {
    return appView() === 'simple' && this.plans !== undefined
  },

  /** In the Focused view a checker's pass counts although the project has review off. */
  reviewModeFor(this: Office, card: BoardCard): ProjectSettings['reviewMode'] {
    const { reviewMode } = this.settings
    return reviewMode === 'off' && this.reviewsFocused() && !this.personReviews(card) ? 'agent' : reviewMode
  },

  personReviews(this: Office, card: BoardCard): boolean {
    return isPerson(reviewerOf(card, this.settings))
  },

  /** Whether a person or an agent reviews a card, by the settings and by what the card itself says. */
  isReviewed(this: Office, card: Partial<Pick<BoardCard, 'reviewer'>>): boolean {
    const reviewer = reviewerOf(card, this.settings)
    return this.settings.reviewMode !== 'off' || isPerson(reviewer) || agentReviews(reviewer)
  },

  /** The agent that reviews a card. Nobody reviews their own work. */
  reviewerFor(this: Office, card: BoardCard): LiveAgent | undefined {
    const may = (agent: LiveAgent): boolean => !this.isLead(agent) && agent.config.id !== card.assignee
    const named = this.agents.get(/^agent:(.+)/.exec(reviewerOf(card, this.settings) ?? '')?.[1] ?? '')
    if (named && may(named)) return named
    if (this.reviewsFocused()) return this.checkerFor(this.taskById(card.taskId)?.agentId ?? card.assignee)
    return [...this.agents.values()].find(agent => may(agent) && isReviewer(agent.config))
  },

  /** Who checks a worker's jobs: the lead of its team, or else the business's checker. */
  checkerFor(this: Office, workerId: string | undefined): LiveAgent | undefined {
    const worker = this.agents.get(workerId ?? '')?.config
    const isHire = worker && !worker.orchestrator && !worker.builtIn
    const lead = isHire ? this.leadOfArea(worker.area) : undefined
    return [lead, this.agents.get(REVIEWER_ID)].find(checker => checker && checker.config.id !== workerId)
  },

  /** Whether an agent looks at a card's finished work before any person does. */
  isCheckedFirst(this: Office, card: BoardCard, triage: Triage | undefined): boolean {
    const { reviewMode } = this.settings
    if (triage) return triage === 'review'
    if (this.personReviews(card)) return reviewMode === 'agent+human'
    return reviewMode !== 'off' || agentReviews(reviewerOf(card, this.settings))
  },

  /** Whether a hire is so new that the owner sees each of its jobs. */
  settlingIn(this: Office, workerId: string | undefined): boolean {
    const agent = this.agents.get(workerId ?? '')
    if (!agent || this.isLead(agent) || agent.config.builtIn || !this.reviewsFocused()) return false
    return stillSettling(this.trustOf(agent.config, this.state.agents.get(agent.config.id)))
  },

  /** Where the Focused view sends a finished job: to its checker, to the owner, or to nobody. */
  focusedReview(this: Office, card: BoardCard, task: Task, force = false): Triage | undefined {
    if (!this.reviewsFocused() || this.personReviews(card)) return undefined
    if (force) return 'review'
    const size = task.size ?? card.size ?? sizeOfDifficulty(task.difficulty ?? card.difficulty)
    const settling = this.settlingIn(task.agentId)
    const job = {
      stakes: task.stakes ?? card.stakes ?? (size === 'small' ? 'low' : undefined),
      sensitive: card.sensitive ?? task.sensitive,
      unsure: card.unsure,
    }
    if (needsCheck(job, settling, this.spotCheck())) return 'review'
    return settling || card.forOwner ? 'owner' : 'skip'
  },
}

export type Triage = 'review' | 'owner' | 'skip'
