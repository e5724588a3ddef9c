/** A card that is added with nobody on it is planned in the background. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import { setAppView } from '../../../src/main/basics/appView'
import { setProtectedRoots } from '../../../src/main/steps/places/protectedPaths'
import type { BoardCard } from '../../../src/shared/board/board'
import type { FieldsOf } from '../../../src/shared/channels/actions'
import type { CardPlanAnswer } from '../../../src/shared/planning/cardPlans'
import { atEnd } from '../../kit/cleanup'
import { failure, hold, scriptedModel, type ScriptedModel, tool, usage } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { openTeam, type Team, teamOf } from '../../kit/team'

let model: ScriptedModel
let team: Team
beforeEach(async () => {
  setDevFlags({ unlimitedUsage: false })
  model = await scriptedModel()
  team = await openTeam({ held: true, files: { 'menu.md': 'Soup of the day' } })
})

const BRIEF = { problem: 'No prices.', solution: 'Add them.', doneWhen: 'Prices show.' }
/**
 * A planner answers through this tool; words alone don't count as a plan.
 */
const answer = (input: CardPlanAnswer) => tool('mcp__cardplan__plan_card', input)

/**
 * Saves the card and asks for its plan, as two actions. The description "About prices." is what
 * later checks look for in briefs and notes.
 */
const add = (id: string, fields: Partial<BoardCard> = {}): void => {
  team.office.act({ type: 'card_save', card: { id, title: id, description: `About ${id}.`, ...fields } })
  team.office.act({ type: 'card_plan', id })
}
const decide = (id: string, choice: FieldsOf<'card_plan_decide'>['choice']) =>
  team.office.act({ type: 'card_plan_decide', id, choice })
/**
 * Waits until no card is being planned, whatever came of it, so each test checks the outcome
 * itself.
 */
const planned = () => vi.waitFor(() => expect(team.office.cardsBeingPlanned.size).toBe(0))

/** Puts planners in the model's place that answer when the test does. */
const heldPlanners = () => {
  // Each ask leaves its resolver here under the card's id, and a new ask for the same card
  // replaces it. Submitting happens at once when the test answers, but the office takes up the
  // result later, so a test can change the board in between.
  const waiting = new Map<string, (given: CardPlanAnswer) => void>()
  team.office.cardPlanAsk = (_, { card, submit }) =>
    new Promise(resolve => waiting.set(card.id, given => resolve(submit(given))))
  return (id: string, given: CardPlanAnswer) => waiting.get(id)?.(given)
}

test('the planner reads the project and nothing else, mends a refused answer, and ends with the accepted one', async () => {
  const { office, userData } = team
  writeFileSync(join(userData, 'secret.txt'), 'hunter2')
  setProtectedRoots([userData])
  atEnd(() => setProtectedRoots([]))
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  // One reply for each request. Both reads in the first are refused, the second is allowed, zed is
  // refused for not being on the team, and ben is accepted. The four requests checked below show
  // that nothing is asked after that.
  model.replies(
    [
      tool('Read', { file_path: join(userData, 'secret.txt') }),
      tool('Read', { file_path: '/srv/ledger.txt' }),
    ],
    tool('Read', { file_path: join(office.folder, 'menu.md') }),
    answer({ outcome: 'new', agent: 'zed', ...BRIEF }),
    answer({ outcome: 'new', agent: 'ben', ...BRIEF }),
  )
  add('prices', { files: ['menu.md'] })
  await planned()
  const heard = model.requests.map(({ text }) => text)
  expect(heard).toMatchObject(
    [/^.*\[Plan card\]/s, /outside the project's folder/, /Soup of the day/, /No teammate "zed"/].map(each =>
      expect.stringMatching(each),
    ),
  )
  // The refusal alone isn't enough: the file's content mustn't turn up in any request either.
  expect(heard.join()).not.toContain('hunter2')
  expect(model.requests[0]?.tools.filter(name => /Write|Edit|Bash|Web/.test(name))).toEqual([])
  expect(team.taskOf('prices')).toMatchObject({
    ...BRIEF,
    status: 'proposed',
    agentId: 'ben',
    files: ['menu.md'],
    scope: 'app',
    suggest: 'todo',
    brief: expect.stringContaining('From the card: About prices.'),
  })
  // Once the draft exists the card's own plan is cleared, and the planning has left nothing in the
  // lead's chat.
  expect([team.cardOf('prices').plan, office.chatOf('lead').list]).toEqual([undefined, []])
  expect(office.spendToday()).toBeGreaterThan(0)
})

