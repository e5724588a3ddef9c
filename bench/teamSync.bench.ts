/** A project's sync on a team server on this computer: its start, against only reading the rows, and an edit's way. */
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import type { Office } from '../src/main/office/office'
import { LiveSync } from '../src/main/server/liveSync'
import { type Rows, ServerCopy, type Table } from '../src/main/server/serverCopy'
import type { BoardCard } from '../src/shared/board/board'
import { setUserDataFolder } from '../src/shell/folders'
import { openOffice } from './office'
import { detail, median, print, ratio } from './ratio'

const RUNS = 9
const EDITS = 25
const PAGE = 1000
/**
 * How long each edit waits before its clock starts, so that the writing of the edit before does
 * not count.
 */
const WRITTEN_MS = 400
const BOARDS = { small: 50, large: 5000 }

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
setUserDataFolder(folder)
const program = spawn(process.execPath, ['scripts/teamServer.js'], {
  stdio: ['ignore', 'pipe', 'ignore', 'ipc'],
})
/**
 * Output comes in pieces that can break anywhere, so it is gathered until both lines are whole.
 * The pattern asks for a line break after the key, or half a key could be taken for all of it.
 * `slice(1)` leaves out the full match and keeps the address and the key.
 */
const [url = '', key = ''] = await new Promise<readonly string[]>(resolve => {
  let said = ''
  program.stdout?.on('data', (words: Buffer) => {
    said += words.toString()
    const found = /URL=(\S+)\n.*KEY=(\S+)\n/.exec(said)
    if (found) resolve(found.slice(1))
  })
})

let writes = 0
const person = { email: `${randomUUID()}@halvo.test`, password: randomUUID() }
/**
 * Two connections of one person stand for two computers. They can only be made once the address
 * and key are known, and the second can only sign in after the first has signed up.
 */
const [here, there] = [connect(), connect()]
const userId = (await here.auth.signUp(person)).data.user?.id ?? ''
await there.auth.signInWithPassword(person)
// A sync asks for its writers' names by the app's own connection.
Object.assign(process.env, { TEAM_SERVER_URL: url, TEAM_SERVER_KEY: key })

/** Names itself as another installation does. */
class OtherComputer extends ServerCopy {
  override write<T extends Table>(table: T, rows: readonly Rows[T][]): Promise<void> {
    return super.write(
      table,
      rows.map(row => ({ ...row, client_id: 'other' })),
    )
  }

  override writeCards(
    rows: readonly Rows['cards'][],
    before: Readonly<Record<string, string>>,
  ): Promise<readonly string[]> {
    return super.writeCards(
      rows.map(row => ({ ...row, client_id: 'other' })),
      before,
    )
  }
}

const trips = { small: [] as number[], large: [] as number[] }
for (const size of ['small', 'large'] as const) {
  const { data } = await here
    .from('projects')
    .insert({ name: size })
    .select()
    .single<{ readonly id: string }>()
  const remoteId = data?.id ?? ''
  // One office has the full board and the other starts with no cards. The first sync is started
  // and awaited before the second, so that the cards can be on the server when the second one
  // reads.
  const mine = await open(`${size}-mine`, BOARDS[size])
  const theirs = await open(`${size}-theirs`, 0)
  const sync = new LiveSync(new ServerCopy(here, remoteId), mine.syncTarget(), userId)
  await sync.start()
  // This comes after the first start, which brings the copy up to date, and before the other
  // computer joins, whose writes would be counted too.
  if (size === 'large') await timeStarts(mine, remoteId)
  // Another computer keeps what it knows of the copy in a folder of its own.
  setUserDataFolder(join(folder, 'other'))
  theirs.setSync(new LiveSync(new OtherComputer(there, remoteId), theirs.syncTarget(), userId))
  // The folder is a setting of the whole process, so it is set back as soon as the other sync has
  // been built.
  setUserDataFolder(folder)
  await (theirs.sync as LiveSync).start()
  // The edits go to `card0` to `card24`, which exist on the small board of 50 as well, so both
  // sizes do the same work.
  for (let edit = 0; edit < EDITS; edit++) {
    const title = `Edit ${edit}`
    // Both boards are written by this one process.
    await wait(WRITTEN_MS)
    const started = performance.now()
    theirs.saveCard({ id: `card${edit}`, title })
    // The offices have separate folders, so the title reaches this board by way of the server.
    // Each title is used once per project, so an earlier edit cannot end the wait. Looking once a
    // millisecond adds about that much to the time.
    while (mine.board.get(`card${edit}`)?.title !== title) await wait(1)
    trips[size].push(performance.now() - started)
  }
  // This sync was never handed to its office, so it is stopped here by hand.
  sync.stop()
  for (const office of [mine, theirs]) office.dispose()
}
const times = `${median(trips.large).toFixed(0)} and ${median(trips.small).toFixed(0)} ms`
print(`An edit's way, 5,000 cards against 50 (${times})`, ratio(trips.large, trips.small), 'at most 1.5')

