/*
 * Checks the board's plain functions without drawing anything: who owns a card and which agent
 * works it, what stops when a card is deleted, which files it touches, and how drafts and
 * estimates read. Cards are mostly bare objects with just the fields a case needs.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { lead } from '../../../test/kit/window'
import { emptyOffice } from '../app/state/officeState'
import {
  agentPatch,
  cardAgent,
  cardOwner,
  matchesWho,
  ownerPatch,
  stopsWithCard,
  teammatesHire,
} from './cardPeople'
import { draftOutcome, estimateText } from './draftCard'
import { changedFiles, sectionsOf, touches } from './touches'

// In the first row "me" is the assignee and counts as the owner, so giving the card to agent "a"
// moves "me" to `owner`. In the third the owner stands already, and the person who was assigned is
// replaced.
test.each([
  [{ assignee: 'me' }, 'me', undefined, { assignee: 'a', owner: 'me' }],
  [{ owner: 'me', assignee: 'ana' }, 'me', 'ana', { assignee: 'a' }],
  [{ owner: 'me', assignee: 'person:Ben' }, 'me', undefined, { assignee: 'a' }],
])('a card with %o has its owner and its agent', (card, owner, agent, newAgent) => {
  expect([cardOwner(card), cardAgent(card)]).toEqual([owner, agent])
  // The strict comparison also fails on a key that is present but undefined, so a patch must leave
  // out `owner` where it changes nothing.
  expect(agentPatch(card, 'a')).toStrictEqual(newAgent)
  // A person who did it gives way to the new owner, and an agent doesn't.
  expect({ ...card, ...ownerPatch(card, 'x') }).toEqual({ ...card, owner: 'x', assignee: agent })
  // "person:Ben" matches none of the rows, not even the one where he is the assignee, because "me"
  // owns that card.
  expect(['all', 'me', 'ana', 'person:Ben'].map(who => matchesWho(card, who))).toEqual([
    true,
    true,
    agent === 'ana',
    false,
  ])
})

test('a card in a shared project can be with a hire that only a teammate has', () => {
  const former = [{ ...lead, id: 'ben' }]
  // Only "ada" is unknown here. "ben" is a former agent, the lead is on the team, "me" is a
  // person, and the last card has nobody. Spreading `Array(4)` gives the four undefined results.
  const cards = ['ada', 'ben', lead.id, 'me', undefined].map(assignee => ({ assignee }))
  const team = { agents: [lead], former, myReviews: { userId: 'me', people: [] } }
  expect(cards.map(card => teammatesHire(card, team))).toEqual(['ada', ...Array(4)])
  // Without `myReviews` the same unknown assignee isn't taken for a teammate's hire.
  expect(teammatesHire({ assignee: 'ada' }, { ...team, myReviews: undefined })).toBeUndefined()
})

test.each([
  ['to do', { column: 'todo' }, undefined],
  ['at work here', { column: 'doing', taskId: 'here' }, 'Juno is working on it, and stops.'],
  ['that waits for the person', { column: 'doing', taskId: 'asks' }, undefined],
  [
    "that a teammate's agent has",
    { column: 'doing', taskId: 'there' },
    'An agent on another computer has it under way, and stops.',
  ],
] as const)('whoever deletes a card %s hears what stops', (_, rest, said) => {
  // No task has the id "there", which is how a card in Doing comes to count as under way on
  // another computer. The task "asks" waits for input, so nothing stops with it.
  const tasks = [task('here', 'running', { agentId: lead.id }), task('asks', 'input')]
  const office = { ...emptyOffice, agents: [lead], tasks, myReviews: { userId: 'me', people: [] } }
  expect(stopsWithCard(card('a', rest), office)).toBe(said)
})

/**
 * Spreading the condition leaves `undone` out altogether unless it is given.
 */
const turn = (id: string, taskId: string, paths: readonly string[], undone?: true) => ({
  id,
  taskId,
  agentId: 'a',
  at: 0,
  files: paths.map(path => ({ path, existed: true })),
  ...(undone && { undone }),
})

test('a card’s changes are its turns’ files, each once and relative to its folder', () => {
  const turns = [
    turn('1', 't', ['/p/b.ts', '/p/a.ts']),
    turn('2', 'other', ['/p/x.ts']),
    turn('3', 't', ['/p/a.ts', '/else/c.ts']),
    turn('4', 't', ['/p/gone.ts'], true),
  ]
  // "a.ts" is in turns 1 and 3 but is listed once, where it first came. Turn 2 belongs to another
  // task and turn 4 was undone. A file outside "/p" keeps its full path.
  expect(changedFiles({ taskId: 't' }, turns, '/p')).toEqual(['b.ts', 'a.ts', '/else/c.ts'])
  expect(changedFiles({}, turns, '/p')).toEqual([])
  // The slash at the end of the folder makes no difference. Real changes replace the planned file,
  // and labels are cut to the file's name.
  const done = touches({ column: 'done', taskId: 't', files: ['planned.ts'] }, undefined, turns, '/p/')
  expect(done).toMatchObject({
    changed: true,
    chips: [{ label: 'b.ts' }, { label: 'a.ts' }, { label: 'c.ts' }],
  })
})

test('before that, Touches are what the card plans', () => {
  const card = { column: 'done', files: ['src/app.ts', ' ', 'docs/', '*.css'], scope: 'website' } as const
  // A done card without recorded changes falls back to its plan. The blank entry is dropped, and a
  // closing slash or a wildcard makes an entry an area.
  expect(touches(card, { status: 'done', changedFiles: [] }, [], '/p')).toEqual({
    changed: false,
    scope: 'website',
    chips: [
      { label: 'app.ts', path: 'src/app.ts', isArea: false },
      { label: 'docs/', path: 'docs/', isArea: true },
      { label: '*.css', path: '*.css', isArea: true },
    ],
  })
  // Plain objects inherit a "constructor" property, so a scope has to be looked up among the
  // labels' own keys. With no files either, nothing is left to show.
  expect(touches({ column: 'todo', scope: 'constructor' }, undefined, [], '/p')).toBeUndefined()
  // One blank section is enough for the brief not to count as structured.
  expect(sectionsOf({ problem: 'a', solution: ' ', doneWhen: 'c' })).toBeUndefined()
})

test('drafts and estimates in words', () => {
  expect(draftOutcome({ status: 'carded' }, { column: 'doing' })).toBe('Added to Doing')
  expect(draftOutcome({ status: 'queued' }, undefined, true)).toBe('Up next')
  expect(draftOutcome({ status: 'proposed' }, undefined)).toBe('Draft')
  // 9.999 is under ten, so it keeps two decimals and rounds to "10.00", while 10 itself gets none.
  // Zero reads the same as no estimate.
  expect([0, undefined, 9.999, 10, 0.3].map(estimateText)).toEqual([
    undefined,
    undefined,
    '~$10.00',
    '~$10',
    '~$0.30',
  ])
})