test('a planner that is stopped in the middle of an answer is charged for that', async () => {
  const { office } = team
  const held = hold()
  // The usage comes before the hold, so the input is already reported when the session is cut off,
  // though the answer has no end.
  model.replies([usage({ input_tokens: 100_000 }), 'I would', held, ' give it to Ben.'])
  const stop = new AbortController()
  // This is the promise of the session, and within this test it hides the helper of the same name.
  const planned = office.runPlannerSession({
    name: 'Plan',
    role: 'You plan.',
    prompt: 'Plan it.',
    server: 'plan',
    tools: [],
    // With no answer ever counted, the abort is what ends the session.
    isAnswered: () => false,
    maxTurns: 3,
    signal: stop.signal,
  })
  await held.reached
  await pause(500) // The words are on their way to the planner.
  stop.abort()
  expect(await planned).toBeUndefined()
  expect(office.spendToday()).toBeGreaterThan(0.1)
})

test('each way in which planning fails stands on the card, and Retry goes on', async () => {
  const errors: unknown[] = []
  // Notes the error of each attempt in order. A plan that didn't fail adds false, which wouldn't
  // match the list below.
  const fails = async () => {
    await planned()
    const { plan } = team.cardOf('prices')
    errors.push(plan?.status === 'failed' && plan.error)
  }
  model.replies('I would give it to Ben.')
  add('prices')
  await fails()
  // Each of these calls takes a turn without giving a plan, and together they go past the
  // planner's limit.
  model.replies(...Array.from({ length: 13 }, () => tool('mcp__cardplan__read_card', { cardId: 'prices' })))
  decide('prices', 'retry')
  await fails()
  model.replies(failure(401, 'Invalid key.'))
  decide('prices', 'retry')
  await fails()
  // The earlier attempts have already spent more than this, so planning stops at the budget, and
  // no reply is scripted for it.
  team.set({ budget: { ...team.office.settings.budget, dailyUsd: 0.001 } })
  decide('prices', 'retry')
  await fails()
  expect(errors).toEqual([
    'The planner finished without a plan.',
    'The planner stopped (error_max_turns).',
    expect.stringMatching(/key|401/i),
    'Done for today',
  ])
})

test('planning that another computer began waits for the person', async () => {
  team.office.saveCard({ id: 'prices', title: 'prices' })
  // The plan is saved onto the card without the card_plan action, so this computer never began it.
  // After reopening it is marked as failed and no request is made; Retry is left to the person.
  team.office.saveCard({ id: 'prices', plan: { status: 'queued', at: 1 } })
  team = teamOf(await team.reopen())
  await vi.waitFor(() => expect(team.cardOf('prices').plan?.status).toBe('failed'))
  expect(model.requests).toEqual([])
})

test('planning that a quit cut off begins again', async () => {
  const held = hold()
  model.replies(held)
  add('prices')
  await held.reached
  // This reply has to stand ready before the office reopens, as the planning starts again by
  // itself. The spaces around the reason are there to be trimmed.
  model.replies(answer({ outcome: 'no-fit', reason: ' Nobody cooks. ' }))
  team = teamOf(await team.reopen())
  await vi.waitFor(() =>
    expect(team.cardOf('prices').plan).toMatchObject({ status: 'no-fit', reason: 'Nobody cooks.' }),
  )
})

test('no planner is paid to find that a lead is alone', async () => {
  // This project has no hires. The first card is also alone on the board, so the outcome is known
  // without a model, and no reply is scripted.
  team = teamOf(await openOffice(await temporaryProject()))
  add('prices')
  await planned()
  expect(team.cardOf('prices').plan).toMatchObject({ status: 'no-fit' })
  // Now there is another card that this one could repeat, so a planner is asked. Once the person
  // keeps the card, the outcome is no-fit again without a further reply.
  model.replies(answer({ outcome: 'duplicate', cardId: 'prices' }))
  add('the prices')
  await planned()
  expect(team.cardOf('the prices').plan).toMatchObject({ status: 'duplicate', of: 'prices' })
  decide('the prices', 'keep')
  await planned()
  expect(team.cardOf('the prices').plan).toMatchObject({ status: 'no-fit' })
})

test('two are planned at a time, and an answer for a card that was taken or deleted is dropped', async () => {
  const { office } = team
  const answers = heldPlanners()
  // Asking twice for c doesn't queue it twice. The card "mine" already has somebody on it and gets
  // no plan.
  for (const id of ['a', 'b', 'c', 'c']) add(id)
  add('mine', { assignee: 'me' })
  expect(office.board.list.map(({ plan }) => plan?.status)).toEqual([
    'planning',
    'planning',
    'queued',
    undefined,
  ])
  // Both cards change while their planners are still at work. The answers come too late: a gets no
  // plan and no task, b doesn't come back, and c moves up from the queue.
  office.saveCard({ id: 'a', assignee: 'ada' })
  office.deleteCard('b')
  for (const id of ['a', 'b']) answers(id, { outcome: 'new', agent: 'ben', ...BRIEF })
  await vi.waitFor(() => expect(team.cardOf('c').plan?.status).toBe('planning'))
  answers('c', { outcome: 'duplicate', cardId: 'a' })
  await planned()
  expect(office.board.list.map(({ plan }) => plan?.status)).toEqual([undefined, 'duplicate', undefined])
  expect(office.state.tasks.size).toBe(0)

  // The person has ruled out that c repeats a. The same answer is therefore refused, and the
  // refusal becomes the error on the card.
  decide('c', 'keep')
  answers('c', { outcome: 'duplicate', cardId: 'a' })
  await planned()
  expect(team.cardOf('c').plan).toMatchObject({ error: expect.stringContaining('chose to keep') })
})

