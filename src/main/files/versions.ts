/** Tells real changes of a card or sprint from new time stamps, which would otherwise travel to and fro for ever. */
import { isDeepStrictEqual } from 'node:util'
import type { Timestamp } from '../../shared/basics/timestamp'

/** How two versions of a record differ: in nothing, only in what never counts as a change, or in their content. */
export type Difference = 'none' | 'stamps' | 'content'

const STAMPS: ReadonlySet<string> = new Set(['updatedAt', 'startedAt'])

export const difference = <Entry extends object>(before: Entry | undefined, after: Entry): Difference => {
  if (!before) return 'content'
  if (before === after || JSON.stringify(before) === JSON.stringify(after)) return 'none'
  const changed = changedFields(before, after)
  if (!changed.length) return 'none'
  return changed.every(field => STAMPS.has(field)) ? 'stamps' : 'content'
}

/** A changed record with a time stamp newer than before: its own, which a pull may have brought, or else now. */
export const stamped = <Entry extends { readonly updatedAt?: Timestamp }>(
  before: Entry | undefined,
  after: Entry,
): Entry => ((after.updatedAt ?? 0) > (before?.updatedAt ?? 0) ? after : { ...after, updatedAt: Date.now() })

/** Their version of a record, with the fields that changed here since `base`. Of one that both changed, this side's counts. */
export const withChanges = <Entry extends object>(base: Entry, mine: Entry, theirs: Entry): Entry => {
  const now = new Map(Object.entries(mine))
  return { ...theirs, ...Object.fromEntries(changedFields(base, mine).map(field => [field, now.get(field)])) }
}

const changedFields = (before: object, after: object): readonly string[] => {
  const [old, now] = [new Map(Object.entries(before)), new Map(Object.entries(after))]
  return [...new Set([...old.keys(), ...now.keys()])].filter(
    field => !isDeepStrictEqual(old.get(field), now.get(field)),
  )
}
