import type { Locator, Page } from 'puppeteer-core'

/**
 * Types in place of all that a box holds, as people do. Where a box with a text is emptied by the page's own means, it
 * has that text back as soon as it is drawn anew.
 */
export const typeOver = async (page: Page, box: string | Locator<Element>, text: string): Promise<void> => {
  await (typeof box === 'string' ? page.locator(box) : box).click()
  await page.evaluate(() => document.execCommand('selectAll'))
  await (text ? page.keyboard.type(text) : page.keyboard.press('Backspace'))
}
