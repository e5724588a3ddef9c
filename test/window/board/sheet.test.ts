/** A card over whatever page is open. */
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { settingsFrom } from '../../../src/main/files/project/projectSettings'
import { card } from '../../kit/card'
import { tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { emptySnapshot } from '../../kit/snapshot'
import { task } from '../../kit/task'
import { TEAM_FILES } from '../../kit/team'
import { finish, startTeamApp } from '../../kit/teamApp'
import { agent, lead, message, openWindow } from '../../kit/window'

const ada = agent({ id: 'ada', name: 'Ada', role: 'Writer' })
/**
 * Lists the label of each open sheet. An empty list means that none is open, and a single name
 * also proves that sheets do not pile up. The poll has to be awaited by the caller.
 */
const shownOn = (page: Page) =>
  expect.poll(() => page.$$eval('.sheet', all => all.map(sheet => sheet.ariaLabel)))

test('a card opens from a chat, leads to others and to its own project, and leaves the page as it was', async () => {
  // Ids that stand in a text become links to their cards, which is how the test gets from the chat
  // to Menu and from Menu to Poster.
  const menu = card('c0ffee12', { title: 'Menu', description: 'Like c0ffee34.' })
  const board = [menu, card('c0ffee34', { title: 'Poster' }), card('c0ffee56', { title: 'Sign' })]
  // The description names a card of the other project, a file and a card of its own project. Each
  // is checked later on.
  const far = card('decade12', {
    title: 'Bill',
    assignee: 'ada',
    taskId: 'decade12',
    column: 'doing',
    description: 'As c0ffee12 and `src/bill.ts` say. After decade34.',
  })
  const offices = {
    p: {
      ...emptySnapshot,
      agents: [lead],
      board,
      messages: { lead: [message({ kind: 'assistant', text: 'See c0ffee12.' })] },
    },
    far: {
      ...emptySnapshot,
      agents: [lead, ada],
      board: [far, card('decade34', { title: 'Till' })],
      tasks: [task('decade12', 'running')],
    },
  }
  // The second name is too long for the head on purpose: the text in the head must still be the
  // whole name.
  const projects = [
    { id: 'p', name: 'Stillpoint', folder: '/home/lena/stillpoint' },
    {
      id: 'far',
      name: 'A shop with quite a long name, so long that no head row has room for all of it',
      folder: '/home/lena/far',
    },
  ]
  const { page, tell, send } = await openWindow(
    {},
    {
      answers: {
        'app:snapshot': () => ({ projects, offices, version: '1' }),
        'project:settings:get': () => settingsFrom({}),
        'file:exists': (_, paths) => paths.map(() => true),
        'file:read': (_, path) => ({ path, content: '', mtime: 1 }),
      },
    },
  )
  const { press, textsOf } = screenOf(page)
  // The callback runs in the page and cannot see the test's variables, so `detail` is handed over
  // as an argument.
  const open = (detail: object) =>
    page.evaluate(asked => dispatchEvent(new CustomEvent('app:open-card', { detail: asked })), detail)

  // Left unsent on purpose. Finding it again after the sheet closes shows that the page beneath
  // was kept.
  await page.locator('.composer textarea').fill('A thought')
  await page.locator('.chat .card-link').click()
  await shownOn(page).toEqual(['Menu'])
  // The link swaps the card inside the same sheet, and Back returns to the one before it.
  await page.locator('.sheet .card-link').click()
  await shownOn(page).toEqual(['Poster'])
  await press('Back')
  await shownOn(page).toEqual(['Menu'])
  await page.keyboard.press('Escape')
  await shownOn(page).toEqual([])
  expect(await page.$eval('.composer textarea', box => box.value)).toBe('A thought')

  // `sequence` sets the order for the arrow keys. It starts at Poster, the second of three, so the
  // first ArrowDown reaches Sign and the second has nowhere to go. Wrapping round would show Menu.
  await open({ cardId: 'c0ffee34', sequence: board.map(({ id }) => id) })
  await shownOn(page).toEqual(['Poster'])
  await page.focus('.sheet')
  for (const key of ['ArrowDown', 'ArrowDown'] as const) await page.keyboard.press(key)
  await shownOn(page).toEqual(['Sign'])
  // Inside the title the arrow belongs to the text, so the card must not change.
  await page.focus('.sheet .card-title')
  await page.keyboard.press('ArrowUp')
  await shownOn(page).toEqual(['Sign'])
  // The new board lacks Sign, the card on show, so its sheet has to close.
  send({ type: 'board', cards: board.slice(0, 2) })
  await shownOn(page).toEqual([])

  tell('app:navigate', 'far', 'ada', { force: true, cardId: 'decade12' })
  await shownOn(page).toEqual(['Bill'])
  expect(await textsOf('.card-sheet-head')).toEqual([projects[1]?.name])
  // Only Till is a link. `c0ffee12` is a card too, but of the other project, so it stays plain
  // text here.
  expect(await textsOf('.sheet .card-link')).toEqual([expect.stringContaining('Till')])
  await page.locator('.sheet .card-link').click()
  await shownOn(page).toEqual(['Till'])
  await press('Back')
  // Following the agent leaves the sheet and ends in Ada's chat, in the project of the card.
  await page.locator('.sheet .agent-link').click()
  await shownOn(page).toEqual([])
  await page.locator('::-p-aria(Message Ada)').wait()

  // The editor is where the sheet stands.
  await open({ cardId: 'decade12' })
  await page.locator('.sheet .file-link').click()
  await shownOn(page).toEqual([])
  await page.locator('.ed-tabs ::-p-text(bill.ts)').wait()
})

test('a card that asks in another project shows over this one, and is answered there', async () => {
  const { app, model, act } = await startTeamApp([card('here')])
  const { page } = app
  // The second project gets its team and its card from files on disk, before the app is told of
  // its folder.
  const other = await temporaryProject({
    files: {
      ...TEAM_FILES,
      '.halvo/board.json': JSON.stringify({
        cards: [card('menu', { assignee: 'ada', description: 'Make the menu.' })],
      }),
    },
  })
  // The settings are read first and spread, so that only `needsYou` changes. The new project's id
  // comes back for the calls below, which must name their project.
  const id = await page.evaluate(async folder => {
    const settings = await globalThis.app.getSettings()
    const needsYou = { chime: false, notify: true, switchTo: true, bringToFront: false }
    await globalThis.app.setSettings({ ...settings, needsYou })
    return (await globalThis.app.createProject({ folder, name: 'Other shop' }))?.id ?? ''
  }, other.folder)
  model.on(
    /Make the menu/,
    tool('mcp__workspace__ask_user', { question: 'Which soup?', options: ['Pea', 'Leek'] }),
  )
  // Matches only once the answer is in the request, so the agent can finish only if the click on
  // Pea reached the other project.
  model.on(/Their answer: Pea/, finish, 'Pea it is.')
  // `act` speaks to the project that the app started with. The other one is reached through
  // `globalThis.app.act` with its id.
  await act({ type: 'card_save', card: { id: 'here', title: 'Here' } })
  await page.evaluate(
    project => globalThis.app.act(project, { type: 'card_delegate', id: 'menu', agentId: 'ada' }),
    id,
  )

  await expect
    .poll(() => page.$$eval('.sheet .card-sheet-head', all => all.map(({ textContent }) => textContent)))
    .toEqual(['Other shop'])
  await page.locator('.sheet ::-p-aria([name="Pea"][role="button"])').click()
  // Reads the column from the app's own snapshot and not from the page. While there is no card to
  // read it gives undefined, and the poll tries again.
  const columnOf = () =>
    page.evaluate(
      async project => (await globalThis.app.getSnapshot()).offices[project]?.board[0]?.column,
      id,
    )
  await expect.poll(columnOf).toMatch(/review|done/)
  await page.locator('.sheet .agent-link').click()
  await page.locator('::-p-aria(Message Ada)').wait()
  await page.locator('.sidebar ::-p-text(Other shop)').wait()
})
