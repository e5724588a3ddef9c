/**
 * Records keyed by the ids of agents, tasks, cards and projects. People choose some of those ids, and an
 * agent may well be called "constructor", so these records have no prototype whose members a look-up could
 * find.
 */
export type IdRecord<T> = Readonly<Record<string, T>>

/** A copy of the given entries, which is the caller's own to change. */
export const idRecord = <T>(entries: IdRecord<T> = {}): Record<string, T> =>
  Object.assign(Object.create(null), entries)

export const withEntry = <T>(record: IdRecord<T>, id: string, value: T): IdRecord<T> => {
  const copy = idRecord(record)
  copy[id] = value
  return copy
}

export const withoutEntry = <T>(record: IdRecord<T>, id: string): IdRecord<T> => {
  const copy = idRecord(record)
  delete copy[id]
  return copy
}
