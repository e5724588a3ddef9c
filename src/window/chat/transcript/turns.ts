/** Groups a chat into turns, and folds the work of a finished turn away from its answer. */
import { localDay } from '../../../shared/basics/localDay'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { plural } from '../../../shared/basics/words'
import type { AssistantMessage, ChangesMessage, ChatMessage, ToolMessage } from '../../../shared/chat/chat'
import { isOwn } from '../../../shared/chat/chat'

/** A message of the person, the start of a run or the first news of a day, and all that follows until the next. */
export type TranscriptTurn = {
  /** Absent when the chat begins in the middle of a turn, and when no message started the run. */
  readonly head?: ChatMessage
  /** When the agent began on it, where that is known. */
  readonly runStart?: Timestamp | undefined
  readonly items: readonly ChatMessage[]
}

export type StartsTurn = (message: ChatMessage) => boolean

/**
 * The chat's turns, oldest first. Turns whose messages are the same as before stay the same objects, so that a new
 * message redraws only its own turn.
 */
export const toTurns = (
  messages: readonly ChatMessage[],
  startsTurn: StartsTurn = () => false,
  before: readonly TranscriptTurn[] = [],
): readonly TranscriptTurn[] => {
  const turns: { head?: ChatMessage; runStart?: Timestamp | undefined; items: ChatMessage[] }[] = []
  for (const message of messages) {
    const turn = turns.at(-1)
    const runStart = isOwn(message) ? message.runStart : undefined
    if (message.kind === 'user' || startsTurn(message) || isOfLaterDay(message, turn))
      turns.push({ head: message, items: [] })
    else if (!turn || isOver(turn, runStart)) turns.push({ runStart, items: [message] })
    else {
      turn.runStart ??= runStart
      turn.items.push(message)
    }
  }
  const known = new Map(before.map(turn => [firstOf(turn), turn]))
  return turns.map(turn => {
    const earlier = known.get(firstOf(turn))
    return earlier && sameTurn(earlier, turn) ? earlier : turn
  })
}

/**
 * Whether a message that no run brought, such as a note of the app's, came on a later day than the turn before it. There it
 * would seem to be of that turn's day. The first of a chat, or of a part of it, counts as one.
 */
const isOfLaterDay = (message: ChatMessage, turn: TranscriptTurn | undefined): boolean => {
  if (isOwn(message) || message.kind === 'changes') return false
  const last = turn && (turn.items.at(-1) ?? turn.head)
  return !last || localDay(last.at) < localDay(message.at)
}

/** Whether a turn holds an earlier run than this one. Its answer would fold away with the new run's work. */
export const isOver = (turn: TranscriptTurn, runStart: Timestamp | undefined): boolean =>
  runStart !== undefined && runStart !== turn.runStart && turn.items.some(isOwn)

const firstOf = ({ head, items }: TranscriptTurn): ChatMessage | undefined => head ?? items[0]

const sameTurn = (a: TranscriptTurn, b: TranscriptTurn): boolean =>
  a.head === b.head && a.items.length === b.items.length && a.items.every((item, at) => item === b.items[at])

/** The wait for its run isn't part of a turn. */
export const startOf = ({ head, runStart, items }: TranscriptTurn): Timestamp =>
  Math.max(head?.at ?? 0, runStart ?? 0) || (items[0]?.at ?? 0)

/** What a person may still have to act on. */
const ACTIONABLE: ReadonlySet<ChatMessage['kind']> = new Set([
  'task',
  'proposal',
  'sprint',
  'retro',
  'card',
  'push_offer',
])

/** Whether a message stays in sight when its turn folds. */
const kept = (message: ChatMessage): boolean =>
  ACTIONABLE.has(message.kind) ||
  (message.kind === 'note' && (message.tone === 'error' || message.keep === true))

/** A finished turn, taken apart. */
export type TurnFold = {
  /** All up to the last tool call, which folds away. */
  readonly work: readonly ChatMessage[]
  /** What the agent said before its answer, where nobody can open the work. */
  readonly earlier: readonly AssistantMessage[]
  /** The answer: what the agent said after its last tool call. */
  readonly summary: readonly AssistantMessage[]
  /** What stays in sight below the answer. */
  readonly after: readonly ChatMessage[]
  readonly changes: readonly ChangesMessage[]
  readonly steps: number
  readonly durationMs: number
}

const isReply = (message: ChatMessage): message is AssistantMessage => message.kind === 'assistant'
const isChanges = (message: ChatMessage): message is ChangesMessage => message.kind === 'changes'
export const isTool = (message: ChatMessage): message is ToolMessage => message.kind === 'tool'

/**
 * Nothing for a turn without a tool call: there is no work to fold away. Where nobody can open the work, the last thing
 * that the agent said is its answer, even if it went on with a step.
 */
export const foldTurn = (turn: TranscriptTurn, opens = true): TurnFold | null => {
  const { items } = turn
  const last = items.findLastIndex(isTool)
  const lastTool = items[last]
  if (!lastTool) return null
  const before = items.slice(0, last + 1).filter(item => !isChanges(item))
  const tail = items.slice(last + 1)
  const replies = tail.filter(isReply)
  const summary = replies.length || opens ? replies : before.filter(isReply).slice(-1)
  return {
    work: before.filter(item => !kept(item)),
    earlier: opens ? [] : before.filter(isReply).filter(reply => !summary.includes(reply)),
    summary,
    after: [...before.filter(kept), ...tail.filter(item => !isReply(item) && !isChanges(item))],
    changes: items.filter(isChanges),
    steps: items.filter(isTool).length,
    durationMs: Math.max(0, (summary[0] ?? lastTool).at - startOf(turn)),
  }
}

/** Whether nothing is left of an agent's part once its work isn't shown, as where the person wrote in the middle of it. */
export const isBare = (fold: TurnFold | null): boolean =>
  fold !== null && ![fold.summary, fold.after, fold.changes].some(({ length }) => length > 0)

/** The kept notes that may stand above the answer. One that follows another note, as an answer its question, stays there. */
export const keptFirst = (after: readonly ChatMessage[]): readonly ChatMessage[] => {
  const notes = after.filter(message => message.kind === 'note')
  const end = notes.findIndex(({ keep }) => !keep)
  return end < 0 ? notes : notes.slice(0, end)
}

/** Such as "Worked for 4m 12s · 18 steps · 5 files changed". */
export const workLabel = (
  { durationMs, steps }: Pick<TurnFold, 'durationMs' | 'steps'>,
  files: number,
  duration: (milliseconds: number) => string,
): string =>
  [
    durationMs >= 1000 ? `Worked for ${duration(durationMs)}` : 'Worked',
    plural(steps, 'step'),
    files > 0 && `${plural(files, 'file')} changed`,
  ]
    .filter(Boolean)
    .join(' · ')

/** One message, or tool calls that follow each other. */
type Segment = ChatMessage | readonly ToolMessage[]

export const segments = (items: readonly ChatMessage[]): readonly Segment[] => {
  const found: (ChatMessage | ToolMessage[])[] = []
  for (const item of items) {
    const run = found.at(-1)
    if (!isTool(item)) found.push(item)
    else if (Array.isArray(run)) run.push(item)
    else found.push([item])
  }
  return found
}
