/** Where a chat's list stands: at its end while the person is there, else wherever they read. */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../../src/shared/chat'
import type { WindowEvent } from '../../src/shared/officeEvents'
import type { PlayedWindow } from '../kit/window'
import { agent, lead, message, openWindow } from '../kit/window'

/**
 * Makes a question and an answer for each turn, numbered from 0. `talk('Menu', 30)` gives 60
 * messages, and "Menu 29?" is the last question.
 */
const talk = (about: string, turns: number): ChatMessage[] =>
  Array.from({ length: turns }, (_, turn) => [
    message({ kind: 'user', text: `${about} ${turn}?` }),
    message({ kind: 'assistant', text: `${about} ${turn} is fine.\n\nAnything else?` }),
  ]).flat()

const says = (message: ChatMessage, agentId = 'lead'): WindowEvent => ({ type: 'message', agentId, message })

/** How far the end of the list is, in pixels. */
const fromEnd = ({ page }: PlayedWindow): Promise<number> =>
  page.$eval('.chat-list', list => Math.round(list.scrollHeight - list.scrollTop - list.clientHeight))

/** Where words of the chat stand in the window, in pixels. */
const placeOf = async ({ page }: PlayedWindow, words: string): Promise<number | undefined> =>
  (await (await page.$(`::-p-text(${words})`))?.boundingBox())?.y

/**
 * A wheel turn goes to whatever is under the mouse, so the mouse is put over the list first.
 * Negative values go back to older messages.
 */
const turnWheel = async ({ page }: PlayedWindow, deltaY: number): Promise<void> => {
  await page.mouse.move(700, 300)
  await page.mouse.wheel({ deltaY })
}

const toEnd = '::-p-aria(Go to the bottom)'

test('the end stays in view until the person reads back, and comes back when they send', async () => {
  const window = await openWindow({ messages: { lead: talk('Menu', 30) } })
  const { page, send } = window
  const isAtEnd = (): Promise<unknown> => expect.poll(() => fromEnd(window)).toBe(0)
  await isAtEnd()
  send(says(message({ kind: 'assistant', text: 'Line\n\n'.repeat(20) })))
  // The new message has to be drawn before the end is checked, or the old end would pass.
  await page.locator('::-p-text(Line)').wait()
  await isAtEnd()

  await turnWheel(window, -900)
  await page.locator(toEnd).wait()
  // Measured after the button to the end has appeared, which shows that the list has left its end.
  const place = await placeOf(window, 'Menu 29?')
  for (let word = 0; word < 30; word++) send({ type: 'delta', agentId: 'lead', text: `Word ${word}\n\n` })
  // The wheel went back by 900 pixels at most, so a distance above 1200 proves that new text has
  // been added below. Only then does an unchanged place mean anything.
  await expect.poll(() => fromEnd(window)).toBeGreaterThan(1200)
  expect(await placeOf(window, 'Menu 29?')).toBe(place)
  await page.locator(toEnd).click()
  await isAtEnd()
  // The button also puts the focus in the message box. The typing further down relies on that, as
  // nothing clicks into the box before it.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA')

  await turnWheel(window, -5000)
  await page.locator(toEnd).wait()
  await page.keyboard.type('Thanks')
  await page.keyboard.press('Enter')
  // Sending brings the list to its end at once, before the app has returned the message. The
  // message and the new status that follow must not move it off again.
  await isAtEnd()
  send(says(message({ kind: 'user', text: 'Thanks' })), {
    type: 'agent',
    agent: { ...lead, status: 'working' },
  })
  await page.locator('::-p-text(Thanks)').wait()
  await isAtEnd()
})

