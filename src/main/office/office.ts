/**
 * One project's team at work: its agents, their chats and tasks, the board, and everything that runs them. The
 * class holds what all its rooms know, and the order of opening and closing. What an office does is written in the
 * rooms, which reach one another only through the office. docs/office.md says how to add to it.
 */
import { dirname, join } from 'node:path'
import type { AgentConfig } from '../../shared/agents/agents'
import type { Handoff } from '../../shared/agents/handoffs'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Runner } from '../../shared/app/projects'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import type { ChangelogEntry } from '../../shared/board/changelog'
import type { FolderTrust, OfficeEvent } from '../../shared/channels/officeEvents'
import type { ChatMessage } from '../../shared/chat/chat'
import type { Note } from '../../shared/documents/notes'
import type { Sprint } from '../../shared/planning/sprints'
import type { WorkspaceRules } from '../../shared/server/teamServer'
import type { Plans } from '../accounts/plans'
import type { LoadOptions } from '../agents/loadTeam'
import { atLeisure } from '../basics/atLeisure'
import type { AgentBrowser } from '../browser/agentBrowser'
import { CodeNav } from '../code/navigation/codeNav'
import { closeLibrary, type Library, openLibrary } from '../documents/libraries'
import { boardFile } from '../files/project/boardFile'
import { readChangelog } from '../files/project/changelog'
import { readHandoffs } from '../files/project/handoffFiles'
import { MessageLog } from '../files/project/messageLog'
import { readNotes } from '../files/project/noteFiles'
import { sprintList } from '../files/project/sprintsFile'
import { holdPlace } from '../files/projectPlace'
import { dropSave, flushSave, liveFile } from '../files/store'
import { watchWorkspace, type WorkspaceWatch } from '../files/watchWorkspace'
import { keepOwnListsOut } from '../git/excludeList'
import { endAgentProcess } from '../runtimes/agentProcesses'
import type { McpHost } from '../tools/mcpHost'
import { actionsRoom } from './actions'
import { agentsRoom } from './agents'
import type { LiveAgent } from './agents/liveAgent'
import { boardRoom } from './board'
import { Cards } from './board/cards'
import type { TeamSync } from './board/sharing'
import { driveRoom } from './drive'
import { landingRoom } from './landing'
import { furnish, install, type Rooms } from './methods'
import { permissionsRoom } from './permissions'
import { planningRoom } from './planning'
import { autopilotRoom } from './planning/autopilot'
import { promptsRoom } from './prompts'
import { spendRoom } from './spend'
import type { TeamSpend } from './spend/spend'
import { stateRoom } from './state'
import { type ProjectState, readState } from './state/projectState'
import type { Records } from './state/records'
import { stateIn } from './state/renamedFolder'
import { tasksRoom } from './tasks'
import { toolsRoom } from './tools'
import { turnsRoom } from './turns'
import { waitingRoom } from './waiting'

/** What waits for its time: each at most once. */
export type TimerName =
  | `start ${string}`
  | 'plan back'
  | 'limit reset'
  | 'run retry'
  | 'disk'
  | 'landing'
  | 'pull requests'
  | 'sweep'
  | 'first drive'
  | 'drive'
  | 'team push'
  | 'team pump'
  | 'notes'
  | 'git'
  | 'team files'

/** What an office is opened with. */
export type OfficeOptions = {
  readonly projectId: string
  /** As it is on opening. Its checkouts lie under this name. */
  readonly projectName: string
  /** As the person has it at that moment. */
  readonly shownName?: () => string
  readonly folder: string
  /** The project's "state.json". All else that is remembered on this computer lies beside it. */
  readonly stateFile: string
  /**
   * Reads the agents from their files; exactly one of them is the project's lead. What is missing is made, unless
   * `asIs` is asked for, or there are copies.
   */
  readonly loadRoster: (how?: LoadOptions) => readonly AgentConfig[]
  /** Takes everything the office announces, in order. */
  readonly emit: (event: OfficeEvent) => void
  /** The browser that the project's agents share. */
  readonly browser: AgentBrowser
  readonly mcpHost: McpHost
  /** The plans that the person is signed in to. Without them every agent stays on its own runtime. */
  readonly plans?: Plans
  /** What the opening sets off waits for this: the app may have others to open first. */
  readonly settled?: Promise<void>
  /** The other computer that the agents run on at that moment, if any. */
  readonly runner?: () => Runner | undefined
  /** Whether a team shares the project at that moment. */
  readonly isShared?: () => boolean
  /** The folders of the person's other projects at that moment. */
  readonly otherProjects?: () => readonly string[]
  /** Those, and of the projects that aren't in the list any more. */
  readonly knownProjects?: () => readonly string[]
}