program.kill()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })
// Connections or timers that are still open would otherwise keep the process alive.
process.exit()

function connect(): SupabaseClient {
  // Whatever names a method other than GET counts as a write, and that includes signing up and
  // signing in. `timeStarts` therefore sets the counter to zero first. What goes over the realtime
  // socket does not pass through here.
  const counted: typeof fetch = (address, how) => {
    if (how?.method && how.method !== 'GET') writes += 1
    return fetch(address, how)
  }
  return createClient(url, key, {
    auth: { persistSession: false, storageKey: randomUUID() },
    realtime: { transport: WebSocket as never },
    global: { fetch: counted },
  })
}

async function open(name: string, count: number): Promise<Office> {
  const project = join(folder, name)
  await mkdir(join(project, '.halvo', 'agents'), { recursive: true })
  await writeFile(
    join(project, '.halvo', 'agents', 'lead.md'),
    '---\nname: Lead\norchestrator: true\n---\nLead.\n',
  )
  const description =
    'The class page shows the wrong time to members who booked from another country. '.repeat(8)
  const cards = Array.from({ length: count }, (_, order): BoardCard => {
    // Card 7 is created at 7 and updated at 8: the times are fixed, and differ from card to card.
    const [createdAt, updatedAt] = [order, order + 1]
    return {
      id: `card${order}`,
      title: `Card ${order}`,
      description,
      column: 'done',
      order,
      noteIds: [],
      createdAt,
      updatedAt,
    }
  })
  await writeFile(join(project, '.halvo', 'board.json'), JSON.stringify({ cards }))
  return openOffice(project, join(folder, `${name}-data`))
}

/** Starts on a copy that is the same already. */
async function timeStarts(office: Office, remoteId: string): Promise<void> {
  const [starts, reads]: [number[], number[]] = [[], []]
  writes = 0
  for (let run = 0; run < RUNS; run++) {
    let started = performance.now()
    // The bare reading that a start is measured against: the three tables are read side by side
    // and the rows thrown away. It takes turns with the starts, so a slow spell touches both.
    await Promise.all(['cards', 'notes', 'sprints'].map(table => readAll(table, remoteId)))
    reads.push(performance.now() - started)
    const sync = new LiveSync(new ServerCopy(there, remoteId), office.syncTarget(), userId)
    started = performance.now()
    await sync.start()
    starts.push(performance.now() - started)
    // Each run builds a new sync, so the last one must be stopped, or several would be at work
    // during later timings.
    sync.stop()
  }
  const times = `${median(starts).toFixed(0)} and ${median(reads).toFixed(0)} ms`
  print(`A start with 5,000 same cards, against reading (${times})`, ratio(starts, reads), 'at most 1.5')
  // An average over the nine starts, so even a single write in one of them shows as more than 0.
  detail('Writes of such a start', String(writes / RUNS), '0')
}

async function readAll(table: string, remoteId: string): Promise<void> {
  for (let from = 0; ; from += PAGE) {
    // `range` includes both ends: 0 to 999, then 1000 to 1999. The fixed order keeps rows from
    // being repeated or left out between pages. With 5,000 cards five pages are full, and the
    // sixth, which is empty, ends the loop.
    const rows = there.from(table).select().eq('project_id', remoteId).order('id')
    const { data } = await rows.range(from, from + PAGE - 1)
    if ((data?.length ?? 0) < PAGE) return
  }
}
