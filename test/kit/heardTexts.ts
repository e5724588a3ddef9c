/**
 * Has a page's waits notice a text that changes and nothing else with it. The driver looks again when elements or their
 * attributes change, so the first text to follow a quiet moment would be waited for in vain.
 */
import type { Page } from 'puppeteer-core'

export const hearTexts = async (page: Page): Promise<void> => {
  await page.evaluateOnNewDocument(markTexts)
  await page.evaluate(markTexts)
}

/** Runs in the page. */
const markTexts = (): void => {
  const mark = (): void => void document.documentElement.toggleAttribute('data-text-changed')
  new MutationObserver(mark).observe(document, { characterData: true, subtree: true })
}
