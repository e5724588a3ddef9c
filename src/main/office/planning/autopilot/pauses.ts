/** What holds a whole run: the person's pause, its spending cap, and an account that can't be used. */
import { accountReason, accountRemedy } from '../../../../shared/accounts/apiErrors'
import { CLAUDE, planOut } from '../../../../shared/accounts/plans'
import { MINUTE } from '../../../../shared/basics/durations'
import type { Timestamp } from '../../../../shared/basics/timestamp'
import { andList } from '../../../../shared/basics/words'
import { type BoardCard, spentOn } from '../../../../shared/board/board'
import { NOTICES } from '../../../../shared/planning/notices'
import { capQuestion, isCapPark } from '../../../../shared/planning/run/blockers'
import {
  entryCost,
  goesOnByItself,
  pausedByHand,
  runCost,
  runLive,
} from '../../../../shared/planning/run/runRules'
import { appView } from '../../../basics/appView'
import { connectionProblem } from '../../../accounts/claudeProgram'
import { unlimitedUsage } from '../../../accounts/devFlags'
import type { LiveAgent, Park } from '../../agents/liveAgent'
import type { Office } from '../../office'

/** How often a run that its model's service holds up is looked at. */
const LOOK_AGAIN_MS = MINUTE

export const pausesMethods = {
  pauseAutopilot(this: Office, paused: boolean): void {
    const { status, account } = this.state.autopilot
    if (paused) {
      if (!goesOnByItself(this.state.autopilot)) return
      // From here on it is the person who holds the run, not its account.
      this.saveRun({ status: 'paused', account: undefined })
      return this.tellTechnical('Autopilot paused. Cards already running finish; nothing new starts.')
    }
    if (status !== 'paused') return
    if (this.capReached())
      return this.tellTechnical('Autopilot is at its cap. Raise the cap first, then resume.', 'error')
    this.saveRun({ status: 'running', pausedAtCap: false, account: undefined })
    this.tellTechnical('Autopilot resumed.')
    const waits = account?.resumeAt ?? (this.allPlansOut() || this.unreached.size)
    if (waits) this.tryLimitsNow()
    // The sprints stood still too.
    this.pumpSprints()
  },

  // The cap

  /** Under unlimited usage no cap counts. */
  countedCap(this: Office): number | undefined {
    return unlimitedUsage() ? undefined : this.state.autopilot.budgetUsd
  },

  capReached(this: Office): boolean {
    return runCost(this.state.autopilot, this.board) >= (this.countedCap() ?? Infinity)
  },

  /** What further cards may spend under the cap, after what the turns under way have used already. */
  leftUnderCap(this: Office): number {
    const spent = runCost(this.state.autopilot, this.board) + this.spendingOn(id => this.isInRun(id))
    return (this.countedCap() ?? Infinity) - spent
  },

  /** Holds the run once it has spent its cap. A turn under way finishes. */
  checkAutopilotCap(this: Office): void {
    const { autopilot: run } = this.state
    if (!runLive(run) || run.pausedAtCap || !this.capReached()) return
    const question = capQuestion(run.budgetUsd ?? 0)
    this.saveRun({ pausedAtCap: true, ...(run.status !== 'checkpoint' && { status: 'paused' }) })
    this.parkQueued(taskId => this.isInRun(this.cardForTask(taskId)?.id ?? ''), question)
    const text = `Autopilot paused: ${question} Turns under way finish; nothing new starts. Raise the cap and resume to go on.`
    this.tellTechnical(text, 'error')
    this.callPerson(NOTICES[appView()].capReached)
  },

  /** The cap is another one now: it holds the run, or does so no longer. To go on is the person's word. */
  followCap(this: Office): void {
    if (this.state.autopilot.pausedAtCap && !this.capReached()) this.saveRun({ pausedAtCap: false })
    this.checkAutopilotCap()
  },

  /** A card that is deleted has cost the run all the same. It may come back from a teammate, and counts once. */
  keepDeletedCost(this: Office, card: BoardCard): void {
    const entry = this.autopilotEntry(card.id)
    if (entry) this.changeEntry(card.id, { startUsd: spentOn(card), earlierUsd: entryCost(entry, card) })
  },

  /** A turn on a deleted card ended only now. */
  chargeDeleted(this: Office, cardId: string, usd: number): void {
    const entry = this.autopilotEntry(cardId)
    if (!entry) return
    this.changeEntry(cardId, { earlierUsd: (entry.earlierUsd ?? 0) + usd })
    this.checkAutopilotCap()
  },

  /** The question with which a run's card stops before a turn, however that turn came about. */
  capPark(this: Office, taskId: string): Park | undefined {
    if (!this.isInRun(this.cardForTask(taskId)?.id ?? '') || !this.capReached()) return undefined
    return { reason: 'budget', question: capQuestion(this.state.autopilot.budgetUsd ?? 0) }
  },

  /** A review costs the run too, so at the cap its turn is dropped. Gives whether it is. */
  holdReviewAtCap(this: Office, cardId: string): boolean {
    if (!this.isInRun(cardId) || !this.capReached()) return false
    this.checkAutopilotCap()
    this.reviewsAtCap.add(cardId)
    return true
  },

  resumeHeldReviews(this: Office): void {
    const held = this.board.withIds(this.reviewsAtCap)
    this.reviewsAtCap.clear()
    this.resumeReviews(held)
  },

  /** Has all go on that stopped at the cap. */
  answerCapParks(this: Office): void {
    this.resumeHeldReviews()
    for (const { card } of this.openRunCards())
      if (isCapPark(card.needsInput)) this.answerCard(card.id, 'Carry on', { byItself: true })
  },

  // The account

  /**
   * Holds the run, once, until the person has signed in, or with `resumeAt` until a usage limit resets. One that they paused
   * themselves goes on by neither.
   */
  pauseForAccount(this: Office, reason: string, resumeAt?: Timestamp, services?: readonly string[]): void {
    const { autopilot: run } = this.state
    if (!runLive(run) || pausedByHand(run)) return
    if (run.account && !run.account.agentIds) {
      if (resumeAt && resumeAt !== run.account.resumeAt)
        this.saveRun({ account: { ...run.account, resumeAt } })
      return
    }
    const account = { reason, at: Date.now(), ...(resumeAt && { resumeAt }), ...(services && { services }) }
    this.saveRun({ account, ...(run.status !== 'checkpoint' && { status: 'paused' }) })
    if (resumeAt) return
    this.tellTechnical(
      `Autopilot paused: ${accountReason(reason)} Nothing starts until you ${accountRemedy(reason)}.`,
      'error',
    )
    this.callPerson(NOTICES[appView()].signedOut(accountRemedy(reason)))
  },

  /** A service can't be used before the person has seen to its account. The run goes on with whoever needs it not. */
  holdService(this: Office, reason: string, service: string): void {
    const { autopilot: run } = this.state
    const { account } = run
    const known = account?.agentIds ? (account.services ?? [CLAUDE]) : []
    if (known.includes(service)) return
    const all = [...known, service]
    const services = all.some(each => each !== CLAUDE) ? all : undefined
    const held = [...this.agents.values()].filter(agent => all.some(each => this.needsService(agent, each)))
    const agentIds = held.map(({ info }) => info.id)
    const doers = new Set(this.openRunCards().map(({ card: { assignee = '' } }) => assignee))
    if ([...doers].every(id => agentIds.includes(id)))
      return this.pauseForAccount(reason, undefined, services)
    if (!runLive(run) || pausedByHand(run) || (account && !account.agentIds)) return
    this.saveRun({ account: { reason, at: Date.now(), agentIds, ...(services && { services }) } })
    const who = held.flatMap(({ info }) => (doers.has(info.id) ? info.name : []))
    const remedy = accountRemedy(reason)
    this.tellTechnical(
      `${accountReason(reason)} ${andList(who)} can't start anything until you ${remedy}. Autopilot goes on with the others.`,
      'error',
    )
    this.callPerson(NOTICES[appView()].partlySignedOut(remedy))
  },

  /** Whether an agent can't work without a service: no other plan would take its work. */
  needsService(this: Office, agent: LiveAgent, service: string): boolean {
    if (!this.routable(agent)) return this.ownRuntime(agent) === service
    const now = Date.now()
    return !this.planStatesNow(now).some(plan => plan.runtime !== service && !planOut(plan, now))
  },

  /** Whether a card's agent waits for the person to see to its account. They may have given it another program since. */
  isHeldForAccount(this: Office, { assignee = '' }: BoardCard): boolean {
    const { agentIds = [], services = [CLAUDE] } = this.state.autopilot.account ?? {}
    const agent = agentIds.includes(assignee) ? this.agents.get(assignee) : undefined
    return agent !== undefined && services.some(service => this.needsService(agent, service))
  },

  /**
   * Holds the run while its model's service doesn't answer. Its cards that have begun try again by themselves, unless that
   * is left to the person.
   */
  pauseUnreached(this: Office, until: Timestamp, who = 'The AI service'): void {
    const { status, account } = this.state.autopilot
    const goesOn = status === 'running' || status === 'waiting'
    if (account && !account.agentIds ? !account.isUnreached : !goesOn && status !== 'checkpoint') return
    const now = Date.now()
    const forPerson = [...this.unreached.keys()].every(runtime => this.isUntried(runtime)) || undefined
    const isKnown = account?.isUnreached && account.forPerson === forPerson
    const what = forPerson ? "'s answers keep breaking off, and each try is paid for." : " doesn't answer."
    this.saveRun({
      account: {
        reason: isKnown ? account.reason : `${who}${what}`,
        at: account?.isUnreached ? account.at : now,
        resumeAt: until < Infinity ? until : now + LOOK_AGAIN_MS,
        isUnreached: true,
        forPerson,
      },
      ...(goesOn && { status: 'paused' }),
    })
    this.scheduleLimitReset()
  },

  /**
   * The answer that a held run waits for only comes while some turn tries. Where none has for a while, as when those left
   * wait for the person, the run tries itself.
   */
  lookForWork(this: Office): void {
    const now = Date.now()
    const tries = [...this.unreached.values()].some(({ until }) => until + LOOK_AGAIN_MS > now)
    if (tries) this.pauseUnreached(now + LOOK_AGAIN_MS)
    else this.clearAccount()
  },

  /** Lets the run go on; with `checked`, only when the connection looks sound. */
  clearAccount(this: Office, checked = false): void {
    const { account, status, pausedAtCap } = this.state.autopilot
    if (!account) return
    const isClaudes = !account.services || account.services.includes(CLAUDE)
    const problem = checked && isClaudes ? connectionProblem() : undefined
    if (problem) return this.tellTechnical(problem, 'error')
    this.saveRun({ account: undefined, ...(status === 'paused' && !pausedAtCap && { status: 'running' }) })
    if (!account.agentIds) this.tellTechnical('Autopilot is going again.')
    this.pumpAutopilot()
  },

  /** Goes on with what stopped because the person was signed out. */
  signedInAgain(this: Office): void {
    // A plan that couldn't take work may take it now.
    this.unusablePlans.clear()
    this.freeSignedOut()
    const { account } = this.state.autopilot
    if (account && !account.resumeAt) this.clearAccount(true)
  },
}
