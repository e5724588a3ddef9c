/** One turn of an agent on a program that speaks the Agent Client Protocol. That always runs on this computer. */
import { accountProblem, isUnreached } from '../../../../shared/accounts/apiErrors'
import { SIGN_IN_AGAIN, SUBSCRIPTIONS } from '../../../../shared/accounts/connection'
import { planName } from '../../../../shared/accounts/plans'
import { HOUR } from '../../../../shared/basics/durations'
import { paragraphs } from '../../../../shared/basics/words'
import { after } from '../../../basics/timers'
import type { AcpAgent } from '../../../runtimes/acp/acpAgent'
import type { PromptEnd } from '../../../runtimes/acp/protocol'
import { mayStartProgram } from '../../../runtimes/pacing'
import type { LiveAgent, QueueItem, TurnRecord, TurnResult } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { SessionGone } from '../claude/claudeTurn'
import { EMPTY_ANSWER } from '../claude/turnResult'
import { type Content, TurnInput } from '../claude/turnInput'
import { userContent } from '../claude/userContent'
import type { AcpSession } from './acpSession'
import { failureText, modelRefused, needsSignIn } from './acpTexts'
import type { AcpRun, OpenPrompt } from './liveAcp'

/** How long a program has to heed Stop before it is ended. */
const STOP_MS = 5000
/** How often in a row the agent is told why a step was refused, and to go on. */
const MOST_REFUSALS = 3

const UNANSWERED = "The user hadn't answered about your last step when you ended your turn, so it didn't run."

/** What came of one prompt: the program's answer, or else why it failed. */
type Try = OpenPrompt & { readonly end?: PromptEnd | undefined; readonly error?: unknown }

