/**
 * One project's team at work: its agents, their chats and tasks, the board, and everything that runs them. The
 * class holds what an office knows; what it does is written in groups of methods, one file per concern, which
 * reach one another only through the office. docs/office.md says how to add to it.
 */
import { dirname, join } from 'node:path'
import type { ModelFamily } from '../../shared/accounts/ladder'
import type { AgentConfig } from '../../shared/agents/agents'
import type { Handoff } from '../../shared/agents/handoffs'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Runner } from '../../shared/app/projects'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { ChangelogEntry } from '../../shared/board/changelog'
import type { BriefSections } from '../../shared/board/jobs'
import type { FolderTrust, OfficeEvent } from '../../shared/channels/officeEvents'
import type { ChatMessage } from '../../shared/chat/chat'
import type { Note } from '../../shared/documents/notes'
import type { Sprint } from '../../shared/planning/sprints'
import type { WorkspaceRules } from '../../shared/server/teamServer'
import type { Plans } from '../accounts/plans'
import { closeLibrary, type Library, openLibrary } from '../documents/libraries'
import { readChangelog } from '../files/changelog'
import { MessageLog } from '../files/messageLog'
import { readNotes } from '../files/noteFiles'
import { readSettings } from '../files/projectSettings'
import { readSprints } from '../files/sprintsFile'
import { flushSave, liveFile } from '../files/store'
import { watchWorkspace } from '../files/watchWorkspace'
import { runShell } from '../runtimes/runShell'
import type { McpHost } from '../tools/mcpHost'
import { actionsMethods } from './actions'
import { leadsMethods } from './agents/leads'
import type { LiveAgent, QueueItem, TurnResult } from './agents/liveAgent'
import { teamMethods } from './agents/team'
import { boardMethods } from './board/board'
import { cardMethods } from './board/cardChanges'
import { Cards } from './board/cards'
import { notesMethods } from './board/notes'
import { sharingMethods, type TeamSync } from './board/sharing'
import { tidyNotesMethods } from './board/tidyNotes'
import { taskFolderMethods } from './landing/taskFolder'
import { install, type Methods } from './methods'
import {
  type AgentBrowser,
  askAreaNote,
  askDecide,
  askSplit,
  CodeNav,
  pendingMethods,
  readHandoffs,
} from './pending'
import { permissionsMethods, type PendingPermission } from './permissions/permissions'
import { sitesMethods } from './permissions/sites'
import { stepJudgementMethods } from './permissions/stepJudgement'
import { claimsMethods } from './planning/claims'
import { revisionsMethods } from './planning/revisions'
import { promptsMethods } from './prompts/prompts'
import { turnContextMethods } from './prompts/turnContext'
import { escalationMethods } from './spend/escalation'
import { outcomeLinesMethods } from './spend/outcomeLines'
import { spendMethods, type TeamSpend } from './spend/spend'
import { usageLimitsMethods } from './spend/usageLimits'
import { chatMethods } from './state/chat'
import { lookupMethods } from './state/lookups'
import { openingMethods } from './state/opening'
import { type ProjectState, readState } from './state/projectState'
import type { Records } from './state/records'
import { savingMethods } from './state/saving'
import { settingsMethods } from './state/settings'
import { snapshotMethods } from './state/snapshot'
import { undoMethods } from './state/undo'
import { WrittenFields } from './state/writtenFields'
import { cardBriefsMethods } from './tasks/cardBriefs'
import { cardRunsMethods } from './tasks/cardRuns'
import { draftsMethods } from './tasks/drafts'
import { finishingMethods } from './tasks/finishing'
import { followUpWorkMethods } from './tasks/followUpWork'
import { startButtonMethods } from './tasks/startButton'
import { startingMethods } from './tasks/starting'
import { taskMessagesMethods } from './tasks/taskMessages'
import { taskReportsMethods } from './tasks/taskReports'
import { tasksMethods } from './tasks/tasks'
import { workChecksMethods } from './tasks/workChecks'
import { toolServersMethods } from './tools/toolServers'
import { turnsMethods } from './turns'
import { askEditJudge, askEnding, askHaiku, askOr, askStatus } from './turns/oneShotCalls'
import { queueControlMethods } from './turns/queueControl'
import { agentAsksMethods } from './waiting/agentAsks'
import { answersMethods } from './waiting/answers'
import { blockersMethods } from './waiting/blockers'
import { loopsMethods, type SeenCalls } from './waiting/loops'
import { needsMethods } from './waiting/needs'
import { parksMethods } from './waiting/parks'
import { turnBlocksMethods } from './waiting/turnBlocks'
import { waitRequestsMethods } from './waiting/waitRequests'
import { waitsMethods } from './waiting/waits'

