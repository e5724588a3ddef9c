/** A job on its page, and all jobs on the Focused board. */
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { ChangelogEntry } from '../../../src/shared/board/changelog'
import type { Note } from '../../../src/shared/documents/notes'
import { storageKey } from '../../../src/window/app/state/local'
import { problemsOf } from '../../kit/accessibility'
import { card } from '../../kit/card'
import { answerQuestion } from '../../kit/question'
import { emptySnapshot } from '../../kit/snapshot'
import { task } from '../../kit/task'
import { agent, lead, message, openWindow } from '../../kit/window'
import { job, parked, STUDIO } from './needsOffice'

/**
 * Reads once and doesn't wait: no match gives an empty list at once. Where the page is still
 * changing, the call belongs inside a poll.
 */
const textsOf = (page: Page, selector: string): Promise<readonly string[]> =>
  page.$$eval(selector, all => all.map(({ textContent }) => textContent))
/**
 * Waits for the button and matches its accessible name. The outer selector keeps apart buttons
 * that share a label in different places.
 */
const press = (page: Page, within: string, label: string): Promise<void> =>
  page.locator(`${within} ::-p-aria([name="${label}"][role="button"])`).click()
/**
 * Tied to the refund job by default. A test that needs a note elsewhere overrides the card ids.
 */
const note = (id: string, rest: Partial<Note>): Note => ({
  id,
  title: id,
  body: '',
  cardIds: ['refund'],
  createdAt: 1,
  updatedAt: 1,
  ...rest,
})

