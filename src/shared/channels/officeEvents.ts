/** A project's office as the window sees it: one snapshot, then the events that keep it current. */
import type { AccountLimits, ClaudeModel } from '../accounts/accounts'
import type { ModelOutcomes } from '../accounts/ladder'
import type { AgentInfo } from '../agents/agents'
import type { Handoff } from '../agents/handoffs'
import type { Proposal } from '../agents/proposals'
import type { Timestamp } from '../basics/timestamp'
import type { BoardCard } from '../board/board'
import type { ChangelogEntry } from '../board/changelog'
import type { MyReviews } from '../board/people'
import type { ChatMessage } from '../chat/chat'
import type { CommandEntry, DayTokens, OutputEntry, TurnChanges, WorktreeRecord } from '../chat/work'
import type { Note } from '../documents/notes'
import type { Area, Lesson, RhythmRun, Suggestion, WeekPlan, Welcome } from '../focused/business'
import type { PermissionRequest } from '../permissions/permissions'
import type { AutopilotRun, PlanningProgress, PlanningStep } from '../planning/autopilot'
import type { Sprint } from '../planning/sprints'
import type { InboxItem, Task, TaskStatus } from '../tasks/tasks'

/** One project's whole office. Lists are empty, not absent, when there is nothing in them. */
export type Snapshot = {
  readonly projectId: string
  /** The person's name. */
  readonly me: string
  readonly agents: readonly AgentInfo[]
  /** Those who have left the team. */
  readonly former?: readonly AgentInfo[]
  /** Each agent's loaded chat, oldest first, and whether older messages can be loaded. */
  readonly messages: Readonly<Record<string, readonly ChatMessage[]>>
  readonly olderMessages: Readonly<Record<string, boolean>>
  readonly permissions: readonly PermissionRequest[]

  /** The open tasks, those that a card or a loaded message points at, and the latest of the rest. */
  readonly tasks: readonly Task[]
  /** The tasks left out, by id, so that counts cover them too; absent when there are none. */
  readonly olderTasks?: Readonly<Record<string, OlderTask>>
  readonly taskInbox: readonly InboxItem[]
  readonly board: readonly BoardCard[]
  readonly sprints: readonly Sprint[]
  /** The open sprints that were started on this computer. Of a team's computers, it is the one that works on them. */
  readonly startedHere: readonly string[]
  readonly autopilot: AutopilotRun
  /** The team's rules keep Autopilot from deciding for the person. */
  readonly autopilotAskOnly: boolean
  readonly proposals: readonly Proposal[]
  readonly notes: readonly Note[]
  /** The ids of those whose files can't be written. The app keeps them in its own data. */
  readonly unsavedNotes?: readonly string[]
  readonly handoffs: readonly Handoff[]
  /** The newest entries, oldest first, and how many there are in all. */
  readonly changelog: readonly ChangelogEntry[]
  readonly changelogCount: number

  readonly turns: readonly TurnChanges[]
  readonly commands: readonly CommandEntry[]
  readonly outputs: readonly OutputEntry[]
  /** By the id of the card that owns the checkout. */
  readonly worktrees: Readonly<Record<string, WorktreeRecord>>
  /** The project folder is a git repository. */
  readonly git: boolean

  readonly areas: readonly Area[]
  readonly week?: WeekPlan
  readonly suggestions: readonly Suggestion[]
  readonly rhythmRuns: readonly RhythmRun[]
  readonly welcome?: Welcome
  readonly ownerAwayAt?: Timestamp
  /** The owner has opened their first finished job. */
  readonly firstJobSeen?: true
  readonly businessLessons: readonly Lesson[]
  /** What every agent knows of the business; only in the Focused view. */
  readonly businessFacts?: string
  /** The titles of standing jobs that came due and wait until the computer can save again. */
  readonly unsavedStarts?: readonly string[]
  /** The team's automatic turns are paused for today, after this many. */
  readonly autoPaused?: true
  readonly autoToday?: number

  /** In dollars. */
  readonly spendToday: number
  /** Since the costs were last reset. */
  readonly spendInAll: number
  readonly tokensToday: DayTokens
  /** In dollars, 0 for no cap; absent where none would count. */
  readonly dailyBudget?: number
  /** The switch is on by which no cap stops anything. */
  readonly unlimitedUsage?: true
  /** Present while the project's team has a monthly cap. */
  readonly teamBudget?: TeamBudget
  readonly modelTable: readonly ModelOutcomes[]
  /** Tasks that the lead hands out start without asking. */
  readonly autoStart?: true
  /** Present where a team may ask the person for reviews. */
  readonly myReviews?: MyReviews
  /** What the folder brings that counts only once the person trusts it; absent when they do. */
  readonly folderTrust?: FolderTrust
  /** Goes up when the project's settings change, which is when to read them again. */
  readonly settingsRev: number
}

/** What the person is asked about a folder from elsewhere. */
export type FolderTrust = {
  /** The commands and permissions it brings, a line for each. */
  readonly brings: readonly string[]
  /** They said no, and aren't asked again; they can still trust it. */
  readonly declined: boolean
}

