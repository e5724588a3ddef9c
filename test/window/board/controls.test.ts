/*
 * Plays the board in a page the way a person would and compares the messages that leave it with
 * exact lists. A test sets up its cards with playBoard, acts through board or page, and uses send
 * to push changes in from outside. What sent returns starts where its last reading ended, so an
 * expectation covers just the steps since then, and an empty list proves that nothing went out.
 * Where the window calls and waits for a reply, the answers given to playBoard supply it, and a
 * promise kept open there lets a test act before the reply comes.
 */
import { expect, test } from 'vitest'
import { settingsFrom } from '../../../src/main/files/project/projectSettings'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import { problemsOf } from '../../kit/accessibility'
import { face, playBoard, showBoard } from '../../kit/board'
import { card } from '../../kit/card'
import { answerQuestion } from '../../kit/question'
import { task } from '../../kit/task'
import { agent, lead, message } from '../../kit/window'
import { typeOver } from '../../kit/typeOver'

const agents = [lead, agent({ id: 'ada', name: 'Ada', role: 'Writer' })]
/**
 * Holds the id and the changed fields alone. Compared with toEqual, it fails when a control sends
 * along a field that nobody touched: after typing in Done when, the card in the message may have
 * just id and doneWhen.
 */
const saved = (id: string, patch: object) => ({ type: 'card_save', card: { id, ...patch } })

test("a card's lists, buttons and menu send only what the person chose", async () => {
  const needsInput = {
    reason: 'unfinished',
    question: 'Leave the door?',
    options: ['Close', 'Keep open'],
    since: 1,
  } as const
  // The card menu starts with a blocker, gone, that no card here has, and with a person as its
  // assignee who is not among the agents. Both must outlive edits to other fields, which the
  // expected messages below check.
  const { page, board, sent } = await playBoard({
    agents,
    tasks: [task('t', 'input')],
    board: [
      card('menu', { description: 'Soup', assignee: 'person:Ana', blockedBy: ['gone'] }),
      card('door', {
        description: 'Oak',
        column: 'doing',
        assignee: 'ada',
        owner: 'me',
        taskId: 't',
        needsInput,
      }),
      card('twin', { order: 1, plan: { status: 'duplicate', of: 'menu', reason: 'The same.', at: 1 } }),
    ],
  })
  expect(await problemsOf(page)).toEqual([])
  // The decision is made on the face of the card. The null shows that pressing a button there does
  // not also open the card's details.
  await board.press('Keep anyway')
  expect([await sent(), await page.$('.card-detail')]).toEqual([
    [{ type: 'card_plan_decide', id: 'twin', choice: 'keep' }],
    null,
  ])

  await board.open('menu')
  await page.focus('.card-fields select')
  // Letters, End and arrows go through the options of a focused list, and Escape leaves it each
  // time. Passing over an option must not count as choosing it, so no message may come of this.
  // The details stay open as well: without them the next query would find no lists and the
  // comparison would fail.
  await board.keys('d', 'd', 'Escape', 'End', 'Escape', 'ArrowDown', 'ArrowDown', 'Escape')
  expect(await sent()).toEqual([])
  const fields = await page.$$eval('.card-fields select', all => all.map(list => list.value))
  expect(fields.slice(0, 3)).toEqual(['todo', 'person:Ana', ''])
  // Six controls are used from here on, but four messages are expected. Half a number such as 25e
  // and an emptied title are not sent. Giving the card to Ada also makes Ana, who had it, its
  // owner, and both changes travel in one message.
  await board.choose('Agent', 'Ada')
  await board.choose('Add a blocker', 'door')
  await board.typeInto('Estimate ($)', '25e')
  await board.typeInto('Title', '')
  await board.typeInto('Done when', 'It is hot.')
  await board.choose('Start it with', 'Ada')
  expect(await sent()).toEqual([
    saved('menu', { assignee: 'ada', owner: 'person:Ana' }),
    saved('menu', { blockedBy: ['gone', 'door'] }),
    saved('menu', { doneWhen: 'It is hot.' }),
    { type: 'card_delegate', id: 'menu', agentId: 'ada' },
  ])
  // What could not be saved does not stay in the fields: the title shows menu again, and the
  // estimate is blank instead of 25e.
  expect([await board.valueOf('Title'), await board.valueOf('Estimate ($)')]).toEqual(['menu', ''])
  // The delete message may go only after the question is answered. The answer helper returns the
  // words of the question, so the test also checks that the card is named in it.
  await board.press('Delete card')
  expect(await answerQuestion(page, 'Delete')).toBe('Delete “menu”?')
  await board.closed()
  expect(await sent()).toEqual([{ type: 'card_delete', id: 'menu' }])

  await board.open('door')
  expect(await problemsOf(page)).toEqual([])
  await page.waitForSelector('[data-tip="It can\'t change its parent now."] select:disabled')
  // Close is one of the two options of needsInput, so this press answers the agent. The copy made
  // afterwards goes to To do although door is in Doing, keeps Ada, and its owner follows in a
  // message of its own. toMatchObject ignores further fields but still demands exactly three
  // messages.
  await board.press('Close')
  await board.press('Done')
  await board.press('Card menu: door')
  await board.press('Duplicate', 'menuitem')
  expect(await sent()).toMatchObject([
    { type: 'card_answer', answer: 'Close' },
    { card: { title: 'door (copy)', column: 'todo', assignee: 'ada' } },
    { card: { owner: 'me' } },
  ])
})

