/** One end of JSON-RPC 2.0 with a program that reads and writes one message a line. */
import type { Readable, Writable } from 'node:stream'
import { isRecord, isText } from '../../shared/basics/shapes'

type RpcId = number | string

/** What the program asks or tells. It waits for an answer when there is an id. */
export type RpcCall = { readonly method: string; readonly params: unknown; readonly id: RpcId | undefined }

/** The program answered a request with an error. */
export class RpcError extends Error {
  readonly code: number | undefined
  readonly data: unknown

  constructor(error: unknown) {
    const { message, code, data } = isRecord(error) ? error : { message: error }
    super(isText(message) ? message : 'The request failed.')
    this.code = typeof code === 'number' ? code : undefined
    this.data = data
  }
}

type PeerOptions = {
  /** What it throws is dropped, and reading goes on. */
  readonly onCall: (call: RpcCall) => void
  /** What a request fails with once the peer is closed. */
  readonly whenClosed: string
  /** Sees every line that is sent (">") or received ("<"). */
  readonly trace?: (direction: '>' | '<', line: string) => void
}

type Waiter = { readonly resolve: (result: unknown) => void; readonly reject: (error: Error) => void }

const METHOD_NOT_FOUND = -32601

/** It has no time limits, and doesn't watch the program: whoever owns that calls `close` when it ends. */
export class JsonRpcPeer {
  readonly #output: Writable
  readonly #options: PeerOptions
  readonly #waiting = new Map<number, Waiter>()
  #lastId = 0
  #partialLine = ''
  #isClosed = false

  constructor(program: { readonly stdin: Writable; readonly stdout: Readable }, options: PeerOptions) {
    this.#output = program.stdin
    this.#options = options
    program.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#read(chunk))
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  request(method: string, params: unknown): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new Error(this.#options.whenClosed))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.#send({ id, method, params })
    })
  }

  notify(method: string, params?: unknown): void {
    this.#send({ method, params })
  }

  answer(id: RpcId, result: unknown): void {
    this.#send({ id, result })
  }

  /** Answers that this end has no such method. */
  refuse(id: RpcId, message: string): void {
    this.#send({ id, error: { code: METHOD_NOT_FOUND, message } })
  }

  /** Fails every request that waits. Nothing is sent or handled after it. */
  close(failure: Error): void {
    this.#isClosed = true
    for (const { reject } of this.#waiting.values()) reject(failure)
    this.#waiting.clear()
  }

  #send(message: object): void {
    if (this.#isClosed) return
    const line = JSON.stringify({ jsonrpc: '2.0', ...message })
    this.#options.trace?.('>', line)
    this.#output.write(`${line}\n`)
  }

  #read(chunk: string): void {
    // Only the new piece is searched, since a long line arrives in many.
    const [first = '', ...others] = chunk.split('\n')
    const lines = [this.#partialLine + first, ...others]
    this.#partialLine = lines.pop() ?? ''
    for (const line of lines.map(text => text.trim())) {
      if (!line || this.#isClosed) continue
      this.#options.trace?.('<', line)
      try {
        this.#take(JSON.parse(line))
      } catch {
        // Programs print other things too, and one message that can't be handled mustn't cost those behind it.
      }
    }
  }

  #take(message: unknown): void {
    if (!isRecord(message)) return
    const { id, method, params, result, error } = message
    if (isText(method)) {
      this.#options.onCall({ method, params, id: isText(id) || typeof id === 'number' ? id : undefined })
    } else if (typeof id === 'number') {
      const waiter = this.#waiting.get(id)
      this.#waiting.delete(id)
      if (error) waiter?.reject(new RpcError(error))
      else waiter?.resolve(result)
    }
  }
}
