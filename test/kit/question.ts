import type { Page } from 'puppeteer-core'

/** Waits for the app's question, presses the button of that name, and gives the question with its text. */
export const answerQuestion = async (page: Page, button: string): Promise<string> => {
  const dialog = await page.locator('[role=alertdialog]').waitHandle()
  const asked = await dialog.$$eval('h2, p', parts => parts.map(part => part.textContent).join(' '))
  await page.locator(`[role=alertdialog] ::-p-aria([name="${button}"][role="button"])`).click()
  return asked
}
