/** The channels of what a team shares beside projects: its library of agents, its rules, and what it used. */
import type { Timestamp } from '../basics/timestamp'
import type {
  LibraryAgent,
  LibraryUpdate,
  RuleChange,
  UsageEvent,
  WorkspaceRules,
} from '../server/teamServer'

export type LibraryRequests = {
  'library:list': (teamId: string) => readonly LibraryAgent[]
  'library:publish': (projectId: string, agentId: string, teamId: string) => void
  'library:remove': (libraryId: string) => void
  /** Adds a copy to the project's agents. It fails when the entry has changed since `seen`. */
  'library:add': (projectId: string, libraryId: string, seen?: Timestamp) => void
  /** Newer versions of the project's agents that came from the library. */
  'library:updates': (projectId: string) => readonly LibraryUpdate[]
  /** Takes the newer version, or keeps the agent as it is until the next one. It fails as "library:add" does. */
  'library:update': (projectId: string, agentId: string, apply: boolean, seen?: Timestamp) => void

  'rules:get': (teamId: string) => WorkspaceRules
  'rules:set': (rules: WorkspaceRules) => void
  /** Newest first. */
  'rules:history': (teamId: string) => readonly RuleChange[]
  /** The rules in force in a project; null when there are none. */
  'rules:project': (projectId: string) => WorkspaceRules | null

  /** What the team used in the last so many days, newest first. */
  'usage:get': (teamId: string, days: number) => readonly UsageEvent[]
}
