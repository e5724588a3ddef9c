/** A page of the window in a hidden browser of the test's own, without an engine. */
import { launch } from 'puppeteer-core'
import type { Page } from 'puppeteer-core'
import { findChromium } from '../../src/shell/findChromium'
import { WINDOW_HOST } from '../../src/shell/windowServer'
import type { WindowServer } from '../../src/shell/windowServer'
import { atEnd } from './cleanup'
import { temporaryFolder } from './project'

/** It may reach the server given, and has loaded nothing yet. */
export const servedPage = async ({ port, cookie }: WindowServer, size: string): Promise<Page> => {
  const browser = await launch({
    executablePath: findChromium(),
    pipe: true,
    defaultViewport: null,
    userDataDir: await temporaryFolder(),
    args: [
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--mute-audio',
      '--hide-scrollbars',
      `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${port}`,
      `--window-size=${size}`,
    ],
  })
  atEnd(() => browser.close())
  await browser.setCookie({ ...cookie, domain: WINDOW_HOST, path: '/', httpOnly: true, sameSite: 'Strict' })
  return await browser.newPage()
}
