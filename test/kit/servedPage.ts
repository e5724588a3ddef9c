/**
 * A page of the window in a hidden browser, without an engine. A browser takes far longer to start than the page to load,
 * so all tests that run in one process use theirs one after another, and each finds it as new.
 */
import { launch } from 'puppeteer-core'
import type { Browser, Page } from 'puppeteer-core'
import { UNSEEN, WITHOUT } from '../../src/shell/chromium'
import { findChromium } from '../../src/shell/findChromium'
import { WINDOW_HOST, WINDOW_ORIGIN } from '../../src/shell/windowServer'
import type { WindowServer } from '../../src/shell/windowServer'
import { atEnd } from './cleanup'
import { openDoor } from './door'

type HiddenBrowser = {
  readonly browser: Browser
  /** Has the window's address lead to this port. */
  readonly leadTo: (port: number) => void
}

const kept = globalThis as { idleBrowsers?: HiddenBrowser[] }

/** Nobody uses these at the moment. The next test file finds them, though its modules are new. */
const idle = (kept.idleBrowsers ??= [])

/** It may reach the server given, and has loaded nothing yet. */
export const servedPage = async ({ port, cookie }: WindowServer): Promise<Page> => {
  const last = idle.pop()
  const hidden = last?.browser.connected ? last : await startBrowser()
  const { browser } = hidden
  hidden.leadTo(port)
  const page = await browser.newPage()
  atEnd(async () => {
    await page.close()
    idle.push(hidden)
  })
  const session = await page.createCDPSession()
  await session.send('Storage.clearDataForOrigin', { origin: WINDOW_ORIGIN, storageTypes: 'all' })
  await session.detach()
  await browser.setCookie({ ...cookie, domain: WINDOW_HOST, path: '/', httpOnly: true, sameSite: 'Strict' })
  return page
}

const startBrowser = async (): Promise<HiddenBrowser> => {
  let port = 0
  const door = await openDoor(() => port)
  const browser = await launch({
    executablePath: findChromium(),
    // Through this it ends with the process of the tests, which a signal must end at once.
    pipe: true,
    handleSIGTERM: false,
    defaultViewport: null,
    args: [
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...UNSEEN,
      `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${door}`,
      '--window-size=1200,800',
      `--disable-features=${WITHOUT.join()}`,
    ],
  })
  return {
    browser,
    leadTo: to => {
      port = to
    },
  }
}
