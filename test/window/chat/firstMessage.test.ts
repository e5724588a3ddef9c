/*
 * Goes through a first use of the app in one page: picking a folder, creating the project, writing
 * to the lead and reading its answer while it streams. Each step needs the state that the one
 * before it left behind. The reply is laid down before the message is sent, and arrives in pieces
 * so that its beginning can be seen first.
 */
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { scriptedModel, slowly } from '../../kit/model'
import { temporaryProject } from '../../kit/project'

test('a developer adds a folder, writes to the lead and reads the answer as it comes', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({ files: { 'menu.md': '# Menu\n' } })
  const { page } = await startApp({ env: { APP_VIEW_DEFAULT: 'developer' } })

  await page.locator('::-p-aria(Choose a project folder)').click()
  const opensMenu = (selector: string): Promise<boolean> =>
    page.$eval(selector, element =>
      element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
    )
  await page.locator('dialog input[type=text]').wait()
  // False means that the page held back the browser's menu, true that it let it through: it may
  // open only over the text field.
  expect([await opensMenu('dialog h2'), await opensMenu('dialog input[type=text]')]).toEqual([false, true])
  await page.locator('::-p-aria(Choose folder…)').click()
  await page.locator('::-p-aria(Folder)').fill(project.folder)
  await page.keyboard.press('Enter') // shows the folder
  await page.locator('::-p-aria(Choose)').click()
  await page.locator('::-p-aria(Create project)').click()

  model.replies(slowly('Hello. I read the menu.', { every: 100 }))
  // The keyboard types into whatever has the focus, so this wait keeps the first letters from
  // getting lost.
  await page.locator('.composer textarea:focus').wait()
  await page.keyboard.type('What do we sell?')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(What do we sell?)').wait()
  await page.locator('::-p-text(Hello)').wait()
  await page.locator('::-p-text(Hello. I read the menu.)').wait()
  await page.waitForFunction(() => !document.body.innerText.includes('Working'))

  const texts = await page.$$eval('.bubble, .reply .md', said => said.map(({ textContent }) => textContent))
  expect(texts).toEqual(['What do we sell?', 'Hello. I read the menu.'])
  expect(model.requests[0]?.system).toContain('lead')
})
