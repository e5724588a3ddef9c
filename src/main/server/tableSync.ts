/**
 * Keeps the records of a project and one of its tables on the team server the same. For each, this computer remembers the
 * version that both had last, and a row is only replaced by one that was made from it. Whoever wasn't first takes over what
 * the others wrote, beside their own changes, and sends what comes of it.
 */
import type { Timestamp } from '../../shared/basics/timestamp'
import type { Agreed } from './agreed'
import type { Rows, ServerCopy, Table } from './serverCopy'
import { isSoundId, type Synced, timeOf } from './syncRows'
import { Told } from './told'

/** What a project has of one table, and what sets its records apart. */
export type Records<T extends Table, Entry extends Synced> = {
  readonly table: T
  readonly all: () => readonly Entry[]
  /** Those of some that are here. */
  readonly some: (ids: Iterable<string>) => readonly Entry[]
  /** The latest that were deleted here, by id. */
  readonly deleted: () => readonly string[]
  /** Those that mustn't go up yet. */
  readonly held?: () => ReadonlySet<string>
  readonly fromRow: (row: Rows[T]) => Entry | undefined
  readonly toRow: (entry: Entry) => Rows[T]
  /**
   * Writes rows over the versions that they were made from, whose times `before` gives, and gives the ids of those that others
   * have changed since. A merge, which has just looked at all of them, gives the `times` of those that are there.
   */
  readonly write: (
    rows: readonly Rows[T][],
    before: ReadonlyMap<string, Timestamp>,
    times?: ReadonlyMap<string, Timestamp>,
  ) => Promise<readonly string[]>
  /** Whether somebody changed one, so that it comes back if others deleted it. */
  readonly isEdited: (now: Entry, before: Entry) => boolean
  /** What two versions count as made from when nobody remembers that. Without it, theirs takes the place of the one here. */
  readonly likelyBase: (mine: Entry, theirs: Entry) => Entry | undefined
  /** What both were made from, when `sent` went up from here and they may have got it though no answer said so. */
  readonly baseWithSent: (before: Entry, sent: Entry, theirs: Entry) => Entry
  /** Takes over records beside what was changed here since they were as in `agreed`. */
  readonly take: (records: readonly Entry[], agreed: ReadonlyMap<string, Entry>) => void
  /** Without it, what the server has lost goes up again. */
  readonly drop?: (id: string) => void
  readonly sendAgain: (entry: Entry) => void
}

/** What a merge reads of a table: when each row was changed, and those that may be newer than what is here. */
type Found<Entry> = { readonly times: ReadonlyMap<string, Timestamp>; readonly newer: readonly Entry[] }

/** Whatever asks the server takes turns, which the caller sees to. */
export class TableSync<T extends Table, Entry extends Synced> {
  private readonly copy: ServerCopy
  private readonly records: Records<T, Entry>
  private readonly agreed: Agreed<Entry>
  private readonly told = new Told()
  private hasEnded = false

  constructor(copy: ServerCopy, records: Records<T, Entry>, agreed: Agreed<Entry>) {
    this.copy = copy
    this.records = records
    this.agreed = agreed
  }

  end(): void {
    this.hasEnded = true
  }

  /** The server tells that a record was written at that time, or deleted. */
  hear(id: string, at?: Timestamp): void {
    this.told.hear(id, at)
  }

  /** Takes over what the server told of, unless it is known here by now. */
  takeTold(): Promise<void> {
    return this.told.take(this.agreed, async ids => {
      await this.look(ids)
      // Of one that is new here, nobody may have said that the server had it before it was deleted there.
      await this.send(ids.filter(id => !this.agreed.get(id)))
    })
  }