/** What waits for its time: each at most once. */
export type TimerName = 'plan back' | 'limit reset' | 'landing' | 'first drive' | 'drive' | 'team push'

/** What an office is opened with. */
export type OfficeOptions = {
  readonly projectId: string
  readonly projectName: string
  readonly folder: string
  /** The project's "state.json". All else that is remembered on this computer lies beside it. */
  readonly stateFile: string
  /**
   * Reads the agents from their files; exactly one of them is the project's lead. What is missing is made, unless
   * `asIs` is asked for.
   */
  readonly loadRoster: (how?: { readonly asIs: boolean }) => readonly AgentConfig[]
  /** Takes everything the office announces, in order. */
  readonly emit: (event: OfficeEvent) => void
  /** The browser that the project's agents share. */
  readonly browser: AgentBrowser
  readonly mcpHost: McpHost
  /** The plans that the person is signed in to. Without them every agent stays on its own runtime. */
  readonly plans?: Plans
  /** The other computer that the agents run on at that moment, if any. */
  readonly runner?: () => Runner | undefined
  /** Whether a team shares the project at that moment. */
  readonly isShared?: () => boolean
}

// The groups' methods are part of the type by this interface, and of the class by `install` below.
export interface Office
  extends
    Methods<typeof pendingMethods>,
    Methods<typeof openingMethods>,
    Methods<typeof lookupMethods>,
    Methods<typeof savingMethods>,
    Methods<typeof settingsMethods>,
    Methods<typeof teamMethods>,
    Methods<typeof chatMethods>,
    Methods<typeof boardMethods>,
    Methods<typeof cardMethods>,
    Methods<typeof notesMethods>,
    Methods<typeof tidyNotesMethods>,
    Methods<typeof sharingMethods>,
    Methods<typeof undoMethods>,
    Methods<typeof snapshotMethods>,
    Methods<typeof spendMethods>,
    Methods<typeof actionsMethods>,
    Methods<typeof promptsMethods>,
    Methods<typeof turnContextMethods>,
    Methods<typeof turnsMethods>,
    Methods<typeof permissionsMethods>,
    Methods<typeof stepJudgementMethods>,
    Methods<typeof sitesMethods>,
    Methods<typeof loopsMethods>,
    Methods<typeof tasksMethods>,
    Methods<typeof draftsMethods>,
    Methods<typeof cardBriefsMethods>,
    Methods<typeof taskMessagesMethods>,
    Methods<typeof waitsMethods>,
    Methods<typeof startingMethods>,
    Methods<typeof cardRunsMethods>,
    Methods<typeof needsMethods>,
    Methods<typeof leadsMethods>,
    Methods<typeof followUpWorkMethods>,
    Methods<typeof turnBlocksMethods>,
    Methods<typeof parksMethods>,
    Methods<typeof answersMethods>,
    Methods<typeof queueControlMethods>,
    Methods<typeof agentAsksMethods>,
    Methods<typeof finishingMethods>,
    Methods<typeof workChecksMethods>,
    Methods<typeof taskReportsMethods>,
    Methods<typeof blockersMethods>,
    Methods<typeof startButtonMethods>,
    Methods<typeof waitRequestsMethods>,
    Methods<typeof escalationMethods>,
    Methods<typeof outcomeLinesMethods>,
    Methods<typeof usageLimitsMethods>,
    Methods<typeof claimsMethods>,
    Methods<typeof revisionsMethods>,
    Methods<typeof toolServersMethods>,
    Methods<typeof taskFolderMethods> {}

export class Office {
  readonly projectId: string
  readonly projectName: string
  readonly folder: string
  readonly stateFile: string
  readonly loadRoster: OfficeOptions['loadRoster']
  readonly emit: (event: OfficeEvent) => void
  readonly browser: AgentBrowser
  readonly mcpHost: McpHost
  readonly plans: Plans | undefined
  readonly runner: () => Runner | undefined
  readonly isShared: () => boolean

  // What is saved

