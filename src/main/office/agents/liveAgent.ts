/** An agent at work: its queue, its running turn, and what the two remember. None of it is saved. */
import type { Query } from '@anthropic-ai/claude-agent-sdk'
import type { Effort } from '../../../shared/accounts/effort'
import type { ModelFamily } from '../../../shared/accounts/ladder'
import type { AgentConfig, AgentInfo } from '../../../shared/agents/agents'
import type { Runner } from '../../../shared/app/projects'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { CardInput } from '../../../shared/board/board'
import type { Attachment } from '../../../shared/chat/chat'
import type { SdkMeter } from '../../accounts/metering'
import type { Told } from '../state/projectState'
import type { AcpRun, LiveAcp } from '../turns/acp/liveAcp'
import type { ClaudeRun } from '../turns/claude/claudeRun'
import type { TurnInput } from '../turns/claude/turnInput'
import type { Budget } from '../turns/claude/turnResult'

/** How a turn ended that its model's service left without an answer. */
export type Cutoff = {
  /** It had answers before. */
  readonly wasHeard: boolean
  readonly answered?: TurnRecord['answered']
  readonly text: string
  /** Something on the way answered instead. */
  readonly isIntercepted?: boolean | undefined
}

/** An Office's entry for one agent. */
export type LiveAgent = {
  config: AgentConfig
  /** What the window sees. A change is a new record, followed by `emitAgent`. */
  info: AgentInfo
  /** What the agent is still to do, next first. */
  queue: QueueItem[]
  /** Its drain loop runs. */
  running: boolean
  /** It isn't on the team any more, and only ends its turn. */
  hasLeft?: true | undefined
  /** Its file went while it had something to do, as on a branch that lacks it. It ends that, and starts no other card. */
  isAway?: true | undefined
  /** Its program, when that isn't Claude Code. It stays between turns. */
  acp?: LiveAcp | undefined

  /** The names of the helpers that it has started, to which it may write. */
  helpers?: ReadonlySet<string>

  /** The turn under way. */
  turn?: TurnRecord | undefined
  /** Stops the current turn. */
  abort?: AbortController | undefined
  /** The current turn's live session. */
  stream?: Query | undefined
  /** The turn under way stays out of the chat: what is known so far of the tool call it is writing. */
  quiet?: { readonly text: string; readonly block?: number } | undefined
  /** The teammate who has the turn under way done, from before that begins until all that follows it is done. */
  driver?: string | undefined
  /** The card for which it picks an agent in the turn under way. */
  assigns?: string | undefined
  /** The first answer of the turn under way gets the clarifying header. */
  clarifying?: boolean | undefined
  /** Its chat was cleared during the turn under way, which leaves nothing in the new one. */
  isCleared?: true | undefined

  /** The plan, model and effort chosen for the next turn. */
  routed?: RoutedTurn | undefined
  /** The runtime of the last turn. */
  lastPlan?: string | undefined
  /** The plan just refused every model it offers. */
  refusedPlan?: string | undefined
  /** The turn under way came to the end of its plan, or of its model. */
  hitLimit?: true | undefined
  /** The turn under way ended because a budget is used up that holds back everything. */
  hitBudget?: true | undefined
  /** The turn under way ended without an answer of its model's service. */
  unreached?: Cutoff | undefined
  /** The system ended the program of the turn under way, as it does when memory runs out. */
  wasKilled?: true | undefined
  /** What the person added to the turn under way, when that has no task, and the agent has read. */
  added?: readonly string[] | undefined
  /** The teammate whose turn is under way may drive the agent no longer, so the turn isn't run again. */
  lostDriver?: true | undefined
  /** Decided during the turn, applied after it. */
  pendingPark?: Park | undefined
  /** The task that the person paused by putting another one first. */
  pausing?: string | undefined
  /** The queued turns whose wait for a plan or a budget the chat already tells of. */
  waitNoted?: readonly QueueItem[] | undefined
  /** It stopped at a spending limit, and goes on when that is lifted. */
  pausedForBudget?: boolean | undefined

  /** What the turn under way tells its session, which counts as told once the session has begun. */
  telling?: Telling | undefined
  /** By session: the version of the roster that it heard of last. */
  toldTeam?: Map<string, number>
}

type Telling = Told & {
  readonly rosterVersion: number
  /** How many of the agent's notes. */
  readonly notes: number
  /** It is part of the person's own conversation with the agent. */
  readonly talks: boolean
  /** The news that it reads outside the agent's chat. */
  readonly news?: string | undefined
}

