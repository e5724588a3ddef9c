import { sameValue } from './sameValue'
import { fieldsOf, isRecord, listOf } from './shapes'

type List = readonly unknown[]

/**
 * A record with the changes from `before` to `after`, and with its own values where those two agree. Records within
 * are changed field by field, and a list gains and loses single entries. Those a list starts from are `counted`'s.
 */
export const withChanges = <Fields extends object>(
  record: Fields,
  before: object,
  after: object,
  counted: object = record,
): Fields => {
  const held = fieldsOf(record)
  const [old, now] = [fieldsOf(before), fieldsOf(after)]
  const theirs = fieldsOf(counted)
  const changed = Object.keys({ ...old, ...now }).filter(key => !sameValue(old[key], now[key]))
  const valueOf = (key: string): unknown => {
    const value = now[key]
    if (isRecord(value) && isRecord(old[key]))
      return withChanges(fieldsOf(held[key]), old[key], value, fieldsOf(theirs[key]))
    return Array.isArray(value) ? changedList(listOf(theirs[key]), listOf(old[key]), value) : value
  }
  return { ...record, ...Object.fromEntries(changed.map(key => [key, valueOf(key)])) }
}

const changedList = (theirs: List, before: List, after: List): List => {
  const isIn = (list: List, entry: unknown): boolean => list.some(other => sameValue(other, entry))
  return [
    ...after.filter(entry => isIn(theirs, entry) || !isIn(before, entry)),
    ...theirs.filter(entry => !isIn(before, entry) && !isIn(after, entry)),
  ]
}
