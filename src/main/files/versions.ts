/** Tells real changes of a card or sprint from new time stamps, which would otherwise travel to and fro for ever. */
import { isDeepStrictEqual } from 'node:util'
import { justAfter, type Timestamp } from '../../shared/basics/timestamp'

/** How two versions of a record differ: in nothing, only in what never counts as a change, or in their content. */
type Difference = 'none' | 'stamps' | 'content'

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
): Entry =>
  (after.updatedAt ?? 0) > (before?.updatedAt ?? 0)
    ? after
    : { ...after, updatedAt: timeAfter(before, after) }

/** Now, or just after the version before. */
export const timeAfter = (
  before: { readonly updatedAt?: Timestamp } | undefined,
  version: object,
): Timestamp => {
  const now = Date.now()
  const last = before?.updatedAt ?? 0
  return now > last ? now : justAfter(last, version)
}

type Stamped = { readonly id: string; readonly updatedAt?: Timestamp }

/**
 * What a changed file brings to the list that is here. Of two versions the newer counts. What the file lacks `stays` or
 * goes.
 */
export const broughtBy = <Version extends Stamped>(
  found: readonly Version[],
  here: readonly Version[],
  stays: boolean | ((entry: Version) => boolean),
): readonly Version[] => {
  const known = new Map(here.map(entry => [entry.id, entry]))
  const newest = found.map(entry => {
    const mine = known.get(entry.id)
    known.delete(entry.id)
    return mine && isOlder(entry, mine) ? mine : entry
  })
  const lacking = [...known.values()]
  return [...newest, ...lacking.filter(entry => (typeof stays === 'boolean' ? stays : stays(entry)))]
}

export const isOlder = (entry: Stamped, other: Stamped): boolean =>
  (entry.updatedAt ?? 0) < (other.updatedAt ?? 0)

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
