/*
 * Runs finished work through review, approval and merging into dev, in the developer view and the
 * simple one. `open` starts an app with a team that works on branches and scripts Ada, so that any
 * card she gets yields one new file and a finished job. Each test adds its own verdicts for the
 * reviewer where it needs them, then moves cards or presses buttons as a person would. What really
 * landed is read from git through `landed`, not only from the screen.
 */
import { expect, test } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import type { View } from '../../../src/shared/app/view'
import { face, showBoard } from '../../kit/board'
import { leftoversOf, ON_BRANCHES, REVIEWER_FILES } from '../../kit/branches'
import { card } from '../../kit/card'
import { hold, type ModelRequest, tool } from '../../kit/model'
import { sharedTeamApp } from '../../kit/sharedApp'

/** Several real turns, one after the other. */

const openTeam = sharedTeamApp()

/** Ada writes a file named like her card, wherever she is told to work. */
const open = async (
  view: View,
  files: Record<string, string>,
  settings: object,
  cards: readonly BoardCard[],
) => {
  // A test's `settings` win over `ON_BRANCHES`, and the settings file built here replaces one that
  // `files` may bring along.
  const opened = await openTeam(cards, {
    view,
    files: { ...files, '.halvo/settings.json': JSON.stringify({ ...ON_BRANCHES, ...settings }) },
  })
  const { app, model, project } = opened
  // The three replies belong to one job and are given in turn: write the file, finish the card,
  // say so.
  model.on(
    /New task from/,
    ({ text }: ModelRequest) => {
      // Title and folder are picked out of the prompt itself, and `[^]*` runs across line breaks
      // between them. The length of the prompt goes into the file name, so a prompt of 900
      // characters gives 'Menu-900.md', and a repeated job with a longer prompt writes a new file
      // instead of the same one.
      const [, title, folder] = /New task from \w+: (\w+)[^]*own checkout, (\S+),/.exec(text) ?? []
      return tool('Write', { file_path: `${folder}/${title}-${text.length}.md`, content: 'Soup' })
    },
    tool('mcp__workspace__finish_card', { status: 'done' }),
    'It is written.',
  )
  const sees = (text: string): Promise<unknown> => app.page.locator(`::-p-text(${text})`).wait()
  const press = (name: string): Promise<void> =>
    app.page.locator(`::-p-aria([name="${name}"][role="button"])`).click()
  // Lists the subjects of commits that dev has and main lacks, newest first. It is empty until
  // something is merged.
  const landed = async (): Promise<string> => project.git('log', '--format=%s', 'main..dev')
  return { ...opened, sees, press, landed }
}

test('on the board a review runs, fails and passes, and the person sends the card back and approves it', async () => {
  const menu = card('Menu', { description: 'Write the menu.', assignee: 'ada' })
  const { model, project, app, sees, press, landed } = await open(
    'developer',
    REVIEWER_FILES,
    { reviewMode: 'agent+human' },
    [menu],
  )
  // The reviewer says 'So.' and then stops here. This lets the test know that the review is under
  // way before it allows the verdict to come.
  const reads = hold()
  model.on(/Review this finished card/, 'So.\n', reads, '- The prices are missing\nVERDICT: FAIL')
  model.on(/Review this finished card[^]*round 1/, 'VERDICT: PASS')
  const board = await showBoard(app.page)
  const isIn = (column: string) => app.page.waitForSelector(`[data-column=${column}] ${face('Menu')}`)

  await board.drag('Menu', 'doing')
  await reads.reached
  reads.release()
  await isIn('todo')
  await board.drag('Menu', 'doing')
  await isIn('review')
  await board.open('Menu')
  await sees('Review: passed')
  await press('Send back…')
  // The dialog is closed and opened again by keyboard with the note half done. The request checked
  // below must contain 'Add fish.', so the draft has to outlive the closing.
  await app.page.locator('::-p-aria(What to change)').fill('Add fish.')
  await app.page.keyboard.press('Escape')
  await app.page.keyboard.press('Enter') // on the button that opened it
  await press('Send back')
  await expect
    .poll(() => model.requests.some(({ text }) => /Review this[^]*Add fish\./.test(text)))
    .toBe(true)
  await press('Approve')
  await sees('merged into dev')
  // Three rounds of work land as a single commit, and nothing of the branches is left behind.
  expect([await landed(), await leftoversOf(project)]).toEqual(['Menu', []])
})