  /** Sends some as they are now, over the versions that they were made from. A merge gives the `times` of those that are there. */
  async send(ids: readonly string[], times?: ReadonlyMap<string, Timestamp>): Promise<void> {
    const { agreed, records } = this
    // Whether the server has what got no answer shows now.
    if (!times) await this.look(agreed.inDoubt(ids))
    const held = records.held?.()
    // One that a merge has sent meanwhile isn't, or it would come back if it was deleted since. Nor is one that was left to a
    // teammate's version.
    const isDue = (entry: Entry): boolean =>
      isSoundId(entry.id) && !held?.has(entry.id) && timeOf(entry) > agreed.timeOf(entry.id)
    const due = records.some(ids).filter(isDue)
    if (!due.length) return
    const before = new Map(due.flatMap(({ id }) => (agreed.get(id) ? [[id, agreed.timeOf(id)]] : [])))
    agreed.offer(due)
    const changed = new Set(await records.write(due.map(records.toRow), before, times))
    agreed.set(due.filter(({ id }) => !changed.has(id)))
    agreed.refused(changed)
    // Nothing of them went up. What comes of both sides' changes is sent by the office.
    await this.look([...changed])
  }

  /** Takes one off the server that was deleted here. What somebody has changed in it since brings it back. */
  async remove(id: string): Promise<void> {
    const { agreed, copy, records } = this
    if (records.some([id]).length) return // It is back by now: somebody had changed it.
    let before = agreed.base(id)
    while (before && !(await copy.remove(records.table, id, timeOf(before)))) {
      const [theirs] = this.entriesIn((await copy.look(records.table, [id])).rows)
      if (!theirs || timeOf(theirs) === timeOf(before)) break
      if (records.isEdited(theirs, before)) {
        agreed.forget(id)
        return this.take([theirs])
      }
      before = theirs
    }
    agreed.forget(id)
  }

  /** Takes one off the server that is nobody else's any more. */
  async withdraw(id: string): Promise<void> {
    await this.copy.remove(this.records.table, id)
    this.agreed.forget(id)
  }

  /** Reads what a merge needs, and gives the rest of it. */
  async beginMerge(): Promise<{ readonly isSetBack: boolean; readonly merge: () => Promise<void> }> {
    const found = await this.find()
    return { isSetBack: this.agreed.isSetBack(found.times), merge: () => this.merge(found) }
  }

  /** The server was set back to a backup, so what both had last tells nothing any more. */
  forgetAll(): void {
    this.agreed.clear()
  }

  /** Reads whole rows only from the first on that is newer than what is here: mostly none are. */
  private async find(): Promise<Found<Entry>> {
    const { copy, records } = this
    const times = await copy.times(records.table)
    const known = this.timesBothHad()
    let first = Infinity
    for (const [id, at] of times) if (isSoundId(id) && at > (known.get(id) ?? -1)) first = Math.min(first, at)
    if (first === Infinity) return { times, newer: [] }
    const rows = await copy.rowsSince(records.table, first)
    for (const { id, updated_at: at } of rows) times.set(id, Date.parse(at))
    return { times, newer: this.entriesIn(rows.filter(({ id }) => isSoundId(id))) }
  }

  /** When each was changed last, in the latest version that both this computer and the server are known to have had. */
  private timesBothHad(): ReadonlyMap<string, Timestamp> {
    const { agreed, records } = this
    return new Map(records.all().map(entry => [entry.id, timeOf(agreed.before(entry) ?? entry)]))
  }

  /** Takes over what is newer in the copy, and sends what is newer here. */
  private async merge({ times, newer }: Found<Entry>): Promise<void> {
    const { agreed, records } = this
    agreed.settle(times)
    const known = this.timesBothHad()
    this.take(newer.filter(entry => timeOf(entry) > (known.get(entry.id) ?? -1)))
    await this.removeDeleted(times)
    for (const { id } of records.all()) if (agreed.get(id) && !times.has(id)) this.drop(id)
    const here = records.all()
    const isSame = (entry: Entry): boolean => timeOf(entry) === times.get(entry.id)
    agreed.set(here.filter(entry => isSame(entry) && agreed.timeOf(entry.id) !== timeOf(entry)))
    const unsent = here.filter(entry => timeOf(entry) > (times.get(entry.id) ?? -1))
    await this.send(
      unsent.map(({ id }) => id),
      times,
    )
  }

