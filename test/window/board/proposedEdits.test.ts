/*
 * Drives two ways of taking suggested changes to cards: a diff of one card that an agent shows in
 * the chat, and the Optimize dialog with its many rows on the board. Both tests get an app from
 * `openTeam` and script the model before they act, because a request is answered by whatever rules
 * stand when it comes in. The first test then compares what the diff marked with the prompts that
 * the agents really got. The second changes a card between the suggestion and its use, and checks
 * each row against the cards that result.
 */
import { expect, test } from 'vitest'
import { briefFrom } from '../../../src/shared/board/briefs'
import { problemsOf } from '../../kit/accessibility'
import { boardOn, openTool, showBoard } from '../../kit/board'
import { card } from '../../kit/card'
import type { ModelRequest } from '../../kit/model'
import { hold, tool } from '../../kit/model'
import { answerQuestion } from '../../kit/question'
import { sharedTeamApp } from '../../kit/sharedApp'
import { propose } from '../../kit/team'
import { finish } from '../../kit/teamApp'

/**
 * The verdict on an edit is fixed here for both tests, so the reason about drinks that the first
 * test looks for is this text and does not depend on the edit.
 */
const openTeam = sharedTeamApp({ FAKE_EDIT_JUDGE: '{"verdict":"work","why":"It asks for drinks."}' })

/**
 * The changes below replace or add single words in these sentences, so the diff can be expected
 * word by word. `briefFrom` gets the same object for the old and the new description, which keeps
 * all other words equal.
 */
const menu = {
  problem: 'Guests ask every day what there is for lunch, and nobody at the door knows it.',
  solution: '- Write the dishes into `menu.md`\n- Put the price after each dish\n- Mark what has no meat',
  doneWhen: 'The menu is there.',
  files: ['menu.md'],
}
const show = (id: string, changes?: object) => tool('mcp__office__show_card', { id, changes })

