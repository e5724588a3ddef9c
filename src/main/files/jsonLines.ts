/**
 * Files of one JSON record a line that only grow at their end: chats, the changelog, tasks put away. A crash or
 * a full disk can leave half a line there. Readers skip it, and the next record begins on a line of its own.
 */
import {
  closeSync,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { parsedJson } from '../../shared/basics/parsedJson'

/** Adds records at the end, creating the file and its folders where needed. Gives the file's new size in bytes. */
export const appendRecords = (file: string, records: readonly unknown[]): number =>
  appendLines(
    file,
    records.map(record => JSON.stringify(record)),
  )

/** The same for any text that is kept in lines. */
export const appendLines = (file: string, lines: readonly string[]): number => {
  mkdirSync(dirname(file), { recursive: true })
  const descriptor = openSync(file, 'a+')
  try {
    const { size } = fstatSync(descriptor)
    const isTorn = size > 0 && readBytes(descriptor, size - 1, 1)[0] !== LINE_END
    const text = (isTorn ? '\n' : '') + lines.map(line => `${line}\n`).join('')
    try {
      writeFileSync(descriptor, text)
    } catch (error) {
      // The disk is full. Whoever tries again would have what got there stand there twice.
      ftruncateSync(descriptor, size)
      throw error
    }
    return size + Buffer.byteLength(text)
  } finally {
    closeSync(descriptor)
  }
}

/** Whether a file is there and begins with this line. */
export const beginsWithLine = (file: string, line: string): boolean => {
  if (!existsSync(file)) return false
  const descriptor = openSync(file, 'r')
  try {
    const start = Buffer.from(`${line}\n`)
    return fstatSync(descriptor).size >= start.length && readBytes(descriptor, 0, start.length).equals(start)
  } finally {
    closeSync(descriptor)
  }
}

/** Every record of a file, oldest first; none when the file is missing. */
export const readRecords = (file: string): readonly unknown[] =>
  [...recordsFromEnd(file)].map(({ record }) => record).toReversed()

type PlacedRecord = {
  readonly record: unknown
  /** Where its line begins, in bytes. */
  readonly start: number
}

type Stretch = {
  /** Reads only what lies before this byte, which begins a line; the whole file when absent. */
  readonly before?: number | undefined
  /** Reads only lines that hold this text, which is far quicker than parsing all of them. */
  readonly holding?: string
}

/** Reads records one by one, newest first, and no more of the file than its caller asks for. */
export function* recordsFromEnd(file: string, { before, holding }: Stretch = {}): Generator<PlacedRecord> {
  if (!existsSync(file)) return
  const descriptor = openSync(file, 'r')
  try {
    let start = before ?? fstatSync(descriptor).size
    /** The end of a line that begins further up. */
    let rest = Buffer.alloc(0)
    while (start > 0) {
      // Reading as much as there is already keeps the work for a very long line in proportion.
      const length = Math.min(start, Math.max(BLOCK_BYTES, rest.length))
      start -= length
      const block = Buffer.concat([readBytes(descriptor, start, length), rest])
      const firstLine = start === 0 ? 0 : block.indexOf(LINE_END) + 1 || block.length
      for (const [from, to] of linesFromEnd(block, firstLine, holding)) {
        const record = parsedJson(block.toString('utf8', from, to))
        if (record !== undefined) yield { record, start: start + from }
      }
      rest = block.subarray(0, firstLine)
    }
  } finally {
    closeSync(descriptor)
  }
}

const BLOCK_BYTES = 64 * 1024

const LINE_END = '\n'.charCodeAt(0)

/** Where the lines of a block begin and end, last first. */
function* linesFromEnd(block: Buffer, first: number, holding?: string): Generator<readonly [number, number]> {
  for (let end = block.length, start; end > first; end = start - 1) {
    if (holding) {
      const found = block.lastIndexOf(holding, end - 1)
      if (found < first) return
      end = block.indexOf(LINE_END, found)
      if (end < 0) end = block.length
    }
    start = block.lastIndexOf(LINE_END, end - 1) + 1
    yield [start, end]
  }
}

const readBytes = (descriptor: number, start: number, length: number): Buffer => {
  const bytes = Buffer.alloc(length)
  if (readSync(descriptor, bytes, 0, length, start) < length)
    throw new Error('The file got shorter meanwhile.')
  return bytes
}