test('the second half of a double click does nothing, whatever has taken the place of the button', async () => {
  const plan = { status: 'duplicate', of: 'c0ffee12', reason: 'The same.', at: 1 } as const
  // Both cards carry the same plan, so their faces have the same buttons in the same layout. That
  // is what lets the second one's Delete land on the spot where the first one's was.
  const cards = [card('first', { plan }), card('second', { order: 1, plan }), card('c0ffee12', { order: 2 })]
  const messages = { lead: [message({ kind: 'assistant', text: 'See c0ffee12.' })] }
  const { page, board, send, sent } = await playBoard({ board: cards, messages })
  // Gives the point where a click on the element would land. A missing element fails the test
  // here, so the mouse never gets an undefined place.
  const placeOf = async (selector: string) =>
    (await (await page.waitForSelector(selector))?.clickablePoint()) ?? expect.unreachable()
  // Presses without moving the mouse first. A click count of 2 makes the browser report this as
  // the second click of a double click, which is how the page can tell it from a fresh press.
  const pressAgain = async (): Promise<void> => {
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
  }

  const place = await placeOf(`${face('first')} ::-p-text(Delete)`)
  await page.mouse.click(place.x, place.y)
  send({ type: 'board', cards: cards.slice(1) })
  await page.waitForSelector(face('first'), { hidden: true })
  // The points have to be equal, or the second press would hit nothing and the test would pass
  // without proving anything. With them equal, a press that counted would add a decision on second
  // to the list below.
  expect(await placeOf(`${face('second')} ::-p-text(Delete)`)).toEqual(place)
  await pressAgain()
  expect(await sent()).toEqual([{ type: 'card_plan_decide', id: 'first', choice: 'delete' }])

  // What has just opened would close by a press beside it.
  await board.press('Card')
  await page.waitForSelector('dialog')
  await pressAgain()
  expect(await page.$('dialog')).not.toBeNull()
  await board.keys('Escape')
  await page.waitForSelector('dialog', { hidden: true })
  // The lead's message mentions the id of the third card, and the chat turns it into a link.
  // Pressing that link opens the sheet, the other thing that a stray second press could close.
  await page.locator('.sidebar ::-p-text(Juno)').click()
  await page.locator('.chat .card-link').click()
  await page.waitForSelector('.sheet')
  await pressAgain()
  expect(await page.$('.sheet')).not.toBeNull()
})

