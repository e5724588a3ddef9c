/**
 * A computer with the app on it, as far as one project needs it: a real Office on a real folder. It can be quit, killed
 * and opened again. What its agents ask a model is held until the walk goes on with it.
 */
import './standIns'
import { mkdtemp, rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises'
import { loadConnection } from '../../../src/main/accounts/connection'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import { loadTeam } from '../../../src/main/agents/loadTeam'
import { setAppView } from '../../../src/main/basics/appView'
import { AgentBrowser } from '../../../src/main/browser/agentBrowser'
import { flushSaves } from '../../../src/main/files/store'
import { Office, type OfficeOptions } from '../../../src/main/office/office'
import { McpHost } from '../../../src/main/tools/mcpHost'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import type { View } from '../../../src/shared/app/view'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import type { OfficeEvent } from '../../../src/shared/channels/officeEvents'
import { setEnvironment } from '../../kit/cleanup'
import { writeFiles } from '../../kit/project'
import { writeRepository } from '../../kit/repository'
import { clock } from './clock'
import { disk } from './disk'
import { type HeldTurn, model } from './model'
import { programs } from './programs'

/** A Monday morning, later than any file that a walk writes. */
const BEGINNING = '2031-01-06T08:00:00'

type Setup = {
  readonly files: Readonly<Record<string, string>>
  /** The project is a repository, with all of this in its first commit. */
  readonly git?: true
  readonly settings?: Partial<ProjectSettings>
  readonly view?: View
  readonly options?: Partial<OfficeOptions>
  /** Where an app before this one kept all that it had: it starts again there. */
  readonly root?: string
  /** Has the project's folder ready before the app opens it. */
  readonly prepare?: (folder: string) => unknown
  /** What a test of this walk puts in the place of an office's own methods, each time that one opens. */
  readonly furnish?: (office: Office) => void
}

export class Computer {
  readonly folder: string
  readonly root: string
  readonly #setup: Setup
  #office: Office | undefined
  /** Everything that the app announced, over all its starts. */
  readonly events: OfficeEvent[] = []
  /** The project's checks under way: each ends one of them, well or not. */
  readonly checks = new Set<(ok: boolean) => void>()

  /** Starts the app on a new project, and the walk's time with it. */
  static async start(setup: Setup): Promise<Computer> {
    const root = setup.root ?? (await mkdtemp(join(tmpdir(), 'walk-')))
    clock.start(BEGINNING)
    model.start()
    disk.setFull(false)
    disk.setAway()
    setAppView(setup.view ?? 'developer')
    setDevFlags({ unlimitedUsage: false })
    const folder = join(root, 'project')
    if (!setup.root) await writeFiles(folder, setup.files)
    if (setup.git && !setup.root) writeRepository(folder, setup.files)
    await setup.prepare?.(folder)
    const computer = new Computer(root, folder, setup)
    await computer.open()
    if (setup.settings) computer.set(setup.settings)
    // A kill loses nothing that was there before the walk.
    flushSaves()
    return computer
  }

  private constructor(root: string, folder: string, setup: Setup) {
    this.root = root
    this.folder = folder
    this.#setup = setup
  }

  /** The project's office. Whoever isn't sure that the app is open asks `isOpen` first. */
  get office(): Office {
    if (!this.#office) throw new Error('The app is closed.')
    return this.#office
  }

  get isOpen(): boolean {
    return this.#office !== undefined
  }

  /** The turns under way, oldest first. */
  get turns(): readonly HeldTurn[] {
    return [...model.turns]
  }

  async open(): Promise<void> {
    const { folder, events } = this
    const office = new Office({
      projectId: 'project',
      projectName: 'Project',
      folder,
      stateFile: join(this.root, 'app', 'state.json'),
      loadRoster: how => loadTeam(folder, 'Project', how).agents,
      emit: event => void events.push(event),
      browser: new AgentBrowser(() => undefined),
      mcpHost: new McpHost(),
      ...this.#setup.options,
    })
    this.#office = office
    const runTurn = office.runTurn.bind(office)
    office.runTurn = (agent, prompt, item) => {
      const task = office.taskById(item.taskId)
      const card = office.cardForTask(item.taskId) ?? office.board.get(item.reviewCardId)
      const { id: agentId, name } = agent.info
      return model.runAs({ agentId, name, item, task, card }, () => runTurn(agent, prompt, item))
    }
    office.checkShell = (_folder, _command, _limit, signal) =>
      new Promise(resolve => {
        const end = (ok: boolean): void => {
          this.checks.delete(end)
          resolve({ ok, output: ok ? 'All is well.' : 'make: *** [all] Error 1' })
        }
        this.checks.add(end)
        signal?.addEventListener('abort', () => end(false))
      })
    this.#setup.furnish?.(office)
    office.startDrive()
    await this.settle()
  }

  /** The person quits the app. */
  async quit(): Promise<void> {
    const { office } = this
    // As the app does: turns end because of it, and leave no trace.
    flushSaves()
    office.quit()
    for (const turn of this.turns) turn.kill('asked to end')
    await this.settle()
    this.#end(office)
  }

  /** The app is killed, or the power goes: what waited for the disk is lost. */
  async kill(): Promise<void> {
    const { office } = this
    disk.lose(flushSaves)
    office.disposed = true
    for (const turn of this.turns) turn.kill()
    await this.settle()
    this.#end(office)
  }

  #end(office: Office): void {
    this.#office = undefined
    this.checks.clear()
    clock.forget()
    disk.lose(() => office.dispose())
  }

  /** The walk is over. */
  async close(): Promise<void> {
    if (this.isOpen) await this.kill()
    clock.stop()
    disk.setFull(false)
    disk.setAway()
    await rm(this.root, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  }

  // What the person does

  set(settings: Partial<ProjectSettings>): void {
    this.office.setSettings({ ...this.office.settings, ...settings })
  }

  async act(action: OfficeAction): Promise<void> {
    this.office.act(action)
    await this.settle()
  }

  async pass(ms: number): Promise<void> {
    await clock.pass(ms, () => this.settle())
  }

  /** Waits until everything stands still but for the held turns. */
  async settle(): Promise<void> {
    const since = performance.now()
    for (let still = 0; still < 3;) {
      // Programs get on faster when nobody asks all the time whether they are done.
      await (programs.running ? wait(2) : nextRound())
      const mover = this.#mover()
      still = mover ? 0 : still + 1
      if (mover && performance.now() - since > LONGEST_MS) throw new Error(`It never stands still: ${mover}`)
    }
  }

  /** What is still moving, if anything. */
  #mover(): string | undefined {
    if (process.getActiveResourcesInfo().some(name => name.startsWith('FSReq'))) return 'the disk'
    if (programs.running || countPrograms() > others) return 'a program'
    if (model.answering) return 'a question to a model'
    const office = this.#office
    if (!office || office.disposed) return undefined
    if (office.due.size) return [...office.due].join()
    if (office.preparing.size) return 'a task is made ready'
    if (office.landing.size + office.reviewStarts.size) return 'a landing or a review'
    const held = new Set([
      ...this.turns.map(({ call }) => call.asker?.agentId),
      ...[...office.checking.keys()].map(taskId => office.taskById(taskId)?.agentId),
    ])
    const moving = [...office.agents.values()].find(({ running, info }) => running && !held.has(info.id))
    return moving && `${moving.info.name}: ${JSON.stringify(moving.queue)}`
  }
}

/** A first turn loads packages, and a landing starts many programs, which takes a while on a busy computer. */
const LONGEST_MS = 300_000

const countPrograms = (): number =>
  process.getActiveResourcesInfo().filter(name => name === 'ProcessWrap').length

/** The programs that earlier test files keep running in this process, such as a browser. */
let others = 0

/** Without a name, git would be asked for one before each turn. Each object stays in a file of its own. */
const GIT_CONFIG = `[user]
	name = Robin Tester
	email = robin@example.com
[gc]
	auto = 0
[maintenance]
	auto = false
[transfer]
	unpackLimit = 10000
`

/** The engine takes a key, which nobody uses. */
export const connect = async (): Promise<void> => {
  others = countPrograms()
  setEnvironment({ ANTHROPIC_API_KEY: 'sk-nobody', TZ: 'Europe/Berlin' })
  await writeFiles(homedir(), { '.gitconfig': GIT_CONFIG })
  await loadConnection()
}
