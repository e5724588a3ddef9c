/** A project's copy on a team server that isn't there, for tests that decide what gets lost and what is told late. */
import type { Listener, Rows, ServerCopy, Table } from '../../src/main/server/serverCopy'
import { isoTime, type SyncedRow } from '../../src/main/server/syncRows'

export type Tables = Record<Table, Map<string, SyncedRow>> & {
  /** When what was deleted had been written last. What comes back goes on from there. */
  readonly deletions: Map<string, number>
}

export const noRows = (): Tables => ({
  cards: new Map(),
  notes: new Map(),
  sprints: new Map(),
  deletions: new Map(),
})

/** Several copies can show the same `tables`. Each hears only what it is told. */
export const standInCopy = (tables = noRows(), remoteId = 'project') => {
  let listener: Listener | undefined
  let isInSight = true

  const put = <T extends Table>(table: T, row: Rows[T]): void => {
    const last = tables.deletions.get(row.id) ?? -1
    tables.deletions.delete(row.id)
    const isoRow = { ...row, updated_at: isoTime(Math.max(last + 1, Date.parse(row.updated_at))) }
    tables[table].set(row.id, isoRow)
  }
  const all = <T extends Table>(table: T) =>
    (isInSight ? [...tables[table].values()] : []) as unknown as Rows[T][]
  const timeIn = (table: Table, id: string): number => Date.parse(tables[table].get(id)?.updated_at ?? '')

  const rowsOf = async <T extends Table>(table: T, ids: readonly string[]) =>
    all(table).filter(({ id }) => ids.includes(id))

  const ensureThere = async (): Promise<void> => {
    if (!isInSight) throw new Error('It is out of sight')
  }

  const copy: Partial<ServerCopy> = {
    remoteId,
    isHeard: true,
    ensureThere,
    times: async (table: Table) => new Map(all(table).map(({ id }) => [id, timeIn(table, id)])),
    rowsSince: async <T extends Table>(table: T, at: number) =>
      all(table).filter(({ id }) => timeIn(table, id) >= at),
    rowsOf,
    look: async (table, ids) => {
      await ensureThere()
      return { rows: await rowsOf(table, ids), gone: ids.filter(id => !tables[table].has(id)) }
    },
    writeCards: async (rows: readonly Rows['cards'][], before: Readonly<Record<string, string>>) => {
      await ensureThere()
      return rows.flatMap(row => {
        const isMadeFrom = timeIn('cards', row.id) === Date.parse(before[row.id] ?? '')
        if (tables.cards.has(row.id) && !isMadeFrom) return row.id
        put('cards', row)
        return []
      })
    },
    writeEach: async <T extends Table>(
      table: T,
      rows: readonly Rows[T][],
      before: ReadonlyMap<string, number>,
    ) => {
      await ensureThere()
      return rows.flatMap(row => {
        const at = before.get(row.id)
        if (at === undefined ? tables[table].has(row.id) : timeIn(table, row.id) !== at) return row.id
        put(table, row)
        return []
      })
    },
    remove: async (table: Table, id: string, at?: number) => {
      const last = timeIn(table, id)
      if (!isInSight || (at !== undefined && last !== at) || !tables[table].delete(id)) return false
      tables.deletions.set(id, last)
      return true
    },
    listen: async (who: Listener) => void (listener = who),
    leave: () => undefined,
  }

  return {
    copy: copy as ServerCopy,
    row: <T extends Table>(table: T, id: string) => tables[table].get(id) as Rows[T] | undefined,
    /** A teammate writes a row, of which the sync hears when it is told. */
    put,
    drop: (table: Table, id: string): void => void tables[table].delete(id),
    tell: (table: Table, id: string, at?: number): void => listener?.onChange(table, id, at),
    /** The person is removed from the team, or taken back. */
    setInSight: (isSeen: boolean): void => void (isInSight = isSeen),
    /** The next request of a kind gets there, but its answer doesn't come back. */
    loseAnswer: (asked: 'writeCards' | 'writeEach'): void => {
      const answer = copy[asked] as (...how: readonly unknown[]) => Promise<unknown>
      const once = async (...how: readonly unknown[]): Promise<never> => {
        Object.assign(copy, { [asked]: answer })
        await answer(...how)
        throw new Error('The answer got lost')
      }
      Object.assign(copy, { [asked]: once })
    },
  }
}