test('a job is answered on its page, once for each thing that it needs', async () => {
  // Holds a small heading and then a section added when the job was sent back. The page should
  // show the first part openly and keep the second folded away.
  const brief = 'Say it kindly.\n##### Tone\n\n## Review notes (sent back)\nToo long.'
  // Final was updated later than Draft, so it is listed first. Habits is tied to the same job but
  // belongs to the team, and must not appear among the job's documents.
  const notes = [note('Draft', {}), note('Final', { updatedAt: 2 }), note('Habits', { team: true })]
  const tasks = STUDIO.tasks?.map(each => ({ ...each, brief }))
  const { page, actions, send } = await openWindow(
    { ...STUDIO, tasks, notes },
    { view: 'simple', home: true },
  )
  const enabled = () => textsOf(page, '.job-page-body .button:enabled')
  // Takes the recorded actions out as it reads them, so each check sees just what came since the
  // last one, and an unwanted extra action fails it. Actions expected together have to be recorded
  // together, because a try that doesn't match has emptied the list too.
  const sent = () => expect.poll(() => actions.splice(0))

  await press(page, '[data-need="card:refund"]', 'Ada has a question')
  await page.locator('.job-page').wait()
  // Of the offered answers, a single one stands out as the main button.
  expect(await textsOf(page, '.job-page .button-primary')).toEqual(['Two hours before'])
  expect(await textsOf(page, '.job-page-document')).toEqual(['Final', 'Draft'])
  // The brief ends before the review notes, and its heading marks are rendered, not shown as text.
  expect(await textsOf(page, '.job-page-section .md')).toEqual([
    expect.stringMatching(/^Say it kindly.\s*Tone$/),
  ])
  await press(page, '.job-page', 'What was added later (follow-ups and changes)')
  expect(await textsOf(page, '.job-page .md')).toContainEqual(expect.stringContaining('Too long.'))
  expect(await problemsOf(page)).toEqual([])

  await press(page, '.job-page', 'Type an answer')
  // The first Enter comes after nothing but a space and must send nothing. The second sends the
  // answer, trimmed to "At noon".
  await page.keyboard.type(' \nAt noon \n')
  await sent().toEqual([{ type: 'card_answer', id: 'refund', answer: 'At noon' }])
  // No button stays enabled after an answer, so the same question can't be answered twice.
  expect(await enabled()).toEqual([])

  // Long enough to overflow a button that keeps its label on one line.
  const sentence =
    'Yes, but only to whoever has been to a class this year and still has a ticket that they can use'
  const again = { reason: 'asked', question: 'By mail?', options: [sentence, 'No'] } as const
  // A new question on the same card has to bring the answers back, although the previous one
  // locked them.
  send({ type: 'cards', cards: [parked('refund', 'Refund', again, 2)] })
  await expect.poll(enabled).toEqual([sentence, 'No'])
  // The whole answer can be read, and nobody has to point at it.
  const cut = await page.$$eval('.job-answers *', all =>
    all.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth),
  )
  // An element whose content is wider than its box would hide part of an answer, so the list of
  // such elements has to be empty.
  expect(cut).toEqual([])
  await press(page, '.job-page', 'No')
  await sent().toEqual([{ type: 'card_answer', id: 'refund', answer: 'No' }])

  // The finished task goes out ahead of the card, so the card reaches review with its task already
  // done.
  send({ type: 'task', task: task('refund', 'done') })
  send({ type: 'cards', cards: [job('refund', 'Refund', { column: 'review' })] })
  await expect.poll(enabled).toEqual(['Approve', 'Send back'])
  await press(page, '.job-page', 'Send back')
  await page.keyboard.type('Shorter\n')
  // Sending back takes the typed note along in one action, and locks the buttons just as an answer
  // does.
  await sent().toEqual([{ type: 'card_review', id: 'refund', decision: 'send_back', note: 'Shorter' }])
  expect(await enabled()).toEqual([])

  // A teammate's computer has done it, and nothing here can have that checked.
  send({ type: 'cards', cards: [job('refund', 'Refund', { column: 'done', taskId: 'theirs' })] })
  // Waits until the part for deciding is gone, so the text read next is that of the changed page.
  await page.waitForSelector('.job-page:not(:has(.job-page-decide))')
  expect(await page.$eval('.job-page', page => page.textContent)).not.toContain('Have it checked')

  // The same finished job without the foreign task id can be checked again, which shows that the
  // id made the difference above.
  send({ type: 'cards', cards: [job('refund', 'Refund', { column: 'done' })] })
  await press(page, '.job-page', 'Have it checked')
  await sent().toEqual([{ type: 'card_check', id: 'refund' }])

  // With the owner as the one who did the job, the page says "You did it" and must not credit Ada,
  // who had it before.
  const own = { column: 'done', assignee: 'me' } as const
  send({ type: 'cards', cards: [job('refund', 'Refund', own)] })
  await expect.poll(() => textsOf(page, '.job-page-progress span:first-child')).toContain('You did it')
  expect(await page.$eval('.job-page', shown => shown.textContent)).not.toContain('Ada')
})

