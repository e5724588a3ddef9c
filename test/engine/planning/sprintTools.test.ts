/*
 * Calls the lead's office tools as a model would, with loosely written input, and checks what they
 * store and what they answer. Each test starts with a held team, two people and a turn of the
 * lead, from which `call` is taken. A sprint is planned straight onto the board, where its cards
 * wait, while a kickoff stays a proposal until the person decides. A retro has to find the closed
 * sprint that it is about. Input that can't be used is either left out and named in the answer, or
 * refused with nothing stored.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { openTeam, type Team } from '../../kit/team'

let team: Team
let call: (name: string, input: Record<string, unknown>) => Promise<string>
beforeEach(async () => {
  team = await openTeam({ held: true })
  team.set({ people: [{ name: 'Ada' }, { name: 'Cleo' }] })
  // The statement after this one opens with a semicolon, since a line that begins with a
  // parenthesis would otherwise be read as a call on this one.
  await team.beginTurn('lead')
  ;({ call } = await team.toolsOf('lead', 'office'))
})

/**
 * `rest` comes last, so a test can override any of the defaults.
 */
const planned = (title: string, rest: object) => ({
  title,
  problem: 'Missing.',
  solution: 'Make it.',
  doneWhen: 'It is there.',
  files: [`${title}.md`],
  scope: 'project',
  assignee: 'ada',
  ...rest,
})

test('a planned sprint waits in To do, with its cards placed and linked', async () => {
  // Names are matched without regard to case and spaces, and "the user" becomes "me". In `after`,
  // 0 is the card itself and 9 doesn't exist, so a waits only for the third card.
  const cards = [
    planned('a', {
      assignee: ' ADA',
      reviewer: 'cleo',
      after: [0, 2, 9],
      brief: 'See the wiki.',
      estimateUsd: 1.5,
    }),
    planned('b', { assignee: 'the user', reviewer: 'Reviewer', estimateUsd: 0, estimateMinutes: 0 }),
    planned('c', { assignee: 'Lead', reviewer: 'Zed', estimateMinutes: 90 }),
  ]
  // Only real estimates count: $1.50 from a and 90 minutes from c. The zeros of b add nothing and
  // leave it without an estimate. Lead and Zed can't be given a card or a review, so the answer
  // names them.
  expect(await call('plan_sprint', { goal: 'Open', cards, budgetUsd: 5 })).toMatch(
    /: 3 cards, ~\$1\.50, ~1\.5 hours\..* by that name\): Lead, Zed\.$/,
  )
  // Read from a reopened team, so this is what was saved and not just what was in memory.
  const { board, sprints, state } = (await team.reopen()).office
  const cardIds = board.list.map(({ id }) => id)
  expect(sprints).toMatchObject([{ goal: 'Open', status: 'planning', budgetUsd: 5, cardIds }])
  expect(board.list.map(card => [card.assignee, card.reviewer, card.blockedBy, card.estimate])).toEqual([
    ['ada', 'person:Cleo', [cardIds[2]], { usd: 1.5 }],
    ['me', 'agent', undefined, undefined],
    [undefined, undefined, undefined, { minutes: 90 }],
  ])
  expect(board.list[0]).toMatchObject({
    sprintId: sprints[0]?.id,
    description: expect.stringMatching(/## Context\n\nSee the wiki\.$/),
  })
  expect([team.notices(), state.tasks.size]).toEqual([['New goal: Open'], 0])
})

test('cards that would wait on each other are refused by name', async () => {
  // a waits for the loop but isn't part of it, so the message names only b and c.
  const cards = [planned('a', { after: [1] }), planned('b', { after: [2] }), planned('c', { after: [1] })]
  expect(await call('plan_sprint', { goal: 'Open', cards })).toMatch(/^✗ .*loop: “b” after “c” after “b”\./)
  expect([team.office.board.size, team.office.sprints]).toEqual([0, []])
})

test('a retro goes to the sprint that waits for one, with edits for specialists only', async () => {
  const { office } = team
  // Twenty lessons, 0 to 19. The stored text begins with lesson 5, so the latest fifteen stay and
  // the heading is kept.
  const lessons = Array.from({ length: 20 }, (_, index) => `- Lesson ${index}`).join('\n')
  const agentEdits = ['lead', 'ada', 'nobody'].map(agentId => ({
    agentId,
    rationale: 'Why',
    newInstructions: `## Lessons\n${lessons}`,
  }))
  const retro = { summary: 'Fine', wentWell: [], wentBadly: [], agentEdits }
  expect(await call('propose_retro', retro)).toMatch(/^✗ No closed sprint/)

  const closed = (id: string): Sprint => ({
    id,
    goal: id,
    status: 'closed',
    createdAt: 1,
    cardIds: [],
    burndown: [],
  })
  // Three sprints say that their retro is running, but the teammate's isn't among those closed
  // here. Of the other two, the one that was closed first gets the retro.
  const running = (at: number) => ({ retro: { ...retro, agentEdits: [], status: 'running', at } as const })
  for (const id of ['first', 'closed after it']) office.state.closedSprints.set(id, 1)
  office.sprints = [
    { ...closed("a teammate's"), ...running(0) },
    { ...closed('first'), ...running(1) },
    { ...closed('closed after it'), ...running(2) },
    closed('last'),
  ]
  expect(await call('propose_retro', retro)).toBe(
    'Saved the retro for "first" with 1 proposed edit. The user reviews them in the app. Skipped (no such specialist): lead, nobody.',
  )
  expect(office.sprints[1]?.retro).toMatchObject({
    status: 'proposed',
    agentEdits: [{ agentId: 'ada', newInstructions: expect.stringMatching(/^## Lessons\n- Lesson 5\n/) }],
  })
})

test('a kickoff makes nothing until it is approved, and then only with those who were picked', async () => {
  const { office } = team
  const members = ['Mia', 'Noah'].map(name => ({ name, role: 'Cook', instructions: 'Cook.', why: 'Food' }))
  const cards = ['mia', 'Noah'].map(assignee => ({
    title: assignee,
    problem: 'It is missing.',
    solution: 'Do it.',
    doneWhen: 'Done',
    files: [`${assignee}.md`],
    assignee,
  }))
  expect(await call('propose_kickoff', { summary: 'A café', members, goal: 'Open', cards })).toMatch(
    /^Proposed a team of Mia, Noah and a first sprint of 2 cards/,
  )
  expect(office.board.size).toBe(0)
  // `selected` holds positions in the list of members, so only Mia joins. Noah's card is made all
  // the same, but with nobody assigned.
  office.act({
    type: 'proposal_decision',
    proposalId: office.state.proposals[0]?.id ?? '',
    approve: true,
    selected: [0],
  })
  expect(office.board.list.map(({ assignee, solution, files }) => [assignee, solution, files])).toEqual([
    ['mia', 'Do it.', ['mia.md']],
    [undefined, 'Do it.', ['Noah.md']],
  ])
})
