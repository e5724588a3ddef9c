/** What two people of one team have of each other: their agents, and the chat. */
import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import type { AgentPatch } from '../../../src/shared/channels/agents'
import { problemsOf } from '../../kit/accessibility'
import { hasKeyring } from '../../kit/keyring'
import { hold } from '../../kit/model'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { TEAM_FILES } from '../../kit/team'
import { sharedTeammates, type Teammate } from '../../kit/teammates'

/**
 * Each test below gets its two people and their scripted model from this call. What one test
 * leaves behind may matter to the next, so the order of the tests is part of the setup.
 */
const openBoth = sharedTeammates(TEAM_FILES)

/**
 * Clicks by visible words, whatever element carries them, so the words must be distinctive on the
 * screen at that moment.
 */
const press = ({ app: { page } }: Teammate, words: string): Promise<void> =>
  page.locator(`::-p-text(${words})`).click()

it.runIf(hasKeyring)('lends a hire to a teammate, who drives it until access is revoked', async () => {
  const { ana, ben, model } = await openBoth()
  model.on(/Write a menu/, 'Soup, then cake.')
  await press(ana, 'Chat')
  await press(ana, 'Let someone drive')
  const agents = await ana.app.page.waitForSelector('::-p-aria([name="Agent"][role="combobox"])')
  // The option is chosen by its value, the agent's id, and not by the name shown.
  await agents?.select('ada')
  await press(ana, 'Give access')
  await ana.app.page.waitForSelector('::-p-text(Ben drives Ada)')

  await press(ben, 'Chat')
  await press(ben, "Drive Ana's agent")
  await ben.app.page.waitForSelector("::-p-text(Driving Ana's Ada)")
  await ben.write('Write a menu')
  // What Ben writes reaches the agent with his name in front, so that the conversation shows who
  // was driving.
  const chat = ['[Ben, co-driving] Write a menu', 'Soup, then cake.']
  await expect.poll(() => ben.textsOf('.drive-messages > *')).toEqual(chat)
  // The same two messages are in Ana's own office. `toMatchObject` also compares the length of an
  // array, so a third message would fail here.
  expect((await ana.office()).messages.ada).toMatchObject(chat.map(text => ({ text })))
  // One message from Ben makes one request to the model: the turn isn't run a second time for the
  // person who watches.
  expect(model.requests).toHaveLength(1)

  await press(ana, 'Revoke')
  // The usual message box comes back in Ben's window without any action of his.
  await ben.app.page.waitForSelector('[placeholder="Message #Project"]')
  // Joining the texts makes the check hold both when the panel is gone and when it is still there
  // without the offer.
  expect((await ben.textsOf('.codrive')).join()).not.toContain('Drive Ana')
})

/**
 * Both people's projects go by the id 'project', so one helper serves either side; the app it is
 * asked through decides whose files come back.
 */
const filesOf = ({ app }: Teammate) => app.page.evaluate(() => globalThis.app.listAgentFiles('project'))

it.runIf(hasKeyring)('lends an agent from project to project, and offers what changes in it', async () => {
  const { ana, ben } = await openBoth()
  const [anas, bens] = [screenOf(ana.app.page), screenOf(ben.app.page)]
  // The patch is handed over as an argument because the function runs in the page. It changes
  // Ana's own agent, and in this test each change is followed by `share`, which puts the new state
  // in the library.
  const change = (patch: AgentPatch) =>
    ana.app.page.evaluate(sent => globalThis.app.updateAgent('project', 'ada', sent), patch)
  const share = async (): Promise<void> => {
    await anas.press('More for Ada')
    await ana.app.page.locator('::-p-text(Share to library)').click()
    await expect.poll(() => anas.textsOf('.sidebar-said')).toEqual(["Ada is in Harbour Bakery's library."])
  }
  // The widest permission mode is chosen on purpose: it is what makes adding the agent raise the
  // question that Ben answers below.
  await change({ instructions: 'Write.', permissionMode: 'bypassPermissions' })
  await share()

  await bens.press('Add a specialist')
  await ben.app.page.locator('::-p-text(From library)').click()
  await bens.press('Add to project')
  expect(await answerQuestion(ben.app.page, 'Add to project')).toContain('Bypass permissions for Ada?')
  // The copy is found by its `library` field, which ties it to the shared agent. A name wouldn't
  // do, as it may belong to an agent of Ben's own.
  const copy = async () => (await filesOf(ben)).find(({ library }) => library)
  const added = { name: 'Ada', role: 'Writer', instructions: 'Write.', permissionMode: 'bypassPermissions' }
  await expect.poll(copy).toMatchObject(added)

  // An empty string takes the permission mode away, where leaving the key out would leave it
  // unchanged.
  await change({ instructions: 'Write well.', permissionMode: '' })
  await share()
  await ben.app.page.reload()
  await bens.press('1 library update')
  await bens.sees('Write well.')
  // The dialog is still open when it changes once more.
  await change({ role: 'Editor' })
  // The library is now one version ahead of the open dialog, which still shows "Write well."
  // without the new role.
  await share()
  await bens.press('Update')
  const problem = "Couldn't update Ada: It changed again. Look at the new version."
  await expect.poll(() => bens.textsOf('.dialog-foot p')).toEqual([problem])
  // A refused update changes nothing: the copy still has the role Writer and the first
  // instructions, not a mixture of versions.
  expect(await copy()).toMatchObject(added)
  await bens.sees('Editor')
  // The dialog now shows the newest version, so the second press is accepted and brings both
  // changes at once, the instructions and the role.
  await bens.press('Update')
  await expect.poll(copy).toMatchObject({ role: 'Editor', instructions: 'Write well.' })
  // An update must also take away what was removed at the source, or the copy would go on
  // bypassing permissions.
  expect((await copy())?.permissionMode).toBeUndefined()

  await change({ role: 'Publisher' })
  await share()
  await ben.app.page.reload()
  await bens.press('1 library update')
  await bens.press('Keep mine')
  await ben.app.page.waitForSelector('body:not(:has(.library-updates))')
  expect(await copy()).toMatchObject({ role: 'Editor' })
  // Declining leaves the copy at Editor and also settles the offer, so the version with Publisher
  // isn't listed as an update again.
  expect(await ben.app.page.evaluate(() => globalThis.app.libraryUpdates('project'))).toEqual([])
})

