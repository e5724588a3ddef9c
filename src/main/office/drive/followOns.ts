/** What comes after a finished job: its team's next step, or a few suggestions for the owner. */
import { shorten } from '../../../shared/basics/cutText'
import { newId } from '../../../shared/basics/newId'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import type { Suggestion } from '../../../shared/focused/business'
import { ownerOnly } from '../../../shared/focused/ownerOnly'
import { LONGEST_JOB_TITLE } from '../../../shared/focused/weekPlan'
import { isAnotherRun, isUnderWay } from '../../../shared/tasks/taskStates'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { followOnPrompt } from '../prompts/drivePrompts'
import { inLastHour } from './driveState'

type Job = Pick<Suggestion, 'title' | 'brief'>

const FOLLOW_ONS_PER_HOUR = 4
const MOST_FOLLOWED = 200

export const followOnsMethods = {
  /** A hire's job was accepted. Its card has this one chance of a turn in which the manager thinks of what is next. */
  afterJobDone(this: Office, { id: cardId }: Pick<BoardCard, 'id'>): void {
    const card = this.board.get(cardId)
    const job = this.taskById(card?.taskId)
    const hire = this.onTeam(job?.agentId)
    const { followed = [], followOns: earlier } = this.state.drive
    if (!this.drives() || !card || !job || !hire || hire.config.builtIn || hire.config.orchestrator) return
    if (isAnotherRun(job) || followed.includes(cardId)) return
    const followOns = inLastHour(earlier)
    this.saveDrive({ followed: [...followed, cardId].slice(-MOST_FOLLOWED), followOns })
    if (followOns.length >= FOLLOW_ONS_PER_HOUR || this.ownerWaiting() || this.autoTurnsBlocked()) return
    this.saveDrive({ followOns: [...followOns, Date.now()] })

    const isBusy = this.state.tasks.list.some(task => task.agentId === job.agentId && isUnderWay(task))
    // A next step never leads to another, or the team would work on for ever without the owner.
    const mayStart = job.startedBy !== 'next' && !isBusy && !card.sensitive && !job.sensitive
    const prompt = followOnPrompt({
      who: this.whoLine(hire),
      title: job.title,
      passed: card.review?.verdict === 'pass',
      mayStart,
      team: this.areaById(hire.config.area)?.name,
    })
    const nextStep = mayStart ? { hireId: job.agentId } : undefined
    this.managerTurn(prompt, () => undefined, { nextStep, unasked: true })
  },

  /** Starts the next step that the manager's turn has leave for. */
  startNext(this: Office, { turn }: LiveAgent, { title, brief }: Job): ToolReply {
    const step = turn?.nextStep
    const hire = this.onTeam(step?.hireId)
    if (!step || step.used || !hire) {
      return refusal(
        'Not now: start_next is only for the step right after a finished job, once. Use suggest_next, or propose_task for the owner.',
      )
    }
    if (ownerOnly(`${title} ${brief}`)) {
      return refusal(
        'That touches money, a customer or a sign-in: propose it with propose_task so the owner decides.',
      )
    }
    step.used = true
    const job = this.startJob({ agentId: step.hireId, title, brief: brief.trim(), startedBy: 'next' })
    this.addMessage(this.leadId, {
      kind: 'note',
      text: `Started the next step, “${job.title}” (${hire.info.name}).`,
    })
    this.noteForChat(this.leadId, `[Plan] You started the next step, “${job.title}” (${hire.info.name}).`)
    return { text: `Started “${job.title}”.` }
  },

  /** Replaces the owner's "What's next" list. */
  suggestNext(this: Office, jobs: readonly (Job & { readonly area?: string })[]): ToolReply {
    this.state.suggestions = jobs.map(({ title, brief, area }) => ({
      id: newId(),
      title: shorten(title.trim(), LONGEST_JOB_TITLE),
      brief: brief.trim(),
      areaId: this.resolveArea(area),
      at: Date.now(),
    }))
    this.driveChanged()
    const titles = this.state.suggestions.map(({ title }) => `“${title}”`).join(', ')
    if (titles) this.noteForChat(this.leadId, `[Plan] You suggested to the owner as next jobs: ${titles}.`)
    return { text: `Saved ${plural(jobs.length, 'suggestion')} for "What's next".` }
  },

  /** The owner's tap: the job goes to its team's lead, or else as their own request to the manager. */
  startSuggestion(this: Office, suggestionId: string): void {
    const suggestion = this.state.suggestions.find(({ id }) => id === suggestionId)
    if (!suggestion) return
    const { title, brief, areaId } = suggestion
    const lead = this.leadOfArea(areaId)?.info
    if (lead) {
      this.startJob({ agentId: lead.id, title, brief, startedBy: 'suggestion' })
      this.addMessage(this.leadId, { kind: 'note', text: `Started “${title}” (${lead.name}).` })
      this.note(this.leadId, `[Plan] The owner started your suggestion “${title}” for ${lead.name}.`)
    } else {
      // Always a turn of its own: as a message it could be taken for the answer to a card that waits.
      const text = `Please start this now: ${title}. ${brief}`
      this.seeWelcome()
      this.queueMessage(this.mustGet(this.leadId), text, text, {})
    }
    this.dismissSuggestion(suggestionId)
    this.persistNow()
  },

  dismissSuggestion(this: Office, suggestionId: string): void {
    const others = this.state.suggestions.filter(({ id }) => id !== suggestionId)
    if (others.length === this.state.suggestions.length) return
    this.state.suggestions = others
    this.driveChanged()
  },
}
