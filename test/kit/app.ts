/**
 * The built app with its real window, hidden, for a test to use as a person would.
 *
 *     const app = await startApp({ project: await temporaryProject() })
 *     await app.page.locator('.composer textarea').fill('Tidy up')
 *     await app.restart()                           // its data is there again
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import type { ProjectShare } from '../../src/shared/app/projects'
import { storageKey } from '../../src/window/app/state/local'
import { atEnd } from './cleanup'
import { endEngine, startEngine, windowPage } from './engine'
import { temporaryFolder } from './project'

export type App = {
  /** The window's page, past its intro. After `restart` and `reconnect` it is another one. */
  readonly page: Page
  readonly userData: string
  readonly engine: ChildProcess
  /** Ends the app as the system would and starts it again. */
  restart(): Promise<void>
  /** Kills the app, as the system does with one that hangs, and starts it again. */
  kill(meanwhile?: () => void): Promise<void>
  /** Finds the page again when the app had to replace it. */
  reconnect(): Promise<void>
}

type Options = {
  /** Open in the window; its id is "project". */
  readonly project?: { readonly folder: string; readonly share?: ProjectShare | undefined }
  /** It shows the Focused view's home, in place of its lead's chat. */
  readonly home?: boolean
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly args?: readonly string[]
}

/** Starts the app with data of its own, until the test ends. */
export async function startApp({ project, home = false, env, args = [] }: Options = {}): Promise<App> {
  const userData = await temporaryFolder()
  const start = (): ChildProcess => startEngine([`--user-data-dir=${userData}`, ...args], env)
  const connect = async (): Promise<Page> => {
    const page = await windowPage(userData, engine)
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }])
    await introOver(page)
    return page
  }

  if (project) {
    const listed = { id: 'project', name: 'Project', folder: project.folder, share: project.share }
    await writeFile(join(userData, 'projects.json'), JSON.stringify([listed]))
  }
  let engine = start()
  atEnd(() => endEngine(engine))
  let page = await connect()
  if (project) {
    await page.evaluate(key => localStorage.setItem(key, 'project'), storageKey('lastProject'))
    const places = JSON.stringify({ project: home ? 'home' : 'chat' })
    await page.evaluate((key, value) => localStorage.setItem(key, value), storageKey('views'), places)
    await page.reload()
    await introOver(page)
  }

  return {
    userData,
    get engine() {
      return engine
    },
    get page() {
      return page
    },
    restart: async () => {
      await endEngine(engine)
      engine = start()
      page = await connect()
    },
    kill: async meanwhile => {
      const exit = once(engine, 'exit')
      engine.kill('SIGKILL')
      await exit
      meanwhile?.()
      engine = start()
      page = await connect()
    },
    reconnect: async () => {
      page = await connect()
    },
  }
}

const introOver = (page: Page): Promise<unknown> => page.waitForSelector('body:not(:has(#intro:not(.out)))')