// It ends with Ana signed out, so it comes last.
const BOX = '.chat-composer textarea'

/**
 * Waits for the message box, so that callers can type at once, and returns the page as it is now.
 * After a restart it has to be called again.
 */
const openChat = async ({ app: { page } }: Teammate): Promise<Page> => {
  await page.locator('.place::-p-text(Chat)').click()
  await page.locator(BOX).wait()
  return page
}

/**
 * Leaves the text unsent, which lets a test complete a mention halfway through a message.
 */
const typeIn = async (page: Page, text: string): Promise<void> => {
  await page.locator(BOX).click()
  await page.keyboard.type(text)
}

/**
 * Sends plain text with its single Enter. If a suggestion is open, that Enter is spent on it and
 * another is needed.
 */
const say = async (page: Page, text: string): Promise<void> => {
  await typeIn(page, text)
  await page.keyboard.press('Enter')
}

it.runIf(hasKeyring)('talks with a teammate and with agents', async () => {
  const { ana, ben, model } = await openBoth()
  model.on(/mentioned you in the team chat/, 'The menu is **done**.')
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
  // Ben hasn't opened the chat in this test yet, so the mention has to show on the entry that
  // leads there.
  await there.locator('.place:has(.count-badge)::-p-text(@)').wait()
  await openChat(ben)
  await there.locator('.mention-me').wait()
  expect(await there.$('.place .count-badge')).toBeNull()
  expect(await problemsOf(there)).toEqual([])

  // An agent answers in its owner's name.
  await typeIn(here, 'How far are we, @ada')
  await here.keyboard.press('Enter')
  // The first Enter picked Ada from the suggestions; this one sends.
  await here.keyboard.press('Enter')
  await there.locator(".message-agent::-p-text(Ana's agent)").wait()
  await here.locator('.message-agent::-p-text(your agent)').wait()

  await say(here, '/card')
  // `say` has already used one Enter to pick the command. This one tries to run it, and the
  // missing title is asked for.
  await here.keyboard.press('Enter')
  await here.locator('::-p-text(Give the card a title)').wait()
  await typeIn(here, 'Fix [the] checkout')
  await here.keyboard.press('Enter')
  await here.locator('.chat-ref::-p-text(Fix [the] checkout)').wait()
  // The brackets must come through unchanged, in the chat's reference as well as on the board.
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
  // Resolves once the model has been asked, which proves that the question got out before the
  // connection is cut.
  await held.reached
  ana.wire.set('cut')
  held.release()
  // Read from Ana's own office, which still answers while her team server is out of reach.
  const lastOfAda = async () => (await ana.office()).messages.ada?.at(-1)
  await expect.poll(lastOfAda).toMatchObject({ text: expect.stringContaining("Couldn't post this answer") })

  // What a command made isn't made again when only its message was lost.
  await say(here, '/card Soap')
  await here.locator('.chat-composer-note').wait()
  await here.reload()
  await here.locator("[role=alert]::-p-text(Can't reach the team server)").wait()
  ana.wire.set('up')
  await here.locator(BOX).click()
  // Sends the command kept from before the reload; nothing is typed in between.
  await here.keyboard.press('Enter')
  await here.locator('.chat-ref::-p-text(Soap)').wait()
  const soap = (await ana.office()).board.filter(({ title }) => title === 'Soap')
  expect(soap).toHaveLength(1)

  await typeIn(here, 'Half a thought')
  // The draft has to be in storage up to its last words before the restart, or the check after it
  // would depend on timing.
  await here.waitForFunction(() => Object.values(localStorage).some(text => text.includes('a thought')))
  await ana.app.restart()
  const again = await openChat(ana)
  expect(await again.$eval(BOX, box => box.value)).toBe('Half a thought')
  await again.evaluate(() => globalThis.app.teamSignOut())
  await again.waitForSelector('.place::-p-text(Chat)', { hidden: true })

  // Whoever signs in next on this computer sees nothing of it.
  const { email, password } = ben.person
  await again.evaluate((...words) => globalThis.app.teamSignIn(...words), email, password)
  await openChat(ana)
  // Same app and same project, but another person: the draft belongs to whoever wrote it.
  expect(await again.$eval(BOX, box => box.value)).toBe('')
})