test('whatever the owner decides about on a page stands there: what was made, what the check found, what a question is about', async () => {
  const review = { verdict: 'fail', by: 'qa', notes: 'The **total** is wrong.', at: 2 } as const
  const gaveUp = { reason: 'review', question: "Your checker and manager couldn't get this ready." } as const
  const order = { ...parked('order', 'Weekly order', gaveUp), review }
  const offer = parked('offer', 'Offer', { reason: 'asked', question: 'A or B?', options: ['A', 'B'] })
  // The run start groups messages by run. Three different values below set the message that
  // matters apart from its neighbours.
  const said = (text: string, runStart: number) => message({ kind: 'assistant', text, runStart })
  // One entry for a finished run of the order job. The id doubles as the task id, so two entries
  // stand for two runs of one card.
  const finished = (taskId: string, files: readonly string[]): ChangelogEntry => ({
    id: taskId,
    at: 1,
    kind: 'finished',
    agentId: 'ada',
    cardId: 'order',
    taskId,
    summary: '',
    files,
  })
  // The order's latest run lists no files, while an earlier one lists three, one of them a note in
  // the app's own folder. In Ada's chat the note that asks about the offer comes right after the
  // table, so the table is what the question is about.
  const { page } = await openWindow(
    {
      agents: [
        lead,
        agent({ id: 'ada', name: 'Ada', role: 'Writer' }),
        agent({ id: 'qa', name: 'Quinn', role: 'Checker' }),
      ],
      board: [order, offer],
      tasks: [
        task('order', 'input', { result: '200 roses.', madeFiles: ['Order.xlsx'] }),
        task('offer', 'input'),
      ],
      changelog: [
        finished('first', ['Suppliers.csv', 'Means.md', '.halvo/notes/a1.md']),
        finished('order', []),
      ],
      messages: {
        ada: [
          said('Something else.', 1),
          said('| A | B |\n| --- | --- |\n| 1,200 | 1,900 |', 2),
          message({ kind: 'note', text: 'Ada asks', needs: { taskId: 'offer' } }),
          said('Later.', 3),
        ],
      },
    },
    { view: 'simple', home: true },
  )
  await press(page, '[data-need="card:order"]', 'Read it')
  await page.locator('.job-page').wait()
  // The asterisks around "total" are gone, so the checker's notes are rendered as Markdown next to
  // the result.
  expect(await textsOf(page, '.job-page .md')).toEqual(
    expect.arrayContaining(['The total is wrong.', '200 roses.']),
  )
  expect(await textsOf(page, '.job-page-section h3')).toContain('What Quinn found')
  // The file from the task comes first, then those of the earlier run. The path under .halvo/notes
  // is left out.
  expect(await textsOf(page, '.job-page-document')).toEqual(['Order.xlsx', 'Suppliers.csv', 'Means.md'])
  expect(await problemsOf(page)).toEqual([])
  await press(page, '.job-page', 'Close')

  await press(page, '[data-need="card:offer"]', 'Look at the job first')
  await page.locator('::-p-text(What Ada wrote before that)').wait()
  expect(await textsOf(page, '.job-page td')).toEqual(['1,200', '1,900'])
  // Neither the message from the run before nor the one after the question may slip in.
  expect((await textsOf(page, '.job-page')).join()).not.toMatch(/Something else|Later/)
})

test('a step that an agent asks about in the middle of its work is allowed on the page of its job', async () => {
  // Here the job is still running and the request is a live permission, unlike a parked card that
  // waits with a question of its own.
  const { page, actions } = await openWindow(
    {
      agents: [lead, agent({ id: 'ada', name: 'Ada', role: 'Writer', status: 'needs_you' })],
      board: [job('timetable', 'Printable timetable', { column: 'doing' })],
      tasks: [task('timetable', 'running')],
      permissions: STUDIO.permissions ?? [],
    },
    { view: 'simple', home: true },
  )
  await page.evaluate(() =>
    dispatchEvent(new CustomEvent('app:open-card', { detail: { cardId: 'timetable' } })),
  )
  await press(page, '.job-page', 'Allow')
  // A live request is answered by its own id, not by the id of the job.
  await expect.poll(() => actions).toEqual([{ type: 'permission_decision', id: 'pandoc', allow: true }])
})

