/*
 * Follows one round of Optimize from the request to the model to the cards that come out of it.
 * The model is scripted by patterns in the prompt, and hold keeps an answer back until it is
 * released, so the waiting state can be seen. Between suggestion and approval the test changes a
 * title and moves a card, then compares what each row claims with the cards themselves.
 */
import { expect, test, vi } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { showBoard } from '../../kit/board'
import { card } from '../../kit/card'
import { hold } from '../../kit/model'
import { startTeamApp, WALK_MS } from '../../kit/teamApp'

vi.setConfig({ testTimeout: WALK_MS })

const group = (...cardIds: string[]) => ({
  cardIds,
  reason: `About ${cardIds[0]}`,
  title: 'Both',
  problem: 'Two cards say it.',
  solution: 'Do it once.',
})
const child = (title: string, covers: number[], file: string) => ({
  title,
  problem: 'It is too much.',
  solution: 's',
  covers,
  files: [file],
})

test('a suggestion reads as applied only when the board shows it', async () => {
  const { app, model, act, cardOf, textsOf } = await startTeamApp([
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
  const thinks = hold()
  // The third pair can't be merged: last waits on between, which waits on first. One card made of
  // both ends would wait on itself, and its row ends up as not applied.
  const groups = [group('box', 'hints'), group('soup', 'broth'), group('last', 'first')]
  const children = [child('Sell', [1], 'api/shop.ts'), { ...child('Show', [2], 'web/shop.ts'), after: [0] }]
  model.on(/about the same thing/, thinks, JSON.stringify({ groups }))
  model.on(/too large to run well/, JSON.stringify({ splits: [{ cardId: 'shop', children }] }))
  model.on(/New task from/, hold())
  const board = await showBoard(page)

  await board.press('Optimize')
  await board.sees('Looking at To do and Backlog…')
  thinks.release()
  await board.sees('10 cards → 7;', '.optimize')
  expect(await problemsOf(page)).toEqual([])
  await page.locator('.optimize-merged ::-p-text(hints)').click()
  await page.waitForSelector('.sheet:focus-within')
  await board.keys('Escape')
  await board.closed()

  await board.typeInto('Merged title', 'Search')
  // Starts work on broth after it was suggested for merging with soup. That row drops out, which
  // leaves 4 of the 5 checked.
  await act({ type: 'card_move', id: 'broth', column: 'doing' })
  await board.press('Apply all checked (4)')
  await expect
    .poll(() => textsOf('.optimize-row > header > :last-child'))
    .toEqual([
      'Split',
      'Merged',
      'Its cards have changed.',
      "Not applied. The lead's chat says why.",
      'Bundled',
    ])
  // The merged card has the title typed by the person, not Both from the model, and soup is as it
  // was.
  expect([await cardOf('box'), await cardOf('soup')]).toMatchObject([
    { title: 'Search' },
    { title: 'Lunch soup' },
  ])
})