  /** Takes over some as the server has them now, or has them no longer. */
  private async look(ids: readonly string[]): Promise<void> {
    if (!ids.length) return
    const { rows, gone } = await this.copy.look(this.records.table, ids)
    this.take(this.entriesIn(rows))
    for (const id of gone) this.drop(id)
    await this.removeDeleted(new Set(rows.map(({ id }) => id)))
    this.agreed.refused(ids)
  }

  /** Takes over records as the server has them, beside what was changed in them here since both were the same. */
  private take(found: readonly Entry[]): void {
    const { agreed, records } = this
    const here = byId(records.some(found.map(({ id }) => id)))
    const deleted = new Set(this.deletedHere())
    const news = found.filter(theirs => {
      const { id } = theirs
      if (deleted.has(id)) return false
      const [mine, known] = [here.get(id), agreed.timeOf(id)]
      // Git may have set it back to an older state here, or taken it away.
      return timeOf(theirs) > known || (timeOf(theirs) === known && !(mine && timeOf(mine) >= known))
    })
    if (this.hasEnded || !news.length) return
    const changed = news.flatMap(theirs => {
      const mine = here.get(theirs.id)
      const before = mine && this.beforeBoth(mine, theirs)
      return before ? [[theirs.id, before] as const] : []
    })
    records.take(news, new Map(changed))
    const now = byId(records.some(news.map(({ id }) => id)))
    // What is done here with one that came, such as landing a card's work, is no change of it.
    agreed.set(
      news.map(theirs => {
        const kept = now.get(theirs.id)
        return kept && kept.updatedAt === theirs.updatedAt ? kept : theirs
      }),
    )
  }

  /** What a record here and a teammate's version of it were made from, if it was changed here since. */
  private beforeBoth(mine: Entry, theirs: Entry): Entry | undefined {
    const { agreed, records } = this
    const base = agreed.base(mine.id)
    if (!base) return records.likelyBase(mine, theirs)
    const sent = agreed.sentOf(mine.id)
    const isSent = sent && timeOf(sent) === timeOf(theirs)
    const before = isSent ? sent : base
    if (timeOf(mine) <= timeOf(before)) return undefined
    return sent && !isSent ? records.baseWithSent(before, sent, theirs) : before
  }

  /** The server has one no longer. What was changed in it here, and they never saw, brings it back. */
  private drop(id: string): void {
    const { agreed, records } = this
    const [mine] = records.some([id])
    const before = agreed.get(id)
    if (!before) return agreed.forget(id, mine && agreed.base(id)) // It is new, or goes up again.
    const isChanged = mine && timeOf(mine) > timeOf(before) && records.isEdited(mine, before)
    const isBack = isChanged || !records.drop
    agreed.forget(id, isBack ? before : undefined)
    if (!isBack) records.drop(id)
    else if (mine) records.sendAgain(mine)
  }

  /** Those that were deleted here, and that the server isn't known to have taken off. */
  private deletedHere(): readonly string[] {
    const { agreed, records } = this
    const deleted = records.deleted().filter(id => agreed.base(id))
    const here = byId(records.some(deleted))
    return deleted.filter(id => !here.has(id))
  }

  /** Takes off the server what was deleted here, of those that are there. */
  private async removeDeleted(there: { readonly has: (id: string) => boolean }): Promise<void> {
    for (const id of this.deletedHere()) if (there.has(id)) await this.remove(id)
  }

  private entriesIn(rows: readonly Rows[T][]): readonly Entry[] {
    return rows.flatMap(row => this.records.fromRow(row) ?? [])
  }
}

const byId = <Entry extends Synced>(entries: readonly Entry[]): ReadonlyMap<string, Entry> =>
  new Map(entries.map(entry => [entry.id, entry]))
