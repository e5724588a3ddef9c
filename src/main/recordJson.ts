/** The JSON of records that are replaced, never edited: each is written once, however often it is saved. */
import { commaSeparated } from '../shared/commaSeparated'

const compact = new WeakMap<object, string>()
const indented = new WeakMap<object, string>()

/** A list as compact JSON, for what only the app reads. */
export const listJson = (records: Iterable<object>): string =>
  `[${commaSeparated(Array.from(records, record => remember(compact, record, () => JSON.stringify(record))))}]`

/** A record with one list in it, as JSON indented by two spaces and with a final line end, for people and git. */
export const listFileText = (name: string, records: Iterable<object>): string => {
  const texts = Array.from(records, record =>
    remember(indented, record, () => `\n${JSON.stringify(record, null, 2)}`.replaceAll('\n', '\n    ')),
  )
  const list = texts.length ? `[${commaSeparated(texts)}\n  ]` : '[]'
  return `{\n  ${JSON.stringify(name)}: ${list}\n}\n`
}

const remember = (known: WeakMap<object, string>, record: object, write: () => string): string => {
  const before = known.get(record)
  if (before !== undefined) return before
  const json = write()
  known.set(record, json)
  return json
}
