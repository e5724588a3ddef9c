/**
 * From starting the engine to a usable window, with ten projects of 500 cards and one of them open with its overview,
 * against a blank page.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch } from 'puppeteer-core'
import { findChromium } from '../src/shell/findChromium'
import { storageKey } from '../src/window/app/state/local'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { detail, print, ratio } from './ratio'

const RUNS = 7

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const userData = join(folder, 'data')
await mkdir(userData, { recursive: true })
/**
 * `bench-0` is the one that `openApp` marks as the last project. The other nine are only listed in
 * `projects.json`.
 */
const projects = Array.from({ length: 10 }, (_, number) => ({
  id: `bench-${number}`,
  name: `Project ${number}`,
  folder: join(folder, `project-${number}`),
}))
for (const project of projects) {
  await mkdir(join(project.folder, '.halvo'), { recursive: true })
  await writeFile(join(project.folder, '.halvo', 'board.json'), JSON.stringify({ cards: cards(500) }))
}
await writeFile(join(userData, 'projects.json'), JSON.stringify(projects))

const blank: number[] = []
const full: number[] = []
const watching: number[] = []
await openApp() // The first start fills the caches, as every later one finds them.
// The three kinds of start take turns within a run, so that a slow spell of the computer touches
// all of them and not just one side of a ratio.
for (let run = 0; run < RUNS; run++) {
  blank.push(await openBlankPage())
  full.push(await openApp())
  watching.push(await openApp('--from-source'))
}
print('Start to a usable window, against a blank page', ratio(full, blank), 'at most 1.4')
detail('The same with a watch over its own code, against without', ratio(watching, full), 'at most 1.02')
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

async function openApp(...args: readonly string[]): Promise<number> {
  // The clock starts before the engine's process does and stops once `.app` is in the page, so
  // launching, connecting and the first drawing all count.
  const started = performance.now()
  const engine = startEngine([`--user-data-dir=${userData}`, ...args])
  const page = await windowPage(userData, engine)
  await page.waitForSelector('.app')
  const took = performance.now() - started
  // This comes after the time is taken and serves the next start, which finds `bench-0` as its
  // last project. The untimed first call thus prepares the first timed one, as they share
  // `userData`.
  await page.evaluate(key => localStorage.setItem(key, 'bench-0'), storageKey('lastProject'))
  await endEngine(engine)
  return took
}

async function openBlankPage(): Promise<number> {
  const started = performance.now()
  // The blank page has a profile folder of its own, kept from run to run, so it never touches the
  // app's data. Chromium does not start as root with its sandbox on, hence the switch. Windows has
  // no `getuid`, so the call is optional there.
  const browser = await launch({
    executablePath: findChromium(),
    pipe: true,
    userDataDir: join(folder, 'blank'),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  // A fresh browser already has one tab, which is used here instead of opening a second one.
  const [page] = await browser.pages()
  await page?.goto('about:blank')
  const took = performance.now() - started
  await browser.close()
  return took
}

function cards(count: number): object[] {
  const now = Date.now()
  return Array.from({ length: count }, (_, order) => ({
    id: randomUUID().slice(0, 8),
    title: `Card ${order}`,
    description: `## Problem\n${'Something is to be done. '.repeat(20)}\n\n## Done when\nIt is done.`,
    column: ['backlog', 'todo', 'doing', 'review', 'done'][order % 5],
    order,
    noteIds: [],
    createdAt: now,
    updatedAt: now,
  }))
}
