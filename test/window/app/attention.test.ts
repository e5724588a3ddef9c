/*
 * Checks that what a person is writing or has just lost survives whatever else the window wants of
 * them. A jump to an agent comes in through tell: without force it becomes a toast while someone
 * types, with force it goes ahead, and unsaved settings make it ask first. Failures come in as an
 * event on the page and are read back from the toasts. Each test opens its own window, so no toast
 * or draft carries over.
 */
import { expect, test } from 'vitest'
import { settingsFrom } from '../../../src/main/files/project/projectSettings'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { agent, lead, openWindow } from '../../kit/window'

test('an agent that wants attention waits while the person writes, unless they asked for it', async () => {
  const mika = agent({ id: 'mika', name: 'Mika', role: 'Web pages', reportsTo: 'lead' })
  const { page, tell } = await openWindow({ agents: [lead, mika] })
  const toast = () => page.$eval('.toasts', ({ textContent }) => textContent).catch(() => undefined)
  // The message box is labelled with the agent's name, so waiting for it also proves whose chat is
  // open.
  const writesTo = (name: string) => page.locator(`::-p-aria(Message ${name})`).wait()

  await page.locator('.composer textarea').fill('A long thought')
  tell('app:navigate', 'p', 'mika', { force: false })
  await expect.poll(toast).toContain('Mika in Stillpoint wants your attention.')
  // Opens the settings over the waiting toast and closes them again; "Later" must still be there
  // to click afterwards.
  await page.keyboard.down('Control')
  await page.keyboard.press(',')
  await page.keyboard.up('Control')
  await page.locator('.settings ::-p-aria(Close)').click()
  await page.waitForSelector('dialog', { hidden: true })
  await page.locator('::-p-aria(Later)').click()
  await expect.poll(toast).toBeUndefined()

  tell('app:navigate', 'p', 'mika', { force: false })
  await page.locator('.toasts ::-p-aria(Open)').click()
  await writesTo('Mika')
  tell('app:navigate', 'p', 'lead', { force: true })
  await writesTo('Juno')
  // The draft was written to Juno, the lead, before the two jumps. It has to come back with her
  // chat, though Mika's was open in between.
  expect(await page.$eval('.composer textarea', box => (box as { value?: string }).value)).toBe(
    'A long thought',
  )
})

test('what the person lost stays to be copied when something else fails', async () => {
  const { page } = await openWindow()
  const { textsOf } = screenOf(page)
  const toasts = () => textsOf('.toast span')
  const fail = (detail: string): Promise<boolean> =>
    page.evaluate(text => dispatchEvent(new CustomEvent('app:refused', { detail: text })), detail)
  await page.locator('.composer textarea').wait()
  await fail('What was written last: leeks')
  await fail('No such file')
  await fail('No such file')
  // Three failures give two toasts: the same message twice in a row shows once, and the older one
  // isn't pushed out.
  await expect.poll(toasts).toEqual(['What was written last: leeks', 'No such file'])
  await page.locator('.toast ::-p-aria(OK)').click()
  await expect.poll(toasts).toEqual(['No such file'])
})

test('the jump to an agent waits for unsaved edits, and leaves the page behind them as it is', async () => {
  const mika = agent({ id: 'mika', name: 'Mika', role: 'Web pages', reportsTo: 'lead' })
  // The project settings dialog asks for these two, so the window needs answers for them.
  // settingsFrom({}) fills in what an empty file would give.
  const { page, tell } = await openWindow(
    { agents: [lead, mika] },
    { answers: { 'project:settings:get': () => settingsFrom({}), 'team:files': () => [] } },
  )
  const { named, press, sees, type } = screenOf(page)
  // Leaves the dialog open with a changed name that isn't saved, the state in which leaving has to
  // ask.
  const edit = async (): Promise<void> => {
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    await type('Project name', 'Still water')
  }
  await edit()
  // Nobody asked for this jump, so it asks nothing of who is typing.
  tell('app:navigate', 'p', 'mika', { force: false })
  await sees('wants your attention.')
  await press('Later')
  await page.keyboard.press('Escape')
  await answerQuestion(page, 'Discard')

  // Puts the board behind the dialog. If the jump went through despite "Keep editing", the board
  // would be gone and the check below would fail.
  await named('Board', 'button').click()
  await edit()
  tell('app:navigate', 'p', 'mika', { force: true })
  await answerQuestion(page, 'Keep editing')
  expect(await page.$('.board')).not.toBeNull()
  tell('app:navigate', 'p', 'mika', { force: true })
  await answerQuestion(page, 'Discard')
  await page.locator('::-p-aria(Message Mika)').wait()
})
