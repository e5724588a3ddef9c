/** What the window asks of a project's office. An action has no answer: what it changes comes as events. */
import type { Effort } from '../accounts/effort'
import type { Difficulty } from '../accounts/ladder'
import type { ProjectProfile } from '../agents/projectProfile'
import type { BoardColumn, CardPatch } from '../board/board'
import type { BriefSections } from '../board/jobs'
import type { Upload } from '../chat/chat'
import type { NotePatch } from '../documents/notes'
import type { PermissionMode } from '../permissions/permissions'
import type { BlockerFixKind, CheckpointMode } from '../planning/autopilot'
import type { MergeDraft, SplitChild } from '../planning/consolidation'
import type { Sprint } from '../planning/sprints'

export type OfficeAction =
  ChatAction | TaskAction | CardAction | SprintAction | AutopilotAction | TeamAction | NoteAction

export type ActionType = OfficeAction['type']

/** The actions of one type. Spelled so that a table by type can be asked for the entry of an action at hand. */
export type ActionOf<Type extends ActionType> = {
  readonly [Name in Type]: Extract<OfficeAction, { readonly type: Name }> & { readonly type: Name }
}[Type]

/** What an action says beside its type. */
export type FieldsOf<Type extends ActionType> = WithoutType<ActionOf<Type>>

type WithoutType<Action> = Action extends OfficeAction ? Omit<Action, 'type'> : never

/** Talking to agents and setting them up. */
export type ChatAction =
  | {
      readonly type: 'send'
      readonly agentId: string
      readonly text: string
      readonly uploads?: readonly Upload[]
      /** The teammate who drives the agent. */
      readonly viaDrive?: string
      /** The person asks what a reply means. */
      readonly clarify?: boolean
      /** It is about something else than the card that waits for the person, so it doesn't answer that one. */
      readonly newTopic?: boolean
      /** It says how all that it lists is to be done, so the lead isn't asked to plan cards for it. */
      readonly noPlan?: boolean
    }
  | { readonly type: 'stop'; readonly agentId: string }
  | { readonly type: 'clear'; readonly agentId: string }
  | { readonly type: 'load_older'; readonly agentId: string }
  /** A message of the team's chat that an agent should answer there. */
  | {
      readonly type: 'chat_ask'
      readonly agentId: string
      readonly text: string
      readonly channelId: string
      readonly channelName: string
      /** The teammate who asks. */
      readonly from: string
      /** The channel's latest messages. */
      readonly context: string
    }
  | {
      readonly type: 'profile_offer_decide'
      readonly agentId: string
      readonly messageId: string
      readonly save: boolean
    }
  | { readonly type: 'push_offer_decide'; readonly messageId: string; readonly push: boolean }
  | {
      readonly type: 'card_changes_resolve'
      readonly agentId: string
      readonly messageId: string
      readonly outcome: 'applied' | 'dismissed'
    }
  | {
      readonly type: 'permission_decision'
      readonly id: string
      readonly allow: boolean
      readonly always?: boolean
      /** The answer to each of an agent's questions, by its text. */
      readonly answers?: Readonly<Record<string, string>>
    }
  | { readonly type: 'turn_undo'; readonly turnId: string }
  /** Back to the default when no model is given. */
  | { readonly type: 'set_model'; readonly agentId: string; readonly model?: string }
  | { readonly type: 'set_effort'; readonly agentId: string; readonly effort?: Effort }
  | { readonly type: 'set_permission_mode'; readonly agentId: string; readonly mode?: PermissionMode }
  /** Forgets what was learned about where the agent's cards start, for one difficulty or all. */
  | { readonly type: 'start_shift_reset'; readonly agentId: string; readonly difficulty?: Difficulty }

/** Drafts, queued tasks and the inbox of finished ones. */
export type TaskAction =
  | {
      readonly type: 'task_decision'
      readonly taskId: string
      readonly approve: boolean
      /** As the person edited it. */
      readonly brief?: string
      /** True unless given. */
      readonly joinSprint?: boolean
    }
  | {
      readonly type: 'task_card'
      readonly taskId: string
      readonly column: Extract<BoardColumn, 'todo' | 'backlog'>
      readonly brief?: string
      /** Only from To do. */
      readonly joinSprint?: boolean
    }
  | { readonly type: 'task_brief'; readonly taskId: string; readonly brief: string }
  | { readonly type: 'task_draft'; readonly taskId: string; readonly draft: BriefSections }
  /** Adds the text to an open card, and closes the draft it came from. */
  | {
      readonly type: 'card_merge'
      readonly targetId: string
      readonly title: string
      readonly description: string
      readonly taskId?: string
    }
  /** To the end of the queue when no other task is named. */
  | { readonly type: 'task_reorder'; readonly taskId: string; readonly beforeTaskId?: string }
  | { readonly type: 'task_promote'; readonly taskId: string }
  | { readonly type: 'task_remove'; readonly taskId: string }
  | { readonly type: 'task_retry'; readonly taskId: string }
  /** Without an id, every task that finished well. */
  | { readonly type: 'inbox_dismiss'; readonly id?: string }

