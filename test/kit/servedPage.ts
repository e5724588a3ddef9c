/** A page of the window in a hidden browser, without an engine. */
import { connect } from 'puppeteer-core'
import type { Page } from 'puppeteer-core'
import { WINDOW_HOST } from '../../src/shell/windowServer'
import type { WindowServer } from '../../src/shell/windowServer'
import { atEnd } from './cleanup'
import { hearTexts } from './heardTexts'
import { keptWindow } from './keptWindow'
import './surePress'

/** It may reach the server given, and has loaded nothing yet. */
export const servedPage = async ({ port, cookie }: WindowServer): Promise<Page> => {
  const { leadTo, address } = await keptWindow({})
  leadTo(port)
  const browser = await connect({ browserWSEndpoint: address, defaultViewport: null })
  const [page] = await browser.pages()
  if (!page) throw new Error('The browser has no page.')
  atEnd(async () => {
    // Links may have opened others.
    for (const other of await browser.pages()) if (other !== page) await other.close()
    // What the test has told the page about itself, such as its size, goes with the connection.
    await browser.disconnect()
  })
  await hearTexts(page)
  await page.setViewport({ width: 1200, height: 713 })
  await browser.setCookie({ ...cookie, domain: WINDOW_HOST, path: '/', httpOnly: true, sameSite: 'Strict' })
  return page
}
