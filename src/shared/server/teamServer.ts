/** What the team server holds: the person's teams, their chat, shared agents, rules, usage and files. */
import type { AgentInfo } from '../agents/agents'
import type { View } from '../app/view'
import type { Timestamp } from '../basics/timestamp'
import type { ChatMessage } from '../chat/chat'
import type { PermissionMode } from '../permissions/permissions'

export type { FileDoc } from '../documents/files'

/** Where the person stands with the team server. What is optional is known only while signed in. */
export type TeamState = {
  /** The server's address. */
  readonly server: string
  readonly signedIn: boolean
  /**
   * Somebody signed in here, but the server can't confirm it now: it is out of reach. The rest is as it last said, or as
   * if they were signed out when it said nothing since the app started.
   */
  readonly isAway?: boolean
  readonly teams: readonly Team[]
  readonly userId?: string
  readonly email?: string
  readonly name?: string
  readonly account?: TeamAccount
  /** The view chosen on another device. */
  readonly view?: View
  /** How many others are in any of the person's teams. */
  readonly teammates?: number
  /** Everybody in these teams and since when, by which a change shows. */
  readonly members?: string
}

/** A team, and the person's place in it. */
export type Team = {
  readonly id: string
  readonly name: string
  /** As the server names it. */
  readonly plan: string
  /** "owner" and "admin" manage the team. */
  readonly role: string
}

/** The account that the person's usage is billed to. */
export type TeamAccount = {
  readonly plan: 'none' | 'solo' | 'team'
  /** In dollars. */
  readonly creditsUsd: number
  readonly periodEndsAt?: Timestamp
  /** The team whose plan pays. */
  readonly teamName?: string
}

/** Someone in a team. */
export type TeamMember = { readonly userId: string; readonly name: string; readonly role: string }

/** A project that a team shares. */
export type SharedProject = {
  readonly id: string
  readonly name: string
  readonly repoUrl?: string
  readonly sharedAt: Timestamp
  /** The teammate who shared it. Absent when it was the signed-in person. */
  readonly sharedBy?: string
}

/** One conversation of a team: everyone's, a shared project's, or that of two members. */
export type Channel = {
  readonly id: string
  readonly kind: 'team' | 'project' | 'dm'
  readonly name: string
  /** The shared project's id on the server. */
  readonly projectId?: string
  /** The other member of a conversation of two. */
  readonly otherId?: string
}

/** One message of a team's chat. */
export type TeamMessage = {
  readonly id: string
  readonly channelId: string
  readonly authorId: string
  readonly authorName: string
  /** Markdown; may be empty. */
  readonly body: string
  readonly attachments: readonly ChatAttachment[]
  readonly at: Timestamp
}

/** A message found outside its channel, with where it stands. */
export type InboxMessage = TeamMessage & {
  readonly teamId: string
  readonly channelKind: Channel['kind']
  readonly channelName: string
  readonly mentionsMe: boolean
}

/** Something a message points at. One of kind "agent" marks the message as that agent's reply. */
export type ChatAttachment = {
  readonly kind: 'agent' | 'card' | 'note' | 'url'
  /** The agent's name, the card's or the note's id, or the address. */
  readonly id: string
  readonly label: string
}

/** Leave for a teammate to drive one agent for a while. */
export type DriveGrant = {
  readonly id: string
  readonly projectRemoteId: string
  readonly projectName: string
  /** The agent's owner. */
  readonly fromId: string
  readonly fromName: string
  /** The teammate. */
  readonly toId: string
  readonly toName: string
  /** The project's lead when absent. */
  readonly agentId?: string
  readonly expiresAt: Timestamp
  /** The signed-in person gave it. */
  readonly mine: boolean
}

/** Who a lent agent is, and how it stands. What it costs, knows and is connected to is its owner's. */
export type DrivenAgent = Pick<AgentInfo, 'id' | 'name' | 'role' | 'color' | 'icon' | 'status'>

/** What the driving teammate sees of the agent. */
export type DriveEvent =
  | { readonly type: 'snapshot'; readonly agent: DrivenAgent; readonly messages: readonly ChatMessage[] }
  | { readonly type: 'message' | 'message_update'; readonly message: ChatMessage }
  | { readonly type: 'delta'; readonly text: string }
  | { readonly type: 'delta_clear' }
  | { readonly type: 'agent'; readonly agent: DrivenAgent }
  /** With the reason as people read it. */
  | { readonly type: 'ended'; readonly reason: string }

/** What makes an agent, as a team's library keeps it. */
export type LibraryFields = {
  readonly role: string
  readonly instructions: string
  readonly model?: string
  readonly permissionMode?: PermissionMode
  readonly icon?: string
  readonly color?: string
}

/** An agent in a team's library. */
export type LibraryAgent = LibraryFields & {
  readonly id: string
  readonly teamId: string
  readonly name: string
  readonly createdBy: string
  readonly createdByName: string
  readonly updatedAt: Timestamp
  readonly canEdit: boolean
}

/** A newer version of a library agent that one of the project's agents came from. */
export type LibraryUpdate = {
  /** The project's agent. */
  readonly agentId: string
  readonly libraryId: string
  readonly name: string
  readonly updatedAt: Timestamp
  readonly updatedByName: string
  readonly mine: Partial<LibraryFields>
  readonly theirs: LibraryFields
}

/** A team's rules for its shared projects. */
export type WorkspaceRules = {
  readonly teamId: string
  /** Permission rules that are never allowed, in the agents' own syntax. */
  readonly denyRules: readonly string[]
  /** The loosest mode that an agent may run in. */
  readonly maxPermissionMode: PermissionMode
  /** Names, or parts of names; empty allows every model. */
  readonly allowedModels: readonly string[]
  /** The project's checks run before a card reaches Review. */
  readonly requireChecks: boolean
  /** Members may lend each other their agents. */
  readonly allowCodrive: boolean
  /** Autopilot may not decide for the person. */
  readonly autopilotAskOnly?: boolean
  /** Dollars a calendar month, for each person and for each project; no cap when null or absent. */
  readonly personMonthlyUsd?: number | null
  readonly projectMonthlyUsd?: number | null
  readonly updatedAt?: Timestamp
}

/** One change of a team's rules. The rows are the server's own, under its names for the columns. */
export type RuleChange = {
  readonly id: string
  readonly at: Timestamp
  readonly byName: string
  /** Absent for the team's first rules. */
  readonly before?: Readonly<Record<string, unknown>>
  readonly after: Readonly<Record<string, unknown>>
}

/** How many of a team's turns are added up at once, the newest first. */
export const MOST_USAGE_EVENTS = 5000

/** What one turn in a shared project used. */
export type UsageEvent = {
  readonly userId: string
  readonly userName: string
  /** The project's id on the server. */
  readonly projectId?: string
  readonly projectName: string
  /** The agent's name at the time. */
  readonly agent: string
  readonly costUsd: number
  readonly tokens: number
  readonly at: Timestamp
}

/** This calendar month's dollars in a team: the person's own, and everyone's by project. */
export type MonthSpend = { readonly me: number; readonly projects: Readonly<Record<string, number>> }