test('a drafted brief is offered until work on its card has begun', async () => {
  const draftBrief = { problem: 'No menu.', solution: 'Write it.', doneWhen: 'It is there.' }
  const running = card('running', { column: 'doing', taskId: 't', draftBrief })
  const { page, board } = await playBoard({
    board: [card('waiting', { draftBrief }), running],
    tasks: [task('t', 'running')],
  })
  // Both cards hold the same draft and differ in their column and task, so the count can only
  // depend on those. The wait for the brief comes before the count: for running, 0 must mean that
  // the offer is absent and not that the dialog is still being drawn.
  for (const [id, times] of [
    ['waiting', 1],
    ['running', 0],
  ] as const) {
    await page.locator(face(id)).click()
    await page.waitForSelector('dialog .card-brief')
    expect(await page.$$('dialog ::-p-text(Fleshed out from your note)')).toHaveLength(times)
    await board.keys('Escape')
    await page.waitForSelector('dialog', { hidden: true })
  }
})

test('a card that stopped while nobody answered shows what was asked, and takes the answer', async () => {
  // Builds a card in Doing that waits for a permission, with its own id as its task's id. The
  // argument since sets one stop apart from the next: door is sent again below with 2 in place of
  // 1 and another question.
  const parked = (id: string, toolName: string, input: object, since = 1) =>
    card(id, {
      column: 'doing',
      assignee: 'ada',
      taskId: id,
      needsInput: {
        reason: 'permission',
        question: 'Nobody answered for 10 minutes.',
        options: ['Carry on', 'Back to To do', 'Stop, unfinished'],
        since,
        pending: { agentId: 'ada', toolName, input: { ...input } },
      },
    })
  const options = [{ label: 'Close' }, { label: 'Keep open' }]
  // The call on the card site is cut short, git push…, while its task holds the whole command.
  // Seeing git push all further down therefore proves that the person decides on the full words
  // from the task.
  const { page, board, send, sent } = await playBoard({
    agents,
    tasks: [task('door', 'input'), task('site', 'input', { blockedCall: 'Bash {"command":"git push all"}' })],
    board: [
      parked('door', 'AskUserQuestion', { questions: [{ question: 'Sell the door?', options }] }),
      parked('site', 'Bash', { command: 'git push…' }),
    ],
  })
  await board.open('door')
  // Each way on is there once: among the answers.
  const buttons = await page.$$eval('.card-detail button', all => all.map(({ textContent }) => textContent))
  expect(buttons.filter(words => words === 'Back to To do' || words === 'Retry')).toEqual(['Back to To do'])
  // An answer typed for one question must not be sent for another. Yes is meant for selling the
  // door, so once the new question is there the field has to be empty, and Yes is missing from the
  // messages at the end.
  await board.typeInto('Your answer', 'Yes')
  send({
    type: 'cards',
    cards: [parked('door', 'AskUserQuestion', { questions: [{ question: 'Leave the door?', options }] }, 2)],
  })
  await board.sees('Leave the door?')
  expect(await board.valueOf('Your answer')).toBe('')
  // Whoever answers by the keyboard goes on with the next question, and with the card once there is none.
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
  await expect.poll(focused).toBe('Needs you')
  await board.press('Close')
  // The card comes back without needsInput, which is how the window learns that the answer was
  // taken. Until then the question may still stand there, hence the wait for it to go.
  send({ type: 'cards', cards: [card('door', { column: 'doing', assignee: 'ada', taskId: 'door' })] })
  await page.waitForSelector('.card-question', { hidden: true })
  await expect.poll(focused).toBe('door')
  await board.keys('Escape')
  await board.open('site')
  await board.sees('git push all')
  expect(await problemsOf(page)).toEqual([])
  await board.press('Allow')
  expect(await sent()).toEqual([
    { type: 'card_answer', id: 'door', answer: 'Close' },
    { type: 'card_answer', id: 'site', answer: 'Allow' },
  ])
})

