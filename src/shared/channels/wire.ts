/**
 * How one message between the window and the engine is written on their socket.
 *
 * A message is a list of plain data: records, lists, text, numbers, booleans, null and bytes. Nearly all
 * are sent as JSON text. What JSON can't carry is lifted out and follows the JSON in one binary message:
 * bytes, an absent value in a list (JSON would make it null), and long texts (a text of several attached
 * files could pass the longest string an engine can hold).
 */
import { commaSeparated } from '../basics/commaSeparated'

/** JSON that was written earlier; it goes into a message as it is. */
export class WrittenJson<T = unknown> {
  /** Only a type: what the text holds. */
  declare readonly holds?: T
  readonly json: string
  constructor(json: string) {
    this.json = json
  }
}

type Key = string | number

type Lifted = {
  readonly path: readonly Key[]
  readonly kind: 'absent' | 'bytes' | 'text'
  /** In bytes. */
  readonly size: number
}

const LONG_TEXT = 1_000_000

/** A message ready for the socket: text, or the pieces of a binary message in order. */
type Encoded = string | readonly Uint8Array<ArrayBuffer>[]

/**
 * Fields without a value are left out, as JSON does. The window has them kept: in a change that it asks for, such a
 * field is one to remove.
 */
export const encode = (message: readonly unknown[], keepsAbsentFields = false): Encoded => {
  const lifted: Lifted[] = []
  const pieces: Uint8Array<ArrayBuffer>[] = []
  const plain = liftFrom(message, lifted, pieces, keepsAbsentFields)
  const json = stringify(plain)
  if (!lifted.length) return json
  const head = new TextEncoder().encode(`[${json},${JSON.stringify(lifted)}]`)
  const size = new Uint8Array(4)
  new DataView(size.buffer).setUint32(0, head.length)
  return [size, head, ...pieces]
}

export const decode = (received: string | Uint8Array): unknown[] => {
  if (typeof received === 'string') return asMessage(JSON.parse(received))
  const headSize = new DataView(received.buffer, received.byteOffset).getUint32(0)
  const text = new TextDecoder()
  const [message, lifted] = JSON.parse(text.decode(received.subarray(4, 4 + headSize))) as [unknown, Lifted[]]
  let at = 4 + headSize
  for (const { path, kind, size } of lifted) {
    const piece = received.subarray(at, at + size)
    at += size
    putBack(
      message,
      path,
      kind === 'absent' ? undefined : kind === 'text' ? text.decode(piece) : new Uint8Array(piece),
    )
  }
  return asMessage(message)
}

const asMessage = (value: unknown): unknown[] => {
  if (!Array.isArray(value)) throw new Error('Not a message.')
  return value as unknown[]
}

/** A list may hold JSON written earlier at its top level; deeper down it is never looked for. */
const stringify = (message: readonly unknown[]): string =>
  message.some(part => part instanceof WrittenJson)
    ? `[${commaSeparated(message.map(jsonOf))}]`
    : JSON.stringify(message)

/** A record as JSON; its values may be written already. */
export const writeRecord = (record: Readonly<Record<string, unknown>>): string => {
  const fields = Object.entries(record).filter(([, value]) => value !== undefined)
  return `{${commaSeparated(fields.map(([key, value]) => `${JSON.stringify(key)}:${jsonOf(value)}`))}}`
}

const jsonOf = (value: unknown): string => (value instanceof WrittenJson ? value.json : JSON.stringify(value))

/** The message without what JSON can't carry; null stands in its place. Only what changes is copied. */
const liftFrom = (
  message: readonly unknown[],
  lifted: Lifted[],
  pieces: Uint8Array<ArrayBuffer>[],
  keepsAbsentFields: boolean,
): readonly unknown[] => {
  const path: Key[] = []
  const take = (kind: Lifted['kind'], piece: Uint8Array<ArrayBuffer>): null => {
    lifted.push({ path: [...path], kind, size: piece.length })
    pieces.push(piece)
    return null
  }
  const visit = (value: unknown): unknown => {
    if (typeof value === 'string') {
      return value.length > LONG_TEXT ? take('text', bytesOf(value)) : value
    }
    if (typeof value !== 'object' || value === null || value instanceof WrittenJson) return value
    if (value instanceof Uint8Array) return take('bytes', value as Uint8Array<ArrayBuffer>)
    return Array.isArray(value) ? visitList(value) : visitRecord(value as Record<string, unknown>)
  }
  const visitList = (list: readonly unknown[]): readonly unknown[] => {
    let copy: unknown[] | undefined
    for (let at = 0; at < list.length; at++) {
      path.push(at)
      const next = list[at] === undefined ? take('absent', new Uint8Array()) : visit(list[at])
      path.pop()
      if (!Object.is(next, list[at])) (copy ??= [...list])[at] = next
    }
    return copy ?? list
  }
  const visitRecord = (record: Record<string, unknown>): Record<string, unknown> => {
    let copy: Record<string, unknown> | undefined
    for (const key of Object.keys(record)) {
      path.push(key)
      const isAbsent = keepsAbsentFields && record[key] === undefined
      const next = isAbsent ? take('absent', new Uint8Array()) : visit(record[key])
      path.pop()
      if (!Object.is(next, record[key])) (copy ??= { ...record })[key] = next
    }
    return copy ?? record
  }
  return visitList(message)
}

/** Attached files are Base64, which has as many bytes as letters. For such a text this is far quicker. */
const bytesOf = (text: string): Uint8Array<ArrayBuffer> => {
  const bytes = new Uint8Array(text.length)
  const { read } = new TextEncoder().encodeInto(text, bytes)
  return read === text.length ? bytes : new TextEncoder().encode(text)
}

/** Puts a lifted value back. A path that leads anywhere but to a value of the message itself is refused. */
const putBack = (message: unknown, path: readonly Key[], value: unknown): void => {
  let holder = message as Record<Key, unknown>
  for (const [depth, key] of path.entries()) {
    if (typeof holder !== 'object' || holder === null || !Object.hasOwn(holder, key)) {
      throw new Error('Not a message.')
    }
    if (depth === path.length - 1) holder[key] = value
    else holder = holder[key] as Record<Key, unknown>
  }
}
