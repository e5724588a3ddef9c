/** The owner answers what needs them, on the home and in a chat. */
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { storageKey } from '../../../src/window/app/state/local'
import { problemsOf } from '../../kit/accessibility'
import { card } from '../../kit/card'
import { answerQuestion } from '../../kit/question'
import { task } from '../../kit/task'
import { lead, message, openWindow } from '../../kit/window'
import { job, parked, STUDIO } from './needsOffice'

const need = (id: string): string => `[data-need="${id}"]`
const textsOf = (page: Page, selector: string): Promise<readonly string[]> =>
  page.$$eval(selector, all => all.map(({ textContent }) => textContent))
const press = (page: Page, within: string, label: string): Promise<void> =>
  page.locator(`${within} ::-p-aria([name="${label}"][role="button"])`).click()

test('each need is answered in its row, once', async () => {
  const { page, actions, send } = await openWindow(STUDIO, { view: 'simple', home: true })
  const enabled = (id: string) => textsOf(page, `${need(id)} .button:enabled`)
  const sent = () => expect.poll(() => actions.splice(0).filter(({ type }) => type !== 'owner_away'))
  expect(await textsOf(page, '.business-needs h2')).toEqual(['Needs you · 7'])
  await press(page, 'main', 'Show 4 more')
  expect(await problemsOf(page)).toEqual([])

  // A question stands as it was asked, with the manager's pick in front. No answer to a risky step leads.
  const refund = need('card:refund')
  expect(await textsOf(page, `${refund} .job-question`)).toEqual(['Which branch gives the gift tokens back?'])
  expect(await enabled('card:refund')).toEqual(['Two hours before', 'The day before', 'Never'])
  expect(await textsOf(page, `:is(${refund}, ${need('card:tidy')}) .button-soft`)).toEqual([
    'Two hours before',
  ])

  // Neither a blank answer nor the Enter that ends a composed word is sent.
  await press(page, refund, 'Type an answer')
  await page.keyboard.type('  \n')
  const input = await page.createCDPSession()
  await input.send('Input.imeSetComposition', { text: 'ぜんじつ', selectionStart: 4, selectionEnd: 4 })
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await input.send('Input.insertText', { text: '前日' })
  await page.keyboard.press('Enter')
  await sent().toEqual([{ type: 'card_answer', id: 'refund', answer: '前日' }])
  expect(await enabled('card:refund')).toEqual([])

  await press(page, need('card:remind'), 'Send back')
  expect(await enabled('card:remind')).not.toContain('Send back')
  await page.keyboard.type('app')
  await press(page, need('card:remind'), 'Approve')
  expect(await answerQuestion(page, 'Keep editing')).toContain('This goes on without it: “app”')
  await press(page, need('card:retreat'), 'Tell Ada something')
  await page.keyboard.type('Use the old photos')
  await page.keyboard.press('Escape')
  await expect.poll(() => textsOf(page, ':focus')).toEqual(['Tell Ada something'])
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await sent().toEqual([{ type: 'card_answer', id: 'retreat', answer: 'Use the old photos' }])
  await press(page, need('card:remind'), 'Send back')
  await sent().toEqual([{ type: 'card_review', id: 'remind', decision: 'send_back', note: 'app' }])
  expect(await enabled('inbox:i')).toEqual(['Have Ada try again', 'Sign in', 'Dismiss'])

  // What fails again can be answered again, and what is over leaves.
  await press(page, need('card:prices'), 'Try again')
  await sent().toEqual([{ type: 'blocker_retry', cardId: 'prices' }])
  expect(await enabled('card:prices')).toEqual([])
  const cards = [
    job('prices', 'New prices', { column: 'review', landError: { reason: '', detail: '', tries: 2, at: 2 } }),
    parked('retreat', 'A page for the retreat', { reason: 'turns', question: 'Again.' }, 2),
    job('refund', 'Refund a cancelled class', { column: 'doing' }),
  ]
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'no-preference' }])
  send({ type: 'cards', cards })
  await expect.poll(() => enabled('card:prices')).toEqual(['Try again'])
  expect(await enabled('card:retreat')).toContain('Let Ada carry on')
  await expect.poll(() => textsOf(page, '.business-needs li')).toHaveLength(6)

  await press(page, '.business-next', 'Dismiss “Ask old members back”')
  await sent().toEqual([{ type: 'suggestion_dismiss', id: 's' }])

  // What is asked in the manager's chat is answered there.
  const offer = message({ kind: 'push_offer', place: 'github.com/studio/site' })
  const checkout = { path: '', branch: 'prices', base: 'dev', sessions: {}, setup: '' }
  send(
    { type: 'message', agentId: 'lead', message: offer },
    { type: 'work', worktrees: { prices: { ...checkout, pr: { waitsFor: 'push' } } } },
  )
  await press(page, need('push'), 'Open')
  await page.locator('::-p-text(Send finished work to github.com/studio/site, too?)').wait()
})