test("a card whose title the project's rule refuses gets another one where it says so", async () => {
  const reason = "Your project's rule for commit messages refuses this card's title."
  // The flag titleRefused brings up the field for a new title. In the test after this one, an
  // error without it offers another way on.
  const landError = { reason, detail: 'type may not be empty', titleRefused: true, tries: 1, at: 1 } as const
  const { board, sent } = await playBoard({
    agents,
    tasks: [task('soup', 'done')],
    board: [card('soup', { column: 'review', taskId: 'soup', landError })],
  })
  await board.open('soup')
  await board.sees(reason)
  await board.typeInto("Title that your project's rule allows", 'docs: soup')
  await board.press('Rename and merge')
  // A single save goes out, with nothing but the new title. The window sends no message of its own
  // to merge, even though the button names both.
  expect(await sent()).toEqual([saved('soup', { title: 'docs: soup' })])
})

test('a card whose pull request was closed on GitHub offers another one first', async () => {
  const reason = 'Not merged: its pull request was closed on GitHub.'
  const landError = { reason, detail: 'Open another one.', onGitHub: true, tries: 1, at: 1 } as const
  const { page, board, sent } = await playBoard({
    agents,
    tasks: [task('soup', 'done')],
    board: [
      card('soup', { column: 'review', taskId: 'soup', prUrl: 'https://git.example/pull/1', landError }),
    ],
    worktrees: {
      soup: {
        path: '/soup',
        branch: 'halvo/soup',
        base: 'dev',
        sessions: {},
        setup: '',
        pr: { isClosed: true },
      },
    },
  })
  await board.open('soup')
  await board.sees(reason)
  // Lists the main buttons in the notice. Exactly one may be there, so that a second equally
  // strong choice beside it would fail the test.
  expect(await page.$$eval('.card-need .button-primary', all => all.map(each => each.textContent))).toEqual([
    'Open another pull request',
  ])
  await board.press('Open another pull request')
  expect(await sent()).toEqual([{ type: 'card_land', id: 'soup', how: 'pr' }])
})

test('the offer of branches changes only what it asks about, and stays when that fails', async () => {
  // Stands for the stored settings: get returns whatever it holds at that moment, and set replaces
  // it as a whole. While fails is true, set throws and leaves it as it was.
  let settings: ProjectSettings = { ...settingsFrom({}), isolation: 'shared' }
  let fails = true
  const { page, board } = await playBoard(
    { git: true },
    {
      answers: {
        'project:settings:get': () => settings,
        'project:settings:set': (_, next) => {
          if (fails) throw new Error("That project isn't open.")
          settings = next
        },
      },
    },
  )
  await board.press('Give each card its own branch')
  await board.sees("That project isn't open.")
  fails = false
  // Changes the stored settings behind the page, after it has read them once. Because set replaces
  // everything, Not now has to build on a fresh reading. If it used the earlier one, the deny rule
  // would be gone from the result below.
  settings = { ...settings, denyRules: ['Bash(rm:*)'] }
  await board.press('Not now')
  await expect
    .poll(() => settings)
    .toMatchObject({ branchOfferSeen: true, isolation: 'shared', denyRules: ['Bash(rm:*)'] })
  expect(await page.$('.board-offer')).toBeNull()
})