/** The board's cards. */
export type CardAction =
  /** Makes a card when the id is missing or new. */
  | { readonly type: 'card_save'; readonly card: CardPatch }
  /** Last in the column when no other card is named. */
  | {
      readonly type: 'card_move'
      readonly id: string
      readonly column: BoardColumn
      readonly beforeId?: string
    }
  | { readonly type: 'card_delete'; readonly id: string }
  | { readonly type: 'card_delegate'; readonly id: string; readonly agentId: string }
  | { readonly type: 'cards_delegate'; readonly ids: readonly string[]; readonly agentId: string }
  /** One of the options on offer, or free text. */
  | { readonly type: 'card_answer'; readonly id: string; readonly answer: string }
  | {
      readonly type: 'card_review'
      readonly id: string
      readonly decision: 'approve' | 'send_back' | 'close'
      /** What to do better, when it is sent back. */
      readonly note?: string
    }
  /** What the person says about the work itself. Its agent reads it where that work is. */
  | { readonly type: 'card_comment'; readonly id: string; readonly text: string }
  | { readonly type: 'card_revision'; readonly id: string; readonly how: 'revise' | 'queue' | 'dismiss' }
  /** Sends finished work that nobody checked to its checker. */
  | { readonly type: 'card_check'; readonly id: string }
  /** Runs the project's checks again. */
  | { readonly type: 'card_checks'; readonly id: string }
  | { readonly type: 'card_plan'; readonly id: string }
  | {
      readonly type: 'card_plan_decide'
      readonly id: string
      readonly choice: 'delete' | 'keep' | 'retry' | 'merge'
    }
  | { readonly type: 'card_land'; readonly id: string; readonly how: 'merge' | 'pr' | 'discard' }
  | { readonly type: 'card_undo'; readonly id: string }
  | { readonly type: 'card_revert'; readonly id: string }
  /** Commits the person's own edits that are in the way, then lands the card. */
  | { readonly type: 'card_save_edits'; readonly id: string }
  | { readonly type: 'cards_merge'; readonly cardIds: readonly string[]; readonly draft: MergeDraft }
  | { readonly type: 'cards_split'; readonly cardId: string; readonly children: readonly SplitChild[] }
  | { readonly type: 'cards_bundle'; readonly cardIds: readonly string[] }
  /** For the card that others wait on: try it again, or count it as done. */
  | { readonly type: 'blocker_retry'; readonly cardId: string }
  | { readonly type: 'blocker_done'; readonly cardId: string }
  /** The waiting card goes on without the others. */
  | { readonly type: 'wait_stop'; readonly id: string }

/** Sprints and their retrospectives. */
export type SprintAction =
  | { readonly type: 'sprint_plan_request'; readonly goal?: string }
  | { readonly type: 'sprint_save'; readonly sprint: Partial<Sprint> & Pick<Sprint, 'id'> }
  | { readonly type: 'sprint_start'; readonly id: string }
  | { readonly type: 'sprint_close'; readonly id: string }
  | {
      readonly type: 'retro_decide'
      readonly sprintId: string
      readonly agentId: string
      readonly accept: boolean
    }

/** The Autopilot run. Its phases are named by `sprintId`. */
export type AutopilotAction =
  | {
      readonly type: 'autopilot_start'
      /** Backlog cards to plan together with To do. */
      readonly include?: readonly string[]
      /** Start as soon as the plan is made. */
      readonly run?: boolean
      /** With `run`: the cards that the owner saw as the plan's steps. Nothing else starts. */
      readonly steps?: readonly string[]
    }
  | { readonly type: 'autopilot_select'; readonly sprintId: string; readonly selected: boolean }
  | { readonly type: 'autopilot_select'; readonly cardId: string; readonly selected: boolean }
  | { readonly type: 'autopilot_view'; readonly sprintId: string; readonly viewed: boolean }
  /** No cap when no amount is given. */
  | { readonly type: 'autopilot_cap'; readonly usd?: number }
  | { readonly type: 'autopilot_run' }
  /** Plans the cards that were added since. */
  | { readonly type: 'autopilot_update' }
  | { readonly type: 'autopilot_discard' }
  | { readonly type: 'autopilot_pause' }
  | { readonly type: 'autopilot_resume' }
  | { readonly type: 'autopilot_merge'; readonly dropId: string; readonly selected: boolean }
  | { readonly type: 'autopilot_split_card'; readonly splitId: string; readonly selected: boolean }
  /** Takes a bundle apart. */
  | { readonly type: 'autopilot_split'; readonly bundleId: string }
  | { readonly type: 'autopilot_needs'; readonly mode: 'ask' | 'decide' }
  | { readonly type: 'autopilot_decision_undo'; readonly id: string; readonly answer: string }
  | { readonly type: 'autopilot_decision_keep'; readonly id: string }
  /** Past a checkpoint. */
  | { readonly type: 'autopilot_continue' }
  /** Puts back what a checkpoint shows. */
  | { readonly type: 'autopilot_undo' }
  | { readonly type: 'autopilot_checkpoints'; readonly mode: CheckpointMode }
  | { readonly type: 'autopilot_stop' }
  /** The owner stops what Go began, in a run or without one. */
  | { readonly type: 'plan_stop' }
  | {
      readonly type: 'autopilot_fix'
      readonly blockerId: string
      readonly fix: BlockerFixKind
      readonly answer?: string
      readonly usd?: number
    }

