import { isRecord } from './shapes'

/** Whether two values are the same as JSON: the order of keys doesn't count, nor does a key without a value. */
export const sameValue = (a: unknown, b: unknown): boolean => {
  if (a === b) return true
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, place) => sameValue(item, b[place]))
  }
  if (!isRecord(a) || !isRecord(b)) return false
  const keys = heldKeys(a)
  return (
    keys.length === heldKeys(b).length &&
    keys.every(key => Object.hasOwn(b, key) && sameValue(a[key], b[key]))
  )
}

const heldKeys = (record: Readonly<Record<string, unknown>>): readonly string[] =>
  Object.keys(record).filter(key => record[key] !== undefined)