test('a card starts only by its Start, which covers nothing, and says what became of that', async () => {
  // Keeps for each started card the function that answers its start. A start of nap, mop or fan
  // stays open until that function is called, while who and none are refused at once.
  const drafts = new Map<string, () => void>()
  const titles = ['nap', 'mop', 'fan']
  const cards = [
    ...titles.map((id, order) => card(id, { title: `Fold the ${id}`, order })),
    card('who', {
      order: 3,
      assignee: 'ada',
      sprintId: 's',
      estimate: { usd: 2 },
      files: ['a/b.ts', 'c.ts'],
    }),
    card('none', { order: 4, unassigned: 'Nobody was assigned: Credit balance is too low' }),
  ]
  const { page, board, send } = await playBoard(
    { agents, board: cards },
    {
      answers: {
        'card:start': (_, id) =>
          id === 'who' || id === 'none'
            ? { error: 'Ada is away' }
            : new Promise(resolve => drafts.set(id, () => resolve({ needsReview: true, draft: {} }))),
      },
    },
  )
  await board.sees('Nobody was assigned: Credit balance is too low', face('none'))
  for (const { id } of cards) {
    // Where a hand lands that wants to open the card: on its title, in its middle and at its foot.
    const points = await page.$eval(face(id), found => {
      // Gives five points for each face: three along the title at 10, 50 and 80 percent of its
      // width, the middle of the card, and 4 pixels above its lower edge. With five cards that
      // makes 25 clicks, each of which must open the details. A Start button lying over one of
      // these points would catch the click instead.
      const box = found.getBoundingClientRect()
      const title = found.querySelector('h3')?.getBoundingClientRect() ?? box
      const middle = box.x + box.width / 2
      return [
        ...[0.1, 0.5, 0.8].map(part => [title.x + title.width * part, title.y + title.height / 2] as const),
        [middle, box.y + box.height / 2] as const,
        [middle, box.bottom - 4] as const,
      ]
    })
    for (const [x, y] of points) {
      await page.mouse.click(x, y)
      await page.waitForSelector('.card-detail')
      await board.keys('Escape')
      await board.closed()
    }
  }
  expect(drafts.size).toBe(0)

  // Three thin cards are started one after another, and each drafted brief comes up.
  for (const id of titles) await page.click(`${face(id)} .start-button`)
  await expect.poll(() => drafts.size).toBe(3)
  const draftBrief = { problem: 'Creased.', solution: 'Fold it.', doneWhen: 'It is flat.' }
  // The briefs reach the cards before the starts are answered, so each dialog finds its draft
  // already there.
  send({ type: 'cards', cards: cards.slice(0, 3).map(each => ({ ...each, draftBrief })) })
  for (const answer of drafts.values()) answer()
  // A map runs in the order of its insertions, so the starts are answered as they were pressed.
  // The dialogs then come one at a time: nap is open while fan still says on its face that its
  // brief waits, and closing one lets the next come up. Closing nap without a decision leaves the
  // same words on its own face at the end.
  for (const id of titles) {
    await page.waitForSelector(`dialog[aria-label="Fold the ${id}"]`)
    if (id === 'nap') await board.sees('Its drafted brief waits for you', face('fan'))
    await board.keys('Escape')
  }
  await board.closed()
  await board.sees('Its drafted brief waits for you', face('nap'))

  // Why a start failed is over once the person has written the brief that was missing,
  await page.click(`${face('none')} .start-button`)
  await board.sees('Ada is away', face('none'))
  send({
    type: 'cards',
    cards: [card('none', { order: 4, ...draftBrief, unassigned: 'Nobody was assigned.' })],
  })
  await board.sees('Nobody was assigned.', face('none'))

  // and once the card has started in another way.
  await page.click(`${face('who')} .start-button`)
  await board.sees('Ada is away', face('who'))
  send({ type: 'cards', cards: [card('who', { assignee: 'ada', column: 'doing' })] })
  await page.waitForSelector(`[data-column="doing"] ${face('who')}`)
  expect(await page.$eval(face('who'), ({ textContent }) => textContent)).not.toContain('Ada is away')
})

