/** One run of Claude Code: how it hears what the person adds, how it is stopped, and when it is over. */
import { setTimeout as pause } from 'node:timers/promises'
import type {
  Options,
  Query,
  SDKBackgroundTasksChangedMessage,
  SDKControlGetUsageResponse,
  SDKControlInterruptResponse,
  SDKMessage,
  SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk'
import { MINUTE } from '../../../../shared/basics/durations'
import { isText } from '../../../../shared/basics/shapes'
import { after } from '../../../basics/timers'
import { startClaudeCode } from '../../../runtimes/agentProcesses'
import { agentSdk } from '../../../runtimes/agentSdk'
import type { TurnInput } from './turnInput'

declare module '@anthropic-ai/claude-agent-sdk' {
  interface Query {
    // The SDK has this without declaring it.
    interrupt(options: { readonly cancelQueued: true }): Promise<SDKControlInterruptResponse | undefined>
  }
}

/** How long a stopped run has to end by itself and to say what it cost. */
const STOP_MS = 2000

/**
 * How long a run that has replied waits without a sign of life for commands in the background. One that isn't finished waits
 * on, and its agent looks at them: only that can tell a silent training from a server.
 */
export const backgroundWait = { ms: 10 * MINUTE }

const STILL_RUNS =
  'What you started in the background still runs. See whether it gets on. If it does, say so in a few words, and your turn waits on. If it hangs, or is a server that you only forgot, end it and go on with the card.'

/** How long Claude Code has to go on with what the last command in the background brought. It says first that none runs. */
const FOLLOW_UP_MS = 2000

const MOST_COMPLAINTS = 2000
/** How long a run that failed is waited for to say why. What it started may keep its output open. */
const LAST_WORDS_MS = 2000

type StartQuery = (start: { prompt: AsyncIterable<SDKUserMessage>; options: Options }) => Query

/** Something that runs in the background, and the tool call that started it. */
export type BackgroundWork = { readonly description: string; readonly callId: string | undefined }

export class ClaudeRun implements AsyncIterable<SDKMessage> {
  /** Answers questions about the session, and takes changes of it. */
  readonly session: Query
  readonly #input: TurnInput
  readonly #signal: AbortSignal
  readonly #kill = new AbortController()
  /** What Claude Code printed for developers. When it doesn't start, the reason stands there. */
  #complaints = ''
  #cancelTimer = (): void => undefined
  #isStopping = false
  #pid: number | undefined
  /** Resolves when it has ended and all that it printed has come. */
  #closed: Promise<unknown> | undefined
  #hasReplied = false
  #tasks: SDKBackgroundTasksChangedMessage['tasks'] = []
  /** The call that started each command or helper, by Claude Code's id for that. */
  readonly #calls = new Map<string, string | undefined>()
  #cancelHurry: (() => void) | undefined
  #abandoned: readonly BackgroundWork[] = []
  /** It works on a card that its agent hasn't called done. */
  isUnfinished = false
  /** How often its agent was told to look at what still runs. */
  #looks = 0
  #cutOff: readonly BackgroundWork[] = []
  #totals: SDKControlGetUsageResponse['session'] | undefined

  /** Starts Claude Code on what there is to read in the input. The signal stops it and all that it started. */
  static async start(
    input: TurnInput,
    options: Options,
    signal: AbortSignal,
    spawn = startClaudeCode,
  ): Promise<ClaudeRun> {
    const { query } = await agentSdk()
    signal.throwIfAborted()
    return new ClaudeRun(query, input, options, signal, spawn)
  }

  private constructor(
    query: StartQuery,
    input: TurnInput,
    options: Options,
    signal: AbortSignal,
    spawn: typeof startClaudeCode,
  ) {
    this.#input = input
    this.#signal = signal
    const spawnClaudeCodeProcess: Options['spawnClaudeCodeProcess'] = start => {
      const child = spawn(start, text => {
        this.#complaints = (this.#complaints + text).slice(-MOST_COMPLAINTS)
      })
      this.#pid = child.pid
      this.#closed = new Promise(resolve => child.once('close', resolve))
      return child
    }
    this.session = query({
      prompt: input,
      options: { spawnClaudeCodeProcess, ...options, abortController: this.#kill },
    })
  }

  /** The process on this computer, once it runs. */
  get pid(): number | undefined {
    return this.#pid
  }

  /** What the run stays open for, now that it has replied. */
  get awaited(): readonly BackgroundWork[] {
    return this.#hasReplied && !this.#isStopping ? this.running : []
  }

  /** What runs in the background at this moment. */
  get running(): readonly BackgroundWork[] {
    return this.#tasks.map(({ task_id, description }) => ({ description, callId: this.#calls.get(task_id) }))
  }

  /** Whether what a tool call started runs in the background, though the call has come back. */
  runsOn(callId: string): boolean {
    return this.#tasks.some(({ task_id }) => this.#calls.get(task_id) === callId)
  }

  /** What it waited for in vain, and ended. */
  get abandoned(): readonly BackgroundWork[] {
    return this.#abandoned
  }

  /** What it still waited for when somebody stopped it. */
  get cutOff(): readonly BackgroundWork[] {
    return this.#cutOff
  }

  /** What its session has used in all, where it was stopped after its last result and no other came. */
  get totals(): SDKControlGetUsageResponse['session'] | undefined {
    return this.#totals
  }

  /** Gives a wait that is under way at most this much longer, whatever signs of life there are. */
  hurry(ms: number): void {
    if (this.awaited.length) this.#cancelHurry ??= after(ms, () => this.#abandon(), { keepAlive: false })
  }

  /**
   * Everything that Claude Code says. It may go on after its reply: with a message that came late, or when a command
   * in the background has ended.
   */
  async *[Symbol.asyncIterator](): AsyncGenerator<SDKMessage, void> {
    const stop = (): void => {
      this.#cutOff = this.awaited
      void this.#stop()
    }
    this.#signal.addEventListener('abort', stop, { once: true })
    let hasResult = false
    try {
      for await (const message of this.session) {
        this.#noteRead(message)
        if (!hasResult && isOldNews(message)) continue
        hasResult ||= message.type === 'result'
        this.#noteWait(message)
        yield message
        if (this.#isStopping) continue
        this.#cancelTimer()
        if (this.awaited.length) this.#waitOn()
        else if (message.type === 'result') this.#input.close()
        else if (this.#hasReplied) this.#setTimer(FOLLOW_UP_MS, () => this.#input.close())
      }
    } catch (error) {
      throw await this.#explained(error)
    } finally {
      this.#cancelTimer()
      this.#cancelHurry?.()
      this.#signal.removeEventListener('abort', stop)
      this.#input.close()
    }
  }

  /**
   * Has Claude Code stop at once and drop what it hasn't read. Killed right away, it would work on until its end and
   * never say what it had cost.
   */
  async #stop(): Promise<void> {
    const onlyWaits = this.awaited.length > 0
    this.#isStopping = true
    this.#setTimer(STOP_MS, () => this.#kill.abort())
    this.#input.stop()
    const receipt = await this.session.interrupt({ cancelQueued: true }).catch(() => undefined)
    for (const uuid of receipt?.cancelled ?? []) this.#input.mark(uuid, false)
    // Helpers may have worked on after the reply, and only a result tells what they cost.
    if (onlyWaits) {
      const usage = this.session.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET({
        skipBehaviors: true,
      })
      this.#totals = (await usage.catch(() => undefined))?.session
    }
    this.#input.close()
  }

  #waitOn(): void {
    if (!this.isUnfinished) return this.#setTimer(backgroundWait.ms, () => this.#abandon())
    this.#setTimer(backgroundWait.ms * 2 ** this.#looks, () => {
      this.#looks++
      this.#input.remind(STILL_RUNS)
    })
  }

  #abandon(): void {
    if (!this.awaited.length) return
    this.#abandoned = this.awaited
    void this.#stop()
  }

  #noteWait(message: SDKMessage): void {
    if (message.type === 'result') this.#hasReplied = true
    if (message.type !== 'system') return
    if (message.subtype === 'init') {
      // It works again: on a message that came late, or on what a command in the background brought.
      this.#hasReplied = false
      this.#cancelHurry?.()
      this.#cancelHurry = undefined
    }
    if (message.subtype === 'task_started') this.#calls.set(message.task_id, message.tool_use_id)
    if (message.subtype === 'background_tasks_changed')
      this.#tasks = message.tasks.filter(({ ambient }) => !ambient)
  }

  #setTimer(ms: number, callback: () => void): void {
    this.#cancelTimer()
    this.#cancelTimer = after(ms, callback, { keepAlive: false })
  }

  /** Claude Code tells when it reads a message, though the SDK doesn't declare that. */
  #noteRead(message: object): void {
    if (!('state' in message) || message.state !== 'started' || !('command_uuid' in message)) return
    if (isText(message.command_uuid)) this.#input.mark(message.command_uuid, true)
  }

  /** An error that names only an exit code, with the reason, which may come after the end. */
  async #explained(failure: unknown): Promise<unknown> {
    if (!(failure instanceof Error && failure.message.includes('exited with code'))) return failure
    await Promise.race([this.#closed, pause(LAST_WORDS_MS, undefined, { ref: false })])
    const reason = this.#complaints.trim().split('\n').at(-1)
    return reason ? new Error(`Claude Code ended: ${reason}`, { cause: failure }) : failure
  }
}

/** A session that goes on first reports, as a result of its own, which command ended with its last run. That is no reply. */
const isOldNews = (message: SDKMessage): boolean =>
  message.type === 'result' && message.num_turns === 0 && message.origin?.kind === 'task-notification'
