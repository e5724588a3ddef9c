/** An agent's chat: its messages, by kind, and the files people send along. */
import type { Timestamp } from '../basics/timestamp'
import type { BoardColumn } from '../board/board'

/** A file on its way from the composer to the engine. */
export type Upload = {
  /** As the person had it, without a folder. */
  readonly name: string
  /** May be empty when the system doesn't know the type. */
  readonly mime: string
  /** The file's bytes, Base64-encoded. */
  readonly data: string
}

/** An uploaded file as the user's message keeps it. */
export type Attachment = {
  readonly name: string
  /** The absolute path of the saved copy. */
  readonly path: string
  readonly mime: string
  /** In bytes. */
  readonly size: number
}

type MessageOf<Kind extends string> = {
  /** A random UUID, whole. */
  readonly id: string
  readonly at: Timestamp
  readonly kind: Kind
}

/** What an agent itself says and does. */
type OfRun = {
  /** When the run began that it came from. Not every run has a message that starts it. */
  readonly runStart?: Timestamp
  /** The card in whose checkout it worked. */
  readonly wtCard?: string
}

/** What the person, or a teammate driving the agent, wrote. */
export type UserMessage = MessageOf<'user'> & {
  readonly text: string
  readonly attachments?: readonly Attachment[]
  /** Sent while the agent was busy: still "waiting" for its turn, or "steered" into the running one. */
  readonly whileWorking?: 'waiting' | 'steered'
}

/** What the agent answered. */
export type AssistantMessage = MessageOf<'assistant'> &
  OfRun & {
    readonly text: string
    /** The text is the model's thinking, kept because it wrote nothing else. */
    readonly thought?: true
  }

/** One tool the agent used, and its result once there is one. */
export type ToolMessage = MessageOf<'tool'> &
  OfRun & {
    /** As the runtime names it; a tool server's tool begins "mcp__<server>__". */
    readonly name: string
    /** One line for people. */
    readonly summary: string
    readonly toolUseId: string
    /** Shortened for display. */
    readonly input: string
    /** Shortened for display. */
    readonly output?: string
    readonly isError?: boolean
    readonly done?: boolean
  }

/** A line from the app itself. */
export type NoteMessage = MessageOf<'note'> & {
  readonly text: string
  /** "info" when absent. */
  readonly tone?: 'info' | 'error'
  /** It says why the agent's turn ended badly. */
  readonly endsTurn?: true
  /** The note asks the person about this task; the outcome says, in a few words, how it was settled. */
  readonly needs?: { readonly taskId: string; readonly outcome?: string }
  /** It tells of branches or runs, for those who write code. The Focused view shows the jobs themselves instead. */
  readonly technical?: true
  /** Stays in view when the window folds a turn's steps away. */
  readonly keep?: true
  /** The lesson this note records. */
  readonly lesson?: { readonly id: string; readonly undone?: true }
}

/** A task handed out in this chat. */
export type TaskMessage = MessageOf<'task'> & { readonly taskId: string }

/** A proposal the person decides on. */
type ProposalMessage = MessageOf<'proposal'> & { readonly proposalId: string }

/** The files a turn changed, which the person can put back. */
export type ChangesMessage = MessageOf<'changes'> & { readonly turnId: string }

/** An edit of a card that an agent proposes: only the fields that would differ. */
export type CardEdit = {
  readonly title?: string
  /** The whole new brief. */
  readonly description?: string
  readonly doneWhen?: string
  readonly assignee?: string
  readonly column?: BoardColumn
}

/** A card shown in the chat, perhaps with an edit or a revision to decide on. */
export type CardMessage = MessageOf<'card'> & {
  /** A card, a task that a card carries, or a draft task without a card yet. */
  readonly cardId: string
  readonly changes?: CardEdit
  /** The card changed after it was finished, and this offers to do the new work. */
  readonly revision?: true
  /** Absent until decided: an edit ends "applied" or "dismissed", a revision in any but "applied". */
  readonly resolved?: 'applied' | 'dismissed' | 'revised' | 'queued'
}

/** The plan of a sprint. */
type SprintMessage = MessageOf<'sprint'> & { readonly sprintId: string }

/** The retrospective of a finished sprint. */
type RetroMessage = MessageOf<'retro'> & { readonly sprintId: string }

/** The parts of the person's profile that the lead may offer to add to. */
export type ProfileField = 'role' | 'expertise' | 'preferences' | 'facts'

/** Something the lead learned about the person, offered for their profile. */
export type ProfileOfferMessage = MessageOf<'profile_offer'> & {
  readonly field: ProfileField
  readonly value: string
  /** Absent until the person decides. */
  readonly resolved?: 'saved' | 'dismissed'
}

/** Asks whether finished work goes to where the project came from. */
export type PushOfferMessage = MessageOf<'push_offer'> & {
  /** Such as "github.com/shop/site". */
  readonly place: string
  /** Absent until the person decides. */
  readonly resolved?: 'pushed' | 'kept'
}

/** One message of an agent's chat. */
export type ChatMessage =
  | UserMessage
  | AssistantMessage
  | ToolMessage
  | NoteMessage
  | TaskMessage
  | ProposalMessage
  | ChangesMessage
  | CardMessage
  | SprintMessage
  | RetroMessage
  | ProfileOfferMessage
  | PushOfferMessage

export type MessageKind = ChatMessage['kind']

/** A message that hasn't been added to a chat yet, which is what gives it its id and time. */
export type NewMessage = WithoutIdentity<ChatMessage>

type WithoutIdentity<Message> = Message extends ChatMessage ? Omit<Message, 'id' | 'at'> : never

/** Whether the agent itself said or did it. */
export const isOwn = <Message extends NewMessage>(
  message: Message,
): message is Extract<Message, { kind: 'assistant' | 'tool' }> =>
  message.kind === 'assistant' || message.kind === 'tool'
