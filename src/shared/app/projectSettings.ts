/** A project's settings. */
import type { Effort } from '../accounts/effort'
import type { StepId } from '../accounts/ladder'
import type { ProjectProfile } from '../agents/projectProfile'
import type { Person } from '../board/people'
import type { PermissionMode } from '../permissions/permissions'

/** What one task may cost unless the person says otherwise, in dollars. */
export const DEFAULT_TASK_CAP = 5

/** One project's settings, with every default filled in: what is still absent was never chosen. */
export type ProjectSettings = {
  /** Tasks that the lead hands out start without asking. */
  readonly autoApproveTasks: boolean
  /** Added to every agent's own. */
  readonly instructions: string
  /** For agents without a choice of their own. */
  readonly defaults: {
    readonly model?: string
    readonly effort?: Effort
    readonly permissionMode?: PermissionMode
  }
  /** What the project is made of. */
  readonly profile?: ProjectProfile
  readonly people: readonly Person[]
  /** Whether the other open projects may read its documents. */
  readonly docSharing: 'private' | 'workspace'

  /** Everyone works in the project folder, or each card on a branch in a checkout of its own. */
  readonly isolation: 'shared' | 'worktree'
  /** The offer of a branch for each card was answered. */
  readonly branchOfferSeen?: true
  /** How finished branches land: merged here or by pull request; "auto" depends on the team. */
  readonly landing: 'auto' | 'local' | 'pr'
  /** The branch that the agents' work lands on. */
  readonly workBranch?: string
  /** The command that prepares a new checkout. */
  readonly worktreeSetup: string
  /** The command that checks finished work, and how many fixes may follow a failure. */
  readonly checks: { readonly command: string; readonly auto: boolean; readonly maxFixes: number }
  readonly dev: { readonly command: string; readonly url: string }
  readonly reviewMode: 'off' | 'agent' | 'agent+human'
  /** "agent", "agent:<id>" or "person:<name>". */
  readonly reviewDefault?: string
  /** When the Focused view's team checks in: if stuck, after each part, or before anything goes live. */
  readonly checkIn?: 'stuck' | 'goal' | 'live'

  /** In dollars. A cap of 0 is none, and without `dailyUsd` there is no daily cap. */
  readonly budget: { readonly perTaskUsd: number; readonly dailyUsd?: number }
  /** Model turns in one block of a card's work. */
  readonly maxTurns: number
  /** Whether a struggling card climbs the model ladder, and how far. */
  readonly escalation: { readonly enabled: boolean; readonly top: StepId }
  /** How many cards may run at once: worked out, or the number below. */
  readonly parallel: 'auto' | 'manual'
  readonly maxParallel: number
  /** Cards that touch one of these run one at a time. A folder ends in "/". */
  readonly hotFiles?: readonly string[]
  /** Idle agents take further cards: in an Autopilot run unless false, from sprints only if true. */
  readonly fillIdle?: { readonly autopilot?: false; readonly sprints?: true }
  /** Autopilot answers the questions it can; it asks the person when absent. */
  readonly autopilotNeeds?: 'decide'
  /** Where Autopilot stops to show its work; after each phase when absent. */
  readonly autopilotCheckpoints?: 'card' | 'none'

  /** Permission rules of the agents' own syntax. */
  readonly allowRules: readonly string[]
  readonly denyRules: readonly string[]
  /** Agents also load the person's own Claude Code configuration. */
  readonly userClaudeConfig: boolean
  /** Folders outside the project that agents may read. */
  readonly readFolders?: readonly string[]
  /** Sites that agents may open without asking. */
  readonly browserAllowedDomains: readonly string[]
  readonly browserUnrestricted: boolean
}

/** The settings as an open project answers them, with what follows from its team and its surroundings. */
export type ResolvedProjectSettings = ProjectSettings & {
  readonly landingResolved: 'local' | 'pr'
  /** The listed people with their accounts, then the team's other members. */
  readonly peopleResolved: readonly Person[]
  /** The signed-in person, while the project syncs with the team server. */
  readonly myUserId?: string
}
