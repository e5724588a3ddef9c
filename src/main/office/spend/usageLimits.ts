/**
 * Usage limits. A plan that is used up takes no work until its limit resets, and one timer then has everything go on.
 * Claude also has limits of single models, which hold back only the turns on that model.
 */
import { familyOf, type ModelFamily } from '../../../shared/accounts/ladder'
import { CLAUDE } from '../../../shared/accounts/plans'
import { clock } from '../../../shared/basics/clock'
import { cutText } from '../../../shared/basics/cutText'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import { RAN_OUT_NOTE } from '../../../shared/chat/turnNotes'
import type { LiveAgent, Park, QueueItem, TurnRecord, UsageLimit } from '../agents/liveAgent'
import type { Office } from '../office'
import { addedText } from '../turns/briefing'

/** A provider's clock may run a little behind this computer's. */
const GRACE_MS = 1000
/** How much the chat repeats of what a program said of a limit. */
const LONGEST_SAID = 300
/** How soon a turn runs again whose limit was that of an account which isn't used any more. It has to end first. */
const OTHER_ACCOUNT_MS = 20_000
/** For a limit whose end nobody knows. */
const LOOK_AGAIN_MS = 600_000

export const usageLimitsMethods = {
  /** An agent's turn came to a limit. Its chat says until when it waits, unless another plan takes over. */
  endAtLimit(
    this: Office,
    agent: LiveAgent,
    { until: told, model }: UsageLimit,
    runtime: string,
    said: string,
  ): void {
    const { turn } = agent
    const now = Date.now()
    // It holds all the same when this computer's clock is ahead of the provider's.
    const until = told > now ? told : now + LOOK_AGAIN_MS
    agent.hitLimit = true
    if (turn?.isFormerAccount) {
      // It only has to run again.
      raise(this.limitUntil, runtime, now + OTHER_ACCOUNT_MS)
      return this.scheduleLimitReset()
    }
    if (model) this.hitModelLimit(until, model)
    else this.hitUsageLimit(until, runtime)
    const isDropped = agent.quiet && !turn?.taskId && !turn?.cardId
    const goesOn = !model && !isDropped && this.nextPlanFor(agent, turn?.taskId, runtime)
    if (goesOn || agent.isCleared) return
    const text = `Paused until ${clock(until)}: ${cutText(said.trim(), LONGEST_SAID)}`
    this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text, endsTurn: true })
  },

  /**
   * Whether a turn without a task came to the end of a budget, or to a limit that still holds. What the app asks for
   * itself, it asks again.
   */
  waitsForLimit(this: Office, agent: LiveAgent, item: QueueItem): boolean {
    const isDropped = (item.quiet || item.silent) && !item.reviewCardId
    if (agent.lostDriver || isDropped) return false
    if (!agent.hitLimit) return agent.hitBudget === true
    return this.planOutUntil(this.runtimeOf(agent)) > 0 || this.modelLimitOf(agent, item) !== undefined
  },

  /** Has such a turn run again, as soon as there is a budget for it and a plan that can take it. */
  putBack(this: Office, agent: LiveAgent, item: QueueItem): void {
    const { prompt, fresh, appNote = '' } = item
    // A new session has no part in what was done, and a command has to stand alone.
    const isNoted = fresh || prompt.startsWith('/') || appNote.includes(RAN_OUT_NOTE)
    const again: QueueItem = {
      ...item,
      prompt: [prompt, addedText(agent.added)].filter(Boolean).join('\n\n'),
      appNote: isNoted ? appNote : `${appNote}\n\n${RAN_OUT_NOTE}`.trim(),
      waitingMessageId: undefined,
    }
    agent.queue.unshift(again)
    // The chat has just said so. Of a budget only the lead's has.
    if (!agent.hitBudget || agent.info.id === this.leadId) agent.waitNoted = [again]
  },

  /** A plan is used up until then: the work on it stops, to go on elsewhere or to wait. */
  hitUsageLimit(this: Office, until: Timestamp, runtime: string = CLAUDE): void {
    const wereOut = this.allPlansOut()
    if (!raise(this.limitUntil, runtime, until)) return
    this.plans?.markOut(runtime, until)
    for (const { turn, abort } of this.agents.values()) {
      if (turn?.taskId && turn.runtime === runtime) abort?.abort()
    }
    if (this.allPlansOut()) {
      const { question, resumeAt = until } = this.limitPark(runtime)
      if (!wereOut)
        this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text: question })
      this.pauseForAccount(question, resumeAt)
    }
    this.scheduleLimitReset()
  },

  /** One of Claude's models is used up until then: the cards on it wait, and all other work goes on. */
  hitModelLimit(this: Office, until: Timestamp, model: ModelFamily): void {
    const isNew = raise(this.modelLimitUntil, model, until)
    const park = this.modelLimitPark(model)
    if (!park) return
    for (const agent of this.agents.values()) {
      if (!agent.turn?.taskId || !runsOn(agent.turn, model)) continue
      agent.pendingPark ??= park
      agent.abort?.abort()
    }
    if (isNew)
      this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text: park.question })
    this.scheduleLimitReset()
  },

  /** The question of a job whose plan is used up. */
  limitPark(this: Office, plan: string = CLAUDE): Park {
    const now = Date.now()
    const first = this.firstBack(now)
    const until = this.limitUntil.get(plan) ?? first
    const hasOthers = this.planStatesNow(now).length > 1
    const resumeAt = (hasOthers && first) || until
    const question = hasOthers
      ? `${this.whyWaits(plan, now)}. Work picks up at ${clock(resumeAt, now)}.`
      : `Paused until ${clock(resumeAt, now)} (usage limit).`
    return { reason: 'usage-limit', question, resumeAt, plan }
  },

  /** The same for a job on a model that is used up; nothing while it isn't. */
  modelLimitPark(this: Office, model: ModelFamily | undefined): Park | undefined {
    const resumeAt = model && this.modelLimitUntil.get(model)
    if (!model || !resumeAt || resumeAt <= Date.now()) return undefined
    const question = `Paused until ${clock(resumeAt)} (${MODEL_NAMES[model]} usage limit).`
    return { reason: 'usage-limit', question, resumeAt, plan: CLAUDE, model }
  },

  /** What holds back a turn that was given its plan, when the model that it would run on is used up. */
  modelLimitOf(this: Office, agent: LiveAgent, item: QueueItem): Park | undefined {
    if (!this.modelLimitUntil.size || this.runtimeOf(agent) !== CLAUDE) return undefined
    return this.modelLimitPark(familyOf(this.modelOf(agent, item).model))
  },

  /** At opening: the cards that wait for a limit know when it resets. */
  knowLimits(this: Office): void {
    const { at = 0 } = this.state.autopilot.account ?? {}
    this.clockAt = at
    for (const { taskId, needsInput } of this.board) {
      if (needsInput?.reason !== 'usage-limit' || !needsInput.resumeAt) continue
      // One that git brought waits for the plan of somebody else.
      if (!this.taskById(taskId)) continue
      const { plan = CLAUDE, model, resumeAt, since } = needsInput
      this.clockAt = Math.max(this.clockAt, since)
      if (model) raise(this.modelLimitUntil, model, resumeAt)
      else raise(this.limitUntil, plan, resumeAt)
    }
    this.scheduleLimitReset()
    this.soon(() => this.followClock())
  },

  /** The clock ran ahead and was set right: by it, what waits until some time would wait for as long as that was. */
  followClock(this: Office): void {
    const now = Date.now()
    const ranAhead = now < this.clockAt
    this.clockAt = now
    if (ranAhead) this.tryLimitsNow()
  },

  /** Sets the timer to the limit that resets first. */
  scheduleLimitReset(this: Office): void {
    const limits = [this.limitUntil, this.modelLimitUntil, this.unusablePlans]
    const times = limits.flatMap(stops => [...stops.values()])
    // After a restart, the run may be all that knows of a limit.
    const { resumeAt } = this.state.autopilot.account ?? {}
    if (resumeAt) times.push(resumeAt)
    if (!times.length) return
    this.setTimer('limit reset', Math.max(0, Math.min(...times) - Date.now()) + GRACE_MS, () =>
      this.limitReset(),
    )
  },

  /** Has everything go on that waited for a limit which has reset by now. */
  limitReset(this: Office): void {
    const now = Date.now()
    dropPassed(this.limitUntil, now)
    dropPassed(this.modelLimitUntil, now)
    dropPassed(this.unusablePlans, now)
    const { account } = this.state.autopilot
    if (account?.isUnreached) this.lookForWork()
    else if (account?.resumeAt && !this.allPlansOut(now)) this.clearAccount()
    else if (account?.resumeAt)
      this.pauseForAccount(account.reason, this.firstBack(now) || now + LOOK_AGAIN_MS)
    for (const card of this.board.list) {
      const { id, taskId, needsInput } = card
      if (needsInput?.reason !== 'usage-limit') continue
      const { plan = CLAUDE, model } = needsInput
      if (this.limitIsOver(card)) {
        this.answerCard(id, 'Carry on', { byItself: true })
        continue
      }
      // Another project may have found its plan used up for longer.
      raise(this.limitUntil, plan, this.planOutUntil(plan, now))
      const { resumeAt = 0 } = this.modelLimitPark(model) ?? this.limitPark(plan)
      if (resumeAt <= now || resumeAt === needsInput.resumeAt || !this.taskById(taskId)) continue
      const question = `Paused until ${clock(resumeAt, now)} (usage limit).`
      this.saveCard({ id, needsInput: { ...needsInput, question, resumeAt } })
    }
    this.wakeQueues()
    this.scheduleLimitReset()
  },

  /** The person wants to know whether the limits still hold. One that does is found again by the next turn. */
  tryLimitsNow(this: Office): void {
    this.limitUntil.clear()
    this.modelLimitUntil.clear()
    this.unusablePlans.clear()
    this.unreached.clear()
    this.plans?.forgetOut()
    this.limitReset()
  },

  /** Whether a card that waits for a limit has a plan to go on with: any, where the app chooses, or else its own. */
  limitIsOver(this: Office, { taskId, needsInput }: BoardCard): boolean {
    const { plan = CLAUDE, model } = needsInput ?? {}
    const agent = this.agents.get(this.taskById(taskId)?.agentId ?? '')
    const isRoutable = agent !== undefined && this.routable(agent)
    // The person may have chosen another program for it meanwhile.
    const own = agent && !isRoutable ? this.ownRuntime(agent) : plan
    if (model && own === CLAUDE) return !this.modelLimitPark(model)
    return isRoutable && this.planStatesNow().length ? !this.allPlansOut() : !this.planOutUntil(own)
  },
}

/** A turn that leaves the choice of the model to Claude Code learns of it by the limit. */
const runsOn = ({ runtime, model, limit }: TurnRecord, family: ModelFamily): boolean =>
  runtime === CLAUDE && (limit?.model ?? familyOf(model)) === family

const MODEL_NAMES: Readonly<Record<ModelFamily, string>> = { haiku: 'Haiku', sonnet: 'Sonnet', opus: 'Opus' }

/** A stop only ever gets longer. Gives whether this one did. */
const raise = <Name>(stops: Map<Name, Timestamp>, name: Name, until: Timestamp): boolean => {
  const isLater = until > (stops.get(name) ?? 0)
  if (isLater) stops.set(name, until)
  return isLater
}

const dropPassed = <Name>(stops: Map<Name, Timestamp>, now: Timestamp): void => {
  for (const [name, until] of stops) if (until <= now) stops.delete(name)
}