/** One entry of an agent's turn queue. It is plain data, so what the person said can wait across a restart. */
export type QueueItem = {
  /** What the agent is told, before the context is put around it. */
  readonly prompt: string
  /** Files sent along; they are read when the turn starts. */
  readonly attachments?: readonly Attachment[]
  /** What the app itself adds, below the prompt and the files. */
  readonly appNote?: string
  readonly source: TurnSource
  readonly taskId?: string
  /** The task that was being worked on when the person said it, and whose agent was to hear it then. */
  readonly addedTo?: string | undefined
  /** The parked card whose question this answers. */
  readonly answersCard?: string
  /** The card that this turn reviews. */
  readonly reviewCardId?: string
  /** The card for which the lead is to pick an agent. */
  readonly assigns?: string
  /** Nothing of the turn shows in the chat; the specialists it recommends show in the sidebar. */
  readonly quiet?: true
  /** Nothing of the turn shows in the chat; the app reads the reply. */
  readonly silent?: true
  /** The channel of the team's chat that gets the reply. */
  readonly replyTo?: string
  /** The teammate who drives the agent. */
  readonly driver?: string
  /** The person asked for a clarifying answer. */
  readonly clarify?: true
  /** Starts a new session instead of resuming the agent's own, */
  readonly fresh?: true
  /** which stays the agent's session all the same. */
  readonly keepSession?: true
  /** The chat message that waited while the agent was busy. */
  readonly waitingMessageId?: string
  /** How often in a row it was paid for and came to nothing, since the model's answers broke off. */
  readonly paidInVain?: number | undefined
  /** It goes on with a turn that a quit cut off, which counts as under way already. */
  readonly resumes?: true
  /** The agent had ended that turn on its task, so only what follows it is still to be done. */
  readonly ended?: EndedTurn
  /** What the cost log calls the turn. */
  readonly purpose?: 'fix' | 'handoff' | 'plan' | 'onboarding'
  /** Whoever asked for it goes on without its reply after a while. */
  readonly expires?: true | undefined
  readonly nextStep?: NextStep | undefined
  /** Nobody asked for it, so it begins only while the owner has stayed in the Focused view since then. */
  readonly seenAt?: Timestamp | undefined
}

/** The report with which an agent ended its turn on a task, and whether it is known to leave no question. */
type EndedTurn = { readonly text: string; readonly isDone: boolean }

/** The leave that one turn of the manager has to start a hire's next step, once. */
export type NextStep = { readonly hireId: string; used?: true }

/** Who asked: the person, a card's task, news for a lead, or the app itself. */
export type TurnSource = 'user' | 'task' | 'update' | 'system'

/** What a turn gives back: the final reply, or why it failed. */
export type TurnResult = {
  readonly ok: boolean
  readonly text: string
  /** Somebody stopped it: neither a fault nor a limit or a budget did. */
  readonly isStopped?: true
}

/** Why a card stops for the person. */
export type Park = Omit<CardInput, 'since'>

type RoutedTurn = { readonly runtime: string; readonly model?: string; readonly effort?: Effort }

/** A turn under way. */
export type TurnRecord = {
  /** The first 12 characters of a UUID; names the folder of its undo copies. */
  readonly id: string
  readonly taskId?: string
  /** The card under review. */
  readonly cardId?: string
  /** Their own words began it, and not a card, news or the app. */
  readonly fromPerson?: boolean
  /** The folder it works in, and the card whose checkout that is. */
  readonly cwd: string
  readonly wtCard?: string
  /** The other computer that it runs on. Then it works in the folder there, and no file here is its own. */
  readonly runner?: Runner | undefined
  readonly startedAt: Timestamp
  /** The commit that the folder was on. */
  readonly head?: string
  readonly runtime: string
  readonly model?: string
  readonly effort?: Effort
  /** The label of the task's step on the model ladder. */
  readonly step?: string
  readonly purpose?: string
  /** What pays for it. The connection may change before it ends. */
  readonly payer?: string
  readonly keepSession?: true
  /** Its task has a conversation of its own in the project's folder, apart from the agent's chat. */
  readonly isApart?: boolean
  /** Takes what the person adds while the turn runs; absent when they can't, as in a review. */
  readonly input?: TurnInput
  /** The teammate who drives the agent. */
  readonly driver?: string
  readonly meter?: SdkMeter
  readonly nextStep?: NextStep | undefined
  /** The dollars that it may spend, and what sets that limit. */
  readonly capUsd?: number
  readonly capOf?: Budget['of']

  /** Its Claude Code, once that is started. */
  run?: ClaudeRun
  /** What the agent has said since its last tool call. */
  said?: string | undefined
  /** Its run on another program, once that has a session. */
  acp?: AcpRun
  sessionId?: string
  /** When its model answered last. What isn't charged yet counts for that day. */
  answeredAt?: Timestamp
  /** Whether an answer of its model came to its end, or only began. Either is paid for. */
  answered?: 'partly' | 'whole' | undefined
  /** The ids of the model's answers since the run's last result. */
  answers?: Set<string> | undefined
  /** Whether each file it edited was there before, by absolute path; undefined when no copy could be kept. */
  readonly files: Map<string, boolean | undefined>
  /** The calls that are to write a file and haven't come back, by their id. */
  readonly writes?: Map<string, { readonly tool: string; readonly file: string }>
  /** The files that were kept for commands that haven't come back, by the call's id. */
  atStake?: Map<string, readonly string[]>
  ranCommands?: true
  /** What they wrote, once it has ended. */
  byCommands?: readonly string[]
  moreByCommands?: number | undefined
  /** Each tool call as text, by its id. */
  readonly calls: Map<string, string>
  /** The ids of those that the person had allowed once. */
  readonly allowedCalls: Set<string>
  /** Nobody answered when it asked for something, so it goes on without whatever needs the person. */
  unanswered?: true | undefined
  /** The id of the refused call with whose answer the turn ends. */
  lastCall?: string | undefined
  /** The names of the tool servers that the app itself gave it. */
  ownServers?: ReadonlySet<string>
  /** Some tool call got the work further. */
  progressed?: true
  /** The kind of the last error that the model's service reported. */
  apiError?: string | undefined
  /** What is used up, as Claude Code said. */
  limit?: UsageLimit | undefined
  /** The person has changed the account of its plan since it began, so it tells nothing of that plan's limits. */
  isFormerAccount?: true
}

/** The plan is used up until then, or only one of its models. */
export type UsageLimit = { readonly until: Timestamp; readonly model?: ModelFamily | undefined }
