/** A page, used by the names that a person sees or hears. */
import type { Page } from 'puppeteer-core'
import { typeOver } from './typeOver'

export const screenOf = (page: Page) => {
  const named = (name: string, role: string) => page.locator(`::-p-aria([name="${name}"][role="${role}"])`)
  return {
    named,
    press: (name: string): Promise<void> => named(name, 'button').click(),
    type: (name: string, text: string): Promise<void> => typeOver(page, named(name, 'textbox'), text),
    /** Picks an option of a list by its value. */
    choose: async (name: string, value: string): Promise<void> => {
      await (await named(name, 'combobox').waitHandle()).select(value)
    },
    sees: (text: string): Promise<unknown> => page.locator(`::-p-text(${JSON.stringify(text)})`).wait(),
    textsOf: (selector: string): Promise<readonly (string | null)[]> =>
      page.$$eval(selector, all => all.map(({ textContent }) => textContent)),
  }
}