test.for(['developer', 'simple'] as const)(
  'in the %s view, an agent gets what the diff showed',
  async view => {
    const { app, model, office, cardOf, write, textsOf } = await openTeam(
      [
        card('menu', { ...menu, description: briefFrom(menu), assignee: 'ada', estimate: { usd: 1.8 } }),
        card('sign', { description: 'Paint a sign.', assignee: 'me' }),
      ],
      { view },
    )
    const { page } = app
    const { press, sees } = boardOn(page)
    // In the Focused view a checker reads the work first.
    model.on(/VERDICT/, 'VERDICT: PASS')
    const prompts: string[] = []
    // The comma expression stores the prompt and then gives `finish` as the answer. First runs and
    // revisions both land in `prompts`, so `prompts.at(-1)` is what an agent was told last.
    model.on(
      /New task from|Revision of/,
      ({ text }: ModelRequest) => (prompts.push(text), finish),
      'It is there.',
    )
    // Polls the office and not the page. With no agents at all, `every` would hold at once.
    const allRest = (): Promise<void> =>
      expect.poll(async () => (await office()).agents.every(({ status }) => status !== 'working')).toBe(true)
    /** Has the lead show a card, and unfolds it. */
    const ask = async (...call: Parameters<typeof show>): Promise<void> => {
      // The number of requests so far makes the phrase new for each call. The full stop that is
      // matched with it keeps "Change 1" from also answering "Change 12", and keeps the reply
      // "Change 1 is shown." from counting as the question.
      const words = `Change ${model.requests.length}`
      model.on(({ text }) => text.includes(`${words}.`), show(...call), `${words} is shown.`)
      await write(`${words}.`)
      await sees(`${words} is shown.`)
      // The card moves when its turn ends.
      await allRest()
      await page.locator('.shown-card.task-card-asks .card-row-main').click()
      await page.waitForSelector('.shown-card.task-card-asks .task-open')
    }
    // Removed and added words come in the order in which they stand on the page, so a replaced
    // word gives two entries, the old one first.
    const marks = () => textsOf('.shown-card.task-card-asks :is(ins, del)')
    await page.locator('.sidebar ::-p-text(Lead)').click()
    // In the Focused view that is the home, which leads on to the chat.
    if (view === 'simple') await page.locator(`main ::-p-text(General manager)`).click()

    // All three fields differ from the card. After Dismiss the title and description must be the
    // old ones, which shows that looking at the changes saves nothing.
    await ask('sign', { title: 'Door sign', description: 'Order a sign of brass.', assignee: 'ben' })
    await press('Show previous')
    await press('Dismiss')
    await sees('Changes dismissed')
    expect(await cardOf('sign')).toMatchObject({ title: 'sign', description: 'Paint a sign.' })

    // One word is replaced in the problem, one is added in the solution and one file is added. The
    // new `doneWhen` is not put in here but goes beside the description in the call below.
    const description = briefFrom({
      ...menu,
      problem: menu.problem.replace('lunch', 'dinner'),
      solution: menu.solution.replace('the price', 'the full price'),
      files: ['menu.md', 'prices.md'],
    })
    await ask('menu', { description, doneWhen: 'The menu is printed.', column: 'doing' })
    // Words are split at spaces, so the comma goes with its word: "lunch," becomes "dinner,". The
    // price line only gains "full", which gives one entry, and so does the added `prices.md`.
    expect(await marks()).toEqual([
      'To do',
      'Doing',
      'lunch,',
      'dinner,',
      'full',
      'there.',
      'printed.',
      'prices.md',
    ])
    expect(await problemsOf(page)).toEqual([])
    // The changes also move the card to Doing, so applying them starts its agent. That is why a
    // new prompt is awaited next.
    await press('Apply changes')
    // `[^]*` also runs across line breaks. The pattern therefore checks that each change reached
    // the agent, and in the order problem, solution, done when, files.
    await expect.poll(() => prompts.at(-1)).toMatch(/dinner[^]*full price[^]*is printed[^]*prices\.md/)
    await expect.poll(async () => (await cardOf('menu'))?.column).toMatch(/review|done/)
    await allRest()

    // The card has been worked on by now, so this change leads to a revision with the judge's
    // reason, and not to a first run.
    await ask('menu', { doneWhen: 'The menu is printed, with drinks.' })
    await sees('It asks for drinks.', '.revision')
    await press('Revise')
    await sees('Revising', '.shown-card')
    await expect.poll(() => prompts.at(-1)).toContain('with drinks')

    model.on(/A jingle/, propose('ben', 'Jingle', 'song.txt'), 'Here is a draft.')
    await write('A jingle, please.')
    await sees('Here is a draft.')
    const draft = (await office()).tasks.find(({ title }) => title === 'Jingle')
    const song = { problem: 'Nobody hums.', solution: 'Write a waltz.', doneWhen: 'song.txt is there.' }
    // Once with sections, and once in plain words that take the place of the old ones.
    const brief = view === 'developer' ? briefFrom(song) : `${song.problem} ${song.solution}`
    // The draft was given its own text by `propose`. Here the whole description and `doneWhen` are
    // replaced, and the song's own "song.txt is there." must give way to "It rhymes."
    await ask(draft?.id ?? '', { description: brief, doneWhen: 'It rhymes.' })
    await press('Approve with changes')
    // One pattern serves both views: the plain words hold the same two sentences in the same order
    // as the sections.
    await expect.poll(() => prompts.at(-1)).toMatch(/Nobody hums[^]*a waltz[^]*It rhymes/)
    expect(await cardOf('Jingle')).toMatchObject({
      description: expect.stringContaining('a waltz'),
      doneWhen: 'It rhymes.',
    })
  },
)

const group = (...cardIds: string[]) => ({
  cardIds,
  reason: `About ${cardIds[0]}`,
  title: 'Both',
  problem: 'Two cards say it.',
  solution: 'Do it once.',
})
/**
 * `covers` counts the lines of the parent's `doneWhen` from 1, while `after` counts the children
 * from 0. For `shop`, [1] is "Sells" and [2] is "Shows", and `after: [0]` makes Show wait for
 * Sell.
 */
