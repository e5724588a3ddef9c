/** Optimize asks two models what to regroup, and changes nothing by itself. */
import { beforeEach, expect, test } from 'vitest'
import { hold, scriptedModel, type ScriptedModel } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

let model: ScriptedModel
let team: Team
beforeEach(async () => {
  model = await scriptedModel()
  team = await openTeam({ held: true })
  const { put } = team
  // Box and hints are there to merge, shop with its two files and two criteria to split, and logo
  // and footer, both Ada's, to bundle.
  put('box', { title: 'Search box width', assignee: 'ada', files: ['ui/box.ts'], doneWhen: '- Wide' })
  put('hints', { title: 'Search hints', difficulty: 'hard', doneWhen: '- Hints show' })
  put('shop', { title: 'Shop', files: ['api/shop.ts', 'web/shop.ts'], doneWhen: '- Sells\n- Shows' })
  put('logo', { assignee: 'ada', files: ['ui/logo.ts'] })
  put('footer', { assignee: 'ada', files: ['ui/footer.ts'] })
})

/**
 * `covers` counts the criteria of the split card from 1: with shop, [1] gives Sell "- Sells" and
 * [2] gives Show "- Shows".
 */
const child = (title: string, covers: number[], file: string) => ({
  title,
  problem: 'p',
  solution: 's',
  covers,
  files: [file],
})

const GROUPS = JSON.stringify({
  groups: [{ cardIds: ['box', 'hints'], reason: 'The search', title: 'Search', problem: 'p', solution: 's' }],
})
const SPLITS = JSON.stringify({
  splits: [
    { cardId: 'shop', children: [child('Sell', [1], 'api/shop.ts'), child('Show', [2], 'web/shop.ts')] },
  ],
})

test('it offers a merge, a split and a bundle, no card twice, and each can be applied as offered', async () => {
  // Each pattern picks the question that gets the answer. Neither answer names logo or footer, so
  // the bundle doesn't come from them.
  model.on(/about the same thing/, GROUPS)
  model.on(/too large to run well/, SPLITS)
  const before = team.office.board.list
  const found = await team.office.optimizeBoard()
  expect(found).toMatchObject({
    merges: [{ cardIds: ['box', 'hints'] }],
    bundles: [{ cardIds: ['logo', 'footer'], reason: expect.stringContaining('for Ada') }],
    splits: [{ cardId: 'shop' }],
  })
  // toBe compares the reference, so a list rebuilt from the same cards would fail too.
  expect(team.office.board.list).toBe(before)

  // The offers are spread into the actions as they are, so their field names have to be those that
  // the actions take.
  for (const merge of found.merges) team.office.act({ type: 'cards_merge', ...merge })
  for (const split of found.splits) team.office.act({ type: 'cards_split', ...split })
  for (const bundle of found.bundles) team.office.act({ type: 'cards_bundle', ...bundle })
  expect(team.office.board.inColumn('todo').map(card => [card.title, card.doneWhen, card.runsWith])).toEqual([
    ['Search', expect.stringMatching(/Wide[^]*Hints show/), undefined],
    ['logo', undefined, ['footer']],
    ['footer', undefined, undefined],
    ['Sell', '- Sells', undefined],
    ['Show', '- Shows', undefined],
  ])
})

test('an answer that is no JSON offers nothing, nor does one about a card that has started meanwhile', async () => {
  const thinking = hold()
  model.on(/about the same thing/, thinking, GROUPS)
  // The braces are there on purpose: cutting the answer from the first to the last of them still
  // gives nothing that parses.
  model.on(/too large to run well/, 'I would split {the shop}.')
  const found = team.office.optimizeBoard()
  // By now the merge question has been asked with box still in To do. Its answer comes after the
  // card was delegated, so the offer has to be checked against the board as it is then.
  await thinking.reached
  team.office.delegateCard('box', 'ada')
  thinking.release()
  expect(await found).toMatchObject({ merges: [], splits: [] })
})