test('the work of somebody who was let go keeps their name and the way to their chat', async () => {
  // Handed over in the list of former agents, not with the current ones, so her name on the job
  // and the note has to come from there.
  const gone = agent({ id: 'mika', name: 'Mika', role: 'Writer', area: 'words', hasLeft: true })
  const { page, actions, send } = await openWindow(
    {
      agents: [lead],
      former: [gone],
      areas: [{ id: 'words', name: 'Words', covers: '' }],
      board: [job('menu', 'Menu', { column: 'done', assignee: 'mika' })],
      tasks: [task('menu', 'done', { agentId: 'mika' })],
      notes: [note('Lunch', { cardIds: [], ownerId: 'mika' })],
    },
    { view: 'simple' },
  )
  // The view is stored before the reload, so that the window starts on the documents. The same is
  // done for the board below.
  await page.evaluate(key => localStorage.setItem(key, '{"p":"docs"}'), storageKey('views'))
  await page.reload()
  await page.locator('::-p-text(Lunch)').wait()
  expect((await textsOf(page, 'main')).join()).toMatch(/Words.*Mika/)
  await page.evaluate(key => localStorage.setItem(key, '{"p":"board"}'), storageKey('views'))
  await page.reload()
  await page.locator('.simple-card-title').click()
  await press(page, '.job-page', "Open Mika's chat")
  await page.locator('::-p-text(Mika has left your team.)').wait()
  // Opening the chat asks for the older messages. The test then plays the other side and sends
  // them.
  await expect.poll(() => actions).toContainEqual({ type: 'load_older', agentId: 'mika' })
  const messages = [message({ kind: 'assistant', text: 'Rye sells best.' })]
  send({ type: 'messages_older', agentId: 'mika', messages, more: false })
  await page.locator('::-p-text(Rye sells best.)').wait()
  // The chat of somebody who left can be read, but offers no way to write.
  expect(await page.$('.chat :is(textarea, .reply-button)')).toBeNull()
  expect(await problemsOf(page)).toEqual([])
})

test('a step that waits is allowed on the page, and work that stopped is tried again there', async () => {
  // The tool call that the parked job was stopped at. It travels with the card, so the page can
  // offer to allow it without a live request.
  const pending = {
    agentId: 'ada',
    toolName: 'Bash',
    input: { command: 'npm i left-pad' },
    risk: 'install' as const,
  }
  const board = [
    parked('poster', 'Poster', { reason: 'permission', question: 'May I?', pending }),
    job('prices', 'Prices', { column: 'review', landError: { reason: '', detail: '', tries: 1, at: 1 } }),
    // A teammate had it, and has left.
    job('flyer', 'Flyer', { column: 'todo', taskId: 'ben', stoppedRun: 'ben', blocked: 'Ben had it.' }),
  ]
  // The flyer has no task here, just the id of a run that stopped, and still has to offer another
  // try.
  const tasks = [task('poster', 'input'), task('prices', 'done', { result: 'They are up.' })]
  const { page, actions } = await openWindow({ ...STUDIO, board, tasks }, { view: 'simple' })
  const open = (cardId: string) =>
    page.evaluate(asked => dispatchEvent(new CustomEvent('app:open-card', { detail: asked })), { cardId })

  await open('poster')
  await press(page, '.job-page', 'Allow')
  // A parked step is allowed by answering its card with the word "Allow", not with a permission
  // decision. Taking the actions out leaves the list empty for the retry below.
  await expect.poll(() => actions.splice(0)).toEqual([{ type: 'card_answer', id: 'poster', answer: 'Allow' }])
  expect(await textsOf(page, '.job-page .button:disabled')).toEqual(['Allow', "Don't allow"])
  await page.keyboard.press('Escape')
  await open('prices')
  await press(page, '.job-need', 'Try again')
  // Nothing is taken out this time, so the last check looks at the newest action alone.
  await expect.poll(() => actions).toEqual([{ type: 'blocker_retry', cardId: 'prices' }])
  // The result stays readable although bringing the finished work in has failed.
  expect(await textsOf(page, '.job-page-section .md')).toContainEqual(expect.stringContaining('They are up.'))
  await page.keyboard.press('Escape')
  await open('flyer')
  await page.locator('.job-page-lead ::-p-text(Ben had it.)').wait()
  await press(page, '.job-page', 'Try again')
  await expect.poll(() => actions.at(-1)).toEqual({ type: 'blocker_retry', cardId: 'flyer' })
})

