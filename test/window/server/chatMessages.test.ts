/*
 * Plays the team server by canned answers and checks what the chat draws and sends. openChat opens
 * a window on the Shop channel with the given messages and leaves the caret in the composer; what
 * is sent lands in a list that the tests compare. Later events are pushed into the same window
 * with tell. No keyring or real server is needed.
 */
import { expect, it } from 'vitest'
import type { PrSummary } from '../../../src/shared/channels/github'
import type { ChatAttachment, TeamMessage } from '../../../src/shared/server/teamServer'
import { card } from '../../kit/card'
import { emptySnapshot } from '../../kit/snapshot'
import { lead, openWindow } from '../../kit/window'

const URL = 'https://git.test/shop/pull/42'
const PR: PrSummary = { number: 42, title: 'Prices', url: URL, state: 'open', checks: 'fail' }

/**
 * Each message moves this clock on by one second, so they sort in the order they are made: the
 * first is at 09:00:01 UTC. At nine in the morning UTC it is 5 January from nine hours behind UTC
 * to fourteen ahead.
 */
let at = Date.UTC(2026, 0, 5, 9)

const said = (authorId: string, body: string, attachments: readonly ChatAttachment[] = []): TeamMessage => ({
  id: crypto.randomUUID(),
  channelId: 'shop',
  authorId,
  authorName: authorId === 'ana' ? 'Ana' : 'Ben',
  body,
  attachments,
  at: (at += 1000),
})

const AVERY: ChatAttachment = { kind: 'agent', id: 'Avery', label: 'Shop' }

/** The chat of Ana's team, on a server that the test plays. */
const openChat = async (messages: readonly TeamMessage[], pr: PrSummary | null = PR) => {
  const sent: string[] = []
  const office = { ...emptySnapshot, agents: [lead], board: [card('menu', { title: 'Menu' })] }
  // The id r ties things together: the Shop channel has it as its projectId, and the project in
  // the snapshot carries this share.
  const share = { teamId: 't', remoteId: 'r', teamName: 'Bakery' }
  const window = await openWindow(office, {
    answers: {
      'app:snapshot': () => ({
        projects: [{ id: 'p', name: 'Shop', folder: '/shop', share }],
        offices: { p: office },
        version: '1',
      }),
      'team:state': () => ({
        server: 'http://s.test',
        signedIn: true,
        userId: 'ana',
        teammates: 1,
        teams: [],
      }),
      'team:members': () => [{ userId: 'ana', name: 'Ana', role: 'owner' }],
      'drive:grants': () => [],
      'gh:prs': () => [PR],
      'gh:pr': () => PR,
      'pr:current': () => pr,
      'chat:viewing': () => undefined,
      'chat:watch': () => undefined,
      'chat:unwatch': () => undefined,
      'chat:channels': () => [
        { id: 'all', kind: 'team', name: 'Everyone' },
        { id: 'shop', kind: 'project', name: 'Shop', projectId: 'r' },
        { id: 'dora', kind: 'dm', name: 'Dora', otherId: 'dora' },
      ],
      'chat:messages': channelId => (channelId === 'shop' ? messages : []),
      'chat:send': (_channelId, body) => void sent.push(body),
    },
  })
  await window.page.locator('.place::-p-text(Chat)').click()
  // Puts the caret in the composer, so that a test can type straight away.
  await window.page.locator('.chat-composer textarea').click()
  return { ...window, sent }
}

it('draws who says what, and only links that are safe', async () => {
  // Kept by name because the notice further down has to point at its id.
  const more = said('ben', 'And more')
  const { page, tell } = await openChat([
    said(
      'ben',
      `[#7](ref:pr:${URL}), [#Old](ref:card:gone), [run](javascript:alert(1)) [x](ref:pr:file:///etc)`,
    ),
    more,
    said('ben', 'Done.', [AVERY, { kind: 'card', id: 'menu', label: 'Menu' }]),
    said('ana', 'Thanks'),
  ])
  // The message says #7, yet the chip shows the number and title of the pull request behind the
  // address.
  await page.locator('.chat-ref::-p-text(#42 Prices)').wait()
  const links = await page.$$eval('.message a', all => all.map(({ href }) => href))
  // Four references were written and one becomes a link. The card isn't on the board, and the
  // javascript and file addresses are refused.
  expect(links).toEqual([URL])
  const heads = await page.$$eval('.message-head', all =>
    all.map(head => Array.from(head.querySelectorAll('.clip'), ({ textContent }) => textContent)),
  )
  // Four messages give three heads: Ben's second one follows directly on his first and goes
  // without. The attached agent makes Avery the speaker of the third, with Ben named as the owner.
  expect(heads).toEqual([['Ben'], ['Avery', "Ben's agent"], ['You']])
  // Whoever joins late reads what was said weeks ago.
  expect(await page.$eval('.message-head time', time => time.textContent)).toMatch(/^Jan 5, /)

  // One message may come from its channel and from the inbox.
  const next = said('ben', 'Once')
  tell('chat:message', next)
  tell('chat:message', {
    ...next,
    teamId: 't',
    channelKind: 'project',
    channelName: 'Shop',
    mentionsMe: false,
  })
  // Sent after both copies, so once Last is on the screen the copies have been handled too and the
  // count below is final.
  tell('chat:message', said('ben', 'Last'))
  await page.locator('.message::-p-text(Last)').wait()
  expect(await page.$$('.message::-p-text(Once)')).toHaveLength(1)

  // A click on a notice leads to its message.
  await page.locator('.channel::-p-text(everyone)').click()
  await page.locator('::-p-text(No messages yet)').wait()
  // The window shows Everyone at this moment, so the notice has to change the channel as well as
  // mark the message.
  tell('chat:open', { teamId: 't', channelId: 'shop', messageId: more.id })
  await page.locator('.message-sought::-p-text(And more)').wait()

  // Dora has a direct channel but is missing from the answer to team:members, which is what makes
  // her someone who left.
  await page.locator('.channel::-p-text(Dora)').click()
  await page.locator("::-p-text(Dora has left the team and can't read this.)").wait()
})

it("links the branch's pull request, or says that there is none", async () => {
  const { page, sent } = await openChat([])
  await page.keyboard.type('/pr please look')
  await page.keyboard.press('Enter')
  // The command turns into a reference made of number, title and address, and the words after it
  // stay.
  await expect.poll(() => sent).toEqual([`[#42 Prices](ref:pr:${URL}) please look`])

  // An explicit null, since leaving the argument out would fall back to PR.
  const without = await openChat([], null)
  await without.page.keyboard.type('/pr please look')
  await without.page.keyboard.press('Enter')
  await without.page.locator('::-p-text(This branch has no pull request yet)').wait()
  // Looked at after the notice is shown, when a message sent by mistake would already be in the
  // list.
  expect(without.sent).toEqual([])
})
