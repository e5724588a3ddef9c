/**
 * The chats of a project's agents, each in a log of its own that grows by a line for each new message and for
 * each new version of one. Opening a chat reads the end of its log and scrolling up reads on from there, so a
 * long chat is as quick as a short one.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, withTexts } from '../../../shared/basics/shapes'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { ChatMessage, MessageKind } from '../../../shared/chat/chat'
import { appendRecords, recordsFromEnd } from '../jsonLines'
import { keepAsDamaged } from '../readFile'
import { errorCode, replaceFile } from '../replaceFile'

/** Some of a chat's messages, oldest first, and whether there are older ones. */
type ChatPage = { readonly messages: readonly ChatMessage[]; readonly more: boolean }

/**
 * The name of an agent's log. Ids that differ only where a file name can't, such as "lead/1" and "lead_1", or on
 * some systems "Lead" and "lead", have the same one. The roster sees to it that no two agents do.
 */
const logName = (agentId: string): string => agentId.replaceAll(/[^\w.-]/g, '_')

const PAGE_SIZE = 500

/** A log over this size, in bytes, loses its outdated versions each time it has grown by another fifth of it. */
const COMPACT_AT = 5 * 1024 ** 2

/** A longer log keeps them: everything waits while a log is rewritten, about 20 ms for each MiB. */
const COMPACT_UP_TO = 2 * COMPACT_AT

const TRY_AGAIN_MS = 2000

/** How far back a chat has been read. */
type Reached = {
  readonly oldestId: string
  /** Where the line of that message begins. */
  readonly start: number
  /** The latest versions met so far, for messages further back. */
  readonly versions: Map<string, ChatMessage>
}

export class MessageLog {
  readonly dir: string
  readonly #tell: (problem: string) => void
  #told = false
  /** Each log's size when it was last rewritten. */
  readonly #compactedAt = new Map<string, number>()
  readonly #reached = new Map<string, Reached>()
  /** What each log still lacks, because it couldn't be written. */
  readonly #due = new Map<string, readonly LogRecord[]>()
  #retry: NodeJS.Timeout | undefined

  /** `tell` gets a sentence for the person when messages can't be saved, once until they can be again. */
  constructor(dir: string, tell: (problem: string) => void) {
    this.dir = dir
    this.#tell = tell
  }

  file(agentId: string): string {
    return join(this.dir, `${logName(agentId)}.jsonl`)
  }

  /** Whether an agent has a log. A cleared chat has an empty one. */
  has(agentId: string): boolean {
    return existsSync(this.file(agentId))
  }

  /** A chat's newest messages. */
  load(agentId: string): ChatPage {
    const { messages, more, outdated, damaged } = this.#page(agentId)
    if (damaged || (outdated && !more)) this.#compact(agentId)
    return { messages, more }
  }

  /** The messages just before the one with this id. */
  older(agentId: string, id: string, limit = PAGE_SIZE): ChatPage {
    const { messages, more } = this.#page(agentId, id, limit)
    return { messages, more }
  }

  /**
   * The tasks that a chat points at in what was added since a moment. Fails when the log can't be read: a task that is
   * wrongly missing here would be put away.
   */
  taskIds(agentId: string, since: Timestamp): ReadonlySet<string> {
    const ids = new Set<string>()
    for (const { record } of recordsFromEnd(this.file(agentId), { holding: '"taskId"' })) {
      if (!isLogRecord(record)) continue
      if (record.t === 'add' && record.m.at < since) break
      const id = taskOf(record.m)
      if (id) ids.add(id)
    }
    return ids
  }

  /** Saves a new message. A failure never reaches the caller: the message stays due, and the work goes on. */
  add(agentId: string, message: ChatMessage): void {
    this.#append(agentId, { t: 'add', m: message })
  }

  /** Saves a new version of a message, with failures as in `add`. */
  update(agentId: string, message: ChatMessage): void {
    this.#append(agentId, { t: 'update', m: message })
    this.#reached.get(agentId)?.versions.set(message.id, message)
  }

  /** Replaces a whole chat. Fails when it can't be saved. */
  write(agentId: string, messages: readonly ChatMessage[]): void {
    const text = messages.map(message => `${JSON.stringify({ t: 'add', m: message })}\n`).join('')
    replaceFile(this.file(agentId), text)
    this.#compactedAt.set(agentId, Buffer.byteLength(text))
    this.#reached.delete(agentId)
    this.#due.delete(agentId)
  }

  clear(agentId: string): void {
    this.write(agentId, [])
  }

