/**
 * The built app with its real window, hidden, for a test to use as a person would.
 *
 *     const app = await startApp({ project: await temporaryProject() })
 *     await app.page.locator('textarea').fill('Tidy up')
 *     await app.restart()                           // its data is there again
 *     expect(app.asked).toEqual(['Delete it?'])     // what the page had the person confirm
 */
import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import puppeteer from 'puppeteer-core'
import type { Page } from 'puppeteer-core'
import { vi } from 'vitest'
import { WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { storageKey } from '../../src/window/app/local'
import { atEnd } from './cleanup'
import { temporaryFolder } from './project'

export type App = {
  /** The window's page, past its intro. After `restart` and `reconnect` it is another one. */
  readonly page: Page
  readonly userData: string
  readonly engine: ChildProcess
  /** What the page asked in the browser's own dialogs. They are all accepted. */
  readonly asked: readonly string[]
  /** Ends the app as the system would and starts it again. */
  restart(): Promise<void>
  /** Finds the page again when the app had to replace it. */
  reconnect(): Promise<void>
}

type Options = {
  /** Open in the window; its id is "project". */
  readonly project?: { readonly folder: string }
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly args?: readonly string[]
}

/** On a busy computer every start of a browser takes seconds. */
const START_MS = 30_000
const END_MS = 10_000

/** Starts the app with data of its own, until the test ends. */
export async function startApp({ project, env, args = [] }: Options = {}): Promise<App> {
  const userData = await temporaryFolder()
  const asked: string[] = []
  const start = (): ChildProcess => startEngine([`--user-data-dir=${userData}`, ...args], env)
  const connect = async (): Promise<Page> => {
    const page = await Promise.race([windowPage(userData), endOf(engine)])
    page.on('dialog', dialog => {
      asked.push(dialog.message())
      void dialog.accept()
    })
    await introOver(page)
    return page
  }

  if (project) {
    const listed = { id: 'project', name: 'Project', folder: project.folder }
    await writeFile(join(userData, 'projects.json'), JSON.stringify([listed]))
  }
  let engine = start()
  atEnd(() => end(engine))
  let page = await connect()
  if (project) {
    await page.evaluate(key => localStorage.setItem(key, 'project'), storageKey('lastProject'))
    await page.reload()
    await introOver(page)
  }

  return {
    userData,
    asked,
    get engine() {
      return engine
    },
    get page() {
      return page
    },
    restart: async () => {
      await end(engine)
      engine = start()
      page = await connect()
    },
    reconnect: async () => {
      page = await connect()
    },
  }
}

/** Starts an engine as it is, without a look at its window. */
export function startEngine(args: readonly string[], env: Options['env'] = {}): ChildProcess {
  const program = fileURLToPath(new URL('../../out/main/index.js', import.meta.url))
  return spawn(process.execPath, ['--enable-source-maps', program, '--remote-debugging-port=0', ...args], {
    env: { ...process.env, HIDDEN_WINDOW: '1', ...env },
    stdio: ['ignore', 'inherit', 'inherit'],
  })
}

async function windowPage(userData: string): Promise<Page> {
  // The browser writes down where it listens. An earlier one may have left its own note.
  const browser = await vi.waitFor(
    async () => {
      const note = await readFile(join(userData, 'window', 'DevToolsActivePort'), 'utf8')
      const [port, path] = note.split('\n')
      return await puppeteer.connect({
        browserWSEndpoint: `ws://127.0.0.1:${port}${path}`,
        defaultViewport: null,
      })
    },
    { timeout: START_MS, interval: 20 },
  )
  const target = await browser.waitForTarget(target => target.url().startsWith(WINDOW_ORIGIN))
  const page = await target.page()
  if (!page) throw new Error('The window has no page.')
  return page
}

const introOver = (page: Page): Promise<unknown> => page.waitForSelector('body:not(:has(#intro:not(.out)))')

const endOf = async (engine: ChildProcess): Promise<never> => {
  const [code, signal] = await once(engine, 'exit')
  throw new Error(`The app ended with ${signal ?? `code ${code}`}.`)
}

/** An app that doesn't end well when it is asked to fails the test. */
async function end(engine: ChildProcess): Promise<void> {
  if (engine.exitCode !== null || engine.signalCode !== null) return
  const exit = once(engine, 'exit')
  engine.kill()
  const giveUp = setTimeout(() => engine.kill('SIGKILL'), END_MS)
  const [code, signal] = await exit
  clearTimeout(giveUp)
  if (code !== 0) throw new Error(`The app ended with ${signal ?? `code ${code}`}.`)
}