test('what is typed while a model writes is neither lost nor added twice', async () => {
  // Holds the open requests to the model as functions that answer them. Drafting for a card's
  // start is kept apart in drafted, which belongs to the latest start.
  const writes: (() => void)[] = []
  const added: string[] = []
  const cards = [card('thin'), card('menu', { description: 'Soup today', order: 1, blockedBy: ['thin'] })]
  let drafted = (): void => undefined
  const { page, board, send, sent } = await playBoard(
    { board: cards },
    {
      answers: {
        'card:start': () => new Promise(resolve => (drafted = () => resolve({ needsReview: true }))),
        'brief:generate': () =>
          new Promise(resolve => writes.push(() => resolve({ title: 'Drafted', brief: 'It is missing.' }))),
        'todo:create': (_, note) => void added.push(note),
      },
    },
  )
  const answer = async (): Promise<void> => {
    // Waits for exactly one open request before answering it. A note sent twice would leave two
    // here and fail, and an answer given too early would find none.
    await expect.poll(() => writes).toHaveLength(1)
    writes.pop()?.()
  }
  await board.typeInto('New to-do', 'a jingle')
  await board.keys('Enter')
  // Leaves the board while the note is still being written up and comes back. The progress has to
  // survive that, and the note must be added once, not again on return.
  await page.locator('.sidebar ::-p-text(Juno)').click()
  await page.waitForSelector('.composer')
  await showBoard(page)
  await board.sees('Adding…')
  await answer()
  await board.sees('Added to To do.')
  expect([await board.valueOf('New to-do'), added]).toEqual(['', ['a jingle']])

  await board.press('Card')
  await board.typeInto('Describe your issue', 'a menu')
  await board.press('Send')
  // Typed while the draft is on its way. When it arrives it fills Problem, which is still empty,
  // but its title Drafted must not replace My own.
  await board.typeInto('Title', 'My own')
  await answer()
  await board.sees('Filled in below.')
  expect([await board.valueOf('Title'), await board.valueOf('Problem')]).toEqual(['My own', 'It is missing.'])
  await board.keys('Escape')
  expect(await answerQuestion(page, 'Discard')).toMatch('Discard what you typed?')
  await page.waitForSelector('dialog', { hidden: true })

  // A filter doesn't hide what was just added.
  await board.choose('Assignee', 'Me')
  await board.press('Card')
  await board.typeInto('Title', 'Hours')
  await board.press('Add card')
  await page.waitForSelector(face('thin'))
  // Reads the messages and drops them, so that the card just added does not turn up in the next
  // expectation.
  await sent()

  // The brief that a Start drafted waits until the person has closed the card that they write in.
  await page.hover(face('thin'))
  await page.click(`${face('thin')} .start-button`)
  await board.open('menu')
  await board.press('Edit')
  await board.typeInto('Description', 'Fish ')
  drafted()
  // Another change reaches the same card while the person is in the middle of a word. The poll
  // below waits until it has arrived, so the rest of the sentence is typed on top of it.
  send({
    type: 'cards',
    cards: [card('menu', { title: 'Lunch', description: 'Soup today\n\nWith salt', order: 1 })],
  })
  await expect.poll(() => board.valueOf('Title')).toBe('Lunch')
  await page.keyboard.type('soup today')
  await board.press('Done')
  await page.waitForSelector('dialog[aria-label=thin]')
  // Both edits of the description are kept. It began as Soup today; the person made that Fish soup
  // today, the message added With salt below it, and the saved text has both. The new title Lunch
  // is not sent back, since the person did not type it.
  expect(await sent()).toEqual([saved('menu', { description: 'Fish soup today\n\nWith salt' })])

  // The card is deleted while its title holds unsaved words. They are shown to the person instead
  // of being lost, and when the card returns they are neither saved nor is its dialog opened
  // again.
  await board.typeInto('Title', 'Typed in vain')
  send({ type: 'board', cards: cards.slice(1) })
  await board.sees('You had typed: Typed in vain')
  send({ type: 'board', cards })
  await page.waitForSelector(face('thin'))
  expect([await sent(), await page.$('dialog')]).toEqual([[], null])

  // It doesn't come up once more for someone who went to that card themselves.
  await page.hover(face('thin'))
  await page.click(`${face('thin')} .start-button`)
  await board.open('menu')
  drafted()
  // Goes from menu to thin by the blocker on it, which the last full board message restored. The
  // draft has now been seen there, so closing the dialog must leave none behind.
  await page.locator('.card-blocker button').click()
  await page.waitForSelector('dialog[aria-label=thin]')
  await board.keys('Escape')
  await page.waitForSelector('dialog', { hidden: true })

  // Nor over someone who writes on the board by now: their next Tab and Enter would start it.
  await page.hover(face('thin'))
  await page.click(`${face('thin')} .start-button`)
  await board.typeInto('New to-do', 'a ')
  const draftBrief = { problem: 'None.', solution: 'Write it.', doneWhen: 'It is there.' }
  send({ type: 'cards', cards: [card('thin', { draftBrief })] })
  drafted()
  await board.sees('Its drafted brief waits for you', face('thin'))
  await page.keyboard.type('song')
  expect([await board.valueOf('New to-do'), await page.$('dialog')]).toEqual(['a song', null])
})

