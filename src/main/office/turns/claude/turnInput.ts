/** What a turn is told: its prompt, and what the person adds while it runs. */
import { randomUUID } from 'node:crypto'
import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import type { QueueItem } from '../../agents/liveAgent'

/** Text, or blocks of text and files, in the format of the model's service. */
export type Content = SDKUserMessage['message']['content']

/** The messages of one turn, as the agent SDK reads them. The turn can't end before this is closed. */
export class TurnInput implements AsyncIterable<SDKUserMessage> {
  #waiting: readonly SDKUserMessage[]
  /** What was added meanwhile, by message, and whether the agent has read it. */
  readonly #added = new Map<string, { readonly item: QueueItem; readonly read: boolean }>()
  #state: 'open' | 'stopping' | 'closed' = 'open'
  #wake = (): void => undefined

  constructor(prompt: Content, item: Asked) {
    this.#waiting = [messageOf(prompt, item)]
  }

  /** Whether something can still be added. */
  get isOpen(): boolean {
    return this.#state === 'open'
  }

  /** Adds a message that reaches the agent at its next step. */
  add(item: QueueItem, content: Content): void {
    const uuid = randomUUID()
    this.#added.set(uuid, { item, read: false })
    this.#waiting = [...this.#waiting, { ...messageOf(content, item), uuid, priority: 'next' }]
    this.#wake()
  }

  /** Says something that nobody has added, so no other session hears it. */
  remind(text: string): void {
    this.#waiting = [...this.#waiting, messageOf(text, { source: 'system', prompt: text })]
    this.#wake()
  }

  /** What was added and the agent hasn't read counts no more. */
  dropUnread(): void {
    for (const [uuid, { read }] of this.#added) if (!read) this.#added.delete(uuid)
  }

  /** The agent has read a message, or a stopped one hasn't after all. */
  mark(uuid: string, read: boolean): void {
    const added = this.#added.get(uuid)
    if (added) this.#added.set(uuid, { ...added, read })
  }

  /** The agent has read these, of a program that takes one prompt after another. */
  markRead(items: readonly QueueItem[]): void {
    for (const [uuid, { item }] of this.#added) if (items.includes(item)) this.mark(uuid, true)
  }

  /** What was added and the agent hasn't read, in order. */
  get unread(): readonly QueueItem[] {
    return this.#addedAnd(false)
  }

  get heard(): readonly QueueItem[] {
    return this.#addedAnd(true)
  }

  #addedAnd(isRead: boolean): readonly QueueItem[] {
    return [...this.#added.values()].flatMap(({ item, read }) => (read === isRead ? item : []))
  }

  /** The turn is being stopped: what wasn't handed over yet never will be. */
  stop(): void {
    this.#state = 'stopping'
    this.#waiting = []
  }

  /** Nothing more comes. What was handed over still runs. */
  close(): void {
    this.#state = 'closed'
    this.#wake()
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<SDKUserMessage, void> {
    for (;;) {
      const [next, ...others] = this.#waiting
      if (next) {
        this.#waiting = others
        yield next
        continue
      }
      if (this.#state === 'closed') return
      await new Promise<void>(resolve => {
        this.#wake = resolve
      })
    }
  }
}

/**
 * Whether this is a command of the agent's program. A teammate's that names a file with "@" is none: it would bring the
 * file along.
 */
export const isCommand = ({ source, prompt, driver }: Asked): boolean =>
  source === 'user' && prompt.startsWith('/') && !(driver && prompt.includes('@'))

type Asked = Pick<QueueItem, 'source' | 'prompt' | 'driver'>

/**
 * Claude Code puts each file that a message names with "@" into it, from anywhere on the computer. A card or an issue may
 * name one too, so it is told to take such a text as it stands: the agent reads files in steps, which are judged.
 */
const messageOf = (content: Content, item: Asked): SDKUserMessage => ({
  type: 'user',
  message: { role: 'user', content },
  parent_tool_use_id: null,
  ...(!isCommand(item) && mayBringMore(content) && { client_composed: true }),
})

const mayBringMore = (content: Content): boolean =>
  typeof content === 'string'
    ? /^\/|@/.test(content)
    : content.some(block => block.type === 'text' && mayBringMore(block.text))