/** Hiring, and the business as the Focused view runs it. */
export type TeamAction =
  | {
      readonly type: 'proposal_decision'
      readonly proposalId: string
      readonly approve: boolean
      /** Decides on the member of this name alone; the others still wait. */
      readonly member?: string
      /** The positions of the members to hire. */
      readonly selected?: readonly number[]
      /** Start the proposed sprint. */
      readonly start?: boolean
      /** By a member's position. */
      readonly modes?: Readonly<Record<number, PermissionMode>>
      /** The position of a setup's option; -1 sets it up without hires. */
      readonly option?: number
    }
  | { readonly type: 'proposal_brief'; readonly proposalId: string; readonly brief: string }
  | {
      readonly type: 'kickoff'
      readonly goal: string
      readonly profile: ProjectProfile
      readonly writeAgentsMd: boolean
    }
  | {
      readonly type: 'recommend_team'
      readonly agentId: string
      readonly profile?: ProjectProfile
      /** The answer shows quietly under the sidebar's team. */
      readonly sidebar?: boolean
    }
  | { readonly type: 'apply_template'; readonly id: string }
  | { readonly type: 'create_reviewer' }
  /** Makes the agent its team's lead. */
  | { readonly type: 'area_lead'; readonly agentId: string }
  | {
      readonly type: 'start_answer'
      readonly agentId: string
      readonly itemId: string
      readonly answer?: string
      readonly skip?: boolean
    }
  | { readonly type: 'start_anyway'; readonly agentId: string }
  | {
      readonly type: 'start_edit'
      readonly agentId: string
      readonly itemId: string
      readonly answer: string
    }
  | {
      readonly type: 'week_start'
      /** The plan that the owner saw. Nothing starts when another has replaced it. */
      readonly planId?: string
      /** The rows left on. */
      readonly rows: readonly string[]
      /** The label picked for each choice, by the choice's id. */
      readonly choices: Readonly<Record<string, string>>
    }
  | { readonly type: 'suggestion_start'; readonly id: string }
  | { readonly type: 'suggestion_dismiss'; readonly id: string }
  | { readonly type: 'welcome_seen' }
  | { readonly type: 'first_job_seen' }
  | { readonly type: 'owner_away' }
  | {
      readonly type: 'routine_pause'
      readonly areaId: string
      readonly routineId: string
      readonly paused: boolean
    }
  | { readonly type: 'lesson_undo'; readonly lessonId: string }
  /** An empty text removes the lesson. */
  | { readonly type: 'lesson_edit'; readonly lessonId: string; readonly text: string }
  | { readonly type: 'lesson_add'; readonly text: string; readonly from?: string }
  | { readonly type: 'area_knows'; readonly areaId: string; readonly knows: string }
  | { readonly type: 'trust_set'; readonly agentId: string; readonly mode: 'always' | 'trust' }
  /** Lets the team's automatic turns go on today. */
  | { readonly type: 'auto_continue' }
  /** Whether what a folder from elsewhere brings counts: its commands and its agents' permissions. */
  | { readonly type: 'trust_folder'; readonly trusted: boolean }

/** Notes and handoffs. */
export type NoteAction =
  | {
      readonly type: 'note_save'
      readonly note: NotePatch
      /** Makes the note, as one without an id does. */
      readonly isNew?: boolean
      /** The body that the new one was made from: what others have changed in it since stays. */
      readonly before?: string
      /** Teammates may have heard all that is new in the body. */
      readonly isHeard?: boolean
    }
  | { readonly type: 'note_delete'; readonly id: string }
  | {
      readonly type: 'handoff_create'
      readonly agentId: string
      readonly to: string
      readonly note: string
      /** Push the branch for the teammate. */
      readonly push: boolean
    }
  | { readonly type: 'handoff_pickup'; readonly id: string }
  | { readonly type: 'handoff_dismiss'; readonly id: string }