export const acpTurnMethods = {
  async runAcpTurn(this: Office, agent: LiveAgent, prompt: Content, item: QueueItem): Promise<TurnResult> {
    const { signal } = (agent.abort ??= new AbortController())
    const runtime = this.runtimeOf(agent)
    // Only a card has to wait for what the person adds. Any other turn is followed by one of its own for that.
    const input = item.taskId === undefined ? undefined : new TurnInput(prompt, item)
    const turn: TurnRecord = {
      ...(await this.newTurn(agent, item, input)),
      runtime,
      model: this.acpModelName(agent) ?? agent.routed?.model,
      effort: this.acpEffort(agent),
      driver: item.driver,
      step: undefined,
      meter: undefined,
    }
    agent.turn = turn
    let spare: (() => void) | undefined
    const endSoon = (): void => void (spare = after(STOP_MS, () => this.stopAcp(agent), { keepAlive: false }))
    signal.addEventListener('abort', endSoon, { once: true })
    try {
      signal.throwIfAborted()
      this.setActivity(agent, 'thinking', '')
      // The person doesn't wait in line behind the team's work.
      const started = agent.acp || item.source === 'user' ? undefined : await mayStartProgram(signal)
      const session = await this.acpSession(agent, turn, this.resumedSession(agent, item)).finally(started)
      const { client, sessionId } = session
      const run: AcpRun = {
        sessionId,
        text: '',
        thought: '',
        calls: new Map(),
        finishedCalls: 0,
        said: [],
        usage: [],
      }
      turn.acp = run
      turn.ownServers = new Set(agent.acp?.servers.map(({ name }) => name))
      const end = await this.promptToEnd(
        agent,
        run,
        client,
        this.acpPromptText(agent, prompt, session),
        signal,
      )
      return this.acpResult(agent, run, end)
    } catch (error) {
      if (error instanceof SessionGone || this.disposed) throw error
      this.flushAcpText(agent)
      const text = failureText(error)
      const isLimit = !signal.aborted && this.acpLimit(agent, runtime, text)
      if (!isLimit && !signal.aborted && isUnreached(text))
        agent.unreached = { wasHeard: !!turn.acp?.isHeard, answered: turn.answered, text }
      const hint = !isLimit && needsSignIn(error) ? `\n${whereToSignIn(runtime)}` : ''
      const isAccounts = !isLimit && !signal.aborted && accountProblem(text)
      if (isAccounts && this.nextPlanFor(agent, item.taskId, runtime)) agent.refusedPlan = runtime
      throw new Error(text + hint, { cause: error })
    } finally {
      signal.removeEventListener('abort', endSoon)
      spare?.()
      await this.endAcpCommands(agent, turn)
      // A reply that is there isn't lost to what goes wrong now.
      await this.closeTurn(agent, turn, input).catch((error: unknown) => this.tellTurnProblem(agent, error))
    }
  },

  /**
   * No command outlasts its turn: it would go on changing files after Stop, an undo or a landing. Codex leaves them
   * running and can't be asked to end one, so the program ends with them, where its session can be loaded again.
   */
  async endAcpCommands(this: Office, agent: LiveAgent, turn: TurnRecord): Promise<void> {
    const client = agent.acp?.agent
    const calls = [...(turn.acp?.calls.values() ?? [])]
    if (!client?.canLoadSessions || !calls.some(call => call.isLogged && !call.isHeld && !call.isDone)) return
    this.stopAcp(agent)
    await client.stop()
  },

  /** What such a program is told of a prompt: its text. */
  acpWords(this: Office, agent: LiveAgent, prompt: Content): string {
    const blocks = typeof prompt === 'string' ? [{ type: 'text', text: prompt } as const] : prompt
    const texts = blocks.flatMap(block => (block.type === 'text' ? block.text : []))
    if (texts.length < blocks.length && !agent.isCleared) {
      const text = "Attachments other than text aren't sent to this agent yet."
      this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text })
    }
    return texts.join('\n\n')
  },

  /** The protocol has no place for instructions, so a new session gets them in front of its first prompt. */
  acpPromptText(this: Office, agent: LiveAgent, prompt: Content, { fresh }: AcpSession): string {
    const config = { ...agent.config, runtime: this.runtimeOf(agent) }
    return [
      ...(fresh ? [`<instructions>\n${this.systemPromptFor(config)}\n</instructions>`] : []),
      this.acpWords(agent, prompt),
      ...(agent.turn?.cardId ? ["(You're reviewing: don't edit any files.)"] : []),
    ].join('\n\n')
  },

  /**
   * Prompts until the turn has an end: again on another model, on after a refusal that ended the prompt, and on with what
   * the person added meanwhile.
   */
  async promptToEnd(
    this: Office,
    agent: LiveAgent,
    run: AcpRun,
    client: AcpAgent,
    first: string,
    signal: AbortSignal,
  ): Promise<PromptEnd> {
    const runtime = this.runtimeOf(agent)
    const input = agent.turn?.input
    let added: readonly QueueItem[] = []
    for (let text = first, refusals = 0; ;) {
      await this.applyAcpSettings(agent, run.sessionId)
      signal.throwIfAborted()
      if (this.onForbiddenModel(agent, run.sessionId)) {
        agent.refusedPlan = runtime
        throw new Error(`Your team's rules allow none of the models that ${planName(runtime)} offers.`)
      }
      const tried = await this.promptOnce(agent, run, client, text, signal)
      const { end, error, refusal } = tried
      if (end ?? tried.madeCall) input?.markRead(added)
      if (!signal.aborted && refusesModel(run, tried)) {
        run.text = run.thought = ''
        this.emit({ type: 'delta_clear', agentId: agent.info.id })
        if (await this.nextAcpModel(agent, runtime, run.sessionId)) continue
        agent.refusedPlan = runtime
        this.plans?.markRefused(runtime, Date.now() + HOUR)
        throw new Error(`${planName(runtime)} couldn't take this job on your plan.`)
      }
      if (!end) throw error
      added = input?.unread ?? []
      if (signal.aborted || (!refusal && (!added.length || end.stopReason !== 'end_turn'))) {
        input?.close()
        return end
      }
      // Its card waits for the person already.
      if (agent.pendingPark) return refusal ? { stopReason: 'cancelled' } : end
      if (refusal) refusals = tried.gotOn ? 1 : refusals + 1
      if (refusals > MOST_REFUSALS) throw new Error(`It didn't get past steps that were refused. ${refusal}`)
      const said = this.flushAcpText(agent)
      if (!refusal) run.said.push(said)
      const goOn =
        refusal &&
        `Your last step didn't run. ${refusal}\nCarry on without it if you can; otherwise say what you need.`
      text = paragraphs(goOn, ...added.map(item => this.acpWords(agent, userContent(item))))
    }
  },

  async promptOnce(
    this: Office,
    agent: LiveAgent,
    run: AcpRun,
    client: AcpAgent,
    text: string,
    signal: AbortSignal,
  ): Promise<Try> {
    const over = new AbortController()
    const open: OpenPrompt = { signal: AbortSignal.any([signal, over.signal]), undecided: 0 }
    const cancel = (): void => client.cancel(run.sessionId)
    signal.addEventListener('abort', cancel, { once: true })
    run.open = open
    try {
      const end = await client.prompt(run.sessionId, text)
      if (end.usage) run.usage.push(end.usage)
      if (agent.turn) agent.turn.answeredAt = Date.now()
      this.acpHeard(agent)
      if (open.undecided) open.refusal = UNANSWERED
      if (open.failure === undefined) {
        if (agent.turn) this.noteAnswered(agent.turn)
        return { ...open, end }
      }
      return { ...open, error: new Error(open.failure.trim() || `${client.name} couldn't answer.`) }
    } catch (error) {
      return { ...open, error }
    } finally {
      run.open = undefined
      over.abort()
      signal.removeEventListener('abort', cancel)
    }
  },

  /** The program has taken the turn's prompt, so its session knows what was said, now and after a restart. */
  acpHeard(this: Office, agent: LiveAgent): void {
    const { turn } = agent
    if (!turn?.acp || turn.acp.isHeard || this.disposed) return
    const { sessionId } = turn.acp
    turn.acp.isHeard = true
    this.keepTaskSession(turn, sessionId)
    if (!turn.keepSession && !turn.isApart && !agent.isCleared) {
      this.saveAcpSession(agent, turn.cwd, sessionId)
    }
    this.noteTold(agent, sessionId)
    this.countAnswer(turn, '0')
  },

  acpResult(this: Office, agent: LiveAgent, run: AcpRun, { stopReason }: PromptEnd): TurnResult {
    const onlyThought = !run.text.trim() && !run.replied
    if (onlyThought) run.text = run.thought
    const reply = paragraphs(...run.said, this.flushAcpText(agent, onlyThought))
    // It was done just as its turns ran out.
    if (stopReason === 'end_turn' && agent.pendingPark?.reason === 'turns') {
      agent.pendingPark = undefined
      return { ok: true, text: reply }
    }
    agent.abort?.signal.throwIfAborted()
    if (stopReason === 'cancelled') return { ok: false, text: 'Stopped.' }
    const { taskId, calls } = agent.turn ?? {}
    if (stopReason === 'end_turn' && taskId && !run.replied && !calls?.size) {
      // As a success, it would count as a task that is done.
      this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text: EMPTY_ANSWER, endsTurn: true })
      return { ok: false, text: EMPTY_ANSWER }
    }
    if (stopReason === 'end_turn') return { ok: true, text: reply }
    if (!this.acpLimit(agent, this.runtimeOf(agent), reply)) {
      const text = `Turn ended: ${stopReason.replaceAll('_', ' ')}`
      this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text, endsTurn: true })
    }
    return { ok: false, text: reply || `Turn ended: ${stopReason}` }
  },
}

/** A good reply may speak of models too, so only a try counts that failed, or in which nothing at all happened. */
const refusesModel = ({ text, thought }: AcpRun, { end, error, failure = '', madeCall }: Try): boolean => {
  const usedTokens = Object.values(end?.usage ?? {}).some(Boolean)
  const said = madeCall || usedTokens ? [] : [text, thought]
  return modelRefused([...said, failure, end ? '' : failureText(error)].join('\n'))
}

/** What came with the app has no program in the person's terminal. */
const whereToSignIn = (runtime: string): string => {
  const plan = SUBSCRIPTIONS.find(each => each.runtime === runtime)?.plan
  return plan ? `${plan} is signed out. ${SIGN_IN_AGAIN}` : 'Sign in to it in Terminal first.'
}
