/** Every main screen passes the usual rules for people who can't see well or don't use a mouse. */
import { expect, test } from 'vitest'
import type { View } from '../../../src/shared/app/view'
import { problemsOf } from '../../kit/accessibility'
import { agent, lead, message, openWindow } from '../../kit/window'

test.each<View>(['simple', 'developer'])('nothing serious is wrong in the %s view', async view => {
  const working = agent({ id: 'mika', name: 'Mika', role: 'Web pages', status: 'working' })
  const { page } = await openWindow(
    {
      agents: [{ ...lead, status: 'needs_you' }, working],
      messages: {
        lead: [
          message({ kind: 'user', text: 'What do we sell?' }),
          message({
            kind: 'assistant',
            text: '**Soup**, see `menu.md`.\n\n| Soup | Price |\n|-|-|\n| Leek | 4 |',
          }),
        ],
      },
      permissions: [
        { id: 'ask', at: 1, agentId: 'lead', toolName: 'Bash', input: { command: 'npm install' } },
      ],
    },
    { view },
  )
  await page.locator('.ask').wait()
  expect(await problemsOf(page)).toEqual([])

  await page.locator('.composer textarea').fill('/')
  await page.locator('::-p-text(/clear)').wait()
  expect(await problemsOf(page)).toEqual([])
  // The way back through the page takes no suggestion along.
  await page.keyboard.down('Shift')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Shift')
  expect(await page.$eval('.composer textarea', box => box.value)).toBe('/')
  expect(await page.$('.composer textarea:focus')).toBeNull()

  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  await page.locator('dialog').wait()
  expect(await problemsOf(page)).toEqual([])
  await page.keyboard.press('Escape')

  await page.keyboard.down('Control')
  await page.keyboard.press('0')
  await page.keyboard.up('Control')
  await page.locator('.home').wait()
  expect(await problemsOf(page)).toEqual([])
})

test('a menu in a menu opens, is left and gives the keyboard back by its arrows', async () => {
  const { page } = await openWindow()
  const menu = () =>
    page.evaluate(() => document.activeElement?.closest('[role=menu]')?.getAttribute('aria-label'))
  await page.locator('.profile-button').wait()
  await page.focus('.profile-button')
  for (const [key, lands] of [
    ['Enter', 'You'],
    ['Home', 'You'],
    ['ArrowRight', 'Status'],
    ['ArrowDown', 'Status'],
    ['ArrowLeft', 'You'],
    ['ArrowRight', 'Status'],
    ['Escape', 'You'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(menu).toBe(lands)
  }
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Tab')
  await expect.poll(() => page.$('[role=menu]')).toBeNull()
})
