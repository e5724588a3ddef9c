/** The JSON of records that are replaced, never edited: each is written once, however often it is saved. */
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
  const end = entries.length ? '\n  ]\n}\n' : ']\n}\n'
  return Buffer.concat([Buffer.from(`{\n  ${JSON.stringify(name)}: [`), ...entries, Buffer.from(end)])
}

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