test('a merge never wipes out an earlier one, and what waited for the merged card waits for the kept one', async () => {
  const answers = heldPlanners()
  team.put('menu', { description: 'Our menu.', files: ['menu.md'] })
  add('prices', { files: ['prices.csv'] })
  add('photos')
  team.start('print', { blockedBy: ['prices'] })
  // Both merges are written against menu as it is now, so whichever is accepted second would
  // overwrite the first.
  for (const id of ['prices', 'photos'])
    answers(id, { outcome: 'merge', cardId: 'menu', merged: { ...BRIEF, problem: `No ${id}.` } })
  await planned()
  decide('prices', 'merge')
  decide('photos', 'merge')
  expect(team.cardOf('menu')).toMatchObject({
    problem: 'No prices.',
    files: ['menu.md', 'prices.csv'],
    description: expect.stringContaining('Our menu.'),
  })
  // The merge for photos was written before prices went in. Accepting it plans the card again
  // instead of applying the old text, and the new answer can take both into account.
  expect(team.cardOf('photos').plan?.status).toBe('planning')
  answers('photos', { outcome: 'merge', cardId: 'menu', merged: { ...BRIEF, problem: 'Neither.' } })
  await planned()
  decide('photos', 'merge')
  // The merged cards are gone from the board. Card print was blocked by prices and now waits for
  // menu, so it doesn't start early.
  expect(team.office.board.list).toMatchObject([
    { problem: 'Neither.' },
    { id: 'print', waiting: { on: ['menu'] } },
  ])
})

test('a follow-up brings the whole card to the work under way, or is planned again when that is gone', async () => {
  const answers = heldPlanners()
  team.start('menu')
  team.put('logo', { column: 'review' })
  team.put('sign', { column: 'review' })
  add('prices')
  add('colours')
  answers('prices', { outcome: 'follow-up', cardId: 'menu', note: 'Add prices.' })
  answers('colours', { outcome: 'follow-up', cardId: 'sign', note: 'Make it blue.' })
  // The answer for colours was accepted while sign still existed, and sign goes before the office
  // acts on it. So colours is planned again, while prices is done.
  team.office.deleteCard('sign')
  await vi.waitFor(() => expect(team.office.cardsBeingPlanned).toEqual(new Set(['colours'])))
  answers('colours', { outcome: 'follow-up', cardId: 'logo', note: 'Make it blue.' })
  await planned()
  expect(team.taskOf('menu').brief).toContain(
    'From “prices”, added to the board: Add prices.\n\nAbout prices.',
  )
  // For running work the note goes into the brief. For logo, which is in review, it becomes a work
  // note. Both carry the card's description too, since the card itself leaves the board.
  expect(team.office.board.list).toMatchObject([
    { id: 'menu' },
    { workNotes: [{ title: 'Follow-up: colours', body: 'Make it blue.\n\nAbout colours.' }] },
  ])
})

test('what the person changes on a planned card goes into its draft, and takes nothing from that', async () => {
  const answers = heldPlanners()
  add('prices')
  answers('prices', { outcome: 'new', agent: 'ben', ...BRIEF })
  await planned()
  // The changes are saved one at a time, each with a single field, so a save that rebuilt the
  // draft from its own fields would lose the earlier ones.
  const changes = [
    { title: 'Our prices' },
    { description: 'In euros.' },
    { problem: 'Nobody knows them.' },
    { assignee: 'ada' },
  ]
  for (const change of changes) team.office.act({ type: 'card_save', card: { id: 'prices', ...change } })
  await vi.waitFor(() => expect(team.taskOf('prices').agentId).toBe('ada'))
  // Starting the card makes the brief and the card's description the same text: the person's
  // problem first, the planner's fields kept, and "In euros." at the end as context.
  await team.office.startCardFromBoard('prices')
  expect(team.taskOf('prices').brief).toBe(team.cardOf('prices').description)
  expect(team.cardOf('prices')).toMatchObject({
    ...BRIEF,
    problem: 'Nobody knows them.',
    title: 'Our prices',
    assignee: 'ada',
    description: expect.stringMatching(/^## Problem\n\nNobody knows them\.[^]*## Context\n\nIn euros\.$/),
  })
})
