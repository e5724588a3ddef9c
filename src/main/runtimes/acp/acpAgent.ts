/** The client of one running program that speaks the Agent Client Protocol. It serves any number of sessions. */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { appendFileSync } from 'node:fs'
import { fieldsOf } from '../../../shared/basics/shapes'
import { endWithCommands, startAgentProcess, watchCommands } from '../agentProcesses'
import type { Environment } from '../installFolders'
import { JsonRpcPeer, type RpcCall } from '../jsonRpc'
import { endGroup, programCommand } from '../platform'
import {
  type AcpServer,
  allChoices,
  type Choice,
  type Choices,
  entriesOf,
  type PermissionOption,
  permissionOptions,
  type PromptEnd,
  promptEnd,
  textOf,
} from './protocol'

type Fields = Readonly<Record<string, unknown>>

const MOST_COMPLAINTS = 4000
const MOST_TRACED = 2000
/** How long the last words of a program that has ended may take through pipes which its children hold open. */
const LAST_WORDS_MS = 300

export class AcpAgent {
  /** What the program said of itself when it was greeted. */
  capabilities: Fields = {}
  authMethods: readonly { readonly id: string }[] = []

  onUpdate: (sessionId: string, update: Fields) => void = () => undefined
  /** Gives the id of an option; nothing cancels the request. */
  onPermission: (
    sessionId: string,
    toolCall: Fields,
    options: readonly PermissionOption[],
  ) => Promise<string | undefined> = async () => undefined

  readonly name: string
  readonly #child: ChildProcessWithoutNullStreams
  readonly #peer: JsonRpcPeer
  #complaints = ''
  #wasPrompted = false
  #ending: Promise<void> | undefined

