import { WrittenJson, writeRecord } from '../../../shared/channels/wire'

/**
 * Writes a record as JSON again and again, and each time only the fields that changed: those that are another
 * value, or a list or record with other values in it. Deeper down nothing is looked at, since a value that
 * changes there is a new one.
 */
export class WrittenFields {
  private readonly fields = new Map<string, { readonly value: unknown; readonly json: WrittenJson }>()

  write(record: Readonly<Record<string, unknown>>): string {
    const fields = Object.entries(record).map(([key, value]): [string, unknown] => {
      if (value === undefined || value instanceof WrittenJson) return [key, value]
      const before = this.fields.get(key)
      if (before && isSame(before.value, value)) return [key, before.json]
      const json = new WrittenJson(JSON.stringify(value))
      this.fields.set(key, { value, json })
      return [key, json]
    })
    return writeRecord(Object.fromEntries(fields))
  }
}

const isSame = (before: unknown, value: unknown): boolean => {
  if (Object.is(before, value)) return true
  if (typeof before !== 'object' || typeof value !== 'object' || !before || !value) return false
  const known: readonly [string, unknown][] = Object.entries(before)
  const now: readonly [string, unknown][] = Object.entries(value)
  return (
    known.length === now.length &&
    Array.isArray(before) === Array.isArray(value) &&
    now.every(([key, part], at) => known[at]?.[0] === key && Object.is(known[at]?.[1], part))
  )
}