test('a double click answers one need, and not the one that moves under the pointer', async () => {
  const board = ['first', 'second'].map(id => job(id, `The ${id} letter`, { column: 'review' }))
  const { page, actions, send } = await openWindow(
    {
      ...STUDIO,
      board,
      tasks: board.map(({ id }) => task(id, 'done', { result: 'It is written.' })),
      taskInbox: [],
      permissions: [],
    },
    { view: 'simple', home: true },
  )
  const approve = (id: string) => page.waitForSelector(`${need(`card:${id}`)} button::-p-text(Approve)`)
  const place = await (await approve('first'))?.clickablePoint()
  if (!place) return expect.unreachable()
  await page.mouse.click(place.x, place.y)
  send({
    type: 'cards',
    cards: board.map(card => (card.id === 'first' ? { ...card, column: 'done' } : card)),
  })
  await page.waitForSelector(need('card:first'), { hidden: true })
  expect(await (await approve('second'))?.clickablePoint()).toEqual(place)
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await page.waitForSelector(`${need('card:second')} button:enabled`)
  expect(actions.flatMap(action => (action.type === 'card_review' ? action.id : []))).toEqual(['first'])
})

test('what the owner writes in a row outlasts a look elsewhere, and something more pressing', async () => {
  const board = STUDIO.board?.slice(0, 3)
  const { page, send } = await openWindow(
    { ...STUDIO, board, permissions: [] },
    { view: 'simple', home: true },
  )
  await press(page, need('card:remind'), 'Send back')
  await page.keyboard.type('Sho')
  await press(page, 'main', 'Open conversation')
  await page.locator('.chat').wait()
  await page.locator('[data-tour=home]').click()
  await page.locator(`${need('card:remind')} input:focus`).wait()
  await page.keyboard.type('r')
  send(...(STUDIO.permissions ?? []).map(request => ({ type: 'permission', request }) as const))
  await page.locator(need('perm:pandoc')).wait()
  await page.keyboard.type('ter')
  await page.locator('.sidebar ::-p-text(Ada)').click()
  await page.locator('[data-tour=home]').click()
  await page.locator(`${need('card:remind')} input`).wait()
  expect(await page.$eval(`${need('card:remind')} input` as 'input', ({ value }) => value)).toBe('Shorter')
})

