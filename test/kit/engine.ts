/** Starts the built app with its window hidden and finds the window's page. Needs no test runner. */
import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { connect } from 'puppeteer-core'
import type { Browser, Page, Target } from 'puppeteer-core'
import { WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { hearTexts } from './heardTexts'
import './surePress'
import { PATIENCE_MS } from '../../scripts/testPatience.js'

const START_MS = 30_000
const END_MS = 10_000

/**
 * Nobody is led through the first run or asked how they want to work, unless FIRST_RUN_ANSWERED is undefined in the
 * environment given. At the browsers' start page nobody answers.
 */
export const startEngine = (
  args: readonly string[],
  env: Readonly<Record<string, string | undefined>> = {},
): ChildProcess =>
  spawn(
    process.execPath,
    ['--enable-source-maps', join(process.cwd(), 'out/main/index.js'), '--remote-debugging-port=0', ...args],
    {
      env: {
        ...process.env,
        HIDDEN_WINDOW: '1',
        FIRST_RUN_ANSWERED: '1',
        HOME_URL: 'http://127.0.0.1:9/',
        ...env,
      },
      stdio: ['ignore', 'inherit', 'inherit'],
    },
  )

type Running = Pick<ChildProcess, 'exitCode'>

/** The page of the window that an engine opens. */
export async function windowPage(userData: string, engine: Running): Promise<Page> {
  const browser = await attach(userData, engine)
  // A worker that the page has started lies at the same address.
  const isPage = (target: Target): boolean => target.type() === 'page' && isApp(target.url())
  const target = await browser.waitForTarget(isPage, { timeout: PATIENCE_MS })
  const page = await target.page()
  if (!page) throw new Error('The window has no page.')
  page.setDefaultTimeout(PATIENCE_MS)
  await hearTexts(page)
  return page
}

/** Before the app, the window shows an empty page, whose address has a question mark. */
const isApp = (address: string): boolean => address.startsWith(WINDOW_ORIGIN) && !address.includes('?')

/** The browser writes down where it listens. An earlier one may have left its own note. */
async function attach(userData: string, engine: Running): Promise<Browser> {
  for (const since = Date.now(); ; await wait(10)) {
    if (engine.exitCode !== null) throw new Error(`The app ended with code ${engine.exitCode}.`)
    try {
      const note = await readFile(join(userData, 'window', 'DevToolsActivePort'), 'utf8')
      const [port, path] = note.split('\n')
      const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`
      return await connect({ browserWSEndpoint, defaultViewport: null })
    } catch (error) {
      if (Date.now() - since > START_MS) throw error
    }
  }
}

/** Ends an engine as the system would. One that doesn't end well is an error. */
export async function endEngine(engine: ChildProcess): Promise<void> {
  if (engine.exitCode !== null || engine.signalCode !== null) return
  const exit = once(engine, 'exit')
  engine.kill()
  const giveUp = setTimeout(() => engine.kill('SIGKILL'), END_MS)
  const [code, signal] = await exit
  clearTimeout(giveUp)
  if (code !== 0) throw new Error(`The app ended with ${signal ?? `code ${code}`}.`)
}
