/** One project's rows on the team server: read in pages, written in parts, and heard of as they change. */
import type { RealtimeChannel, RealtimePostgresChangesPayload, SupabaseClient } from '@supabase/supabase-js'
import { isRecord } from '../../shared/basics/shapes'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { CardRun, OtherRun } from '../office/board/sharing'
import { clientId, fail, NOT_ALLOWED } from './client'
import { knowNames } from './names'
import { type CardRow, isoTime, type NoteRow, type SprintRow, storable, type SyncedRow } from './syncRows'

type RunRow = { readonly card_id: string; readonly task_id: string; readonly user_id: string }

export type Rows = { readonly cards: CardRow; readonly notes: NoteRow; readonly sprints: SprintRow }
export type Table = keyof Rows

type Found<Row> = { readonly rows: readonly Row[]; readonly gone: readonly string[] }

export type Listener = {
  /** A row was written at that time, from here or elsewhere, or deleted. */
  readonly onChange: (table: Table, id: string, at?: Timestamp) => void
  /** From now on it hears of every change. Those before may have gone unheard. */
  readonly onLive: () => void
}

const TABLES = ['cards', 'notes', 'sprints'] as const

/** What one request writes at most. Many long notes would keep a slow line busy for too long. */
const WRITE_ROWS = 500
const WRITE_CHARACTERS = 1_000_000

/** How many ids one request names at most: they stand in its address. */
const READ_IDS = 100

export class ServerCopy {
  readonly remoteId: string
  private readonly client: SupabaseClient
  private channel: RealtimeChannel | undefined
  private hasLeft = false

  constructor(client: SupabaseClient, remoteId: string) {
    this.client = client
    this.remoteId = remoteId
  }

  /** When each row was changed, by its id. */
  async times(table: Table): Promise<Map<string, Timestamp>> {
    const rows = await this.read<Pick<SyncedRow, 'id' | 'updated_at'>>(table, 'id, updated_at')
    return new Map(rows.map(({ id, updated_at: at }) => [id, Date.parse(at)]))
  }

  async rowsSince<T extends Table>(table: T, at: Timestamp): Promise<readonly Rows[T][]> {
    return withWriters(await this.read<Rows[T]>(table, '*', at))
  }

  /** Whole rows by their ids, as far as there are any. */
  async rowsOf<T extends Table>(table: T, ids: readonly string[]): Promise<readonly Rows[T][]> {
    const rows: Rows[T][] = []
    for (let at = 0; at < ids.length; at += READ_IDS) {
      const all = this.client.from(table).select().eq('project_id', this.remoteId)
      const part = all.in('id', ids.slice(at, at + READ_IDS))
      const { data, error } = await part.overrideTypes<Rows[T][], { merge: false }>()
      fail(error)
      rows.push(...(data ?? []))
    }
    return withWriters(rows)
  }

  /**
   * Some rows as they are now, and the ids of those that were deleted. Fails when that can't be told, or once nobody takes
   * them over any more: what is known of the copy has to stay as it is then, for whoever follows it next.
   */
  async look<T extends Table>(table: T, ids: readonly string[]): Promise<Found<Rows[T]>> {
    const rows = await this.rowsOf(table, ids)
    if (this.hasLeft) throw new Error('Nobody here follows this copy any more.')
    const there = new Set(rows.map(({ id }) => id))
    const gone = ids.filter(id => !there.has(id))
    if (gone.length) await this.ensureThere()
    return { rows, gone }
  }

  /**
   * Begins a run of some cards, or gives those that another computer has, or has just finished. `over` has the runs of
   * these cards that are known here to be over.
   */
  async beginRun(run: CardRun, over?: readonly string[]): Promise<readonly OtherRun[]> {
    const { taskId: task, cardIds: cards, ended } = run
    const asked = { project: this.remoteId, cards, task, client: clientId(), ended, over }
    const { data, error, status } = await this.client.rpc('begin_run', asked)
    // A server with older SQL knows only of runs that go on, or of none. It keeps nobody from working.
    if (status === 404) return over ? this.beginRun(run) : []
    fail(error)
    return data.map((row: RunRow) => ({ cardId: row.card_id, taskId: row.task_id, userId: row.user_id }))
  }

  async write<T extends Table>(table: T, rows: readonly Rows[T][]): Promise<void> {
    for (const part of inParts(rows)) fail((await this.client.from(table).upsert(part)).error)
  }

  /**
   * Writes cards over the versions that they were made from, whose times `before` gives, and gives the ids of those
   * that have changed there since.
   */
  async writeCards(
    rows: readonly CardRow[],
    before: Readonly<Record<string, string>>,
  ): Promise<readonly string[]> {
    const refused: string[] = []
    for (const part of inParts(rows)) {
      const { data, error, status } = await this.client.rpc('write_cards', { cards: part, before })
      // A server without the newest SQL keeps what comes last.
      if (status === 404) await this.write('cards', part)
      else fail(error)
      refused.push(...(data ?? []))
    }
    return refused
  }

  /** Writes the rows that aren't there yet, and gives their ids. */
  private async add<T extends Table>(table: T, rows: readonly Rows[T][]): Promise<ReadonlySet<string>> {
    const added = new Set<string>()
    for (const part of inParts(rows)) {
      const { data, error } = await withKnownColumns(known =>
        this.client
          .from(table)
          .upsert(part.map(known), { ignoreDuplicates: true })
          .select('id')
          .overrideTypes<{ readonly id: string }[], { merge: false }>(),
      )
      fail(error)
      for (const { id } of data ?? []) added.add(id)
    }
    return added
  }