  /** What is remembered on this computer. Whoever changes it calls `persist`. */
  readonly state: ProjectState
  /** What travels with the project's folder. Only `setSettings` changes the settings. */
  settings: ProjectSettings
  readonly board: Cards
  sprints: readonly Sprint[]
  /** The latest change first. */
  notes: readonly Note[]
  handoffs: readonly Handoff[]
  /** Oldest first; entries are only ever added. */
  readonly changelog: ChangelogEntry[]
  /** The entries of each card, as far as `changelogFor` has looked. */
  readonly changelogIndex = { entries: 0, byCard: new Map<string, ChangelogEntry[]>() }
  /** The agents' whole chats, and what is loaded of each. */
  readonly log: MessageLog
  readonly messages = new Map<string, Records<ChatMessage>>()
  /** Whether an agent's chat goes back further than what is loaded. */
  readonly olderMessages = new Map<string, boolean>()

  // The team and its work

  readonly agents = new Map<string, LiveAgent>()
  /** The project's lead. */
  leadId = ''
  /** Goes up with every change of the team, so that a lead hears of each once. */
  rosterVersion = 0
  /** The person's name. */
  me = 'me'
  /** Steps that wait for the person's leave, by the request's id; folders that agents ask to read. */
  readonly permissions = new Map<string, PendingPermission>()
  readonly readAsks = new Map<string, Promise<boolean | undefined>>()
  /** How long card work waits for leave before the card parks. */
  permissionParkMs = 600_000
  /** Gets the reply of a turn that the app itself asked for. */
  readonly turnDone = new WeakMap<QueueItem, (result: TurnResult) => void>()
  /** New hires whose starter pack is being written, and since when. */
  readonly startPending = new Map<string, Timestamp>()
  /** The latest start of each task that is being made ready for its agent's queue. */
  readonly preparing = new Map<string, symbol>()
  /** By task: ends the checks of its work. */
  readonly checking = new Map<string, AbortController>()
  /** By task: what its tool calls have brought so far, and how often each failed. */
  readonly seen = new Map<string, SeenCalls>()
  readonly failures = new Map<string, Map<string, number>>()
  /** By card: when each of its runs ended badly, by task. */
  readonly badRuns = new Map<string, Map<string, Timestamp>>()
  /** The cards that land now, and those of them to land once more after that. */
  readonly landing = new Set<string>()
  readonly landAgain = new Set<string>()
  /** By card: the brief that a model is drafting. */
  readonly drafting = new Map<string, Promise<BriefSections>>()
  /** Whether cards are being started. */
  pumping = false

  // Plans and budgets. A plan is named by its runtime, and comes with the time when it can be used again

  readonly limitUntil = new Map<string, Timestamp>()
  readonly modelLimitUntil = new Map<ModelFamily, Timestamp>()
  readonly unusablePlans = new Map<string, Timestamp>()
  /** Tasks that have left every plan there is, and until when they wait. */
  readonly strandedUntil = new Map<string, Timestamp>()
  /** When the queues that wait for a plan go on, and how many plans there were when that was last looked at. */
  wakeTime: Timestamp | undefined
  knownPlans = 0
  /** Tasks whose plan has run out once for a test. */
  readonly testLimited = new Set<string>()
  /** The models that each plan refused here. */
  readonly refusedModels = new Map<string, ReadonlySet<string>>()
  /** The budget stop that was announced last, and the team's caps already warned about. */
  pausedNote: string | undefined
  readonly warned = new Set<string>()

  // The team server, while the project syncs with it

  sync: TeamSync | undefined
  /** The changed cards that still have to go there, and each sprint as it went up or came last. */
  readonly pushCards = new Set<string>()
  readonly sprintSeen = new Map<string, Sprint>()
  /** The rules of the project's team, its members, and this month's dollars. */
  workspace: WorkspaceRules | undefined
  teamPeople: readonly { readonly userId: string; readonly name: string }[] = []
  teamSpend: TeamSpend | undefined

  // One-shot calls. Tests replace them

  decideAsk = askOr('FAKE_DECIDE', askDecide)
  endingAsk = askOr('FAKE_ENDING', askEnding)
  statusAsk = askOr('FAKE_STATUS', askStatus)
  fleshOutAsk = askOr('FAKE_FLESH_OUT', askHaiku, { afterMs: 700 })
  splitAsk = askOr('FAKE_SPLIT', askSplit)
  areaNoteAsk = askOr('FAKE_AREA_NOTE', askAreaNote)
  editAsk = askOr('FAKE_EDIT_JUDGE', askEditJudge)
  checkShell = runShell

