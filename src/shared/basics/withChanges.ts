import { sameValue } from './sameValue'
import { isRecord } from './shapes'

type Held = Readonly<Record<string, unknown>>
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
  const held = recordOf(record)
  const [old, now] = [recordOf(before), recordOf(after)]
  const theirs = recordOf(counted)
  const changed = Object.keys({ ...old, ...now }).filter(key => !sameValue(old[key], now[key]))
  const valueOf = (key: string): unknown => {
    const value = now[key]
    if (isRecord(value) && isRecord(old[key]))
      return withChanges(recordOf(held[key]), old[key], value, recordOf(theirs[key]))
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

const recordOf = (value: unknown): Held => (isRecord(value) ? value : {})

const listOf = (value: unknown): List => (Array.isArray(value) ? value : [])
