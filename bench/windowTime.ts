import type { Page } from 'puppeteer-core'

/** How many milliseconds a page has spent on scripts, styles and layout so far. */
export const busyTime = async (page: Page): Promise<number> => {
  const { ScriptDuration = 0, RecalcStyleDuration = 0, LayoutDuration = 0 } = await page.metrics()
  return (ScriptDuration + RecalcStyleDuration + LayoutDuration) * 1000
}
