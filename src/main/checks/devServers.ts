/** Each project's one dev server. It is replaced, never doubled: the next starts when the last has let go of its port. */
import { endOfText } from '../../shared/basics/cutText'
import { messageOf } from '../../shared/basics/messageOf'
import type { DevStatus } from '../../shared/channels/github'
import { throttled } from '../basics/throttled'
import { isWithin } from '../files/isWithin'
import { endCommand, startCommand, type Command } from '../runtimes/commandGroups'
import { withoutKeys } from '../runtimes/keys'
import { NOT_TRUSTED, programsMayRun } from '../runtimes/ownPrograms'
import { commandShell } from '../runtimes/platform'
import { collectOutput } from '../runtimes/runShell'

type DevRun = { readonly cwd: string; readonly command: string; readonly url: string }

/** The newest server of each project. One that has ended stays for what it printed. */
const servers = new Map<string, DevServer>()

/** The servers of which a process may still run. */
const unended = new Set<DevServer>()

/** Starts a project's dev server in place of the one that runs. `onChange` hears of its start, output and end. */
export const devStart = (projectId: string, run: DevRun, onChange: () => void): DevServer => {
  const server = new DevServer(run, devStop(projectId), onChange)
  servers.set(projectId, server)
  return server
}

/** The project's dev server where that runs in the folder already, or else one that starts there. */
export const devServerIn = (projectId: string, run: DevRun, onChange: () => void): DevServer => {
  const server = servers.get(projectId)
  return server?.running && server.run.cwd === run.cwd ? server : devStart(projectId, run, onChange)
}

/** Completes when the server and all that it started have ended. */
export const devStop = async (projectId: string): Promise<void> => servers.get(projectId)?.stop()

/** Stops the servers that run in a folder or below it, before it goes; true when one did. */
export const devStopIn = async (dir: string): Promise<boolean> => {
  const inside = [...unended].filter(server => isWithin(dir, server.run.cwd))
  const anyRan = inside.some(server => server.running)
  await Promise.all(inside.map(server => server.stop()))
  return anyRan
}

export const stopAllDevServers = (): void => unended.forEach(server => void server.stop())

const LONGEST_LOG = 20_000

export const devStatus = (projectId: string): DevStatus => {
  const server = servers.get(projectId)
  const log = endOfText(server?.log() ?? '', LONGEST_LOG)
  return server?.running ? { running: true, ...server.run, log } : { running: false, log }
}

/** A build prints thousands of lines, and at each change the window asks for the log. */
const CHANGES_EVERY_MS = 100

export class DevServer {
  readonly run: DevRun
  /** Completes when its command has been started, or never will be. */
  readonly started: Promise<void>
  /** True from the moment it is asked for. */
  running = true
  /** Why it serves no longer, as a sentence. A command that ended well may have left a server behind. */
  problem: string | undefined
  readonly #changed: () => void
  #child: Command | undefined
  #printed = (): string => ''
  #stopped: Promise<void> | undefined

  constructor(run: DevRun, placeIsFree: Promise<void>, onChange: () => void) {
    this.run = run
    this.#changed = throttled(CHANGES_EVERY_MS, onChange)
    unended.add(this)
    this.started = placeIsFree
      .then(() => programsMayRun(run.cwd))
      .then(mayRun => (mayRun ? this.#start() : this.#end(NOT_TRUSTED)))
      .catch(error => this.#failedToStart(error))
  }

  log(): string {
    return this.problem ? `${this.#printed().trimEnd()}\n[${this.problem}]`.trimStart() : this.#printed()
  }

  stop(): Promise<void> {
    this.#end('The dev server was stopped.')
    return (this.#stopped ??= this.started
      .then(() => this.#child && endCommand(this.#child))
      .finally(() => unended.delete(this)))
  }

  #start(): void {
    if (!this.running) return
    const env = { ...process.env, FORCE_COLOR: '0', BROWSER: 'none' }
    const child = startCommand(this.run.cwd, commandShell(withoutKeys(this.run.command)), env)
    this.#child = child
    child.on('error', error => this.#failedToStart(error))
    child.once('exit', (code, signal) =>
      this.#end(code === 0 ? undefined : `The dev server ended with ${signal ?? `code ${code}`}.`),
    )
    this.#printed = collectOutput(child)
    for (const stream of [child.stdout, child.stderr]) stream.on('data', this.#changed)
    this.#changed()
  }

  #failedToStart(error: unknown): void {
    this.#end(`The dev server couldn't start: ${messageOf(error)}`)
  }

  #end(problem: string | undefined): void {
    if (!this.running) return
    this.running = false
    this.problem = problem
    this.#changed()
  }
}
