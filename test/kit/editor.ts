/** The code editor of the window, used by its keys. Its text isn't that of a field, so it is read off the lines. */
import type { KeyInput, Page } from 'puppeteer-core'

export const editorOf = (page: Page) => {
  /** A key with others held, such as "Control+Shift+F". */
  const keys = async (combo: string): Promise<void> => {
    const held = combo.split('+') as KeyInput[]
    for (const key of held) await page.keyboard.down(key)
    for (const key of held.toReversed()) await page.keyboard.up(key)
  }
  return {
    keys,
    /** The lines that are in sight, in the last editor of the page. */
    lines: async (): Promise<string> => {
      const texts = await page.$$eval('.view-lines', areas =>
        areas.map(area => (area as HTMLElement).innerText),
      )
      return (texts.at(-1) ?? '').replaceAll('\u00A0', ' ')
    },
    /** The names of the tabs, the one on top in brackets. */
    tabs: (): Promise<string> =>
      page.$$eval('.ed-tabs .tab', tabs =>
        tabs.map(tab => (tab.matches('.tab-current') ? `[${tab.textContent}]` : tab.textContent)).join(' '),
      ),
  }
}
