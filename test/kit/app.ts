/**
 * The built app with its real window, hidden, for a test to use as a person would.
 *
 *     const app = await startApp({ project: await temporaryProject() })
 *     await app.page.locator('.composer textarea').fill('Tidy up')
 *     await app.restart()                           // its data is there again
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { cp, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import type { ProjectShare } from '../../src/shared/app/projects'
import { storageKey } from '../../src/window/app/state/local'
import { atEnd } from './cleanup'
import { endEngine, startEngine, windowPage } from './engine'
import { tellAtFailure } from './failure'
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
    await introOver(page)
    return page
  }

  if (project) {
    const listed = { id: 'project', name: 'Project', folder: project.folder, share: project.share }
    await writeFile(join(userData, 'projects.json'), JSON.stringify([listed]))
    await cp(await chatShownLast(), join(userData, 'window'), { recursive: true })
  }
  let engine = start()
  atEnd(() => endEngine(engine))
  let page = await connect()
  tellAtFailure(() => page)
  if (home) await showAtStart(page, 'project', 'home')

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

/** What the window's browser keeps of a page: what it remembers, and its scripts, ready to run. */
const OF_THE_PAGE = ['Local Storage', 'Cache', 'Code Cache'].map(name => join('Default', name))

let made: Promise<string> | undefined

/**
 * What a window leaves that showed the project's chat last. With it the next begins there, and with its scripts compiled.
 * The first tests of a run make it for all others.
 */
const chatShownLast = (): Promise<string> =>
  (made ??= (async () => {
    const profile = join(tmpdir(), 'chat-shown-last')
    if (existsSync(profile)) return profile
    const userData = await temporaryFolder()
    const engine = startEngine([`--user-data-dir=${userData}`])
    atEnd(() => endEngine(engine))
    await showAtStart(await windowPage(userData, engine), 'project', 'chat')
    await endEngine(engine)
    const parts = join(userData, 'parts')
    for (const part of OF_THE_PAGE) {
      await cp(join(userData, 'window', part), join(parts, part), { recursive: true })
    }
    // Another test may have been faster.
    await rename(parts, profile).catch(() => undefined)
    return profile
  })())

/** Has the window begin with a place of a project, now and from now on. */
export const showAtStart = async (page: Page, project: string, place: string): Promise<void> => {
  await introOver(page)
  const kept = {
    [storageKey('lastProject')]: project,
    [storageKey('views')]: JSON.stringify({ [project]: place }),
  }
  await page.evaluate(kept => void Object.assign(localStorage, kept), kept)
  await page.reload()
  await introOver(page)
}

const introOver = (page: Page): Promise<unknown> =>
  page.waitForSelector('body:has(#root):not(:has(#intro:not(.out)))')
