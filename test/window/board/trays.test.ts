/*
 * Follows delegated work through the places where it shows: the agents' trays, the inbox, the list
 * of finished tasks and the changelog. Work is started through `act`, while held or failing model
 * answers keep it in the state that a test needs. The page is then used as a person would, by
 * pointer, keys and buttons. Reloads and a restart prove that orders and reports are stored and do
 * not live in the page alone. The last test fills the changelog from a file to see how it copes
 * with size and with odd entries.
 */
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { boardOn } from '../../kit/board'
import { card } from '../../kit/card'
import { failure, hold } from '../../kit/model'
import { sharedTeamApp } from '../../kit/sharedApp'
import { finish } from '../../kit/teamApp'

const openTeam = sharedTeamApp()

/**
 * The description ends in a full stop, which the model's rules use to tell the cards apart. Each
 * card has a file of its own, so no two of them share one.
 */
const work = (id: string, assignee: string, blockedBy?: string[]) =>
  card(id, { description: `Do ${id}.`, files: [`${id}.md`], assignee, blockedBy })

test("an agent's queue is put in order by pointer and keys", async () => {
  const ids = ['soup', 'fish', 'cake', 'tea']
  const { app, model, act, cardOf, textsOf } = await openTeam(ids.map(id => work(id, 'ada')))
  const { page } = app
  const { press, sees } = boardOn(page)
  // Holds the first run open. Of four cards one is then at work and three are queued, until
  // `release` near the end.
  const works = hold()
  model.on(/New task from/, works, finish)
  const tray = async () => (await textsOf('.tray-open > .tray-text')).join(' ')
  // Finds a box by the start of its tip, which is the card's name.
  const box = (id: string): string => `.tray-open[data-tip^="${id}"]`
  /** To a share of the other box's height. */
  const drag = async (id: string, to: string, share: number): Promise<void> => {
    // Both boxes are measured before the pointer goes down, so the target is where it stood at
    // rest. `toJSON` makes plain objects that can be passed from the page to the test.
    const [from, target] = await Promise.all(
      [id, to].map(each => page.$eval(box(each), found => found.getBoundingClientRect().toJSON())),
    )
    await page.mouse.move(from.x + 30, from.y + 15)
    await page.mouse.down()
    // A short move has to begin the drag before the pointer goes to its target.
    await page.mouse.move(from.x + 45, from.y + 17, { steps: 3 })
    await page.waitForSelector('.tray-dragged')
    await page.mouse.move(target.x + 30, target.y + target.height * share, { steps: 4 })
    // The mark shows where the card would land. Letting go before it appears could drop the card
    // with no place chosen.
    await page.waitForSelector('.tray-before, .tray-after, .tray-onto')
    await page.mouse.up()
  }

  // One after the other, as the order of the calls becomes the order of the queue.
  for (const id of ids) await act({ type: 'card_delegate', id, agentId: 'ada' })
  await works.reached
  await sees('+3 queued')
  await press('Show 3 queued')
  await expect.poll(tray).toBe('soup fish cake tea')
  // At 0.8 of its height the pointer is in the lower part of the box, so fish lands after tea.
  await drag('fish', 'tea', 0.8)
  await expect.poll(tray).toBe('soup cake tea fish')

  await page.focus(box('fish'))
  await page.keyboard.down('Alt')
  // From "cake tea fish", two steps up bring fish to the front of the queue and one step down puts
  // it behind cake. Soup is running and stays first. The box is focused only once, so focus must
  // move along with it.
  for (const [key, order] of [
    ['ArrowUp', 'cake fish tea'],
    ['ArrowUp', 'fish cake tea'],
    ['ArrowDown', 'cake fish tea'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(tray).toBe(`soup ${order}`)
  }
  await page.keyboard.up('Alt')

  // The middle of the running card's box means onto it, not beside it: tea takes over at once, and
  // soup is paused behind it.
  await drag('tea', 'soup', 0.5)
  await expect.poll(tray).toBe('tea soup cake fish')
  await sees('Paused', '.tray-paused')
  await press('Remove “cake” from the queue')
  await expect.poll(tray).toBe('tea soup fish')
  expect(await cardOf('cake')).toMatchObject({ column: 'backlog' })
  expect(await problemsOf(page)).toEqual([])

  await page.reload()
  await expect.poll(tray).toBe('tea soup fish')
  // Answers whatever is asked from here on, so that the held run and the queued ones can all come
  // to an end.
  model.on(() => true, finish, 'It is there.')
  works.release()
  // Waits for the boxes in the order of the queue, and last for the whole tray to go.
  for (const each of [...['tea', 'soup', 'fish'].map(box), '.tray'])
    await page.waitForSelector(each, { hidden: true })
})

test('each way past a failed blocker works, and the inbox, Finished tasks and the changelog tell of it for good', async () => {
  const pairs = [
    ['oven', 'bread'],
    ['pot', 'soup'],
    ['pan', 'fish'],
  ] as const
  const { app, model, act, office, textsOf } = await openTeam(
    pairs.flatMap(([first, then]) => [work(first, 'ben'), work(then, 'ada', [first])]),
  )
  // A function and not a constant, because the page is looked up anew for each use, also after the
  // restart.
  const ui = () => boardOn(app.page)
  const verdicts = async () => (await textsOf('.inbox-open > span:not(.muted)')).join(' ')
  model.on(/New task from/, finish, 'It is **ready**.')
  // The three first cards fail, while other tasks still get the general answer above.
  model.on(/Do (oven|pot|pan)\./, failure(400))
  await ui().sees('Finished tasks report here.')

  // Each pair must have failed and be blocked before the next one starts, which fixes the order of
  // the reports below.
  for (const [first, then] of pairs) {
    await act({ type: 'card_delegate', id: first, agentId: 'ben' })
    await ui().sees(first, '.inbox-card-failed')
    await act({ type: 'card_delegate', id: then, agentId: 'ada' })
    await ui().sees(first, '.tray-blocked')
  }
  model.on(/oven/, finish, 'It is **hot**.')
  model.on(/Do bread/, finish, 'It is **ready**.')
  // The three ways differ: oven runs again and now succeeds, pot counts as done without a run, and
  // fish no longer waits for pan.
  await ui().press('Carry on with “oven”')
  await ui().sees('bread', '.inbox')
  await ui().press('Mark “pot” done')
  await ui().sees('soup', '.inbox')
  await ui().press('Stop waiting')
  await ui().sees('fish', '.inbox')
  // Failures that still stand come first. The rest is newest first, and oven's failure has made
  // way for its later success.
  const failures = "Couldn't finish pot Couldn't finish pan"
  expect(await verdicts()).toBe(
    `${failures} Task Complete fish Task Complete soup Task Complete bread Task Complete oven`,
  )
  expect(await problemsOf(app.page)).toEqual([])

  // Clear takes the finished reports but leaves the two failures. With pot dismissed, only pan is
  // left in the inbox.
  await ui().press('Clear')
  await ui().press('Dismiss “pot”')
  // Deletes a card whose task has finished. Its report and its changelog entry must outlive it.
  await act({ type: 'card_delete', id: 'soup' })
  await expect.poll(async () => (await office()).taskInbox).toHaveLength(1)
  await app.restart()
  await expect.poll(verdicts).toBe("Couldn't finish pan")
  await ui().press('Finished tasks')
  await expect
    .poll(() => textsOf('.finished-row > .clip'))
    .toEqual(['oven', 'pot', 'pan', 'oven', 'bread', 'soup', 'fish'])
  await app.page.locator('.finished-row ::-p-text(soup)').click()
  await ui().sees('ready', '.finished-report')
  // Soup's card is gone, so its report has nothing to link to, while bread's report still opens
  // its card.
  expect(await textsOf('.finished-report .link')).toEqual([])
  await app.page.locator('.finished-row ::-p-text(bread)').click()
  await ui().sees('ready', '.finished-report')
  expect(await problemsOf(app.page)).toEqual([])
  await ui().press('Open card')
  await app.page.waitForSelector('.sheet:focus-within')
  await ui().keys('Escape')

  await app.page.locator('.sidebar ::-p-text(Changelog)').click()
  await ui().choose('Filter by agent', 'Ada')
  // Ben's cards are filtered out and the newest comes first. The mark for the deleted card follows
  // its title without a space.
  await expect.poll(() => textsOf('.changelog-title')).toEqual(['fish', 'soupcard deleted', 'bread'])
})

test('a changelog of 10,000 entries shows whole, a page at a time, whatever its lines hold', async () => {
  // One entry for each hour, the last of them an hour ago. The last three get special fields.
  // Where a condition is false, the spread adds nothing.
  const entries = Array.from({ length: 10_000 }, (_, at) => ({
    id: `e${at}`,
    at: Date.now() - (10_000 - at) * 3_600_000,
    kind: at % 7 ? 'finished' : 'failed',
    agentId: at % 2 ? 'ada' : 'gone',
    cardId: 'menu',
    cardTitle: `Card ${at}`,
    summary: 'The menu now lists **soup** and `fish`, and the prices follow the board in the kitchen.',
    costUsd: (at % 3) / 2,
    ...(at === 9999 && {
      sprintId: 'old',
      files: ['web/pages/menu.ts'],
      diff: { branch: 'menu', commit: '1234567890' },
    }),
    ...(at === 9998 && {
      kind: 'review',
      review: { verdict: 'pass', by: 'ben', notes: 'It reads well.' },
      diff: { prUrl: 'file:///etc' },
    }),
    ...(at === 9997 && { cardTitle: null, files: 'menu', costUsd: 'much', review: { notes: 1 } }),
  }))
  const { app, id, textsOf } = await openTeam([card('menu')], {
    files: { '.halvo/changelog.jsonl': entries.map(entry => `${JSON.stringify(entry)}\n`).join('') },
  })
  const { page } = app
  const { press, sees, keys } = boardOn(page)
  await page.locator('.sidebar ::-p-text(Changelog)').click()
  await sees('Show more (9800 older)')
  // Each head runs its title and its count together. The first page holds 1 + 199 = 200 entries,
  // so 9800 are left, and the badly formed entry counts like the others.
  expect(await textsOf('.changelog-group > header')).toEqual(['A deleted sprint1', 'Other work199'])
  // The commit is cut to seven characters. An address that begins with `file:` is shown as text,
  // so there must be no link in the changelog.
  expect([await textsOf('.changelog-branch'), await page.$('.changelog a')]).toEqual([
    ['menu @ 1234567', 'file:///etc'],
    null,
  ])
  await page.locator('.changelog-feed > .button').click()
  await sees('Show more (9600 older)')

  await press('Finished tasks')
  await sees('9999 in the order they finished')
  await page.$eval('.finished-rows', rows => rows.scrollTo(0, rows.scrollHeight))
  await sees('Card 9999', '.finished-rows')
  // The last card is in view, yet only few rows exist at a time: the list draws just those near
  // the scroll position.
  expect((await textsOf('.finished-row')).length).toBeLessThan(50)
  await keys('Escape')

  const pages = await page.evaluate(
    project =>
      Promise.all(
        [{ limit: 2 }, { before: 2, limit: 20 }, { before: 20_000, limit: 1 }].map(range =>
          globalThis.app.changelog(project, range),
        ),
      ),
    id,
  )
  // `before` is a position that is itself left out, and `limit` counts back from it. Before 2
  // there are only two entries, although 20 were asked for, and 20,000 counts as the end.
  expect(pages.map(page => page.entries.map(({ id }) => id).join())).toEqual([
    'e9998,e9999',
    'e0,e1',
    'e9999',
  ])
})
