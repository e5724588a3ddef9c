/** Whether the manager keeps the business moving by itself, the tick at which it looks, and how it takes a turn. */
import { CLAUDE, planHot, planOut } from '../../../shared/accounts/plans'
import { MINUTE } from '../../../shared/basics/durations'
import { appView } from '../../basics/appView'
import type { NextStep } from '../agents/liveAgent'
import type { Office } from '../office'
import type { Hear } from '../turns/appTurns'
import type { DriveState, Learning } from './driveState'

const TICK_MS = 5 * MINUTE
const FIRST_TICK_MS = 15_000

type ManagerTurn = {
  /** Without it the turn waits for as long as it takes. */
  readonly timeoutMs?: number
  /** Another agent is asked, in a session that leaves its own as it is. */
  readonly agentId?: string
  readonly nextStep?: NextStep | undefined
  /** Nobody asked for it, so it doesn't begin once the owner has left the Focused view. */
  readonly unasked?: boolean
}

export const driveMethods = {
  /** The drive's switch. */
  drives(this: Office): boolean {
    return appView() === 'simple' && this.plans !== undefined && !this.disposed
  },

  /** Once, when the project has opened. */
  startDrive(this: Office): void {
    this.handBackQuestions()
    this.forgetCutOffPlanning()
    this.enterFocusedView()
    const tickLater = (): void =>
      this.setTimer('drive', TICK_MS, () => {
        tickLater()
        this.driveTick()
      })
    tickLater()
    this.setTimer('first drive', FIRST_TICK_MS, () => this.driveTick())
  },

  /** Each step looks at its own gates, and one that fails doesn't keep back the next. */
  driveTick(this: Office): void {
    this.soon(() => this.followClock())
    this.soon(() => this.resumeAfterBudget())
    // Their timers may have stood still while the computer slept.
    this.soon(() => this.scheduleLimitReset())
    this.soon(() => this.scheduleWake())
    this.soon(() => this.enterFocusedView())
    this.soon(() => this.beginAutoDay())
    // Standing jobs that start now count as work when the quiet is measured.
    this.soon(() => this.checkRoutines())
    this.soon(() => this.maybePlanWeek('setup'))
    this.soon(() => this.maybePlanWeek('idle'))
    this.soon(() => this.maybeLookBack())
    this.soon(() => this.flushCorrections())
  },

  /** What has to be true in the Focused view, to which the person may switch at any time. */
  enterFocusedView(this: Office): void {
    this.nameChecker()
    if (this.drives() && !this.state.learning.since) this.saveLearning({ since: Date.now() })
  },

  /** The owner has the business on screen in the Focused view. Until then, the manager does nothing there unasked. */
  noteSeen(this: Office): void {
    if (this.drives() && !this.state.drive.seenAt) this.saveDrive({ seenAt: Date.now() })
  },

  /** The person has switched the view. A look at the other one is no reason to plan or look back in every business. */
  followView(this: Office, { isShown }: { readonly isShown: boolean }): void {
    if (this.state.drive.seenAt) this.saveDrive({ seenAt: undefined })
    if (isShown) this.noteSeen()
    if (appView() === 'developer') this.tellRestingRoutines()
  },

  /** One automatic turn. Whoever asks for it looks at `autoTurnsBlocked` first. */
  managerTurn(
    this: Office,
    prompt: string,
    hear: Hear,
    { timeoutMs, agentId, nextStep, unasked }: ManagerTurn = {},
  ): void {
    // One that can't be noted would be asked for again at each opening.
    if (!this.persistNow()) return this.soon(() => hear(undefined))
    this.countAutoTurn()
    const seenAt = unasked ? this.state.drive.seenAt : undefined
    this.askSilently(agentId ?? this.leadId, { prompt, nextStep, seenAt }, hear, timeoutMs)
  },

  /** Whether no automatic turn may start now: what it would use is better left for the owner's own requests. */
  autoTurnsBlocked(this: Office): boolean {
    // On a drive that isn't connected, a turn would wait, and come when nobody wants it any more.
    if (!this.state.drive.seenAt || this.managerPlanHot() || !this.hasFolder()) return true
    if (this.dollarCapOff()) return this.autoPausedNow()
    return this.leftToday() <= 0
  },

  /** Whether the manager's plan is nearly or wholly used up. */
  managerPlanHot(this: Office): boolean {
    const now = Date.now()
    const plans = this.planStatesNow(now)
    const plan = plans.find(({ runtime }) => runtime === CLAUDE) ?? plans[0]
    return plan !== undefined && (planHot(plan, now) || planOut(plan, now))
  },

  saveDrive(this: Office, patch: DriveState): void {
    this.state.drive = { ...this.state.drive, ...patch }
    this.persist()
  },

  saveLearning(this: Office, patch: Learning): void {
    this.state.learning = { ...this.state.learning, ...patch }
    this.persist()
  },

  /** Something that the window shows of the drive has changed. */
  driveChanged(this: Office): void {
    this.persist()
    this.emitSnapshot()
  },
}