test('the sheet shows a card over the page, and over a dialog, and leads back', async () => {
  // The description of b names the id of the third card, which gives the details a link to follow.
  // The blockers form a chain: linked waits on a, and a waits on b.
  const cards = [
    card('a', { description: 'First', blockedBy: ['b'] }),
    card('b', { description: 'After a1b2c3d4', order: 1 }),
    card('a1b2c3d4', { title: 'linked', description: 'Third', order: 2, blockedBy: ['a'] }),
    card('long', {
      title: 'A title that is longer than its line. '.repeat(4).trim(),
      order: 3,
      blockedBy: ['b'],
    }),
  ]
  const { page, board, send, sent } = await playBoard({ board: cards })
  const shows = (title: string) => page.waitForSelector(`.sheet[aria-label=${title}]`)
  // Asks for a card through an event on the window, so that a test can choose the request freely,
  // including the sequence that the arrow keys go through.
  const openCard = (detail: object) =>
    page.evaluate(
      request => void dispatchEvent(new CustomEvent('app:open-card', { detail: request })),
      detail,
    )

  await openCard({ cardId: 'long' })
  await page.locator('.sheet .card-title').wait()
  // A difference of 0 means that the field is as tall as its text, so the long title is readable
  // in full.
  expect(await page.$eval('.sheet .card-title', title => title.scrollHeight - title.clientHeight)).toBe(0)
  await board.keys('Escape')
  await board.closed()

  await openCard({ cardId: 'a', sequence: ['a', 'b'] })
  await shows('a')
  // The sequence has two cards and starts on the first, so the second arrow has nowhere to go. It
  // must stay on b and not go round to a.
  await board.keys('ArrowDown', 'ArrowDown')
  await shows('b')
  await page.locator('.sheet .card-link').click()
  await shows('linked')
  await board.press('Delete card')
  await answerQuestion(page, 'Cancel')
  await board.press('Back')
  await shows('b')
  await board.typeInto('Done when', 'Kept')
  // The text in Done when has not been confirmed when the click outside closes the sheet. Closing
  // has to save it, as the message after it shows.
  await page.click('.board-head h1')
  await board.closed()
  expect(await sent()).toEqual([saved('b', { doneWhen: 'Kept' })])

  // The same request works twice.
  for (const _ of [1, 2]) {
    await openCard({ cardId: 'b' })
    await board.press('Open in Board')
    await page.waitForSelector('.dialog-backdrop[aria-label=b]')
    await board.keys('Escape')
    await board.closed()
  }

  await board.open('b')
  // Both others wait on it already, one through the other.
  await board.press('Add a blocker', 'combobox')
  // Offering a card that waits on b would let the two wait for each other, so just the list's own
  // entry is left. The selector matches only while the list is open, which makes this a reading of
  // what the person sees.
  expect(await page.$$eval('select:open option', all => all.map(({ textContent }) => textContent))).toEqual([
    '+ Add',
  ])
  await board.keys('Escape')
  await page.locator('.card-detail .card-link').click()
  await shows('linked')
  await typeOver(page, '.sheet .card-title', 'Typed over a dialog')
  await board.keys('Escape')
  expect(await sent()).toEqual([saved('a1b2c3d4', { title: 'Typed over a dialog' })])
  await page.locator('.card-detail .card-link').click()
  // The sheet's card vanishes while its title is being changed. The sheet must go without sending
  // anything, since there is no card left to save to, and the dialog for b under it has to stay.
  await typeOver(page, '.sheet .card-title', 'Too late')
  send({ type: 'board', cards: cards.slice(0, 2) })
  await page.waitForSelector(`.sheet, ${face('a1b2c3d4')}`, { hidden: true })
  expect([await sent(), await page.$('.dialog-backdrop[aria-label=b]')]).toEqual([[], expect.anything()])
})