test("another business's job acts on that business, and leads there", async () => {
  const asks = parked('menu', 'Menu', { reason: 'asked', question: 'Which?', options: ['Blue'] })
  // The description mentions the id of the second card, which the page has to turn into a link to
  // that job.
  const board = [{ ...asks, description: 'Like c0ffee12, but smaller.' }, card('c0ffee12', { title: 'Sign' })]
  const tasks = [task('menu', 'input')]
  // Two businesses: the window's own, with nobody but the lead, and the other one, which holds the
  // jobs. An action sent to the wrong one would show in its project id.
  const snapshot = () => ({
    projects: ['p', 'other'].map(id => ({ id, name: id, folder: `/home/lena/${id}` })),
    offices: {
      p: { ...emptySnapshot, agents: [lead] },
      other: { ...emptySnapshot, ...STUDIO, board, tasks },
    },
    version: '1',
  })
  const { page, told } = await openWindow({}, { view: 'simple', answers: { 'app:snapshot': snapshot } })
  // The project id goes along with the card id, because the card isn't on the board of the
  // business in view.
  const open = (cardId: string) =>
    page.evaluate(detail => dispatchEvent(new CustomEvent('app:open-card', { detail })), {
      cardId,
      projectId: 'other',
    })

  await open('menu')
  await page.locator('.job-page .card-link').click()
  // The linked job has no description, which proves that the page moved to it. Back then returns
  // to the first job and its answers.
  await expect.poll(() => textsOf(page, '.job-page p')).toContain('No brief was written for this job.')
  await press(page, '.job-page', 'Back')
  await press(page, '.job-page', 'Blue')
  const answer = { type: 'card_answer', id: 'menu', answer: 'Blue' }
  await expect.poll(() => told).toContainEqual(['office:act', 'other', answer])
  await press(page, '.job-page', "Open Ada's chat")
  // Drops the channel name and compares the rest, so the check holds whichever call reports the
  // chat that was opened.
  await expect.poll(() => told.map(([, ...where]) => where)).toContainEqual(['other', 'ada'])
  expect(await page.$('.job-page')).toBeNull()
})

test('the arrows go through a list of jobs, and one that is deleted closes its page', async () => {
  const { page, send } = await openWindow(STUDIO, { view: 'simple' })
  // Covers the job's title and the heading of what it needs, so an empty list means that the page
  // has closed.
  const shown = () => expect.poll(() => textsOf(page, '.job-page :is(h2, .job-need h3)'))
  // Starts in the middle of the sequence, with one job after it.
  const detail = { cardId: 'retreat', sequence: ['refund', 'retreat', 'prices'] }
  await page.evaluate(asked => dispatchEvent(new CustomEvent('app:open-card', { detail: asked })), detail)
  await shown().toEqual(['A page for the retreat', 'Needs you'])
  // The first press moves from the retreat to the prices. The second has nowhere left to go and
  // must stay there, not wrap round to the refund.
  for (const key of ['ArrowDown', 'ArrowDown'] as const) await page.keyboard.press(key)
  await shown().toEqual(['New prices', 'Needs you'])
  // A board without the shown job has to close its page.
  send({ type: 'board', cards: [] })
  await shown().toEqual([])
})

const SITE = 'http://localhost:3000'

