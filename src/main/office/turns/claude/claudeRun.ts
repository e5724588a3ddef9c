/** One run of Claude Code: how it hears what the person adds, how it is stopped, and when it is over. */
import type {
  Options,
  Query,
  SDKControlInterruptResponse,
  SDKMessage,
  SDKUserMessage,
} from '@anthropic-ai/claude-agent-sdk'
import { isText } from '../../../../shared/basics/shapes'
import { after } from '../../../basics/timers'
import { startClaudeCode } from '../../../runtimes/agentProcesses'
import type { TurnInput } from './turnInput'

declare module '@anthropic-ai/claude-agent-sdk' {
  interface Query {
    // The SDK takes this without declaring it.
    interrupt(options: { readonly cancelQueued: true }): Promise<SDKControlInterruptResponse | undefined>
  }
}

/** How long a stopped run has to end by itself and to say what it cost. */
const STOP_MS = 2000

/** How long a run that has replied waits, without a sign of life, for commands in the background. */
const BACKGROUND_MS = 600_000

const MOST_COMPLAINTS = 2000

type StartQuery = (start: { prompt: AsyncIterable<SDKUserMessage>; options: Options }) => Query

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

  /** Starts Claude Code on what there is to read in the input. The signal stops it and all that it started. */
  static async start(input: TurnInput, options: Options, signal: AbortSignal): Promise<ClaudeRun> {
    // The SDK takes a while to load, which the app's start is spared.
    const { query } = await import('@anthropic-ai/claude-agent-sdk')
    signal.throwIfAborted()
    return new ClaudeRun(query, input, options, signal)
  }

  private constructor(query: StartQuery, input: TurnInput, options: Options, signal: AbortSignal) {
    this.#input = input
    this.#signal = signal
    const spawnClaudeCodeProcess: Options['spawnClaudeCodeProcess'] = start => {
      const child = startClaudeCode(start, text => {
        this.#complaints = (this.#complaints + text).slice(-MOST_COMPLAINTS)
      })
      this.#pid = child.pid
      return child
    }
    this.session = query({
      prompt: input,
      options: { spawnClaudeCodeProcess, ...options, abortController: this.#kill },
    })
  }

  /** The program's process, once it runs on this computer. */
  get pid(): number | undefined {
    return this.#pid
  }

  /**
   * Everything that Claude Code says. It may go on after its reply: with a message that came late, or when a command
   * in the background has ended.
   */
  async *[Symbol.asyncIterator](): AsyncGenerator<SDKMessage, void> {
    const stop = (): void => void this.#stop()
    this.#signal.addEventListener('abort', stop, { once: true })
    let hasReplied = false
    let isWaiting = false
    try {
      for await (const message of this.session) {
        this.#noteRead(message)
        if (message.type === 'result') hasReplied = true
        if (message.type === 'system') {
          // It works again: on a message that came late, or on what a command in the background brought.
          if (message.subtype === 'init') hasReplied = false
          if (message.subtype === 'background_tasks_changed') {
            isWaiting = message.tasks.some(({ ambient }) => !ambient)
          }
        }
        yield message
        if (this.#isStopping) continue
        this.#cancelTimer()
        if (hasReplied && isWaiting) this.#setTimer(BACKGROUND_MS, stop)
        else if (hasReplied) this.#input.close()
      }
    } catch (error) {
      throw this.#explained(error)
    } finally {
      this.#cancelTimer()
      this.#signal.removeEventListener('abort', stop)
      this.#input.close()
    }
  }

  /**
   * Has Claude Code stop at once and drop what it hasn't read. Killed right away, it would work on until its end and
   * never say what it had cost.
   */
  async #stop(): Promise<void> {
    this.#isStopping = true
    this.#setTimer(STOP_MS, () => this.#kill.abort())
    this.#input.stop()
    const receipt = await this.session.interrupt({ cancelQueued: true }).catch(() => undefined)
    for (const uuid of receipt?.cancelled ?? []) this.#input.mark(uuid, false)
    this.#input.close()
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

  /** An error that names only an exit code, with the reason. */
  #explained(error: unknown): unknown {
    const reason = this.#complaints.trim().split('\n').at(-1)
    const isBare = error instanceof Error && error.message.includes('exited with code')
    return isBare && reason ? new Error(`Claude Code ended: ${reason}`, { cause: error }) : error
  }
}
