/** The page of everything in progress, and the rail beside it. */
import { expect, test } from 'vitest'
import { storageKey } from '../../../src/window/app/state/local'
import { problemsOf } from '../../kit/accessibility'
import { card } from '../../kit/card'
import { screenOf } from '../../kit/screen'
import { task } from '../../kit/task'
import { agent, lead, openWindow } from '../../kit/window'

/**
 * Card and task share one id, which ties them together. The rest is spread last, so a call can
 * override the defaults, as bread does with its column.
 */
const on = (id: string, rest = {}) => card(id, { taskId: id, assignee: 'ada', column: 'doing', ...rest })

test('it shows what runs, what waits and who is free, and the arrows go through all of it', async () => {
  const window = await openWindow({
    agents: [
      lead,
      agent({ id: 'ada', name: 'Ada', role: 'Writer', status: 'working' }),
      // Two who report to each other.
      agent({ id: 'ben', name: 'Ben', role: 'Cook', reportsTo: 'cy' }),
      agent({ id: 'cy', name: 'Cy', role: 'Cook', reportsTo: 'ben' }),
    ],
    sprints: [{ id: 's', goal: 'A new menu', status: 'active', createdAt: 1, cardIds: [], burndown: [] }],
    board: [
      on('soup', { startedAt: Date.now() - 3_729_000, sprintId: 's' }),
      on('bread', { column: 'todo' }),
      on('cake', { needsInput: { reason: 'asked', question: 'Which?', since: 1 } }),
    ],
    tasks: [
      task('soup', 'running', { step: 'Reads menu.md' }),
      task('bread', 'queued', { queuePos: 1 }),
      task('cake', 'input'),
    ],
  })
  const { page, send } = window
  const { textsOf, press } = screenOf(page)
  // The open view is read from storage at the start, hence the reload. The key is worked out here
  // and handed over, because a function run in the page can't reach this file's imports.
  await page.evaluate((key, value) => localStorage.setItem(key, value), storageKey('views'), '{"p":"agents"}')
  await page.reload()
  await page.locator('.live-card').wait()
  expect(await textsOf('.agents-tile')).toEqual(['Working now1', 'Need you1', 'Waiting0', 'Up next1'])
  // The start lies 3,729 seconds back: 3,600 + 120 + 9, or 1:02:09. The seconds are left open, as
  // time passes before the text is read.
  expect(await textsOf('.live-card')).toEqual([
    expect.stringMatching(/^AAdaWriter1:02:\d\dsoupReads menu.mdA new menu$/),
  ])
  expect(await textsOf('.agents-row')).toEqual(['AcakeNeeds your decisionAda', 'AbreadQueued · nextAda'])
  expect(await problemsOf(page)).toEqual([])

  // The keys begin at the running card and end among the free agents. Reaching both Cy and Ben
  // shows that their circle of reportsTo drops neither from the page.
  await page.focus('.live-card [data-item]')
  const focused = () => page.evaluate(() => document.activeElement?.textContent)
  for (const key of [
    'ArrowUp',
    'ArrowDown',
    'ArrowRight',
    'ArrowDown',
    'ArrowDown',
    'ArrowDown',
    'ArrowDown',
  ] as const)
    await page.keyboard.press(key)
  expect(await focused()).toBe('CCyIdle')
  await page.keyboard.press('ArrowLeft')
  expect(await focused()).toBe('BBenIdle')

  await press('Collapse sidebar')
  // Further buttons and another order are fine here; what counts is that all four agents keep a
  // label in the narrow rail.
  expect(await page.$$eval('.rail-agents [aria-label]', all => all.map(button => button.ariaLabel))).toEqual(
    expect.arrayContaining(['Juno', 'Ada', 'Ben', 'Cy']),
  )

  // Task and card finish together, which leaves nothing running, and the way to the board must
  // still be there.
  send(
    { type: 'task', task: task('soup', 'done') },
    { type: 'cards', cards: [on('soup', { column: 'done' })] },
  )
  await press('Open the board')
  await page.locator('.board').wait()
})
