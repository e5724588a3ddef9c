import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startChromium } from './chromium'
import type { Session } from './devtools'
import { personsPaper } from './paper'

const PRINT_MS = 120_000
/** In inches. */
const MARGIN = 0.75

/**
 * Prints a page, with scripts off and no network, in a hidden browser of its own: the window's closes every second
 * page. Like each that the app starts, it ends when the engine does.
 */
export const printPdf = async (html: string): Promise<Uint8Array> => {
  const profile = await mkdtemp(join(tmpdir(), 'print-'))
  try {
    const { browser, ended, begun } = await startChromium({
      profile,
      hidden: true,
      args: ['about:blank'],
      begin: openPage,
    })
    try {
      return await print(begun, html)
    } finally {
      await browser.send('Browser.close')
      await ended
    }
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 10 })
  }
}

const openPage = async (browser: Session): Promise<Session> => {
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  return browser.attached(sessionId)
}

const print = async (page: Session, html: string): Promise<Uint8Array> => {
  const signal = AbortSignal.timeout(PRINT_MS)
  await Promise.all([
    page.send('Page.enable'),
    page.send('Emulation.setScriptExecutionDisabled', { value: true }),
    page.send('Network.emulateNetworkConditions', {
      offline: true,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    }),
  ])
  const loaded = once(page, 'Page.loadEventFired', { signal })
  const expression = `document.open(); document.write(${JSON.stringify(html)}); document.close()`
  await page.send('Runtime.evaluate', { expression })
  await loaded
  const { width, height } = await personsPaper()
  // A table that is too wide is drawn as small as it takes to fit. The page's own scale would shrink all text with it.
  await page.send('Runtime.evaluate', {
    expression: `document.body.style.width = '${width - 2 * MARGIN}in'
      for (const table of document.querySelectorAll('table'))
        table.style.zoom = Math.min(1, table.parentElement.clientWidth / table.offsetWidth)`,
  })
  const { data } = await page.send('Page.printToPDF', {
    paperWidth: width,
    paperHeight: height,
    printBackground: true,
    marginTop: MARGIN,
    marginBottom: MARGIN,
    marginLeft: MARGIN,
    marginRight: MARGIN,
  })
  return Buffer.from(data, 'base64')
}
