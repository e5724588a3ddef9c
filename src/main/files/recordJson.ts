/** The JSON of records that are replaced, never edited: each is written once, however often it is saved. */
import { readSync } from 'node:fs'
import { commaSeparated } from '../../shared/basics/commaSeparated'

const compact = new WeakMap<object, string>()
const indented = new WeakMap<object, Buffer>()

/** A list as compact JSON, for what only the app reads. */
export const listJson = (records: Iterable<object>): string =>
  `[${commaSeparated(Array.from(records, record => remember(compact, record, () => JSON.stringify(record))))}]`

/**
 * A record with one list in it, as JSON indented by two spaces and with a final line end, for people and git. It
 * comes as bytes: a long list is put together from them much faster than its text could be encoded.
 */
export const listFileContent = (name: string, records: Iterable<object>): Uint8Array => {
  const entries = entriesOf(records)
  const end = entries.length ? LIST_END : ']\n}\n'
  return Buffer.concat([Buffer.from(listStart(name)), ...entries, Buffer.from(end)])
}

/**
 * The entries of an open file that `listFileContent` made; nothing, or an error, when it has any other form. It is read
 * and parsed a block at a time: for a long list, the memory for one text takes several times as long as the parsing.
 */
export const entriesAsWritten = (descriptor: number, name: string): readonly unknown[] | undefined => {
  const entries: unknown[] = []
  const add = (json: string): void => {
    const parsed: readonly unknown[] = JSON.parse(`[${json}]`)
    for (const entry of parsed) entries.push(entry)
  }
  const start = Buffer.from(listStart(name))
  let block = Buffer.alloc(BLOCK_BYTES)
  readSync(descriptor, block, 0, start.length, null)
  if (!block.subarray(0, start.length).equals(start)) return undefined
  /** How much of the block is filled. */
  let held = 0
  for (let read; (read = readSync(descriptor, block, held, block.length - held, null));) {
    held += read
    // No text in JSON has a line end, so this can only stand between two entries, or the parts aren't JSON.
    const end = block.subarray(0, held).lastIndexOf(`${ENTRY_END},`)
    if (end >= 0) {
      add(block.toString('utf8', 0, end + ENTRY_END.length))
      const next = end + ENTRY_END.length + 1
      block.copyWithin(0, next, held)
      held -= next
    } else if (held === block.length) {
      block = Buffer.concat([block], 2 * block.length)
    }
  }
  const last = block.toString('utf8', 0, held)
  if (!last.endsWith(ENTRY_END + LIST_END)) return undefined
  add(last.slice(0, -LIST_END.length))
  return entries
}

const BLOCK_BYTES = 64 * 1024

const listStart = (name: string): string => `{\n  ${JSON.stringify(name)}: [`

const LIST_END = '\n  ]\n}\n'

const ENTRY_END = '\n    }'

/** The list alone, from the same bytes: for a long one that is saved at nearly every change of a record. */
export const listContent = (records: Iterable<object>): Uint8Array =>
  Buffer.concat([Buffer.from('['), ...entriesOf(records), Buffer.from(']')])

const entriesOf = (records: Iterable<object>): readonly Buffer[] => {
  const entries = Array.from(records, record =>
    remember(indented, record, () =>
      Buffer.from(`\n${JSON.stringify(record, null, 2)},`.replaceAll('\n', '\n    ')),
    ),
  )
  const last = entries.pop()
  return last ? [...entries, last.subarray(0, -1)] : []
}

const remember = <Json>(known: WeakMap<object, Json>, record: object, write: () => Json): Json => {
  const before = known.get(record)
  if (before !== undefined) return before
  const json = write()
  known.set(record, json)
  return json
}