test("the chat's side panel, its job cards, the sidebar and the banner tell the same", async () => {
  const { page, actions } = await openWindow(STUDIO, { view: 'simple' })
  await page.setViewport({ width: 1300, height: 800 })
  await page.locator('.side').wait()
  expect(await textsOf(page, '.side :is(h2, .side-more)')).toEqual([
    'Needs you · 7',
    'and 3 more on the main screen',
  ])
  expect(await textsOf(page, '.sidebar .count')).toEqual([expect.stringContaining('7')])
  expect(await textsOf(page, '.job-card .button-soft')).toEqual([
    'Two hours before',
    'Approve',
    'Let Ada carry on',
    'Try again',
    'Have Ada try again',
  ])
  expect(await problemsOf(page)).toEqual([])
  await press(page, '.job-card[aria-label*=Tidy]', 'Allow once')
  await expect.poll(() => actions).toContainEqual({ type: 'card_answer', id: 'tidy', answer: 'Allow once' })
  await press(page, '.job-card', 'Type an answer')
  await page.waitForSelector('.job-page input:focus')
  // Step by step, the keyboard comes back to where it was.
  for (const place of ['.job-page', '.job-card']) {
    await page.keyboard.press('Escape')
    await page.waitForSelector(`${place} button:focus`)
  }
  await page.waitForSelector('.job-page', { hidden: true })

  await page.setViewport({ width: 760, height: 800 })
  await press(page, 'main', '7 need you')
  await page.locator('.side-floating').wait()

  await page.evaluate(key => localStorage.setItem(key, '{"p":"changelog"}'), storageKey('views'))
  await page.reload()
  await page.locator('::-p-text(7 things need you)').wait()
  await page.locator('::-p-text(7 things need you)').click()
  await page.locator(need('card:refund')).wait()

  // Folded, the sidebar leads to the same places.
  await press(page, 'nav', 'Collapse sidebar')
  await page.locator('.rail [aria-label=Ada]').click()
  await page.locator('.chat').wait()
  const places = await page.$$eval('.rail [aria-label]', all => all.map(({ ariaLabel }) => ariaLabel))
  expect(places).toEqual(['Expand sidebar', 'Stillpoint', 'Finished work', 'Tools', 'Juno', 'Ada'])
  await page.locator('.rail [aria-label=Juno]').click()
  await page.locator(need('card:refund')).wait()
})

test('who answers a need by the keyboard goes on with the next one', async () => {
  const { page, actions, send } = await openWindow(STUDIO, { view: 'simple', home: true })
  const rows = () => page.$$eval('[data-need]', all => all.map(row => row.getAttribute('data-need')))
  const before = await rows()
  const at = before.indexOf('card:refund')
  await page.focus(`${need('card:refund')} .button:enabled`)
  await page.keyboard.press('Enter')
  await expect.poll(() => actions.some(({ type }) => type === 'card_answer')).toBe(true)
  send({ type: 'cards', cards: [job('refund', 'Refund a cancelled class', { column: 'doing' })] })
  await expect.poll(rows).not.toContain('card:refund')
  const focused = await page.evaluate(() => document.activeElement?.getAttribute('data-need'))
  expect(focused).toBe(before[at + 1] ?? before[at - 1])
})

test('a plan says who does what, and takes as long in the chat as on the home', async () => {
  const cardIds = ['posts', 'prices', 'letter']
  const doers = [lead.id, 'me']
  const { page } = await openWindow(
    {
      board: cardIds.map((id, order) =>
        card(id, {
          order,
          // The letter was put off.
          column: doers[order] ? 'todo' : 'backlog',
          assignee: doers[order],
          sprintId: 'spring',
          estimate: { minutes: 60 },
        }),
      ),
      sprints: [
        {
          id: 'spring',
          goal: 'Spring',
          status: 'planning',
          cardIds,
          burndown: [],
          createdAt: 1,
          updatedAt: 1,
        },
      ],
      messages: { lead: [message({ kind: 'sprint', sprintId: 'spring' })] },
    },
    { view: 'simple', home: true },
  )
  await expect.poll(() => textsOf(page, '.offer header p')).toEqual(['2 steps · about an hour'])
  expect(await textsOf(page, '.offer-who')).toEqual([`— ${lead.name}`, '— you do it'])
  await press(page, 'main', 'Open conversation')
  await expect.poll(() => textsOf(page, '.sprint-plan h3 + p')).toEqual(['2 jobs, about an hour.'])
})
