/** What the window spends on drawing the Changes pane with 5,000 changed files, against 50. */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { storageKey } from '../src/window/app/state/local'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { median, print, ratio } from './ratio'
import { busyTime } from './windowTime'

const RUNS = 15

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const few = await timeDrawing(50)
const many = await timeDrawing(5000)
const times = `${median(many).toFixed(0)} and ${median(few).toFixed(0)} ms`
print(`Drawing 5,000 changed files, against 50 (${times})`, ratio(many, few), 'at most 2')
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

async function timeDrawing(files: number): Promise<readonly number[]> {
  const project = { id: 'bench', name: 'Bench', folder: join(folder, `project-${files}`) }
  const userData = join(folder, `data-${files}`)
  await mkdir(join(project.folder, '.halvo', 'agents'), { recursive: true })
  await writeFile(
    join(project.folder, '.halvo', 'agents', 'lead.md'),
    '---\nname: Lead\norchestrator: true\n---\n',
  )
  for (let at = 0; at < files; at++) {
    const way = join(project.folder, 'src', `part${at % 50}`)
    await mkdir(way, { recursive: true })
    await writeFile(join(way, `file${at}.ts`), 'one\ntwo\n')
  }
  execFileSync('git', ['init', '--quiet'], { cwd: project.folder })
  await mkdir(userData)
  await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))

  const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: 'developer' })
  const page = await windowPage(userData, engine)
  await page.setViewport({ width: 1400, height: 900 })
  await page.evaluate(key => localStorage.setItem(key, 'bench'), storageKey('lastProject'))
  await page.reload()
  await page.waitForSelector('body:not(:has(#intro)) textarea')
  // The project brings an agent, and asks whether its folder can be trusted.
  await page.locator('::-p-text(Go on without them)').click()
  const drawn: number[] = []
  // The first one fetches the pane's code.
  for (let run = 0; run <= RUNS; run++) {
    const before = await busyTime(page)
    await toggle(page, 'Show Changes')
    await page.waitForSelector('.changed-file')
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
    if (run) drawn.push((await busyTime(page)) - before)
    await toggle(page, 'Hide Changes')
    await page.waitForSelector('.changes', { hidden: true })
  }
  await endEngine(engine)
  return drawn
}

function toggle(page: Page, name: string): Promise<void> {
  return page.locator(`.pane-tools ::-p-aria([name="${name}"][role="button"])`).click()
}
