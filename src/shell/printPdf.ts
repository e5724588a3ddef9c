import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startChromium } from './chromium'

const PRINT_MS = 120_000
const MARGIN = '0.75in'

/**
 * Prints a page, with scripts off and no network, in a hidden browser of its own: the window's closes every second
 * page. Like each that the app starts, it ends when the engine does.
 */
export const printPdf = async (html: string): Promise<Uint8Array> => {
  const profile = await mkdtemp(join(tmpdir(), 'print-'))
  try {
    const { browser, ended } = await startChromium({ profile, hidden: true, args: ['about:blank'] })
    try {
      const page = await browser.newPage()
      await Promise.all([page.setJavaScriptEnabled(false), page.setOfflineMode(true)])
      await page.setContent(html, { timeout: PRINT_MS })
      const margin = { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN }
      return await page.pdf({ printBackground: true, margin, waitForFonts: false, timeout: PRINT_MS })
    } finally {
      await browser.close()
      await ended
    }
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 10 })
  }
}
