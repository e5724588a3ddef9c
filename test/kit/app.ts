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
import { tellAtFailure } from './failure'
import { keptWindow } from './keptWindow'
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
  /** It starts a browser for itself, for what is about the browser's own start and end. */
  readonly ownBrowser?: boolean
}

/** Starts the app with data of its own, until the test ends. */
export async function startApp({
  project,
  home = false,
  env,
  ownBrowser = false,
}: Options = {}): Promise<App> {
  const userData = await temporaryFolder()
  const kept = ownBrowser
    ? undefined
    : await keptWindow(project ? shown('project', home ? 'home' : 'chat') : {})
  const start = async (): Promise<ChildProcess> => {
    await kept?.leave()
    return startEngine([`--user-data-dir=${userData}`], { ...kept?.env, ...env })
  }
  const connect = async (): Promise<Page> => {
    const page = await windowPage(userData, engine)
    // A kept browser would go on telling what happens in it.
    engine.once('exit', () => void page.browser().disconnect())
    await introOver(page)
    return page
  }

  if (project) {
    const listed = { id: 'project', name: 'Project', folder: project.folder, share: project.share }
    await writeFile(join(userData, 'projects.json'), JSON.stringify([listed]))
  }
  let engine = await start()
  atEnd(() => endEngine(engine))
  let page = await connect()
  tellAtFailure(() => page)
  if (ownBrowser && project) await showAtStart(page, 'project', 'chat')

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
      engine = await start()
      page = await connect()
    },
    kill: async meanwhile => {
      const exit = once(engine, 'exit')
      engine.kill('SIGKILL')
      await exit
      meanwhile?.()
      engine = await start()
      page = await connect()
    },
    reconnect: async () => {
      page = await connect()
    },
  }
}

/** What a window remembers that showed this place of a project last. */
const shown = (project: string, place: string): Readonly<Record<string, string>> => ({
  [storageKey('lastProject')]: project,
  [storageKey('views')]: JSON.stringify({ [project]: place }),
})

/** Has the window begin with a place of a project, now and from now on. */
export const showAtStart = async (page: Page, project: string, place: string): Promise<void> => {
  await introOver(page)
  await page.evaluate(shown => void Object.assign(localStorage, shown), shown(project, place))
  await page.reload()
  await introOver(page)
}

const introOver = (page: Page): Promise<unknown> =>
  page.waitForSelector('body:has(#root):not(:has(#intro:not(.out)))')
