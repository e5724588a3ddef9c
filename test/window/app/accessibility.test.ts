/** Every main screen passes the usual rules for people who can't see well or don't use a mouse. */
import { expect, test } from 'vitest'
import type { View } from '../../../src/shared/app/view'
import { problemsOf } from '../../kit/accessibility'
import { agent, lead, message, openWindow } from '../../kit/window'

// Runs once for each of the two views, with the same agents, messages and open permission, so a
// fault in one view is reported under its name.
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
  // The check sees what is on the page at that moment. Without this wait it could pass before the
  // permission request has been drawn.
  await page.locator('.ask').wait()
  expect(await problemsOf(page)).toEqual([])

  // A lone slash brings up the list of commands; /clear stands for the whole list being there to
  // be checked.
  await page.locator('.composer textarea').fill('/')
  await page.locator('::-p-text(/clear)').wait()
  expect(await problemsOf(page)).toEqual([])
  // The way back through the page takes no suggestion along.
  await page.keyboard.down('Shift')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Shift')
  // The box must still hold the bare slash and have lost the focus: had Shift+Tab taken a
  // suggestion, the value would be a command.
  expect(await page.$eval('.composer textarea', box => box.value)).toBe('/')
  expect(await page.$('.composer textarea:focus')).toBeNull()

  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-connection')))
  await page.locator('dialog').wait()
  expect(await problemsOf(page)).toEqual([])
  // Closes the dialog first, so that Control+0 reaches the window and leads home.
  await page.keyboard.press('Escape')

  await page.keyboard.down('Control')
  await page.keyboard.press('0')
  await page.keyboard.up('Control')
  await page.locator('.home').wait()
  expect(await problemsOf(page)).toEqual([])
})

test('a menu in a menu opens, is left and gives the keyboard back by its arrows', async () => {
  const { page } = await openWindow()
  // Names the menu that holds the focus, or gives undefined when the focus is in none, so one
  // value tells both which menu is active and whether one is.
  const menu = () =>
    page.evaluate(() => document.activeElement?.closest('[role=menu]')?.getAttribute('aria-label'))
  await page.locator('.profile-button').wait()
  await page.focus('.profile-button')
  // Each row is a key and the menu the focus must be in afterwards. ArrowLeft and Escape leave
  // just the inner menu, and the second ArrowRight works because the focus went back to the entry
  // that opened it.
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
  // Tab from the inner menu closes both, unlike Escape, which goes back one level.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Tab')
  await expect.poll(() => page.$('[role=menu]')).toBeNull()
})

test('the keys lead into a chat that nothing covers, and the lead’s own brings back to it', async () => {
  const role = 'Web pages, and all else that a new member sees first'
  const mika = agent({ id: 'mika', name: 'Mika', role, reportsTo: lead.id })
  const { page } = await openWindow({ agents: [{ ...lead, name: 'Lead', role: 'Lead' }, mika] })
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  // The held keys are let go in reverse order. KeyB leads to the board and KeyC back to the lead's
  // chat.
  const withControlShift = async (key: 'KeyB' | 'KeyC') => {
    for (const held of ['Control', 'Shift'] as const) await page.keyboard.down(held)
    await page.keyboard.press(key)
    for (const held of ['Shift', 'Control'] as const) await page.keyboard.up(held)
  }
  // $eval rejects when nothing matches, so the catch turns a missing tooltip into undefined, which
  // can be compared.
  const tip = () => page.$eval('.tooltip', ({ textContent }) => textContent).catch(() => undefined)
  // Name and role are the same word here, and the header shows it once, followed by the status.
  expect(await page.$eval('.chat-who', ({ textContent }) => textContent)).toBe('LeadIdle')

  // A tooltip would be there by then.
  const tipInTime = async () => {
    await new Promise(resolve => setTimeout(resolve, 700))
    return tip()
  }
  await page.locator('.sidebar-drag .sidebar-row-open').hover()
  await page.locator(`.hover-card ::-p-text(${role})`).wait()
  // The row already opens a card with the full role; a tooltip must not come up beside it.
  expect(await tipInTime()).toBeUndefined()

  await page.focus('.sidebar-drag .sidebar-row-open')
  await page.keyboard.press('Enter')
  await expect.poll(focused).toBe('Message Mika')
  expect(await tipInTime()).toBeUndefined()
  expect(await problemsOf(page)).toEqual([])
  // The next control does show a tooltip. That gives the two checks for none their worth: tooltips
  // do work in this window.
  await page.keyboard.press('Tab')
  await expect.poll(tip).toBeDefined()

  await withControlShift('KeyB')
  await page.waitForSelector('.board')
  await withControlShift('KeyC')
  await expect.poll(focused).toBe('Message Lead')

  await page.click('.profile-button')
  await page.locator('.profile-menu ::-p-text(Focused)').click()
  await page.waitForSelector('.hv-focused')
  expect(await page.$('.profile-menu')).toBeNull()
})
