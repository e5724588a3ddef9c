/**
 * A model's service that doesn't answer, mostly because there is no network. That is no fault of the work: it waits in
 * its agent's queue, one turn after another tries for all, and the first answer has everything go on. An answer that
 * breaks off is paid for, so after a few of those nothing tries any more before the person does.
 */
import { INTERCEPTED } from '../../../shared/accounts/apiErrors'
import { CLAUDE, planName } from '../../../shared/accounts/plans'
import { MINUTE } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { KILLED_PROMPT, UNREACHED_PROMPT } from '../../../shared/chat/turnNotes'
import type { Cutoff, LiveAgent, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

export type Unreached = {
  /** When the next turn tries, unless one does already; `FOR_PERSON` when none does by itself. */
  readonly until: Timestamp
  /** The agent whose turn tries now. */
  readonly triedBy?: string
  /** How many turns in a row came to nothing. */
  readonly tries: number
  /** How many of them were paid for. */
  readonly paid: number
  /** The agents whose chats tell of it. */
  readonly told: ReadonlySet<string>
}

/** How long nothing tries after each turn that came to nothing. */
const PAUSES_MS = [MINUTE, 2 * MINUTE, 5 * MINUTE]
/** Claude Code gives up after some four minutes. */
const TRYING_MS = 5 * MINUTE

const FOR_PERSON = Infinity
/** After so many tries that were paid for and gave nothing, the next is the person's. */
const MOST_PAID = 3

/** A task whose program the system has ended so often, without a change in between, fails. */
const MOST_KILLS = 3

export const unreachedMethods = {
  /**
   * Whether a turn that didn't get through runs again by itself. Who writes in a chat is there to see that it failed, or
   * presses the button of a quiet turn once more.
   */
  triesAgain(this: Office, { unreached, wasKilled, abort }: LiveAgent, item: QueueItem): boolean {
    const { taskId, reviewCardId, source, quiet, expires } = item
    const isAppTurn = source === 'system' && !quiet && !expires
    const { aborted, reason } = abort?.signal ?? {}
    const wasStopped = aborted && reason !== this.whereFolderIs()
    const isCutOff = unreached !== undefined || (!wasStopped && !this.hasFolder())
    if (!isCutOff && wasKilled) {
      const task = this.taskById(taskId)
      return task !== undefined && (task.idleTurns ?? 0) < MOST_KILLS
    }
    // Where it breaks off once more though others get whole answers, the fault is its own.
    if (unreached && paidInVain(unreached, item) > MOST_PAID) return false
    return isCutOff && Boolean(taskId ?? reviewCardId ?? (isAppTurn || source === 'update'))
  },

  /** Puts a turn that didn't get through back in front of its agent's queue. */
  tryLater(this: Office, agent: LiveAgent, item: QueueItem): void {
    const { taskId, reviewCardId, source } = item
    const { id: agentId } = agent.info
    const runtime = this.runtimeOf(agent)
    const task = this.taskById(taskId)
    // Where it was the project's folder that went, only the task tells.
    const { wasHeard = Boolean(task?.turnsUsed) } = agent.unreached ?? {}
    // A review begins anew, and so does what the app reads the reply of: nothing came of it.
    const goesOn = wasHeard && !reviewCardId && source !== 'system'
    const inVain = agent.unreached ? paidInVain(agent.unreached, item) : 0
    const again: QueueItem = goesOn
      ? { prompt: agent.wasKilled ? KILLED_PROMPT : UNREACHED_PROMPT, source, taskId }
      : { ...item, waitingMessageId: undefined }
    agent.queue.unshift({ ...again, paidInVain: inVain || undefined })
    if (task) this.updateTask(task, { status: 'queued' })
    this.refreshQueue(agent)
    if (agent.wasKilled) {
      const text = 'The system ended Claude Code, most likely for want of memory. The work goes on by itself.'
      this.addMessage(agentId, { kind: 'note', tone: 'info', text })
    }
    if (!agent.unreached) return

    const known = this.unreached.get(runtime)
    // Whole answers in between end the service's own count.
    const tries = Math.max(known?.tries ?? 0, inVain - 1)
    // Those that were at work together when the connection went count as one.
    const counts = inVain > (item.paidInVain ?? 0) && (!known || known.triedBy === agentId)
    const paid = Math.max((known?.paid ?? 0) + (counts ? 1 : 0), inVain)
    const isForPerson = paid >= MOST_PAID
    const until = isForPerson ? FOR_PERSON : Date.now() + (PAUSES_MS[tries] ?? Math.max(...PAUSES_MS))
    const told = new Set([...(known?.told ?? []), agentId])
    this.unreached.set(runtime, { until, tries: tries + 1, paid, told })
    const who = this.whoAnswers(runtime)
    if (isForPerson) {
      const text = `${who}'s answers keep breaking off, and each try is paid for. So the work waits until you write to anyone on the team: the first answer that comes whole has it go on.`
      this.addMessage(agentId, { kind: 'note', tone: 'error', text, endsTurn: true })
      if (known?.until !== FOR_PERSON)
        this.callPerson(`${who}'s answers keep breaking off, so the work waits for you`)
    } else if (!known?.told.has(agentId) && !item.paidInVain) {
      const text = agent.unreached.isIntercepted
        ? `${INTERCEPTED}. The work goes on by itself after that.`
        : `${who} doesn't answer. The work goes on by itself as soon as it does.`
      this.addMessage(agentId, { kind: 'note', tone: 'error', text, endsTurn: true })
    }
    if (this.planStatesNow().every(plan => this.unreached.has(plan.runtime)))
      this.pauseUnreached(until, this.runner()?.host)
  },

  /** Whether nothing tries a service again before the person does. */
  isUntried(this: Office, runtime: string): boolean {
    return this.unreached.get(runtime)?.until === FOR_PERSON
  },

  /** What a turn has to reach first: its model's service, or the computer that the project's agents work on. */
  whoAnswers(this: Office, runtime: string): string {
    return (runtime === CLAUDE && this.runner()?.host) || planName(runtime)
  },

  /** Until when a turn waits for its model's service. One that doesn't have to is the next to try. */
  unreachedUntil(this: Office, agent: LiveAgent, { taskId, source }: QueueItem): Timestamp | undefined {
    const runtime = this.runtimeOf(agent)
    const stop = this.unreached.get(runtime)
    if (!stop || (source === 'user' && !taskId)) return undefined
    const now = Date.now()
    if (stop.until > now) return stop.until
    this.unreached.set(runtime, { ...stop, until: now + TRYING_MS, triedBy: agent.info.id })
    return undefined
  },

  /** A turn that the person stopped, or that failed in another way, says nothing of the service: the next one tries. */
  passTryOn(this: Office, { info: { id } }: LiveAgent): void {
    for (const [runtime, { triedBy, ...stop }] of this.unreached) {
      if (triedBy !== id) continue
      this.unreached.set(runtime, { ...stop, until: 0 })
      this.wakeQueues()
    }
  },

  /** An answer of a turn's model came to its end. */
  noteAnswered(this: Office, turn: TurnRecord): void {
    turn.answered = 'whole'
    this.noteReached(turn.runtime)
  },

  /** A model has answered. */
  noteReached(this: Office, runtime: string): void {
    const wasUnreached = this.unreached.delete(runtime)
    if (this.state.autopilot.account?.isUnreached) this.clearAccount()
    if (wasUnreached) this.wakeQueues()
  },
}

/**
 * How often in a row a turn was paid for and gave nothing, with the try that ended just now. Only a task keeps what came
 * of whole answers before the one that broke off, and has its own ends for going nowhere.
 */
const paidInVain = ({ answered }: Cutoff, { taskId, paidInVain: before = 0 }: QueueItem): number => {
  if (!answered) return before
  return answered === 'whole' && taskId ? 0 : before + 1
}