const ROOMS = [
  stateRoom,
  boardRoom,
  agentsRoom,
  turnsRoom,
  promptsRoom,
  permissionsRoom,
  tasksRoom,
  waitingRoom,
  spendRoom,
  landingRoom,
  planningRoom,
  autopilotRoom,
  driveRoom,
  toolsRoom,
  actionsRoom,
] as const

// What the rooms give is part of the type by this interface, and of the class by `install` and `furnish`.
export interface Office extends Rooms<typeof ROOMS> {}

export class Office {
  readonly projectId: string
  readonly projectName: string
  /** It changes only as the office closes because the folder was renamed. */
  folder: string
  readonly stateFile: string
  readonly loadRoster: OfficeOptions['loadRoster']
  readonly emit: (event: OfficeEvent) => void
  readonly browser: AgentBrowser
  readonly mcpHost: McpHost
  readonly plans: Plans | undefined
  readonly settled: Promise<void>
  readonly runner: () => Runner | undefined
  readonly isShared: () => boolean
  readonly otherProjects: () => readonly string[]
  readonly knownProjects: () => readonly string[]

  // What is saved

  /** What is remembered on this computer. Whoever changes it calls `persist`. */
  readonly state: ProjectState
  /** What travels with the project's folder. The settings are changed by `setSettings`. */
  settings: ProjectSettings
  readonly board: Cards
  sprints: readonly Sprint[]
  /** The latest change first. */
  notes: readonly Note[]
  handoffs: readonly Handoff[]
  /** Oldest first; entries are only ever added. */
  readonly changelog: ChangelogEntry[]
  /** The agents' whole chats, and what is loaded of each. */
  readonly log: MessageLog
  readonly messages = new Map<string, Records<ChatMessage>>()
  /** Whether an agent's chat goes back further than what is loaded. */
  readonly olderMessages = new Map<string, boolean>()

  // The team

  readonly agents = new Map<string, LiveAgent>()
  /** The project's lead. */
  leadId = ''
  /** The person's name. */
  me = 'me'

  // The team server, while the project syncs with it

  sync: TeamSync | undefined
  readonly sprintSeen = new Map<string, Sprint>()
  /** The members of the project's team. */
  teamPeople: readonly { readonly userId: string; readonly name: string }[] = []

  // The office itself

  /** The project has closed: nothing new starts, and nothing is written any more. */
  disposed = false
  /** No new turn starts, since the app waits to restart. */
  held = false
  /** What the folder brings that doesn't count yet. */
  folderTrust: FolderTrust | undefined
  /** Cancel what waits for its time, by what it is. */
  readonly timers = new Map<TimerName, () => void>()
  readonly codenav = new CodeNav(() => !this.folderTrust)
  private readonly library: Library
  readonly watch: WorkspaceWatch
  private readonly leavePlace: () => void

  constructor(options: OfficeOptions) {
    const { projectId, projectName, folder, stateFile, loadRoster } = options
    this.projectId = projectId
    this.projectName = projectName
    this.folder = folder
    this.stateFile = stateFile
    this.loadRoster = loadRoster
    this.emit = options.emit
    this.browser = options.browser
    this.mcpHost = options.mcpHost
    this.plans = options.plans
    this.settled = options.settled ?? Promise.resolve()
    this.runner = options.runner ?? (() => undefined)
    this.isShared = options.isShared ?? (() => false)
    this.otherProjects = options.otherProjects ?? (() => [])
    this.knownProjects = options.knownProjects ?? this.otherProjects
    furnish(this, ROOMS)
    this.leavePlace = holdPlace(folder, () => this.takeOwnFolder())

    // What is on disk. A file that can't be read counts as empty, and what it holds is kept beside it.
    this.askForTrust()
    const { state, oldChats, ...cutOff } = stateIn(folder, readState(stateFile), this.checkpointDir)
    this.state = state
    const roster = loadRoster({ kept: this.keptTeam() })
    this.me = state.me ?? this.me
    this.log = new MessageLog(join(dirname(stateFile), 'messages'), problem => this.tellProblem(problem))
    this.moveOldChats(oldChats)
    this.settings = this.loadSettings()
    this.board = new Cards(this.readRepairedBoard())
    this.sprints = this.openSprints()
    for (const sprint of this.sprints) this.sprintSeen.set(sprint.id, sprint)
    this.notes = readNotes(folder)
    this.takeUnsaved()
    this.handoffs = readHandoffs(folder)
    this.changelog = [...readChangelog(folder, this.changelogCopy())]

    // The others: the window, the projects that read this one's documents, and whoever changes its files.
    const { shownName = () => projectName } = options
    this.library = {
      projectId: this.projectId,
      name: shownName,
      notes: () => this.notes,
      areTeams: () => this.sync !== undefined && this.isShared(),
    }
    openLibrary(folder, this.library)
    this.watch = watchWorkspace(
      folder,
      changed => this.readChangedFiles(changed),
      () => this.hasFolder(),
    )
    this.soon(() => atLeisure(() => this.learnMyName()))
    if (!state.pushPlaces) this.soon(() => atLeisure(() => this.learnOrigin()))
    this.soon(() => atLeisure(() => keepOwnListsOut(folder)).catch(() => undefined))
    this.soon(() => this.leaveOutUntouched())

    // The team, and what has to be put right before it works.
    this.openTeam(roster, cutOff)
    this.compareWithGoodBoard()
    this.adoptAgentNotes()
    this.migrateReports()
    this.dropUntouchedDraftCards()
    this.settleNeeds()
    this.compact()

    this.goOn(cutOff)
  }

