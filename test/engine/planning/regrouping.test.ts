/** Merging, splitting and bundling cards on the board. */
import { beforeEach, expect, test } from 'vitest'
import { type HeldTeam, openHeldTeam } from '../../kit/heldTurns'

let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam()
})

const DRAFT = { title: 'Menu', problem: 'No menu.', solution: 'Write it.', doneWhen: '- It is up' }

test('what waited on a merged card waits on the kept one, and the closed card’s own task never runs', async () => {
  const { office } = team
  const ownerAnswers = [{ question: 'For whom?', answer: 'Everybody' }]
  const care = { sensitive: true, reviewer: 'person:Anna', ownerAnswers } as const
  // The two cards differ in reviewer, and only drop has a wait, so the result shows what is
  // carried over: Anna wins over "agent", and the wait for first moves to keep.
  team.add({
    first: {},
    keep: { reviewer: 'agent' },
    drop: { ...care, blockedBy: ['first'] },
    next: { blockedBy: ['drop'] },
  })
  const prices = office.saveNote({ title: 'Prices', body: 'Soup: 5', cardIds: ['drop'] })
  office.addToCard(team.cardOf('keep'), 'Context', 'Guests are vegan.')
  office.delegateCard('drop', 'ada')
  office.delegateCard('next', 'ben')
  // Read before the merge, to find the very task of the closed card again afterwards.
  const dropped = team.taskOf('drop').id
  // Finishing first ends what drop waited for. Its task would run now if the merge had left it
  // standing.
  await team.act(
    { type: 'cards_merge', cardIds: ['keep', 'drop'], draft: DRAFT },
    { type: 'card_move', id: 'first', column: 'done' },
  )
  expect(team.cardOf('keep')).toMatchObject({
    ...DRAFT,
    ...care,
    blockedBy: ['first'],
    noteIds: [prices.id],
    description: expect.stringMatching(/^## Problem\n\nNo menu\.[^]*Guests are vegan\.$/),
    files: ['keep.md', 'drop.md'],
    mergedFrom: ['drop'],
  })
  // Nobody works: drop's task is superseded, keep was never delegated, and next now waits for
  // keep.
  expect([team.working(), office.taskById(dropped)?.status]).toEqual([[], 'superseded'])
  expect([team.cardOf('drop').doneNote, team.cardOf('next').waiting?.on]).toEqual([
    'Merged into “Menu”',
    ['keep'],
  ])
})

test('cards with another between them aren’t merged', async () => {
  // Merged, keep would wait for between, which would itself wait for keep in place of drop.
  team.add({ drop: {}, between: { blockedBy: ['drop'] }, keep: { blockedBy: ['between'] } })
  await team.act({ type: 'cards_merge', cardIds: ['keep', 'drop'], draft: DRAFT })
  expect([team.office.board.idsIn('done'), team.notesOf('lead')]).toEqual([
    [],
    [expect.stringMatching(/^Didn't merge/)],
  ])
})

test('a split has to keep every requirement and file, and hands the card’s waits on', async () => {
  const care = { sensitive: true, stakes: 'high', reviewer: 'person:Anna' } as const
  team.add({ big: { ...care, doneWhen: '1. x\n2. y', blockedBy: ['first'] }, next: { blockedBy: ['big'] } })
  team.office.addToCard(team.cardOf('big'), 'Context', 'Guests are vegan.')
  const x = { ...DRAFT, doneWhen: '- x', files: ['big.md'] }
  // `after` holds positions in the list of children, from 0. The 1 is this child itself and falls
  // away, so only the wait for x is left.
  const y = { ...DRAFT, doneWhen: '- y', files: [], after: [0, 1] }
  // Refused are [x] and [x, x], as nobody covers y, and the last pair, as big.md is in neither
  // child. The board keeps its two cards each time.
  for (const children of [[x], [x, x], [{ ...x, files: [] }, y]]) {
    await team.act({ type: 'cards_split', cardId: 'big', children })
    expect(team.office.board.size).toBe(2)
  }
  await team.act({ type: 'cards_split', cardId: 'big', children: [x, y] })
  const ids = team.cardOf('big').splitInto ?? []
  // Both children inherit the wait for first, the second also waits for its sibling, and next
  // waits for both.
  expect([...ids, 'next'].map(id => team.cardOf(id).blockedBy)).toEqual([['first'], ['first', ids[0]], ids])
  for (const id of ids)
    expect(team.cardOf(id)).toMatchObject({
      ...care,
      description: expect.stringContaining('Guests are vegan.'),
    })
})

test('only cards of one agent that haven’t started are bundled', async () => {
  team.add({
    a: { assignee: 'ada' },
    b: { assignee: 'ada' },
    c: { assignee: 'ben' },
    d: { assignee: 'ada', column: 'backlog' },
  })
  // c is Ben's and d lies in the backlog. What is left of either request is a and b, in the order
  // asked.
  await team.act(
    { type: 'cards_bundle', cardIds: ['a', 'b', 'c'] },
    { type: 'cards_bundle', cardIds: ['a', 'd', 'b'] },
  )
  expect(team.office.bundleOf('b')).toEqual({ id: 'b-a', cardIds: ['a', 'b'] })
})
