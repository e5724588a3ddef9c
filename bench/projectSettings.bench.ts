/** What a key press costs in the settings of a project with 5,000 tasks, against one with 50. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { storageKey } from '../src/window/app/state/local'
import { card } from '../test/kit/card'
import { endEngine } from '../test/kit/engine'
import { task } from '../test/kit/task'
import { startEngine, windowPage } from './app'
import { median, print, ratio } from './ratio'
import { busyTime } from './windowTime'

/** Each is typed into letter by letter. */
const FIELDS = ['Search settings', 'Project instructions', 'Hot files']
/**
 * Six rounds of three fields with 21 letters each give 378 samples for either size.
 */
const ROUNDS = 6
const TEXT = 'cap on daily spending'

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
/**
 * Both engines stay open side by side until the end. They can share the project id `bench` since
 * each has its own user data and project folder.
 */
const few = await openSettings(50)
const many = await openSettings(5000)
const took = { few: [] as number[], many: [] as number[] }
// In turns, so that whatever else the computer does falls on both.
for (let round = 0; round < ROUNDS; round++) {
  for (const field of FIELDS) {
    took.few.push(...(await typeInto(few.page, field)))
    took.many.push(...(await typeInto(many.page, field)))
  }
}
const times = `${median(took.many).toFixed(1)} and ${median(took.few).toFixed(1)} ms`
print(`A key press in settings, 5,000 tasks against 50 (${times})`, ratio(took.many, took.few), 'at most 1.5')
for (const { engine } of [few, many]) await endEngine(engine)
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

async function openSettings(count: number) {
  const project = { id: 'bench', name: 'Bench', folder: join(folder, `project-${count}`) }
  const userData = join(folder, `data-${count}`)
  const agents = join(project.folder, '.halvo', 'agents')
  const ids = Array.from({ length: count }, (_, at) => `job${at}`)
  // Card `job7` points to task `task-job7`, which the list below creates, so each card has its
  // finished task.
  const cards = ids.map((id, order) =>
    card(id, { order, column: 'todo', assignee: 'lead', taskId: `task-${id}` }),
  )
  // Each task changes ten files, shifted by one folder from task to task: task 0 has
  // `src/part0/file0.ts` to `src/part9/file9.ts`, and task 40 has the same again. Either size
  // covers the same 400 paths, so what grows is the number of tasks and not that of different
  // files.
  const tasks = ids.map((id, at) =>
    task(`task-${id}`, 'done', {
      agentId: 'lead',
      changedFiles: Array.from({ length: 10 }, (_each, file) => `src/part${(at + file) % 40}/file${file}.ts`),
    }),
  )
  await mkdir(agents, { recursive: true })
  // This also creates the user data folder itself, into which `projects.json` is written below.
  await mkdir(join(userData, 'projects', 'bench'), { recursive: true })
  await writeFile(join(agents, 'lead.md'), '---\nname: Lead\norchestrator: true\n---\nYou lead.\n')
  await writeFile(join(project.folder, '.halvo', 'board.json'), JSON.stringify({ cards }))
  await writeFile(join(userData, 'projects', 'bench', 'state.json'), JSON.stringify({ tasks }))
  await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))
  // Started only now that the board, the tasks and the list of projects are on disk.
  const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: 'developer' })
  const page = await windowPage(userData, engine)
  await page.evaluate(key => localStorage.setItem(key, 'bench'), storageKey('lastProject'))
  await page.reload()
  // An event sent before anything listens for it is lost, so the settings are asked for only after
  // the project's navigation shows.
  await page.waitForSelector('nav[aria-label=Bench]')
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await page.waitForSelector('.settings-body')
  return { engine, page }
}

/** The page's work for each letter, in milliseconds. */
async function typeInto(page: Page, field: string): Promise<readonly number[]> {
  await page.locator(`::-p-aria([name="${field}"])`).click()
  const took: number[] = []
  for (const letter of TEXT) {
    const before = await busyTime(page)
    await page.keyboard.type(letter)
    // The timer set within the frame's callback fires after that frame is drawn. Without this
    // wait, part of a letter's work would be counted for the next one.
    await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn))))
    took.push((await busyTime(page)) - before)
  }
  // Empties the field once the samples are taken, so that each round types into the same short
  // text and not into an ever longer one.
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  await page.keyboard.press('Backspace')
  return took
}
