/**
 * A computer's line to the team server. It can be cut, and what the server tells can be late. It knows what is under way
 * on it, so a walk can wait until nothing is, however long the server takes.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { setImmediate as nextRound } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { homes } from './home'

const realFetch = globalThis.fetch

/** Requests of what runs on no computer of the walk go their usual way. */
export const fetchAtHome: typeof fetch = async (input, init) => {
  const line = homes.getStore()?.line
  return line ? line.fetch(input, init) : realFetch(input, init)
}

/** Has the server answer when it has dealt with all that was said before. */
const ECHO = 'echo'

export class Line {
  /** "deaf": what is asked gets there, but no answer comes back. */
  #state: 'up' | 'deaf' | 'cut' = 'up'
  #isLate = false
  readonly #sockets = new Set<LineSocket>()
  /** Requests without an answer yet. */
  #asked = 0
  /** How often anything went over it. */
  moved = 0

  get state(): 'up' | 'deaf' | 'cut' {
    return this.#state
  }

  get isLate(): boolean {
    return this.#isLate
  }

  get isBusy(): boolean {
    return this.#asked > 0 || [...this.#sockets].some(({ readyState }) => readyState !== WebSocket.OPEN)
  }

  set(state: 'up' | 'deaf' | 'cut'): void {
    this.#state = state
    if (state !== 'up') for (const socket of this.#sockets) socket.terminate()
  }

  /** What the server tells by itself waits from now on, or comes at last. */
  setLate(isLate: boolean): void {
    this.#isLate = isLate
    if (!isLate) for (const socket of this.#sockets) socket.deliver()
  }

  async fetch(input: Parameters<typeof fetch>[0], init?: RequestInit): Promise<Response> {
    this.moved += 1
    if (this.#state === 'cut') throw new TypeError('fetch failed')
    this.#asked += 1
    try {
      const answer = await realFetch(input, init)
      // All of it is here before the request is over.
      const body = await answer.arrayBuffer()
      if (this.#state !== 'up') throw new TypeError('fetch failed')
      const { status, statusText, headers } = answer
      return new Response(body.byteLength ? body : null, { status, statusText, headers })
    } finally {
      this.moved += 1
      this.#asked -= 1
    }
  }

  /** Ends this line, and gives another one in the same state. */
  successor(): Line {
    const line = new Line()
    line.set(this.#state)
    line.setLate(this.#isLate)
    this.set('cut')
    return line
  }

  open(socket: LineSocket): void {
    this.moved += 1
    this.#sockets.add(socket)
    socket.once('close', () => this.#sockets.delete(socket))
    if (this.#state !== 'up') setImmediate(() => socket.terminate())
  }

  /** Waits until the server has dealt with all that was said, and what it told meanwhile is here. */
  async echo(): Promise<void> {
    while (this.isBusy) await nextRound()
    await Promise.all([...this.#sockets].map(socket => socket.echo()))
  }
}

/** Stands in for the connection on which the server tells what changes. */
export class LineSocket extends WebSocket {
  readonly #line = homes.getStore()?.line
  /** What comes of it is that computer's, whoever cuts the line or lets something come. */
  readonly #atHome = AsyncLocalStorage.snapshot()
  /** What came and is late. */
  #late: (readonly unknown[])[] = []
  readonly #echoes: (() => void)[] = []

  constructor(...how: ConstructorParameters<typeof WebSocket>) {
    super(...how)
    this.#line?.open(this)
    this.once('close', () => {
      for (const heard of this.#echoes.splice(0)) heard()
    })
  }

  override send(data: Parameters<WebSocket['send']>[0], ...how: readonly unknown[]): void {
    if (this.#line) this.#line.moved += 1
    super.send(data, ...(how as []))
  }

  override emit(event: string, ...told: unknown[]): boolean {
    if (event !== 'message' || !this.#line) return super.emit(event, ...told)
    if (String(told[0]).includes(`"${ECHO}"`)) {
      this.#echoes.shift()?.()
      return true
    }
    this.#line.moved += 1
    // An answer comes all the same, or the library would take the line for dead.
    if (this.#line.isLate && !String(told[0]).includes('"phx_reply"')) {
      this.#late.push(told)
      return true
    }
    return super.emit(event, ...told)
  }

  override terminate(): void {
    this.#atHome(() => super.terminate())
  }

  deliver(): void {
    this.#atHome(() => {
      for (const told of this.#late.splice(0)) super.emit('message', ...told)
    })
  }

  async echo(): Promise<void> {
    if (this.readyState !== WebSocket.OPEN) return
    await new Promise<void>(resolve => {
      this.#echoes.push(resolve)
      super.send(JSON.stringify([null, ECHO, 'phoenix', 'heartbeat', {}]))
    })
  }
}
