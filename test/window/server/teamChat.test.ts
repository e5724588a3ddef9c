/*
 * Walks one team chat from both ends: Ana types in `here`, and Ben's window `there` shows what
 * reaches him. Mentions, agents' answers, and the cards and notes made by commands are checked in
 * the page and, where it matters, in the office data behind it. The steps build on each other: the
 * card made by a command is later opened by Ben, and the connection cut during an agent's answer
 * stays cut for the command that follows. At the end Ana's app is restarted, signed out and signed
 * in as Ben.
 */
import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { hasKeyring } from '../../kit/keyring'
import { hold, scriptedModel } from '../../kit/model'
import { TEAM_FILES } from '../../kit/team'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const BOX = '.chat-composer textarea'

const openChat = async ({ app: { page } }: Teammate): Promise<Page> => {
  await page.locator('.place::-p-text(Chat)').click()
  await page.locator(BOX).wait()
  return page
}

/**
 * Adds to whatever the box already holds and doesn't send, so a message can be put together from
 * several calls.
 */
const typeIn = async (page: Page, text: string): Promise<void> => {
  await page.locator(BOX).click()
  await page.keyboard.type(text)
}

/**
 * One Enter is enough only when no suggestion is open. After a trailing mention or a bare command
 * the first Enter takes the suggestion, and callers press it again.
 */
const say = async (page: Page, text: string): Promise<void> => {
  await typeIn(page, text)
  await page.keyboard.press('Enter')
}

it.runIf(hasKeyring)('talks with a teammate and with agents', { timeout: WALK_MS }, async () => {
  const model = await scriptedModel()
  model.on(/mentioned you in the team chat/, 'The menu is **done**.')
  const { ana, ben } = await teammates({ shared: true, files: TEAM_FILES })
  const here = await openChat(ana)
  const there = ben.app.page
  const texts = (page: Page, selector = '.message'): Promise<string[]> =>
    page.$$eval(selector, all => all.map(({ textContent }) => textContent))

  // A mention marks the chat of whoever is elsewhere.
  await typeIn(here, 'Morning @be')
  await here.keyboard.press('Enter')
  await typeIn(here, 'and all')
  await here.keyboard.press('Enter')
  await expect.poll(() => texts(here, '.message-text')).toEqual(['Morning @Ben and all'])
  await there.locator('.place:has(.count-badge)::-p-text(@)').wait()
  await openChat(ben)
  await there.locator('.mention-me').wait()
  // Opening the chat is what clears the badge.
  expect(await there.$('.place .count-badge')).toBeNull()
  expect(await problemsOf(there)).toEqual([])

  // An agent answers in its owner's name.
  await typeIn(here, 'How far are we, @ada')
  await here.keyboard.press('Enter')
  await here.keyboard.press('Enter')
  await there.locator(".message-agent::-p-text(Ana's agent)").wait()
  await here.locator('.message-agent::-p-text(your agent)').wait()

  await say(here, '/card')
  // The command is run without a title, which must lead to a request for one instead of an empty
  // card. The title typed next is then added to the same command.
  await here.keyboard.press('Enter')
  await here.locator('::-p-text(Give the card a title)').wait()
  await typeIn(here, 'Fix [the] checkout')
  await here.keyboard.press('Enter')
  await here.locator('.chat-ref::-p-text(Fix [the] checkout)').wait()
  await expect.poll(() => ana.cardOf('Fix [the] checkout')).toMatchObject({ column: 'todo' })

  await say(here, '/note Launch plan')
  await here.locator('.chat-ref::-p-text(Launch plan)').wait()
  expect((await ana.office()).notes).toMatchObject([{ title: 'Launch plan' }])

  // The card says where it came up, and leads there.
  await there.locator('button.chat-ref::-p-text(Fix [the] checkout)').click()
  await there.locator('.card-mention::-p-text(Ana in #Project)').click()
  await there.locator('.message-sought .chat-ref::-p-text(Fix [the] checkout)').wait()

  // An answer that can't go there is kept in the agent's chat, with why.
  const held = hold()
  model.on(/How is the soup/, held, 'It simmers.')
  await typeIn(here, 'How is the soup, @ada')
  await here.keyboard.press('Enter')
  await here.keyboard.press('Enter')
  // The cut has to fall between question and answer. Any earlier and the question itself couldn't
  // be posted; after the release the answer might already be through.
  await held.reached
  ana.wire.set('cut')
  held.release()
  const lastOfAda = async () => (await ana.office()).messages.ada?.at(-1)
  await expect.poll(lastOfAda).toMatchObject({ text: expect.stringContaining("Couldn't post this answer") })

  // What a command made isn't made again when only its message was lost.
  await say(here, '/card Soap')
  await here.locator('.chat-composer-note').wait()
  // The reload drops all that the page had in memory, yet the unsent command must still be in the
  // box: Enter is pressed below without typing again.
  await here.reload()
  await here.locator("[role=alert]::-p-text(Can't reach the team server)").wait()
  ana.wire.set('up')
  await here.locator(BOX).click()
  await here.keyboard.press('Enter')
  await here.locator('.chat-ref::-p-text(Soap)').wait()
  const soap = (await ana.office()).board.filter(({ title }) => title === 'Soap')
  // The card was made while the server was out of reach and the message went out later, so a
  // second card would mean that the command had run twice.
  expect(soap).toHaveLength(1)

  await typeIn(here, 'Half a thought')
  // Waits for the end of the sentence to be stored, as a restart right after typing could come
  // before the draft is written.
  await here.waitForFunction(() => Object.values(localStorage).some(text => text.includes('a thought')))
  await ana.app.restart()
  // The page is fetched again from `ana`, because `here` belongs to the window from before the
  // restart.
  const again = await openChat(ana)
  expect(await again.$eval(BOX, box => box.value)).toBe('Half a thought')
  await again.evaluate(() => globalThis.app.teamSignOut())
  await again.waitForSelector('.place::-p-text(Chat)', { hidden: true })

  // Whoever signs in next on this computer sees nothing of it.
  const { email, password } = ben.person
  // Ben signs in within Ana's app, on the same local data, which is why her draft could turn up
  // here.
  await again.evaluate((...words) => globalThis.app.teamSignIn(...words), email, password)
  await openChat(ana)
  expect(await again.$eval(BOX, box => box.value)).toBe('')
})