  // The office itself

  /** The project has closed: nothing new starts, and nothing is written any more. */
  disposed = false
  /** No new turn starts, since the app waits to restart. */
  held = false
  /** Whether an agent was running when "busy" was last announced. */
  wasBusy = false
  /** Goes up with every change of the settings. */
  settingsRev = 0
  /** What the folder brings that doesn't count yet. */
  folderTrust: FolderTrust | undefined
  /** The last save that had to succeed at once didn't; the person knows. */
  saveFailed = false
  /** Cancel what waits for its time, by what it is. */
  readonly timers = new Map<TimerName, () => void>()
  /** The steps that `soonOnce` is about to run. */
  readonly due = new Set<string>()
  readonly codenav = new CodeNav()
  /** The snapshot as it was last written. */
  readonly writtenSnapshot = new WrittenFields()
  readonly writtenChats = new WrittenFields()
  private readonly library: Library
  private readonly unwatch: () => void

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
    this.runner = options.runner ?? (() => undefined)
    this.isShared = options.isShared ?? (() => false)

    // What is on disk. A file that can't be read counts as empty, and what it holds is kept beside it.
    this.askForTrust()
    const roster = loadRoster()
    const { state, oldChats, waiting } = readState(stateFile)
    this.state = state
    this.log = new MessageLog(join(dirname(stateFile), 'messages'), problem => this.tellProblem(problem))
    this.moveOldChats(oldChats)
    this.settings = readSettings(folder)
    this.board = new Cards(this.readRepairedBoard())
    this.sprints = readSprints(folder)
    for (const sprint of this.sprints) this.sprintSeen.set(sprint.id, sprint)
    this.notes = readNotes(folder)
    this.handoffs = readHandoffs(folder)
    this.changelog = [...readChangelog(folder)]

    // The others: the window, the projects that read this one's documents, and whoever changes its files.
    this.library = { name: projectName, notes: () => this.notes }
    openLibrary(folder, this.library)
    this.unwatch = watchWorkspace(folder, changed => this.readChangedFiles(changed))
    this.soon(() => this.learnMyName())

    // The team, and what has to be put right before it works.
    this.setTeam(roster)
    this.compareWithGoodBoard()
    this.adoptAgentNotes()
    this.migrateReports()
    this.dropUntouchedDraftCards()
    this.settleNeeds()
    this.compact()

    this.goOn(waiting)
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
    this.persist()
    this.disposed = true
    this.stopPlanner()
    this.codenav.stopAll()
    for (const agent of this.agents.values()) this.stopAcp(agent)
    this.unwatch()
    this.sync?.stop()
    closeLibrary(this.folder, this.library)
    for (const cancel of this.timers.values()) cancel()
    this.flushBoard()
    flushSave(this.stateFile)
    flushSave(liveFile(this.stateFile))
  }
}

// A later group's method replaces an earlier one's of the same name, so what is pending comes first.
install(Office, [
  pendingMethods,
  openingMethods,
  lookupMethods,
  savingMethods,
  settingsMethods,
  teamMethods,
  chatMethods,
  boardMethods,
  cardMethods,
  notesMethods,
  tidyNotesMethods,
  sharingMethods,
  undoMethods,
  snapshotMethods,
  spendMethods,
  actionsMethods,
  promptsMethods,
  turnContextMethods,
  turnsMethods,
  permissionsMethods,
  stepJudgementMethods,
  sitesMethods,
  loopsMethods,
  tasksMethods,
  draftsMethods,
  cardBriefsMethods,
  taskMessagesMethods,
  waitsMethods,
  startingMethods,
  cardRunsMethods,
  needsMethods,
  leadsMethods,
  followUpWorkMethods,
  turnBlocksMethods,
  parksMethods,
  answersMethods,
  queueControlMethods,
  agentAsksMethods,
  finishingMethods,
  workChecksMethods,
  taskReportsMethods,
  blockersMethods,
  startButtonMethods,
  waitRequestsMethods,
  escalationMethods,
  outcomeLinesMethods,
  usageLimitsMethods,
  claimsMethods,
  revisionsMethods,
  toolServersMethods,
  taskFolderMethods,
])