/** All that the window knows of a task it hasn't loaded: its agent and its status. */
export type OlderTask = readonly [agentId: string, status: TaskStatus]

/** This month's dollars, and the team's caps on them. */
export type TeamBudget = {
  readonly person: number
  readonly personCap?: number
  readonly project: number
  readonly projectCap?: number
}

/** What changed in an office, for its window. */
export type WindowEvent =
  | { readonly type: 'snapshot'; readonly snapshot: Snapshot }
  | { readonly type: 'agent'; readonly agent: AgentInfo }
  | { readonly type: 'message'; readonly agentId: string; readonly message: ChatMessage }
  | { readonly type: 'message_update'; readonly agentId: string; readonly message: ChatMessage }
  /** The page of chat before the oldest loaded message. */
  | {
      readonly type: 'messages_older'
      readonly agentId: string
      readonly messages: readonly ChatMessage[]
      readonly more: boolean
    }
  | { readonly type: 'task'; readonly task: Task }
  | { readonly type: 'permission'; readonly request: PermissionRequest }
  | { readonly type: 'permission_resolved'; readonly id: string }
  | { readonly type: 'proposal'; readonly proposal: Proposal }
  /** The whole board, as another one was found on disk. */
  | { readonly type: 'board'; readonly cards: readonly BoardCard[] }
  /** Only the cards that are new or changed. Where some came or went, `ids` names all in their order. */
  | { readonly type: 'cards'; readonly cards: readonly BoardCard[]; readonly ids?: readonly string[] }
  | {
      readonly type: 'sprints'
      readonly sprints: readonly Sprint[]
      readonly startedHere?: Snapshot['startedHere']
    }
  /** The ids of all notes in their order, and the notes that are new or changed. */
  | { readonly type: 'notes_changed'; readonly ids: readonly string[]; readonly notes: readonly Note[] }
  | { readonly type: 'unsaved_notes'; readonly ids: readonly string[] }
  | { readonly type: 'handoffs'; readonly handoffs: readonly Handoff[] }
  | { readonly type: 'autopilot'; readonly autopilot: AutopilotRun }
  | {
      readonly type: 'autopilot_step'
      readonly kind: PlanningProgress['kind']
      readonly step: PlanningStep
    }
  | { readonly type: 'changelog'; readonly entry: ChangelogEntry }
  | { readonly type: 'inbox'; readonly items: readonly InboxItem[] }
  | { readonly type: 'output'; readonly output: OutputEntry }
  | WorkEvent
  | { readonly type: 'spend'; readonly today: number; readonly total: number }
  | { readonly type: 'tokens'; readonly today: DayTokens }
  /** More of a reply that is being written. */
  | { readonly type: 'delta'; readonly agentId: string; readonly text: string }
  /** The reply being written is complete, or was thrown away. */
  | { readonly type: 'delta_clear'; readonly agentId: string }
  /** An agent made a document in a chat, to be opened beside it. */
  | { readonly type: 'doc_opened'; readonly agentId: string; readonly docId: string }

/** One of the lists of what agents leave behind, whole. */
type WorkEvent = { readonly type: 'work' } & (
  | Pick<Snapshot, 'turns'>
  | Pick<Snapshot, 'commands'>
  | Pick<Snapshot, 'outputs'>
  | Pick<Snapshot, 'worktrees'>
)

/** What an office tells the main process and never the window. */
export type EngineEvent =
  /** All notes. The window gets those that changed. */
  | { readonly type: 'notes'; readonly notes: readonly Note[] }
  /** A turn reported the account's models or plan limits. */
  | {
      readonly type: 'account'
      readonly account: { readonly models?: readonly ClaudeModel[]; readonly limits?: AccountLimits }
    }
  /** A turn was charged. */
  | {
      readonly type: 'usage'
      readonly agentId: string
      readonly agentName: string
      readonly costUsd: number
      readonly tokens: number
    }
  /** The answer to a message of the team's chat. */
  | {
      readonly type: 'chat_reply'
      readonly agentId: string
      readonly channelId: string
      readonly text: string
    }
  /** A card waits on this person's review. */
  | {
      readonly type: 'review_request'
      readonly name: string
      readonly userId?: string
      readonly cardId: string
      readonly title: string
    }
  /** Something for a notification. The key names what it is about, so that it can be withdrawn. */
  | {
      readonly type: 'attention'
      readonly agentId: string
      readonly reason: 'needs_you' | 'finished' | 'stopped'
      readonly text: string
      readonly key?: string
      /** The person wrote to the agent and waits for this. */
      readonly isReply?: boolean
    }
  | { readonly type: 'attention_resolved'; readonly key: string }
  /** The project's first agent is at work, or none is any more. */
  | { readonly type: 'busy'; readonly busy: boolean }
  /** A model's service turned the person's account away. */
  | { readonly type: 'account_refused' }
  /** The project's folder isn't where it was. It may have been renamed. */
  | { readonly type: 'folder_lost' }

/** Everything an office announces. */
export type OfficeEvent = WindowEvent | EngineEvent
