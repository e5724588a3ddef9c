/**
 * Neutral stand-ins for what others call and nobody has built yet, each under its true name and type.
 * Whoever builds the real one deletes the entry here.
 */
import type { AccountLimits, PlanLimit } from '../../shared/accounts'
import type { AgentConfig } from '../../shared/agents'
import type { NewAgent } from '../../shared/channels/team'
import type { WindowEvent } from '../../shared/officeEvents'
import type { Settings } from '../../shared/settings'
import type { InboxMessage, MonthSpend, TeamMember, TeamState, WorkspaceRules } from '../../shared/teamServer'
import type { View } from '../../shared/view'
import type { Office } from './office'

const nothing = (): void => undefined
const soon = async (): Promise<void> => undefined

// Process modes

/** Relays tool calls between an agent's standard input and output and the app's tool endpoint. */
export const relayStdio = (_url: string | undefined, exit: (code: number) => void): void => exit(1)

/** Runs the ChatGPT adapter over standard input and output. */
export const runCodexAdapter = (exit: (code: number) => void): void => exit(1)

// The team

/** The project's agents, from their files: until those are read, a lead alone. */
export const loadTeam = (folder: string, projectName: string): readonly AgentConfig[] => [
  {
    id: 'lead',
    name: 'Lead',
    role: 'Lead',
    color: '#7c6cf0',
    icon: 'preset:lead',
    orchestrator: true,
    lead: false,
    prompt: `You lead the team of the project ${projectName}.`,
    cwd: folder,
    file: '',
  },
]

/** Makes sure that a project has a team. */
export const ensureTeam = (_folder: string): void => undefined
/** Writes a new agent's file and gives the agent's id. */
export const writeAgent = (_folder: string, agent: NewAgent): string => agent.name.toLowerCase()
/** The ready-made teams. */
export const TEMPLATES: readonly { readonly id: string; readonly agents: readonly NewAgent[] }[] = []
/** The agent that checks finished cards. */
export const REVIEWER: NewAgent = {
  name: 'Reviewer',
  role: 'Checks finished cards against their done-when',
  instructions: '',
}

// Project settings

/** Gives a new project its starting settings; those that its folder already has stay. */
export const seedNewProject = (_folder: string, _projectsAre: Settings['projectsAre']): void => undefined

// AI accounts

export const loadConnection = nothing
export const hasPlanLimits = (): boolean => true
/** The runtime of an agent whose file names this one, or none. */
export const runtimeFor = (own: string | undefined): string | undefined => own
export const cancelSignIns = nothing
export const onPlansChanged = (_listener: () => void): void => undefined
export const planLimits = (): readonly PlanLimit[] => []
export const noteClaudeLimits = (_limits: AccountLimits | null | undefined): void => undefined
export const refreshPlans = (_force: boolean): Promise<void> => soon()
export const openUsageLog = (_file: string): void => undefined
export const openCostLog = (_folder: string): void => undefined
export const openDevFlags = (_file: string): void => undefined
export const flushCostLog = nothing
export const devMetering = (): boolean => false

// What agents may see and use

export const setContextStore = (_userData: string): void => undefined
export const setProtectedRoots = (_roots: readonly string[]): void => undefined
export class McpHost {
  readonly stop = nothing
}
/** A project's own browser, which its agents and the person share. */
export class AgentBrowser {
  readonly requestShow: () => void
  constructor(requestShow: () => void) {
    this.requestShow = requestShow
  }
}

// The app's own updates

export type SelfUpdater = { readonly stop: () => void }
export const startUpdates = (_onReady: (update: { readonly version: string }) => void): boolean => false
export const startSelfUpdates = nothing

// Programs the app runs for the person

export const killTerminal = (_projectId: string): void => undefined
export const stopAllTerminals = soon
export const devStop = (_projectId: string): void => undefined
export const stopDevServers = nothing
export const stopAllPreviews = nothing
export const stopLanguageServers = nothing

// The team server

const SIGNED_OUT: TeamState = { server: '', signedIn: false, teams: [] }
/** Keeps a project's board, notes and sprints and those on the server together, until it is stopped. */
export type TeamSync = { readonly userId: string; readonly stop: () => void }
export const teamState = async (): Promise<TeamState> => SIGNED_OUT
export const myId = async (): Promise<string | undefined> => undefined
export const isSignedIn = async (): Promise<boolean> => false
export const handleAuthLink = async (_link: string): Promise<TeamState> => SIGNED_OUT
export const refreshTeammates = soon
export const setMyView = (_view: View): Promise<void> => soon()
export const startCodrive = nothing
export const forwardOfficeEvent = (_projectId: string, _event: WindowEvent): void => undefined
export const watchInbox = (_onMessage: (message: InboxMessage) => void): (() => void) => nothing
export const postMessage = (
  _channelId: string,
  _body: string,
  _asAgent?: { readonly agent: string; readonly project: string },
): Promise<void> => soon()
export const openDm = async (_teamId: string, _userId: string): Promise<string> => ''
export const teamMembers = async (_teamId: string): Promise<readonly TeamMember[]> => []
export const personalProject = async (_name: string, remoteId: string | undefined): Promise<string> =>
  remoteId ?? ''
export const startSync = async (_remoteId: string, _office: Office): Promise<TeamSync> => ({
  userId: '',
  stop: nothing,
})
export const workspaceRules = async (_teamId: string): Promise<WorkspaceRules | undefined> => undefined
export const watchRules = (_teamId: string, _onChange: () => void): (() => void) => nothing
export const monthSpend = async (_teamId: string): Promise<MonthSpend> => ({ me: 0, projects: {} })
export const recordUsage = (_event: {
  readonly teamId: string
  readonly projectId: string
  readonly agent: string
  readonly costUsd: number
  readonly tokens: number
}): Promise<void> => soon()

/** Operations of the Office; those built since replace them. */
export const pendingMethods = {
  /** The manager plans the week and starts what is due. */
  startDrive(this: Office): void {},
  setSync(this: Office, _sync: TeamSync | undefined): void {},
  setTeamMembers(this: Office, _members: readonly TeamMember[]): void {},
  setWorkspaceRules(this: Office, _rules: WorkspaceRules | undefined): void {},
  setTeamSpend(
    this: Office,
    _spend: { readonly person: number; readonly project: number } | undefined,
  ): void {},
  /** Says in the lead's chat that the reviewer has no account to be messaged at. */
  reviewerUnreachable(this: Office, _name: string): void {},
  /** Every agent starts a fresh conversation, and its chat says why. */
  resetSessions(this: Office, _reason: string): void {},
  /** Goes on with what a budget paused. */
  resumeAfterBudget(this: Office): void {},
}