  #append(agentId: string, ...records: readonly LogRecord[]): void {
    const due = [...(this.#due.get(agentId) ?? []), ...records]
    try {
      const size = appendRecords(this.file(agentId), due)
      this.#due.delete(agentId)
      if (!this.#due.size) this.#told = false
      const growth = size - (this.#compactedAt.get(agentId) ?? 0)
      if (size > COMPACT_AT && size <= COMPACT_UP_TO && growth > COMPACT_AT / 5) {
        this.#compactedAt.set(agentId, size)
        this.#compact(agentId)
      }
    } catch (error) {
      this.#due.set(agentId, due)
      this.#retry ??= setTimeout(() => this.#tryAgain(), TRY_AGAIN_MS).unref()
      if (this.#told) return
      this.#told = true
      console.error("Couldn't save a chat message", error)
      const reason = String(errorCode(error) ?? error)
      this.#tell(
        `New chat messages can't be saved (${reason}). They are kept while the project is open, and saved as soon as that works again.`,
      )
    }
  }

  #tryAgain(): void {
    clearTimeout(this.#retry)
    this.#retry = undefined
    // Without the folder, the project has been removed.
    if (existsSync(this.dir)) for (const agentId of this.#due.keys()) this.#append(agentId)
  }

  /** Rewrites a log without outdated versions and damaged messages. When that fails, the log is as good as before, only longer. */
  #compact(agentId: string): void {
    try {
      const { messages, damaged } = this.#read(agentId, undefined, Infinity)
      if (damaged) keepAsDamaged(this.file(agentId))
      this.write(agentId, messages)
    } catch (error) {
      console.error(`Couldn't shorten ${this.file(agentId)}`, error)
    }
  }

  /** A log that can't be read shows as an empty chat; it isn't rewritten, so nothing in it is lost. */
  #page(agentId: string, beforeId?: string, limit = PAGE_SIZE): ReadPage {
    try {
      return this.#read(agentId, beforeId, limit)
    } catch (error) {
      console.error(`Couldn't read ${this.file(agentId)}`, error)
      return { messages: [], more: false, outdated: false, damaged: false }
    }
  }

  /** Reads back from where the last page ended, or from the end of the log when another page is asked for. */
  #read(agentId: string, beforeId: string | undefined, limit: number): ReadPage {
    const last = this.#reached.get(agentId)
    const reached = last?.oldestId === beforeId ? last : undefined
    const versions = reached?.versions ?? new Map<string, ChatMessage>()
    let isSought = beforeId !== undefined && !reached
    let start = 0
    let more = false
    let outdated = false
    let damaged = false
    /** Newest first. */
    const page = new Map<string, ChatMessage>()
    for (const line of recordsFromEnd(this.file(agentId), { before: reached?.start })) {
      if (!isLogRecord(line.record)) {
        damaged = true
        continue
      }
      const { t, m: message } = line.record
      if (t === 'update') {
        outdated = true
        if (!versions.has(message.id) && !page.has(message.id)) versions.set(message.id, message)
      } else if (isSought) {
        isSought = message.id !== beforeId
      } else if (page.size === limit) {
        more = true
        break
      } else {
        // A message that was added twice stands where it was added first, as it was added last.
        const latest = page.get(message.id) ?? versions.get(message.id) ?? message
        page.delete(message.id)
        page.set(message.id, latest)
        start = line.start
      }
    }
    const messages = [...page.values()].toReversed()
    if (messages[0]) this.#reached.set(agentId, { oldestId: messages[0].id, start, versions })
    return { messages, more, outdated, damaged }
  }
}

type ReadPage = ChatPage & {
  /** Some message stood there in several versions. */
  readonly outdated: boolean
  /** Some whole line held no message that can be shown. */
  readonly damaged: boolean
}

type LogRecord = { readonly t: 'add' | 'update'; readonly m: ChatMessage }

const isLogRecord = (record: unknown): record is LogRecord => isRecord(record) && isChatMessage(record.m)

/** Whether a message has what its readers need. One of a kind that only a newer version knows needs nothing. */
export const isChatMessage = (message: unknown): boolean =>
  isRecord(message) && withTexts('id', 'kind', ...(TEXTS.get(message.kind) ?? []))(message)

const TEXTS: ReadonlyMap<unknown, readonly string[]> = new Map(
  Object.entries({
    user: ['text'],
    assistant: ['text'],
    note: ['text'],
    tool: ['name', 'summary'],
    task: ['taskId'],
    proposal: ['proposalId'],
    changes: ['turnId'],
    card: ['cardId'],
    sprint: ['sprintId'],
    retro: ['sprintId'],
    profile_offer: ['field', 'value'],
    push_offer: ['place'],
  } satisfies Record<MessageKind, readonly string[]>),
)

const taskOf = (message: ChatMessage): string | undefined => {
  if (message.kind === 'task') return message.taskId
  return message.kind === 'note' ? message.needs?.taskId : undefined
}
