/** The client of one `codex app-server`, which knows the person's ChatGPT account. It serves one probe or sign-in. */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { fieldsOf } from '../../../shared/basics/shapes'
import { homeFolder } from '../../../shell/folders'
import { startAgentProcess } from '../agentProcesses'
import type { Environment } from '../installFolders'
import { JsonRpcPeer } from '../jsonRpc'
import { endGroup, programCommand } from '../platform'

type Fields = Readonly<Record<string, unknown>>

export class CodexAppServer {
  /** Completes when the program has ended, was told to, or never started. */
  readonly ended: Promise<void>

  readonly #child: ChildProcessWithoutNullStreams
  readonly #peer: JsonRpcPeer
  readonly #handlers = new Map<string, (params: Fields) => void>()
  #end = (): void => undefined

  /** Starts the program. */
  constructor(program: string, env: Environment) {
    this.ended = new Promise(resolve => {
      this.#end = resolve
    })
    const child = startAgentProcess(programCommand(program, ['app-server']), { cwd: homeFolder(), env })
    this.#child = child
    this.#peer = new JsonRpcPeer(child, {
      whenClosed: "Codex isn't running.",
      onCall: ({ method, params, id }) => {
        if (id === undefined) this.#handlers.get(method)?.(fieldsOf(params))
        else this.#peer.refuse(id, 'Not supported')
      },
    })
    child.stderr.resume()
    child.stdin.on('error', () => undefined) // Its exit says more.
    child.on('error', error => this.#close(error)).on('exit', () => this.#close())
  }

  /** Waits without a time limit; `stop` ends the wait. */
  async request(method: string, params: object | null): Promise<Fields> {
    return fieldsOf(await this.#peer.request(method, params))
  }

  /** Hears one kind of notification, in place of whoever heard it before. */
  on(method: string, handler: (params: Fields) => void): void {
    this.#handlers.set(method, handler)
  }

  async initialize(): Promise<void> {
    await this.request('initialize', {
      clientInfo: { name: 'app', title: 'app', version: '1.0.0' },
      capabilities: { experimentalApi: true },
    })
    this.#peer.notify('initialized')
  }

  /** Fails all that waits at once. Completes when the program has ended. */
  async stop(): Promise<void> {
    this.#close()
    await endGroup(this.#child)
  }

  #close(failure = new Error('Codex stopped.')): void {
    this.#peer.close(failure)
    this.#end()
  }
}
