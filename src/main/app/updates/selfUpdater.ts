/** Watches the code that the app was built from, and on the person's word restarts the app into newer code. */
import { setTimeout as pause } from 'node:timers/promises'
import { endOfText } from '../../../shared/basics/cutText'
import { messageOf } from '../../../shared/basics/messageOf'
import type { SelfUpdateState } from '../../../shared/channels/updates'
import type { Office } from '../../office/office'
import { collectOutput } from '../../runtimes/runShell'
import { startCommand } from '../../runtimes/commandGroups'
import type { Environment } from '../../runtimes/installFolders'
import { withoutStartOptions } from '../../runtimes/installFolders'
import type { BuildInfo } from './buildInfo'
import { fingerprint, FULL_SCOPE, MAIN_SCOPE } from './fingerprint'
import { startInstaller, UPDATE_SCRIPT } from './restart'

const CHECK_EVERY_MS = 60_000
const LONGEST_ERROR = 6000

/** The development runner starts an engine again that ends with this. */
const START_AGAIN = 75

type Given = {
  readonly build: BuildInfo
  /** Those that are open now. */
  readonly offices: () => Iterable<Pick<Office, 'holdTurns' | 'idle'>>
  readonly send: (state: SelfUpdateState) => void
  readonly quit: (exitCode: number) => void
  /** Whether a dialog is open that would lose what is typed in it. */
  readonly isHeld: () => Promise<boolean>
  readonly idlePollMs?: number
}

export class SelfUpdater {
  state: SelfUpdateState = { status: 'none' }
  /** No agent starts another turn, in projects that open meanwhile too. */
  holdsTurns = false

  readonly #given: Given
  /** The code as it was built, as the last check found it, and as it was when the person put it off. */
  #built: string | undefined
  #current: string | undefined
  #dismissed: string | undefined
  #checks: NodeJS.Timeout | undefined
  #idlePoll: NodeJS.Timeout | undefined
  #stopped = false

  constructor(given: Given) {
    this.#given = given
  }

  /** Every start builds what changed, so the code as it is now is the build's own. */
  async start(): Promise<void> {
    this.#checks = setInterval(() => void this.check(), CHECK_EVERY_MS).unref()
    await this.check()
  }

  stop(): void {
    this.#stopped = true
    clearInterval(this.#checks)
    clearInterval(this.#idlePoll)
  }

  async check(): Promise<void> {
    const { source, dev } = this.#given.build
    try {
      this.#current = await fingerprint(source, dev ? MAIN_SCOPE : FULL_SCOPE)
    } catch {
      return // Git can't tell just now. The next check may.
    }
    this.#built ??= this.#current
    if (this.state.status !== 'none' && this.state.status !== 'available') return
    const isNew = this.#current !== this.#built && this.#current !== this.#dismissed
    this.set(isNew ? { status: 'available', dev } : { status: 'none' })
  }

  /** Hides the offer, or a failure, until the code changes again. */
  dismiss(): void {
    if (this.state.status !== 'available' && this.state.status !== 'failed') return
    this.#dismissed = this.#current
    this.set({ status: 'none' })
  }

  /** Restarts into the code as it is, at once or when no agent is in a turn. */
  run(when: 'now' | 'idle'): void {
    if (['waiting', 'building', 'restarting'].includes(this.state.status)) return
    if (when === 'now') void this.rebuild(when)
    else this.#onceIdle(() => this.rebuild(when))
  }

  /** Lets no agent start another turn, and goes on once none is in one. */
  #onceIdle(step: () => Promise<void>): void {
    this.holdsTurns = true
    for (const office of this.#given.offices()) office.holdTurns(true)
    this.set({ status: 'waiting' })
    const goOnOnceIdle = (): void => {
      if (![...this.#given.offices()].every(office => office.idle())) return
      clearInterval(this.#idlePoll)
      void step()
    }
    this.#idlePoll = setInterval(goOnOnceIdle, this.#pollMs)
    goOnOnceIdle()
  }

  cancel(): void {
    if (this.state.status !== 'waiting') return
    this.release()
    this.set({ status: 'available', dev: this.#given.build.dev })
  }

  /** Lets the agents go on with what was queued. */
  release(): void {
    clearInterval(this.#idlePoll)
    if (!this.holdsTurns) return
    this.holdsTurns = false
    for (const office of this.#given.offices()) office.holdTurns(false)
  }

  set(state: SelfUpdateState): void {
    this.state = state
    this.#given.send(state)
  }

  async rebuild(when: 'now' | 'idle'): Promise<void> {
    const { build, quit } = this.#given
    if (build.dev) {
      if (process.env.DORVU_DEV_RESTART !== '1') {
        return this.fail('Start the app with “npm run dev” to restart it from here.')
      }
      this.set({ status: 'restarting' })
      return quit(START_AGAIN)
    }
    this.set({ status: 'building' })
    const args = [UPDATE_SCRIPT, '--build']
    const { code, output } = await run(process.execPath, args, build.source, withoutStartOptions(process.env))
    if (this.#stopped) return // The person has closed the app meanwhile.
    if (code !== 0) return this.fail(output.trim() || `The build stopped (exit code ${code}).`)
    await this.#install(when)
  }

  async #install(when: 'now' | 'idle'): Promise<void> {
    if (!(await this.#dialogClosed())) return
    // The agents went on while a dialog was open.
    if (when === 'idle' && !this.holdsTurns) return this.#onceIdle(() => this.#install(when))
    try {
      await startInstaller()
    } catch (error) {
      return this.fail(`Couldn't start the installer: ${messageOf(error)}`)
    }
    this.set({ status: 'restarting' })
    this.#given.quit(0)
  }

  /** The person may have begun to type since they asked for the restart. Gives whether they still want it. */
  async #dialogClosed(): Promise<boolean> {
    let known = this.state
    for (;;) {
      const isHeld = await this.#given.isHeld()
      if (this.#stopped || this.state !== known) return false
      if (!isHeld) return true
      if (known.status !== 'waiting' || !known.forDialog) {
        this.release()
        known = { status: 'waiting', forDialog: true }
        this.set(known)
      }
      await pause(this.#pollMs)
    }
  }

  get #pollMs(): number {
    return this.#given.idlePollMs ?? 1000
  }

  fail(error: string): void {
    this.release()
    this.set({ status: 'failed', error: endOfText(error, LONGEST_ERROR) })
  }
}

const KEPT_OUTPUT = 24_000

type Ended = { readonly code: number; readonly output: string }

/** Runs a program to its end and gives the last of what it printed. */
const run = (program: string, args: readonly string[], folder: string, env: Environment): Promise<Ended> =>
  new Promise(resolve => {
    const child = startCommand(folder, { file: program, args }, env)
    const printed = collectOutput(child)
    child.once('error', ({ message }) => resolve({ code: 1, output: `Couldn't run ${program}: ${message}` }))
    child.once('close', code => resolve({ code: code ?? 1, output: printed().slice(-KEPT_OUTPUT) }))
  })