test('what a card’s work changed stands right before the decision on it', async () => {
  const menu = card('menu', { column: 'review', taskId: 't', assignee: 'ada' })
  const { page, board } = await playBoard({
    board: [menu],
    tasks: [task('t', 'done', { result: 'The menu has soup.' })],
    worktrees: { menu: { path: '/menu', branch: 'halvo/menu', base: 'dev', sessions: {}, setup: '' } },
  })
  await board.open('menu')
  const buttons = await page.$$eval('.card-detail-body button', all => all.map(each => each.textContent))
  // The count comes first for a reason: if the button were missing, indexOf would give -1, and the
  // next line would look at the first button instead of the one after it.
  expect(buttons.filter(text => text === 'Review changes')).toHaveLength(1)
  expect(buttons[buttons.indexOf('Review changes') + 1]).toBe('Approve')
})

test('a card whose agent asks in its chat has no row for decisions, since there are none', async () => {
  const { page, board } = await playBoard({
    agents: [lead, agent({ id: 'ada', name: 'Ada', role: 'Writer', status: 'needs_you' })],
    board: [card('menu', { column: 'doing', taskId: 't', assignee: 'ada' })],
    tasks: [task('t', 'running')],
  })
  await board.open('menu')
  await page.locator('.card-detail-body ::-p-text(Ada waits for your answer)').wait()
  // The row is still in the page and only hidden, since reading it would throw if there were none.
  // The question is asked by the agent's status here, and the card itself carries no needsInput.
  expect(await page.$eval('.card-decide', row => row.checkVisibility())).toBe(false)
})

test('a card that could not be undone says why beside the button, until that has passed', async () => {
  const keptWhy = 'Juno changed menu.md after it, and would lose that. Undo that first.'
  const path = '/home/lena/stillpoint/menu.md'
  const { page, board, send, sent } = await playBoard({
    board: [card('menu', { column: 'done', taskId: 't', assignee: 'ada' })],
    tasks: [task('t', 'done')],
    turns: [{ id: '1', agentId: 'ada', taskId: 't', at: 1, files: [{ path, existed: true }] }],
  })
  await board.open('menu')
  await board.press('Undo this card')
  expect(await answerQuestion(page, 'Undo')).toContain('Any later edits to them are lost too.')
  expect(await sent()).toEqual([{ type: 'card_undo', id: 'menu' }])
  // The refusal arrives later, as a reason on the task. The same task sent without that reason
  // takes the alert away again.
  send({ type: 'task', task: task('t', 'done', { keptWhy }) })
  await board.sees(`Couldn't undo this card: ${keptWhy}`, '.card-detail [role=alert]')
  expect(await problemsOf(page)).toEqual([])
  send({ type: 'task', task: task('t', 'done') })
  await page.waitForSelector('.card-detail [role=alert]', { hidden: true })
})
