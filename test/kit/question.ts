import type { Page } from 'puppeteer-core'
import { typeOver } from './typeOver'

/** Waits for the app's question, presses the button of that name, and gives the question with its text. */
export const answerQuestion = async (page: Page, button: string): Promise<string> => {
  const dialog = await page.locator('[role=alertdialog]').waitHandle()
  const asked = await dialog.$$eval('h2, p', parts => parts.map(part => part.textContent).join(' '))
  await page.locator(`[role=alertdialog] ::-p-aria([name="${button}"][role="button"])`).click()
  return asked
}

/** Waits for the dialog to open or save a file, and answers it with a name or a whole path. */
export const answerFileDialog = async (page: Page, path: string): Promise<void> => {
  await page.locator('.path-dialog li').wait()
  await typeOver(page, '.path-dialog [name=file]', path)
  await page.locator('.path-dialog [type=submit]').click()
}
