/**
 * Gives a browser orders and hears what happens in it, by Chromium's own protocol: messages of JSON over two pipes,
 * each ended by a zero byte. A driver made for tests would keep every start waiting, for much that no window needs.
 */
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands

/** The way to one page, or to the browser itself. */
export class Session extends EventEmitter<ProtocolMapping.Events> {
  readonly id: string | undefined
  readonly #link: Link

  constructor(link: Link, id?: string) {
    super()
    this.id = id
    this.#link = link
  }

  /** The browser takes orders as they come: the next needn't wait for an answer. */
  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.#link.send(this, { method, params, sessionId: this.id })
  }

  /** The way to a page or frame that the browser was told to attach to. */
  attached(sessionId: string): Session {
    const session = this.#link.sessions.get(sessionId)
    if (!session) throw closed()
    return session
  }
}

export type BrowserLink = {
  readonly browser: Session
  /** Resolves when the browser can't be reached any more, before the orders that it left unanswered fail. */
  readonly closed: Promise<void>
}

export const linkBrowser = (toBrowser: Writable, fromBrowser: Readable): BrowserLink =>
  new Link(toBrowser, fromBrowser)

type Message = {
  readonly id?: number
  readonly sessionId?: string
  readonly method?: string
  readonly params?: unknown
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

type Order = {
  readonly by: Session
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

class Link {
  readonly browser = new Session(this)
  readonly closed: Promise<void>
  readonly sessions = new Map<string, Session>()
  readonly #toBrowser: Writable
  readonly #unanswered = new Map<number, Order>()
  #lastOrder = 0
  #isOpen = true

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser
    readMessages(fromBrowser, message => this.#take(message))
    this.closed = new Promise(resolve => {
      fromBrowser.on('close', () => setImmediate(resolve))
    })
    void this.closed.then(() => {
      this.#isOpen = false
      setImmediate(() => this.#giveUp(() => true))
    })
    // The browser ended: "close" tells.
    for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => undefined)
  }

  send(by: Session, order: object): Promise<never> {
    return new Promise((resolve, reject) => {
      const isThere = by === this.browser || (by.id !== undefined && this.sessions.get(by.id) === by)
      if (!this.#isOpen || !isThere) return reject(closed())
      this.#unanswered.set(++this.#lastOrder, { by, resolve, reject })
      this.#toBrowser.write(`${JSON.stringify({ id: this.#lastOrder, ...order })}\0`)
    })
  }

  #take({ id, sessionId, method, params, result, error }: Message): void {
    if (id !== undefined) {
      const order = this.#unanswered.get(id)
      this.#unanswered.delete(id)
      return error ? order?.reject(new Error(error.message)) : order?.resolve(result as never)
    }
    const about = (params as { readonly sessionId?: string } | undefined)?.sessionId
    if (about !== undefined && method === 'Target.attachedToTarget')
      this.sessions.set(about, new Session(this, about))
    const session = sessionId === undefined ? this.browser : this.sessions.get(sessionId)
    if (method !== undefined) (session as EventEmitter | undefined)?.emit(method, params)
    if (about !== undefined && method === 'Target.detachedFromTarget') {
      this.sessions.delete(about)
      this.#giveUp(({ id: lost }) => lost === about)
    }
  }

  #giveUp(isLost: (session: Session) => boolean): void {
    for (const [id, { by, reject }] of this.#unanswered) {
      if (!isLost(by)) continue
      this.#unanswered.delete(id)
      reject(closed())
    }
  }
}

const closed = (): Error => new Error('The page was closed.')

const readMessages = (from: Readable, take: (message: Message) => void): void => {
  let begun: Buffer[] = []
  from.on('data', (piece: Buffer) => {
    let at = 0
    for (let end = piece.indexOf(0); end >= 0; end = piece.indexOf(0, at)) {
      const text = Buffer.concat([...begun, piece.subarray(at, end)]).toString()
      // Whoever waits for one message goes on before the next arrives.
      setImmediate(() => take(JSON.parse(text) as Message))
      begun = []
      at = end + 1
    }
    if (at < piece.length) begun.push(piece.subarray(at))
  })
}
