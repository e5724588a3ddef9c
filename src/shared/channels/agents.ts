/** The channels of a project's agents: their files, area notes and tools, and the project's settings. */
import type { ProjectSettings, ResolvedProjectSettings } from '../app/projectSettings'
import type { PermissionMode } from '../permissions/permissions'

/** An agent's file as the settings show it. */
export type AgentFile = {
  readonly id: string
  readonly name: string
  readonly role: string
  /** Its own instructions, without those the app adds. */
  readonly instructions: string
  readonly model?: string
  readonly runtime?: string
  /** The command line of a program of its own. */
  readonly command?: string
  readonly permissionMode?: PermissionMode
  readonly icon?: string
  readonly color?: string
  /** As the file says; only one agent really is the project's lead. */
  readonly orchestrator: boolean
  readonly lead: boolean
  readonly builtIn?: true
  /** Absolute. */
  readonly path: string
  /** The entry of a team's library that it came from or went to. */
  readonly library?: LibraryLink
}

export type LibraryLink = {
  readonly id: string
  /** When the entry was last changed, as far as this agent has followed it. */
  readonly version: number
}

/** The fields to change in an agent's file. An empty text removes an optional one. */
export type AgentPatch = {
  readonly name?: string
  readonly role?: string
  readonly instructions?: string
  readonly model?: string
  readonly permissionMode?: PermissionMode | ''
  readonly icon?: string
  readonly color?: string
  readonly runtime?: string
  readonly command?: string
  readonly library?: LibraryLink | null
}

/** What a model writes an agent's instructions from. */
export type AgentSketch = {
  readonly name: string
  readonly role: string
  /** The person's rough notes. */
  readonly rough?: string
}

/** An agent's short map of its part of the project. */
export type AreaNote = {
  /** Empty when there is none. */
  readonly text: string
  /** Neither the agent nor the person has rewritten the app's own first draft. */
  readonly draft: boolean
  /** Relative to the project's folder. */
  readonly path: string
}

/** A tool server that the project's agents are connected to. */
export type ProjectTool = { readonly id: string; readonly name: string }

/** What git says of a project's folder. */
export type ProjectEnv = {
  readonly folder: string
  /** Null outside a repository. */
  readonly git: {
    /** "detached" when no branch is checked out. */
    readonly branch: string
    /** Files; new ones are counted here too. */
    readonly changedFiles: number
    readonly untracked: number
    /** In lines. */
    readonly insertions: number
    readonly deletions: number
    /** The subject of the last commit. */
    readonly lastCommit?: string
  } | null
}

export type AgentsRequests = {
  /** What follows from the project's team is only there while the project is open. */
  'project:settings:get': (projectId: string) => ProjectSettings & Partial<ResolvedProjectSettings>
  'project:settings:set': (projectId: string, settings: ProjectSettings) => void
  /** Never fails: without tools, or without the project, the list is empty. */
  'project:tools': (projectId: string) => readonly ProjectTool[]
  'project:env': (projectId: string) => ProjectEnv

  'team:files': (projectId: string) => readonly AgentFile[]
  'team:update': (projectId: string, agentId: string, patch: AgentPatch) => void
  'team:delete': (projectId: string, agentId: string) => void

  /** Has a model write an agent's instructions. */
  'agent:draft': (projectId: string, sketch: AgentSketch) => string
  /** Has a model change instructions as told, and gives the new ones. */
  'agent:change': (projectId: string, agentId: string, instructions: string, change: string) => string
  'agent:area-note:get': (projectId: string, agentId: string) => AreaNote
  /** An empty text removes the note. */
  'agent:area-note:set': (projectId: string, agentId: string, text: string) => void
}
