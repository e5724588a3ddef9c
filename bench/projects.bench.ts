/** One project's event while the home shows 20 projects of 2,000 cards, against a home with that project alone. */
import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import type { OfficeAction } from '../src/shared/channels/actions'
import type { View } from '../src/shared/app/view'
import { card } from '../test/kit/card'
import { endEngine } from '../test/kit/engine'
import { task } from '../test/kit/task'
import { startEngine, windowPage } from './app'
import { detail, median, print, ratio } from './ratio'
import { busyTime } from './windowTime'
import { hireWriters } from './writers'

const RUNS = 15
const PROJECTS = 20
const CARDS = 2000
const QUIET_SECONDS = 5

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const ids = Array.from({ length: PROJECTS }, (_, at) => `bench-${at}`)
// The projects are written once and used by all four measurements below; only the user data is
// made anew for each.
for (const id of ids) await writeProject(id)

for (const view of ['developer', 'simple'] as const) {
  // One engine ends before the next starts, so the two homes never compete for the computer.
  const alone = await timeEvents(view, 1)
  const among = await timeEvents(view, PROJECTS)
  for (const event of ['message', 'cards'] as const) {
    const times = `${median(among[event]).toFixed(1)} and ${median(alone[event]).toFixed(1)} ms`
    const what = event === 'message' ? 'A chat event' : 'A changed card'
    const where = view === 'simple' ? 'businesses' : 'projects'
    const say = view === 'simple' ? detail : print
    say(`${what} among ${PROJECTS} ${where} (${times})`, ratio(among[event], alone[event]), 'at most 1.5')
  }
}
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

async function writeProject(id: string): Promise<void> {
  // Three cards wait in Review and the other 1997 are done. Of the cards used further down, `job0`
  // is thus in Review and `job10` in Done.
  const cards = Array.from({ length: CARDS }, (_, order) =>
    card(`job${order}`, {
      order,
      column: order < 3 ? 'review' : 'done',
      assignee: 'agent-2',
      taskId: `task-${order}`,
    }),
  )
  // The default only satisfies the type, in which the id is optional; the cards made above each
  // have one.
  const tasks = cards.map(({ taskId = '' }) =>
    task(taskId, 'done', { agentId: 'agent-2', result: 'It is done.' }),
  )
  await hireWriters(join(folder, id))
  await writeFile(join(folder, id, '.halvo', 'board.json'), JSON.stringify({ cards }))
  await mkdir(join(folder, 'state', id), { recursive: true })
  await writeFile(join(folder, 'state', id, 'state.json'), JSON.stringify({ tasks }))
}

/** What the window spends on one event of each kind in the first of so many projects. */
async function timeEvents(view: View, count: number) {
  const userData = join(folder, `data-${view}-${count}`)
  // Taken from the start of the list, so `bench-0`, to which `time` sends its actions, is there
  // with one project as well as with 20.
  const projects = ids.slice(0, count).map(id => ({ id, name: id, folder: join(folder, id) }))
  // Copies the state of all 20 projects even when one is listed, so the two homes have the same
  // files on disk and differ in `projects.json`. The copy also keeps what an engine writes there
  // from the next measurement.
  await cp(join(folder, 'state'), join(userData, 'projects'), { recursive: true })
  await writeFile(join(userData, 'projects.json'), JSON.stringify(projects))
  const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: view })
  const page = await windowPage(userData, engine)
  await page.setViewport({ width: 1400, height: 900 })
  // Waits until the intro is gone and a first card is on the home, which doesn't yet mean that all
  // projects are open.
  await page.waitForSelector('body:not(:has(#intro)) .opening-card')
  await settled(page)
  const times = { message: [] as number[], cards: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    // There is nothing to try again, which a line in the lead's chat says.
    times.message.push(await time(page, { type: 'blocker_retry', cardId: 'job10' }))
    // A new title in each run makes each save a real change.
    times.cards.push(await time(page, { type: 'card_save', card: { id: 'job0', title: `Job ${run}` } }))
  }
  await endEngine(engine)
  return times
}

/** Opening many projects goes on after the window shows them, and so do their events. */
async function settled(page: Page): Promise<void> {
  // Five seconds in a row must each stay under 1 ms of work. After 0.4, 0.2 and 3 ms the count
  // goes 1, 2 and back to 0. There is no upper limit, so a page that never rests keeps this
  // waiting.
  for (let quiet = 0; quiet < QUIET_SECONDS;) {
    const before = await busyTime(page)
    await wait(1000)
    quiet = (await busyTime(page)) - before < 1 ? quiet + 1 : 0
  }
}

async function time(page: Page, action: OfficeAction): Promise<number> {
  const before = await busyTime(page)
  await page.evaluate(sent => app.act('bench-0', sent), action)
  // The half second gives the event time to reach the window and be drawn. Idle time isn't part of
  // the result, but work that comes later than this would be missed or fall on the next event.
  await wait(500)
  return (await busyTime(page)) - before
}