  /** Starts the program. `env` is laid over the engine's own, and takes out what it has as undefined. */
  constructor(name: string, bin: string, args: readonly string[], cwd: string, env: Environment = {}) {
    this.name = name
    const child = startAgentProcess(programCommand(bin, args), { cwd, env: { ...process.env, ...env } }, () =>
      this.stop(),
    )
    this.#child = child
    this.#peer = new JsonRpcPeer(child, {
      onCall: call => this.#onMessage(call),
      whenClosed: `${name} isn't running`,
      trace: (direction, line) => this.#trace(direction, line),
    })
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#trace('!', text)
      this.#complaints = (this.#complaints + text).slice(-MOST_COMPLAINTS)
    })
    const exited = (): void => this.#die(child.exitCode === null ? '' : `exit code ${child.exitCode}`)
    const soon = (end: () => void): void => void setTimeout(end, LAST_WORDS_MS).unref()
    child.on('error', ({ message }) => this.#die(message))
    child.on('close', exited).on('exit', () => soon(exited))
    // Mostly the program is ending, and its exit tells more than a broken pipe does.
    child.stdin.on('error', ({ message }) => soon(() => this.#die(message)))
  }

  /** It has ended, for good. */
  get dead(): boolean {
    return this.#peer.isClosed || this.#child.exitCode !== null || this.#child.signalCode !== null
  }

  get canLoadSessions(): boolean {
    return this.capabilities.loadSession === true
  }

  /** Waits without a time limit; `stop` ends the wait. */
  request(method: string, params: unknown): Promise<unknown> {
    return this.#peer.request(method, params)
  }

  async initialize(): Promise<Fields> {
    const answer = fieldsOf(
      await this.request('initialize', {
        protocolVersion: 1,
        clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
        clientInfo: { name: 'app', version: '1.0.0' },
      }),
    )
    this.capabilities = fieldsOf(answer.agentCapabilities)
    this.authMethods = entriesOf(answer.authMethods).map(({ id }) => ({ id: textOf(id) ?? '' }))
    return answer
  }

  async newSession(
    cwd: string,
    servers: readonly AcpServer[],
  ): Promise<Choices & { readonly sessionId: string }> {
    const answer = await this.request('session/new', { cwd, mcpServers: this.#mcp(servers) })
    const sessionId = textOf(fieldsOf(answer).sessionId)
    if (!sessionId) throw new Error(`${this.name} didn't open a session.`)
    return { sessionId, ...allChoices(answer) }
  }

  /** The program may send all that was said in the session once more before it answers. */
  async loadSession(sessionId: string, cwd: string, servers: readonly AcpServer[]): Promise<Choices> {
    if (!this.canLoadSessions) throw new Error("This agent can't resume sessions.")
    return allChoices(await this.request('session/load', { sessionId, cwd, mcpServers: this.#mcp(servers) }))
  }

  /** Gives what the program says it offers after the choice: another model may have other efforts. */
  async choose(sessionId: string, { via, configId }: Choice, value: string): Promise<Choices> {
    const [method, params] =
      via === 'config'
        ? ['session/set_config_option', { configId, type: 'id', value }]
        : via === 'models'
          ? ['session/set_model', { modelId: value }]
          : ['session/set_mode', { modeId: value }]
    return allChoices(await this.request(method, { sessionId, ...params }))
  }

  /** Is answered when the turn ends. */
  async prompt(sessionId: string, text: string): Promise<PromptEnd> {
    this.#wasPrompted = true
    return promptEnd(await this.request('session/prompt', { sessionId, prompt: [{ type: 'text', text }] }))
  }

  cancel(sessionId: string): void {
    this.#peer.notify('session/cancel', { sessionId })
  }

  /** Fails all that waits at once. Completes when the program, and what it started, has ended. */
  stop(): Promise<void> {
    return (this.#ending ??= this.#end())
  }

  async #end(): Promise<void> {
    this.#die('')
    // What a program started for a sign-in may be the person's browser.
    await (this.#wasPrompted ? endWithCommands(this.#child) : endGroup(this.#child))
    this.#child.stdin.end()
  }

  #mcp(servers: readonly AcpServer[]): readonly object[] {
    const speaksHttp = fieldsOf(this.capabilities.mcpCapabilities).http === true
    return servers.map(({ name, http, stdio }) =>
      speaksHttp && http ? { type: 'http', name, url: http, headers: [] } : { name, ...stdio },
    )
  }

  #onMessage({ method, params, id }: RpcCall): void {
    const { sessionId, update, toolCall, options } = fieldsOf(params)
    const session = textOf(sessionId) ?? ''
    if (method === 'session/update') {
      if (textOf(fieldsOf(update).toolCallId)) watchCommands(this.#child)
      return this.onUpdate(session, fieldsOf(update))
    }
    if (id === undefined) return
    if (method !== 'session/request_permission') return this.#peer.refuse(id, `Not supported: ${method}`)
    const choose = async (): Promise<string | undefined> =>
      this.onPermission(session, fieldsOf(toolCall), permissionOptions(options))
    void choose()
      .catch(() => undefined) // What can't be judged isn't allowed.
      .then(optionId => {
        const outcome = optionId === undefined ? { outcome: 'cancelled' } : { outcome: 'selected', optionId }
        this.#peer.answer(id, { outcome })
        watchCommands(this.#child)
      })
  }

  #die(reason: string): void {
    if (this.#peer.isClosed) return
    const lastWords = this.#complaints.trim().split('\n').slice(-5).join('\n')
    this.#peer.close(
      new Error(`${this.name} stopped${reason && `: ${reason}`}${lastWords && `\n${lastWords}`}`),
    )
  }

  #trace(direction: string, text: string): void {
    const file = process.env.ACP_LOG
    if (!file) return
    try {
      const line = [new Date().toISOString(), this.name, direction, text.slice(0, MOST_TRACED)].join(' ')
      appendFileSync(file, `${line}\n`, { mode: 0o600 })
    } catch {
      // The trace is only for developers.
    }
  }
}