test('work that landed unreviewed is one click away from its report, its face and its dialog, on another branch', async () => {
  const { app, press, sees, cardOf, project } = await open('developer', {}, {}, [
    card('Menu', { assignee: 'ada' }),
  ])
  const { page } = app
  // The name is matched only up to the dash, because the number after it depends on the prompt.
  // Escape must have closed the review before the next way in is tried, or its text would still be
  // found.
  const showsChange = async (): Promise<void> => {
    await page.locator('.review-row ::-p-text(Menu-)').wait()
    await sees('New file · 1 line')
    await page.keyboard.press('Escape')
    await page.waitForSelector('.review', { hidden: true })
  }
  const board = await showBoard(page)
  await board.drag('Menu', 'doing')
  await page.waitForSelector(`[data-column=done] ${face('Menu')}`)
  expect((await cardOf('Menu'))?.doneNote).toBe('Done · merged into dev')
  // The work went into dev while main stayed checked out, so the review has to show a change that
  // isn't in the folder at hand.
  expect(await project.git('branch', '--show-current')).toBe('main')

  await page.locator(`${face('Menu')} .touches button`).click()
  await showsChange()
  await board.open('Menu')
  await press('Review changes')
  await showsChange()
  expect(await page.$('.card-detail ::-p-text(Undo this card)')).toBeNull()
  await press('Done')
  await page.locator('.sidebar ::-p-text(Ada)').click()
  await page.locator('.changes-line ::-p-text(Review)').click()
  await showsChange()
})

test('in the Focused view a sensitive job waits for the owner across a restart, and a finished one can be checked', async () => {
  const cards = [
    card('Invoice', { description: 'Bill Kim.', sensitive: true }),
    card('Sign', { description: 'A sign.', size: 'small' }),
  ]
  const { model, app: running, act, sees, press, landed } = await open('simple', {}, {}, cards)
  model.on(/Review this finished job/, 'VERDICT: PASS')
  const start = (id: string) => act({ type: 'card_delegate', id, agentId: 'ada' })
  const openChat = (): Promise<void> => running.page.locator('.sidebar ::-p-text(Ada)').click()
  // The label is matched by its end, since other words may come before the title.
  const job = (title: string): string => `.job-card[aria-label$="${title}"]`
  const approve = (title: string): Promise<void> =>
    running.page
      .locator(`${job(title)} ::-p-text(Approve)`)

      .click()

  await openChat()
  await start('Invoice')
  await running.page.waitForSelector(`${job('Invoice')} ::-p-text(Approve)`)
  // The approval is still open when the app restarts. The button has to come back, and dev has to
  // be empty until it is pressed.
  await running.restart()
  await openChat()
  await running.page.waitForSelector(`${job('Invoice')} ::-p-text(Approve)`)
  expect(await landed()).toBe('')
  await approve('Invoice')
  await expect.poll(landed).toBe('Invoice')
  await sees('Checked by Priya')

  await start('Sign')
  await approve('Sign')
  // The newest commit comes first, so Sign stands above Invoice although it was started later.
  await expect.poll(landed).toBe('Sign\nInvoice')
  await press('Have it checked')
  // Ada is still settling in, so the checked job comes back to the owner.
  await approve('Sign')
  // This function runs in the window, where its `job` is the finished selector that is passed in,
  // not the helper of the same name out here.
  await running.page.waitForFunction(
    job => document.querySelector(job)?.textContent.includes('Checked by Priya'),
    {},
    job('Sign'),
  )
})