test('older messages come as the person nears the top, above what they read', async () => {
  const window = await openWindow({
    messages: { lead: talk('Menu', 30) },
    olderMessages: { lead: true },
  })
  const { page, send, actions } = window
  const asked = (): readonly unknown[] => actions.filter(({ type }) => type === 'load_older')
  await expect.poll(() => fromEnd(window)).toBe(0)
  // The first page is sent with `more` true and the second with `more` false, so the loop covers
  // both a page with others behind it and the last one.
  for (const about of ['Tables', 'Opening hours']) {
    const before = asked().length
    // Far more than the list is high, so it ends at the top whatever was loaded before.
    await turnWheel(window, -100_000)
    await expect.poll(asked).toHaveLength(before + 1)
    // Moves away from the top and near it again while the request is still open. The count at the
    // end of the loop shows that this doesn't ask for the same page twice.
    await turnWheel(window, 40)
    await turnWheel(window, -20)
    // The text of the topmost bubble serves as the mark. It must stay where it is while words are
    // added below and a page is put in above.
    const first = await page.$eval('.bubble', ({ textContent }) => textContent ?? '')
    const place = await placeOf(window, first)
    // The agent goes on writing below.
    for (let word = 0; word < 9; word++) send({ type: 'delta', agentId: 'lead', text: `Word ${word}\n\n` })
    send({ type: 'messages_older', agentId: 'lead', messages: talk(about, 40), more: about === 'Tables' })
    await page.locator(`::-p-text(${about} 39?)`).wait()
    // Allows for less than two pixels of rounding. If the words can't be found, the result is NaN
    // and the check fails.
    expect(Math.abs(Number(await placeOf(window, first)) - Number(place))).toBeLessThan(2)
    expect(asked()).toHaveLength(before + 1)
  }
  // The last page said that there is no more, so reaching the top again must not send a third
  // request.
  await turnWheel(window, -100_000)
  await page.locator('::-p-text(Opening hours 0?)').wait()
  expect(asked()).toHaveLength(2)
})

test('a page of folded steps only is followed by the next', async () => {
  const steps = Array.from({ length: 300 }, () =>
    message({ kind: 'tool', name: 'Read', summary: 'menu.md', toolUseId: '', input: '', done: true }),
  )
  const messages = [...steps, message({ kind: 'assistant', text: 'I read it all.' })]
  const window = await openWindow({ messages: { lead: messages }, olderMessages: { lead: true } })
  const { page, send, actions } = window
  await page.locator('::-p-text(I read it all.)').wait()
  await turnWheel(window, -100)
  await expect.poll(() => actions.length).toBe(1)
  // Folded steps add hardly any height, so the person may have nothing to scroll by. The second
  // request therefore has to come without another turn of the wheel.
  send({ type: 'messages_older', agentId: 'lead', messages: steps.slice(1), more: true })
  await expect.poll(() => actions.length).toBe(2)
})

test('each chat opens where it was left, and at its end if it was left there', async () => {
  const mika = agent({ id: 'mika', name: 'Mika', role: 'Web pages', reportsTo: 'lead' })
  const window = await openWindow({
    agents: [lead, mika],
    messages: { lead: talk('Menu', 60), mika: talk('Page', 60) },
  })
  const { page, send } = window
  // Waits for the message box that names the agent, so that what follows is measured in the new
  // chat and not in the one being left.
  const open = async (name: string): Promise<void> => {
    await page.locator(`::-p-xpath(//nav//button[contains(., '${name}')])`).click()
    await page.locator(`::-p-aria(Message ${name})`).wait()
  }
  await turnWheel(window, -2000)
  await expect.poll(() => fromEnd(window)).toBeGreaterThan(1000)
  // Taken after the poll above, when the wheel has moved the list. "Menu 50?" is near the end of
  // the 60 turns and stands for the place being read.
  const left = await placeOf(window, 'Menu 50?')
  await open('Mika')
  await open('Juno')
  await expect.poll(() => placeOf(window, 'Menu 50?')).toBe(left)
  // Mika's chat was left at its end and gets ten messages while Juno's is open. It must open at
  // the new end, not at the old one.
  send(...talk('News', 5).map(each => says(each, 'mika')))
  await open('Mika')
  await expect.poll(() => fromEnd(window)).toBe(0)

  // One's own messages are found again, and new ones don't take the person away from them.
  const bar = await page.waitForSelector('::-p-aria([name*="Your message: News 4?"])')
  await bar?.click()
  await page.locator('::-p-aria(Your messages)').click()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  // The flash marks the message that was chosen, so the list has gone to it before its place is
  // measured.
  await page.locator('.msg-flash ::-p-text(News 1?)').wait()
  const found = await placeOf(window, 'News 1?')
  send(says(message({ kind: 'assistant', text: 'More\n\n'.repeat(30) }), 'mika'))
  // The button to the end appears once there is something below. Without this wait, the place
  // could be compared before the thirty new lines are drawn.
  await page.locator(toEnd).wait()
  expect(await placeOf(window, 'News 1?')).toBe(found)
})