  /** The rules of the project's team. */
  get workspace(): WorkspaceRules | undefined {
    return this.state.teamRules
  }

  /** This month's dollars in the team, as its server gave them last. Its months begin at midnight UTC. */
  get teamSpend(): TeamSpend | undefined {
    const { teamSpend } = this.state
    return teamSpend && new Date().toISOString().startsWith(teamSpend.month) ? teamSpend.spend : undefined
  }

  /** The notes that agents and teammates see: all but the person's scratchpads. */
  get teamNotes(): readonly Note[] {
    return this.notes.filter(({ individual }) => !individual)
  }

  /** The app's folder within the project's. */
  get dataDir(): string {
    return join(this.folder, DATA_FOLDER)
  }

  /** Where files are kept as they were before an agent's turn. */
  get checkpointDir(): string {
    return join(dirname(this.stateFile), 'checkpoints', 'state')
  }

  /** The project closes: nothing new starts, what runs is stopped, and all is written one last time. */
  dispose(): void {
    // While what it changes can still be saved; the files are written below, as everything then is.
    this.stopAll()
    for (const agent of this.agents.values()) this.chargeRest(agent)
    this.persist()
    this.writeDueNotes()
    this.keepCopies()
    this.close()
    this.flushBoard()
    const { stateFile } = this
    for (const file of [stateFile, liveFile(stateFile), this.teamCopy(), this.sprintsCopy()]) flushSave(file)
    this.leavePlace()
  }

  /** The app quits. Turns end without a trace, as after a crash, so that the next start finds them under way. */
  quit(): void {
    this.keepCopies()
    this.disposed = true
  }

  /** What lies in the project's folder alone may be gone from there at the next start. */
  private keepCopies(): void {
    this.keepTexts()
    this.keepLog()
  }

  /**
   * The project's folder was renamed. This office ends as at a quit: what waits for the disk is written there, and turns are
   * cut off, for the next office to take them up. Resolves when none of the agents' programs runs any more.
   */
  async leaveFor(folder: string): Promise<void> {
    const former = this.folder
    this.leavePlace()
    const isDue = [boardFile, sprintList].map(list => {
      list.follow(former, folder)
      return dropSave(list.path(former))
    })
    this.folder = folder
    if (isDue[0]) this.writeBoardSoon()
    if (isDue[1]) this.writeSprintsSoon()
    this.writeDueNotes()
    this.keepLog()
    this.state.inFlight = this.state.inFlight.map(turn => ({ ...turn, wasMoved: true }))
    this.persistNow()
    // What still runs must not go on there beside the next office.
    this.folder = former
    const agents = [...this.agents.values()]
    const programs = agents.map(({ acp, turn }) => ({ acp: acp?.agent, pid: turn?.run?.pid }))
    // The window has begun to show what they say.
    for (const agentId of this.agents.keys()) this.emit({ type: 'delta_clear', agentId })
    this.close()
    for (const agent of agents) agent.abort?.abort()
    await Promise.all(programs.map(({ acp, pid }) => acp?.stop() ?? endAgentProcess(pid)))
  }

  private close(): void {
    this.disposed = true
    this.stopPlanner()
    this.cardPlansEnd.abort()
    void this.codenav.stopAll()
    for (const agent of this.agents.values()) this.stopAcp(agent)
    this.watch.end()
    this.sync?.stop()
    closeLibrary(this.folder, this.library)
    for (const cancel of this.timers.values()) cancel()
  }
}

install(Office, ROOMS)