test('the board has four plain columns, takes ideas, and draws only what is near the view', async () => {
  // Enough finished cards to tell a column that draws all of them from one that draws just those
  // near the view.
  const old = Array.from({ length: 500 }, (_, at) => card(`old${at}`, { column: 'done' }))
  const board = [
    card('merged', { mergedInto: 'late' }),
    card('split', { splitInto: ['late'] }),
    card('first', { column: 'doing', order: 0, assignee: 'me', estimate: { usd: 2.5 } }),
    job('late', 'late', { column: 'review', order: 1 }),
    ...old,
    job('letter', 'letter', { column: 'done', updatedAt: 9 }),
  ]
  // The heading of the result, not the card's title, is what the finished card is expected to
  // show.
  const letter = task('letter', 'done', { result: '# The letter is out', costUsd: 1234.4 })
  const tasks = [letter, task('late', 'done')]
  // Undo is offered further down for this job, whose turn changed a file that existed before.
  const files = [{ path: '/shop/letter.md', existed: true }]
  const turns = [{ id: 'turn', agentId: 'ada', taskId: 'letter', at: 1, files }]
  // The run leaves it to the owner.
  const theirs = { cardId: 'first', sprintId: 'phase', tag: 'needs-you' } as const
  const autopilot = { status: 'running', plan: [theirs] } as const
  const { page, actions, send } = await openWindow(
    { ...STUDIO, board, tasks, turns, autopilot },
    {
      view: 'simple',
      answers: {
        'project:settings:get': () => ({ dev: { url: SITE } }),
        'preview:card': () => ({ kind: 'dev', url: SITE }),
      },
    },
  )
  await page.evaluate(key => localStorage.setItem(key, '{"p":"board"}'), storageKey('views'))
  await page.reload()
  await page.locator('::-p-text(See it live)').wait()

  // The third column counts the job in progress and the one in review. The last counts 500 old
  // ones and the letter. The merged and the split card count nowhere.
  expect(await textsOf(page, '.simple-column .count')).toEqual(['0', '0', '2', '501'])
  // Three texts per card: who, cost, and state. The estimate of 2.5 reads "about $2.50", while the
  // job without a cost says so in words.
  expect(await textsOf(page, '[aria-label=Working] .simple-card :is(span.clip, .num, p)')).toEqual([
    'Ada',
    'No cost yet',
    'Ready for you to approve',
    'Not assigned yet',
    'about $2.50',
    'Waiting on you',
  ])
  // The job to approve stands before the one left to the owner, although its order number is
  // higher.
  expect(await textsOf(page, '.simple-card-needs .simple-card-title')).toEqual(['late', 'first'])
  const done = await textsOf(page, '[aria-label=Done] .simple-card')
  // A cost of 1234.4 is shown in whole dollars, with a separator.
  expect(done[0]).toMatch(/The letter is out.*\$1,234/)
  // The count says 501, yet fewer than twenty cards may be in the page.
  expect(done.length).toBeLessThan(20)
  await press(page, '[aria-label=late]', 'Details')
  expect(await textsOf(page, '.simple-card dt')).toEqual(['Solution'])
  expect(await problemsOf(page)).toEqual([])

  // The blank first line and the extra Enter at the end must add nothing: one idea is saved, with
  // its title trimmed.
  await page.type('[aria-label="New idea"]', '  \nA gift card \n\n')
  await expect
    .poll(() => actions)
    .toEqual([{ type: 'card_save', card: { title: 'A gift card', column: 'backlog' } }])
  await page.locator('::-p-text(See it live)').click()
  await press(page, '[aria-label="Job: letter"]', 'Undo this job')
  // The helper returns the text of the question, so this checks what was asked as well as
  // answering it.
  expect(await answerQuestion(page, 'Undo')).toMatch(/^Undo “letter”\?/)
  await expect.poll(() => actions.at(-1)).toEqual({ type: 'card_revert', id: 'letter' })
  // Plays the result of the undo. The letter is the last card on the board, so cutting off the
  // last entry and adding this one replaces it.
  const undone = job('letter', 'letter', { column: 'todo', updatedAt: 10 })
  send({ type: 'board', cards: [...board.slice(0, -1), undone] })
  await press(page, '[aria-label="Job: letter"]', 'Try again')
  await expect.poll(() => actions.at(-1)).toEqual({ type: 'blocker_retry', cardId: 'letter' })
  // Puts the finished letter back, since the way to the site is looked for on a job that is done.
  send({ type: 'board', cards: board })
  await press(page, '[aria-label="Job: letter"]', 'See your site')
  await press(page, '[aria-label="Your site"]', 'Close')
  // Closing the site must not leave a job's page open behind it.
  expect(await page.$('.job-page')).toBeNull()
  // The title opens the job, while the Details button pressed earlier on the same card merely
  // unfolded it.
  await press(page, '[aria-label=late]', 'late')
  await page.locator('[aria-label="Job: late"]').wait()
  await page.keyboard.press('Escape')
  await press(page, 'main', 'Back to Needs you')
  await page.locator('main[aria-label=Home]').wait()
})
