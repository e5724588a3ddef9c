/** The agents of a project: what their files say, and what the window sees of them at work. */
import type { Effort } from '../accounts/effort'
import type { ShownShift } from '../accounts/ladder'
import type { Timestamp } from '../basics/timestamp'
import type { PermissionMode } from '../permissions/permissions'
import type { Lesson } from './lessons'

/** What an agent's file says of who it is and where it stands in the team. */
type Identity = {
  readonly id: string
  readonly name: string
  /** One line. */
  readonly role: string
  /** A CSS colour. */
  readonly color: string
  /** "preset:<id>" for one of the app's icons, or any short text such as an emoji. */
  readonly icon?: string
  /** The project's lead; exactly one agent is. */
  readonly orchestrator: boolean
  /** Leads a team of its own under the project's lead. */
  readonly lead: boolean
  /** Absent only for the project's lead. */
  readonly reportsTo?: string
  /** The id of its team in the business. */
  readonly area?: string
  /** Comes with the app: can't be let go, and the app writes its instructions. */
  readonly builtIn?: true
  readonly hiredAt?: Timestamp
  /** The program it runs on; absent for Claude. A file may name one this version doesn't know. */
  readonly runtime?: string
}

/** One agent as the engine reads it from its file. */
export type AgentConfig = Identity & {
  /** Its whole instructions: its own and those the app adds. */
  readonly prompt: string
  /** The folder it works in, as an absolute path. */
  readonly cwd: string
  readonly model?: string
  readonly permissionMode?: PermissionMode
  /** The runtime that the file itself names, which keeps the agent there; absent for one that was given its. */
  readonly fileRuntime?: string
  /** The command line of a program of its own. */
  readonly command?: string
  /** The agent file's path. */
  readonly file: string
}

export type AgentStatus = 'idle' | 'working' | 'needs_you'

/** What a working agent is doing at this moment. */
export type AgentActivity = {
  readonly kind: 'thinking' | 'tool' | 'writing' | 'retrying'
  /** For a badge, such as a tool's name and what it works on. */
  readonly label: string
  readonly since: Timestamp
}

/** How full an agent's context window was after its last turn. */
export type ContextUse = {
  readonly model: string
  readonly totalTokens: number
  readonly maxTokens: number
  /** 0 to 100. */
  readonly percentage: number
  readonly categories: readonly ContextCategory[]
  readonly at: Timestamp
}

/** One kind of content in the context window. */
export type ContextCategory = {
  readonly id?: string
  readonly name: string
  readonly tokens: number
  readonly color: string
  /** "deferred" content is counted but stays outside the window until it is needed. */
  readonly kind: 'used' | 'free' | 'buffer' | 'deferred'
}

/** A tool server, as the agent's last turn found it. */
export type Connector = {
  readonly name: string
  readonly status: 'connected' | 'failed' | 'needs-auth' | 'pending' | 'disabled'
  readonly error?: string
}

/** How far the owner trusts a hire's work. */
export type Trust = {
  /** How many of its jobs the owner approved without a correction, less those sent back. */
  readonly clean: number
  /** The owner's own choice: see all of its work, or let routine work through. */
  readonly mode?: 'always' | 'trust'
}

/** What a new hire needs before it can start. */
export type StartList = {
  /** In the hire's order; empty while they are being written, and when it needs nothing. */
  readonly items: readonly StartItem[]
  readonly createdAt: Timestamp
  /** The hire's starter pack and this list are still being written. */
  readonly preparing?: boolean
  /** The document that holds the starter pack. */
  readonly packId?: string
  /** Set once nothing is open any more. */
  readonly doneAt?: Timestamp
  /** The owner had the hire start with rows still open. */
  readonly startedAnyway?: boolean
}

/** One thing a new hire asks for: an answer, a tool, or something to read. */
export type StartItem = {
  readonly id: string
  readonly kind: 'question' | 'tool' | 'read'
  readonly text: string
  /** Who has it now. For a question that the owner skipped, the manager makes a guess. */
  readonly state: 'waiting' | 'manager' | 'guess' | 'it' | 'done'
  readonly answer?: string
  readonly byManager?: boolean
  /** When a tool was handed to IT. */
  readonly itAt?: Timestamp
}

/** One agent as the window sees it. */
export type AgentInfo = Identity & {
  readonly status: AgentStatus
  /** It isn't on the team any more: only what it has done and said is left of it. */
  readonly hasLeft?: true
  readonly activity?: AgentActivity
  /** When the run began that it is in. */
  readonly runStart?: Timestamp
  /** The card that its turn under way reviews, from before that begins until all that follows it is done. */
  readonly reviewing?: string | undefined
  /** The ids of its cards that wait on other work. */
  readonly waiting?: readonly string[]
  readonly lastActiveAt?: Timestamp
  readonly sessionId?: string
  /** Spent in this project. */
  readonly costUsd: number
  /** Some of its work has no known price, and isn't in that. */
  readonly unpriced?: true
  readonly context?: ContextUse
  readonly connectors?: readonly Connector[]
  /** The agent's own commands, without the slash. */
  readonly slashCommands?: readonly string[]
  /** Those of them that its program doesn't bring by itself: somebody added them for this work. */
  readonly addedCommands?: readonly string[]

  /** The model chosen in the window. */
  readonly model?: string
  /** The model that the agent's file names. */
  readonly fileModel?: string
  /** The model that the runtime reported for the last turn without one of its own, such as a card's. */
  readonly appliedModel?: string
  readonly effort?: Effort
  readonly appliedEffort?: Effort
  readonly startShifts?: readonly ShownShift[]
  /** The mode chosen in the window. */
  readonly permissionMode?: PermissionMode
  /** The mode without such a choice, held to the team's rules. */
  readonly defaultPermissionMode: PermissionMode

  /** Set while the lead quietly looks for specialists: those it named so far. */
  readonly recommending?: { readonly draft: readonly { readonly name: string; readonly role: string }[] }
  readonly lessons?: readonly Lesson[]
  /** Absent for the lead, team leads and built-in agents. */
  readonly trust?: Trust
  /** A new hire's getting-started list. */
  readonly start?: StartList
}

/** The most that an area note may have: it stands in its agent's instructions. */
export const AREA_NOTE_WORDS = 600