const child = (title: string, covers: number[], file: string) => ({
  title,
  problem: 'It is too much.',
  solution: 's',
  covers,
  files: [file],
})

test('a suggestion reads as applied only when the board shows it', async () => {
  const { app, model, act, cardOf, textsOf } = await openTeam([
    card('shop', { files: ['api/shop.ts', 'web/shop.ts'], doneWhen: '- Sells\n- Shows' }),
    card('box', {
      title: 'Search box width',
      files: ['box.ts'],
      problem: 'The box is narrow.',
      doneWhen: '- Wide',
      estimate: { usd: 2 },
    }),
    card('hints', {
      title: 'Search hints',
      files: ['hints.ts'],
      doneWhen: '- Hints show',
      estimate: { usd: 2 },
    }),
    card('soup', { title: 'Lunch soup', files: ['soup.md'] }),
    card('broth', { title: 'Lunch broth', files: ['broth.md'], description: 'Boil it.', assignee: 'ben' }),
    card('first', { title: 'Garden fence', files: ['1.md'] }),
    card('between', { files: ['2.md'], blockedBy: ['first'] }),
    card('last', { title: 'Garden gate', files: ['3.md'], blockedBy: ['between'] }),
    card('logo', { assignee: 'ada', files: ['ui/logo.ts'] }),
    card('footer', { assignee: 'ada', files: ['ui/footer.ts'] }),
  ])
  const { page } = app
  // Keeps the answer about groups back, so that the waiting text can be seen before `release` lets
  // the suggestions in.
  const thinks = hold()
  // The third pair cannot be merged: `last` waits for `between`, which waits for `first`, so one
  // card made of both ends would wait for itself.
  const groups = [group('box', 'hints'), group('soup', 'broth'), group('last', 'first')]
  const children = [child('Sell', [1], 'api/shop.ts'), { ...child('Show', [2], 'web/shop.ts'), after: [0] }]
  model.on(/about the same thing/, thinks, JSON.stringify({ groups }))
  model.on(/too large to run well/, JSON.stringify({ splits: [{ cardId: 'shop', children }] }))
  // This hold is not released, so an agent that starts on a card stays at work until the test
  // ends.
  model.on(/New task from/, hold())
  const board = await showBoard(page)

  await openTool(page, 'Optimize')
  await board.sees('Looking at To do and Backlog…')
  thinks.release()
  // The split adds one card, and the three merges and the bundle take away one each: 10 + 1 - 3 -
  // 1 = 7. The merge that later fails is still counted here.
  await board.sees('10 cards → 7;', '.optimize')
  expect(await problemsOf(page)).toEqual([])
  // The card opens over the dialog. Escape must close only the card, as the merged title is typed
  // into the dialog right after.
  await page.locator('.optimize-merged ::-p-text(hints)').click()
  await page.waitForSelector('.sheet:focus-within')
  await board.keys('Escape')
  await board.closed()

  await board.typeInto('Merged title', 'Search')
  // With a typed title, Escape asks first, and "Keep editing" must leave the text in its box.
  await board.keys('Escape')
  await answerQuestion(page, 'Keep editing')
  expect(await board.valueOf('Merged title')).toBe('Search')
  // Moving `broth` makes the soup suggestion stale while the dialog is open. Of five rows four
  // stay checked, which is the number on the button.
  await act({ type: 'card_move', id: 'broth', column: 'doing' })
  await board.press('Apply all checked (4)')
  // Reads the last element of each row's head, where the outcome stands. `logo` and `footer` are
  // in no scripted group, yet they have a row of their own, the bundled one.
  await expect
    .poll(() => textsOf('.optimize-row > header > :last-child'))
    .toEqual([
      'Split',
      'Merged',
      'Its cards have changed.',
      "Not applied. The lead's chat says why.",
      'Bundled',
    ])
  // `box` lives on as the merged card with the typed title, not the suggested "Both". `soup` keeps
  // its title because its merge was not carried out.
  expect([await cardOf('box'), await cardOf('soup')]).toMatchObject([
    { title: 'Search' },
    { title: 'Lunch soup' },
  ])
})
