/** The home and the board of a business with 5,000 finished jobs: against one with 50, and frame by frame while its team works. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import type { OfficeAction } from '../src/shared/channels/actions'
import { storageKey } from '../src/window/app/state/local'
import { card } from '../test/kit/card'
import { endEngine } from '../test/kit/engine'
import { task } from '../test/kit/task'
import { startEngine, windowPage } from './app'
import { median, print, ratio } from './ratio'
import { busyTime } from './windowTime'
import { allWrite, hireWriters, startWritingModel, timeFrames } from './writers'

const RUNS = 15
const WATCHED_MS = 8000

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const model = await startWritingModel(folder)

const small = await openHome(50)
const few = { ...(await timeEvents(small.page)), board: await timeBoard(small.page) }
await endEngine(small.engine)
const large = await openHome(5000)
const many = { ...(await timeEvents(large.page)), board: await timeBoard(large.page) }
compare('A chat event', 'message', 'at most 1.2')
compare('A changed card', 'cards', 'at most 3')
compare('Opening the Focused board', 'board', 'at most 2')

const quiet = await timeFrames(large.page, WATCHED_MS)
await allWrite(large.page, 'bench')
const busy = await timeFrames(large.page, WATCHED_MS)
const share = `${((busy.length / quiet.length) * 100).toFixed(1)} %`
print('Frames drawn while eight agents work, against a quiet home', share, '95 %')

await endEngine(large.engine)
model.end()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

function compare(what: string, event: keyof typeof few, aim: string): void {
  const times = `${median(many[event]).toFixed(1)} and ${median(few[event]).toFixed(1)} ms`
  print(`${what}, 5,000 cards against 50 (${times})`, ratio(many[event], few[event]), aim)
}

/** The first three jobs wait for the owner. */
async function openHome(jobs: number) {
  const project = { id: 'bench', name: 'Bench', folder: join(folder, `project-${jobs}`) }
  const userData = join(folder, `data-${jobs}`)
  const ids = Array.from({ length: jobs }, (_, at) => `job${at}`)
  const cards = ids.map((id, order) =>
    card(id, { order, column: order < 3 ? 'review' : 'done', assignee: 'agent-2', taskId: `task-${id}` }),
  )
  const tasks = ids.map(id => task(`task-${id}`, 'done', { agentId: 'agent-2', result: 'It is done.' }))
  await hireWriters(project.folder)
  await writeFile(join(project.folder, '.halvo', 'board.json'), JSON.stringify({ cards }))
  await mkdir(join(userData, 'projects', 'bench'), { recursive: true })
  await writeFile(join(userData, 'projects', 'bench', 'state.json'), JSON.stringify({ tasks }))
  await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))
  const engine = startEngine([`--user-data-dir=${userData}`], { ...model.env, APP_VIEW_DEFAULT: 'simple' })
  const page = await windowPage(userData, engine)
  await page.setViewport({ width: 1400, height: 900 })
  const home = { [storageKey('lastProject')]: 'bench', [storageKey('views')]: '{"bench":"home"}' }
  await page.evaluate(kept => void Object.assign(localStorage, kept), home)
  await page.reload()
  await page.waitForSelector('body:not(:has(#intro)) [data-need]')
  return { engine, page }
}

/** What the window spends on one event of each kind. */
async function timeEvents(page: Page) {
  const time = async (action: OfficeAction): Promise<number> => {
    const before = await busyTime(page)
    await page.evaluate(sent => app.act('bench', sent), action)
    await wait(500)
    return (await busyTime(page)) - before
  }
  const times = { message: [] as number[], cards: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    // There is nothing to try again, which a line in the manager's chat says.
    times.message.push(await time({ type: 'blocker_retry', cardId: 'job10' }))
    times.cards.push(await time({ type: 'card_save', card: { id: 'job0', title: `Job ${run}` } }))
  }
  return times
}

/** What the window spends on opening the board from the home. */
async function timeBoard(page: Page): Promise<number[]> {
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const before = await busyTime(page)
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-board', { detail: {} })))
    await wait(500)
    times.push((await busyTime(page)) - before)
    await page.locator('.simple-board > header button').click()
    await page.waitForSelector('[data-need]')
    await wait(500)
  }
  return times
}