  /**
   * Writes rows over the versions that they were made from, whose times `before` gives, and those without one if they aren't
   * there yet. Gives the ids of those that have changed there since.
   */
  async writeEach<T extends Table>(
    table: T,
    rows: readonly Rows[T][],
    before: ReadonlyMap<string, Timestamp>,
  ): Promise<readonly string[]> {
    const added = await this.add(
      table,
      rows.filter(({ id }) => !before.has(id)),
    )
    const refused: string[] = []
    for (const row of rows) {
      const at = before.get(row.id)
      if (at === undefined ? !added.has(row.id) : !(await this.replace(table, at, row))) refused.push(row.id)
    }
    return refused
  }

  /** Writes a row in the place of its version of that time. Gives whether that was still there. */
  private async replace<T extends Table>(table: T, at: Timestamp, row: Rows[T]): Promise<boolean> {
    const { data, error } = await withKnownColumns(known =>
      this.client
        .from(table)
        .update(known(storable(row)))
        .match({ project_id: this.remoteId, id: row.id })
        .gte('updated_at', isoTime(at))
        .lt('updated_at', isoTime(at + 1))
        .select('id'),
    )
    fail(error)
    return data?.length === 1
  }

  /** Gives whether the row was still there, in its version of the time that is given. */
  async remove(table: Table, id: string, at?: Timestamp): Promise<boolean> {
    let rows = this.client.from(table).delete().match({ project_id: this.remoteId, id })
    // Computers keep whole milliseconds.
    if (at !== undefined) rows = rows.gte('updated_at', isoTime(at)).lt('updated_at', isoTime(at + 1))
    const { data, error } = await rows.select('id')
    fail(error)
    return data?.length === 1
  }

  /** Whoever listened to this copy before no longer does. */
  async listen(listener: Listener): Promise<void> {
    const { client, remoteId } = this
    const name = `project:${remoteId}`
    const before = client.getChannels().filter(({ topic }) => topic === `realtime:${name}`)
    await Promise.all(before.map(old => client.removeChannel(old)))
    // Without the sign-in, the server would tell of no row.
    await client.realtime.setAuth()
    const channel = client.channel(name)
    for (const table of TABLES) {
      channel.on(
        'postgres_changes',
        { event: '*', schema: 'public', table, filter: `project_id=eq.${remoteId}` },
        (change: RealtimePostgresChangesPayload<Rows[typeof table]>) => {
          if (change.eventType !== 'DELETE') {
            const { id, updated_at: at } = change.new
            return listener.onChange(table, id, Date.parse(at))
          }
          const { project_id: project, id } = change.old
          // Deletions are told to everyone, whichever project they were in.
          if (project === remoteId && id) listener.onChange(table, id)
        },
      )
    }
    channel.on('system', {}, ({ extension, status }) => {
      if (extension === 'postgres_changes' && status === 'ok') listener.onLive()
    })
    this.channel = channel.subscribe()
  }

  get isHeard(): boolean {
    return this.channel !== undefined && this.channel.state !== 'closed'
  }

  /** Nobody takes anything over from it any more. */
  leave(): void {
    this.hasLeft = true
    this.hangUp()
  }

  private hangUp(): void {
    if (this.channel) void this.client.removeChannel(this.channel)
  }

  /**
   * Fails when the whole copy is gone, or out of this person's sight. What is missing there says nothing then, and what is
   * here is all they have.
   */
  async ensureThere(): Promise<void> {
    const { data, error } = await this.client.from('projects').select('id').eq('id', this.remoteId)
    fail(error)
    if (data?.length === 1) return
    this.hangUp()
    throw new Error(NOT_ALLOWED)
  }

  /** All rows, or those changed since a moment. The server gives only so many at a time, whatever it is asked for. */
  private async read<Row extends { readonly id: string }>(
    table: Table,
    columns: string,
    since?: Timestamp,
  ): Promise<readonly Row[]> {
    const rows: Row[] = []
    for (;;) {
      let page = this.client.from(table).select(columns).eq('project_id', this.remoteId)
      if (since !== undefined) page = page.gte('updated_at', new Date(since).toISOString())
      const last = rows.at(-1)
      if (last) page = page.gt('id', last.id)
      const { data, error } = await page.order('id').overrideTypes<Row[], { merge: false }>()
      fail(error)
      if (!data?.length) return rows
      rows.push(...data)
    }
  }
}

const UNKNOWN_COLUMN = 'PGRST204'

type Known = <Row extends SyncedRow>(row: Row) => Row

/** Writes rows whole, or to a server with older SQL without the notes' `extra`, for which it has no column. */
const withKnownColumns = async <Answer extends { readonly error: unknown }>(
  write: (known: Known) => PromiseLike<Answer>,
): Promise<Answer> => {
  const answer = await write(row => row)
  const isOlder = isRecord(answer.error) && answer.error.code === UNKNOWN_COLUMN
  return isOlder ? write(row => storable({ ...row, extra: undefined })) : answer
}

/** The rows, once the names of those who wrote them are known. */
const withWriters = async <Row extends SyncedRow>(rows: readonly Row[]): Promise<readonly Row[]> => {
  await knowNames(rows.map(({ updated_by: writer }) => writer))
  return rows
}

const inParts = <Row extends SyncedRow>(rows: readonly Row[]): readonly Row[][] => {
  const parts: Row[][] = []
  let size = Infinity
  for (const row of rows.map(storable)) {
    const { length } = JSON.stringify(row)
    size += length
    const part = parts.at(-1)
    if (part && part.length < WRITE_ROWS && size <= WRITE_CHARACTERS) {
      part.push(row)
    } else {
      parts.push([row])
      size = length
    }
  }
  return parts
}
