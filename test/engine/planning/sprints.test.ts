/** An active sprint works its cards by itself, within its budget. */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import { sprintsChanged } from '../../../src/main/files/project/sprintsFile'
import { setAppView } from '../../../src/main/basics/appView'
import { goActions, planGoesOn, planSteps } from '../../../src/shared/focused/plan'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { atEnd } from '../../kit/cleanup'
import { type HeldTeam, openHeldTeam, type Planned, planOf, restart } from '../../kit/heldTurns'

let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam({ autoApproveTasks: true })
})

/**
 * Looked up again at each call, because a saved sprint may be a new object. Without any sprint the
 * test fails here.
 */
const sprint = (): Sprint => team.office.sprints[0] ?? expect.unreachable()
/**
 * Plans a sprint and adds its cards, which are Ada's unless they say otherwise. The sprint comes
 * first, so no card ever points to one that isn't there. It stays in planning, where it starts
 * nothing, unless `fields` says otherwise.
 */
const planSprint = (id: string, cards: Record<string, Planned>, fields: Partial<Sprint> = {}): void => {
  const cardIds = Object.keys(cards)
  team.office.sprints = [
    ...team.office.sprints,
    { id, goal: id, status: 'planning', createdAt: 1, cardIds, burndown: [], ...fields },
  ]
  for (const cardId of cardIds) team.add({ [cardId]: { assignee: 'ada', sprintId: id, ...cards[cardId] } })
}
const START = { type: 'sprint_start', id: 's' } as const

test('a sprint starts each agent’s first card, unless files are in its way, and none that the person stopped', async () => {
  team.set({ autoApproveTasks: false })
  // Each card has a file named after it by default, so b collides with a over a.md. c is Ben's as
  // well, but doesn't overtake b.
  planSprint('s', {
    a: {},
    b: { assignee: 'ben', files: ['a.md'] },
    c: { assignee: 'ben' },
    d: { assignee: 'cy' },
  })
  // The sprint is active now, but without automatic approval it starts no card.
  await team.act(START)
  expect(team.working()).toEqual([])
  team.set({ autoApproveTasks: true })
  await team.settle()
  expect([team.working(), team.cardOf('b').overlapWait]).toEqual([['a', 'd'], expect.stringContaining('“a”')])
  // Stopping Ada gives a.md free, so b can start. a itself stays down, although Ada is idle.
  await team.act({ type: 'stop', agentId: 'ada' })
  expect(team.working()).toEqual(['b', 'd'])
  await team.end('d')
  expect(team.working()).toEqual(['b'])
  // Nor while a plan with it is made, which the person has yet to start.
  await team.act({ type: 'autopilot_start' }, { type: 'card_save', card: { id: 'a', title: 'A' } })
  expect(team.working()).toEqual(['b'])
})

test('a new sign-in brings back the cards that a missing one has blocked', async () => {
  planSprint('s', { a: {}, b: {} })
  await team.act(START)
  // b starts once a has failed and then fails the same way, which leaves both blocked.
  for (const id of ['a', 'b']) await team.end(id, 'Not logged in · Please run /login', false)
  const blocked =
    "Not signed in, so it can't run: Not logged in. Sign in, then clear Blocked (or move it to Doing) to run it again."
  expect([team.working(), team.cardOf('a').blocked, team.cardOf('b').blocked]).toEqual([[], blocked, blocked])
  team.office.signedInAgain()
  await team.settle()
  // Both are cleared, but Ada works one card at a time, so b is only free to run and waits for its
  // turn.
  expect([team.working(), team.cardOf('b').blocked]).toEqual([['a'], undefined])
  await team.end('a', 'Credit balance is too low', false)
  expect(team.cardOf('a').blocked).toBe(
    "No credit left, so it can't run: Credit balance is too low. Add credit, then clear Blocked (or move it to Doing) to run it again.",
  )
})

test('a parked card frees its agent and keeps its files, but not from a card that it waits for', async () => {
  planSprint('s', { a: {}, b: { assignee: 'ben', files: ['a.md'] }, c: {} })
  await team.act(START)
  // Ada goes on with c while a is parked. b doesn't start, although Ben is idle, because a still
  // holds a.md.
  await team.park('a')
  expect(team.working()).toEqual(['c'])
  await team.end('c')
  await team.act({ type: 'card_answer', id: 'a', answer: 'Yes' })
  // Now a waits for b, which needs a.md as well. If a kept the file from b here, neither could
  // ever go on.
  team.office.park(team.cardOf('a'), team.taskOf('a'), ['b'], { reason: 'Needs it', kind: 'parked' })
  await team.end('a')
  expect(team.working()).toEqual(['b'])
  // Taken back to To do, it doesn't run again to answer its own question.
  await team.park('b')
  await team.act({ type: 'card_move', id: 'b', column: 'todo' })
  expect([team.working(), team.cardOf('b').column]).toEqual([[], 'todo'])
})

test('what the person undid runs again only by their word, and whoever waits for it hears so', async () => {
  const { office } = team
  // Leaves a finished card in Review, so that there is something for the person to undo.
  office.reviewCard = async ({ id }) => office.moveCard(id, 'review')
  planSprint('s', { a: {}, b: { assignee: 'ben' } })
  await team.act(START)
  office.park(team.cardOf('b'), team.taskOf('b'), ['a'], { reason: 'Needs it', kind: 'parked' })
  await team.end('b')
  await team.end('a')
  // b waits for a, which won't run by itself any more. Its wait is marked as stopped, and the mark
  // goes as soon as a is moved to Doing.
  await team.act({ type: 'card_undo', id: 'a' })
  const blocked = (): unknown => team.cardOf('b').waiting?.blocked?.reason
  expect([team.working(), blocked()]).toEqual([[], 'stopped'])
  await team.act({ type: 'card_move', id: 'a', column: 'doing' })
  expect([team.working(), blocked()]).toEqual([['a'], undefined])

  // A sprint that they start with it is their word, too.
  await team.end('a')
  await team.act({ type: 'card_undo', id: 'a' }, { type: 'sprint_close', id: 's' })
  // a is in a sprint again, but one that is only planned. It takes the start of that sprint to
  // lift the undo.
  planSprint('again', { a: {} })
  expect(team.working()).not.toContain('a')
  await team.act({ type: 'sprint_start', id: 'again' })
  expect(team.working()).toContain('a')
})

test('a budget warns once, pauses once whatever the switch says, and does both again when it is raised', async () => {
  // Of the $10, a spends 8, 9, 10 and then 11. The first step reaches 80% and warns, the third
  // uses the budget up and pauses, and the others must not repeat either notice.
  planSprint('s', { a: {}, b: {}, c: { assignee: 'ben', blockedBy: ['a'] } }, { budgetUsd: 10 })
  await team.act(START, { type: 'card_delegate', id: 'b', agentId: 'ada' })
  for (const usd of [8, 1, 1, 1]) team.spend('a', usd)
  expect(sprint().burndown).toMatchObject([{ cards: 3, usd: 0 }])
  // Unlimited usage lifts other limits, but not the budget that the person gave the sprint: b
  // still gets the question.
  setDevFlags({ unlimitedUsage: true })
  team.office.resumeAfterBudget()
  await team.end('a')
  expect([team.working(), team.cardOf('b').needsInput?.question]).toEqual([
    [],
    "The sprint's $10.00 budget is used.",
  ])
  await team.act({ type: 'sprint_save', sprint: { id: 's', budgetUsd: 20 } })
  expect(team.cardOf('b').needsInput).toBeUndefined()
  // c could start once a was done. With its 5 the sprint has spent 16 of the new 20, which is 80%
  // again, so the warning comes a second time.
  team.spend('c', 5)
  const near = "A goal's budget is at 80%"
  expect(team.notices()).toEqual([near, "A goal's budget is used", near])
  expect(team.office.standupData('p', 'P', 0)).toMatchObject({
    done: ['a'],
    doing: [{ who: 'Ada' }, { who: 'Ben' }],
    sprint: { spent: 16, left: 2, total: 3 },
  })

  // A teammate may raise it too, and with all costs reset none of it is used.
  const lift = [
    () =>
      team.office.applyRemote({ sprints: [{ ...sprint(), budgetUsd: 30, paused: undefined, warned: [] }] }),
    () => team.office.resetCosts(),
  ]
  // Each round spends 10 more: 26 is over the budget of 20, and 36 is over the 30 that the first
  // round leaves. The new card asks for input until the budget is lifted, and then both the pause
  // and the question are gone.
  for (const [at, raise] of lift.entries()) {
    team.add({ [`d${at}`]: { assignee: 'ada', sprintId: 's' } })
    await team.act({ type: 'card_delegate', id: `d${at}`, agentId: 'ada' })
    team.spend('c', 10)
    expect(team.cardOf(`d${at}`).needsInput).toBeDefined()
    raise()
    await team.settle()
    expect([sprint().paused, team.cardOf(`d${at}`).needsInput]).toEqual([undefined, undefined])
  }
})

test('no further card starts once the turns under way have used up the budget, until they end', async () => {
  planSprint('s', { a: {}, b: { assignee: 'ben' }, c: { assignee: 'ben' } }, { budgetUsd: 3 })
  await team.act(START)
  // This is what the turn under way has used so far, not yet its final cost. With b's 1 it makes
  // up the 3, so c has to wait, but the sprint isn't paused on a figure that may still change.
  team.use('a', 2)
  team.spend('b', 1)
  await team.end('b')
  expect([team.working(), sprint().paused]).toEqual([['a'], undefined])
  // The turn turns out cheaper: 1.9 and 1 make 2.9, which leaves room for c.
  team.spend('a', 1.9)
  await team.end('a')
  expect(team.working()).toEqual(['c'])
})

test('no card starts in a sprint whose cards have cost its budget already, however that came about', async () => {
  // This card was never run here. Its cost of 8 counts from the card alone and is over the budget
  // of 5 from the start.
  const spent = { actual: { usd: 8, minutes: 1 }, column: 'done' } as const
  planSprint('s', { old: spent, a: {}, b: {} }, { budgetUsd: 5 })
  await team.act(START)
  expect([sprint().paused, team.working()]).toEqual([true, []])
  // At 20 the sprint goes on and a starts. Back at 5 it is over its budget again, so b doesn't
  // follow a.
  await team.act({ type: 'sprint_save', sprint: { id: 's', budgetUsd: 20 } })
  await team.act({ type: 'sprint_save', sprint: { id: 's', budgetUsd: 5 } })
  await team.end('a')
  expect([sprint().paused, team.working()]).toEqual([true, []])

  await team.act({ type: 'sprint_save', sprint: { id: 's', budgetUsd: 10 } })
  // The sprint had spent 8 of 10. The card that is moved in brings 8 more, without any turn having
  // been run for it.
  team.add({ moved: spent })
  await team.act({ type: 'card_save', card: { id: 'moved', sprintId: 's' } })
  await team.end('b')
  expect(sprint().paused).toBe(true)
})

test('an idle agent takes its first card that may start, of the next sprint and then of what lay in To do at the start', async () => {
  // The view is set for the whole module, so it has to be put back or later tests would run with
  // it.
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  team.set({ fillIdle: { sprints: true } })
  team.add({ loose: { assignee: 'ben' } })
  planSprint('s', { a: {} })
  const ben = { assignee: 'ben' }
  // Only e is free: b is blocked, c needs the a.md of the running card, and d waits for a.
  planSprint('next', {
    b: { ...ben, blocked: 'No' },
    c: { ...ben, files: ['a.md'] },
    d: { ...ben, blockedBy: ['a'] },
    e: ben,
  })
  await team.act(START)
  expect([team.working(), team.cardOf('e').pulledForward?.fromSprint]).toEqual([['a', 'e'], 'next'])
  // Neither of these is taken: f belongs to the sprint after the next, and idea came to To do only
  // after the start. loose was there before.
  planSprint('later', { f: ben })
  team.add({ idea: ben })
  await team.end('e')
  expect(team.working()).toEqual(['a', 'loose'])
  await team.end('loose')
  expect(team.working()).toEqual(['a'])
})

test('of a sprint that two changed, both changes stay, and of one field the newer', () => {
  planSprint('s', {})
  const agreed = sprint()
  const pushed = vi.spyOn(team.office, 'push')
  team.office.saveSprint({ id: 's', budgetUsd: 5 })
  const mine = sprint().updatedAt ?? 0
  // Both sides changed the agreed sprint. Their budget of 3 is a millisecond older than the 5 from
  // here and loses, while the days were changed by them alone and stay.
  const theirs = { ...agreed, days: 5, budgetUsd: 3, updatedAt: mine - 1 }
  team.office.applyRemote({ sprints: [theirs], agreedSprints: new Map([['s', agreed]]) })
  expect(sprint()).toMatchObject({ budgetUsd: 5, days: 5 })
  // Others may have heard of the one from here already. Only a newer one tells them that there is more.
  expect(sprint().updatedAt).toBeGreaterThan(mine)
  expect(pushed).toHaveBeenLastCalledWith({ sprint: sprint() })
})

test('only the computer that started a shared sprint starts its cards unasked', async () => {
  const isShared = vi.spyOn(team.office, 'isShared').mockReturnValue(true)
  planSprint('s', { a: {} })
  // The start comes from another computer. It must neither start a here nor add to the burndown,
  // even when a card's cost arrives after it.
  team.office.applyRemote({ sprints: [{ ...sprint(), status: 'active', budgetUsd: 9 }] })
  team.office.applyRemote({ cards: [{ ...team.cardOf('a'), actual: { usd: 1, minutes: 1 } }] })
  await team.settle()
  expect([team.working(), sprint().burndown]).toEqual([[], []])
  // Without teammates there is no other computer to leave the cards to, so the same active sprint
  // starts them here.
  isShared.mockReturnValue(false)
  team.office.pumpSprints()
  await team.settle()
  expect(team.working()).toEqual(['a'])

  isShared.mockReturnValue(true)
  planSprint('mine', { b: { assignee: 'ben' } })
  await team.act({ type: 'sprint_start', id: 'mine' })
  expect(team.working()).toEqual(['a', 'b'])
  expect(team.notesOf('lead').at(-1)).toContain("Your teammates' computers start none of it by themselves.")
})

test('a sprint leaves the cards of a live run to the run, which keeps to the sprint’s budget too', async () => {
  planSprint('s', { b: {}, c: {} }, { budgetUsd: 1 })
  await team.act({ type: 'autopilot_start', run: true })
  // The plan has two steps, b and then c. Starting the sprint on top of it must not start any card
  // a second time or early.
  team.office.takePlan(team.office.planner, planOf([{ b: {} }, { c: { agent: 'ben' } }]))
  await team.act(START)
  team.spend('b', 1)
  await team.end('b')
  // b has used up the $1. Only one card has begun, and after Continue the run reports c as stuck
  // instead of starting it.
  expect([team.status(), team.begun.length]).toEqual(['checkpoint', 1])
  await team.act({ type: 'autopilot_continue' })
  expect([team.status(), team.blockers()]).toEqual(['waiting', ['c stuck']])
  await team.act({ type: 'sprint_save', sprint: { id: 's', budgetUsd: undefined } })
  expect(team.working()).toEqual(['c'])
})

/** What happens between the run's start and its Stop. */
const STOPPED: Readonly<Record<string, (() => unknown) | undefined>> = {
  'while it is planned': undefined,
  'during its first cards': () => undefined,
  'between its cards': () => team.end('a'),
  'at a checkpoint, with its work taken back': async () => {
    // Finishing all three cards of the first step brings the run to its checkpoint, and then their
    // work is undone.
    for (const id of ['a', 'b', 'c']) await team.end(id)
    await team.act({ type: 'autopilot_undo' })
  },
  'at its cap': () => team.spend('a', 20),
}

test.each(Object.entries(STOPPED))(
  'a run that is stopped %s leaves the sprint nothing to start until the person says so',
  async (_, happens) => {
    team.set({ maxParallel: 3 })
    planSprint('s', { a: {}, b: { assignee: 'ben' }, c: {}, d: { assignee: 'ben' } })
    await team.act({ type: 'autopilot_start', run: true, steps: ['a', 'b', 'c', 'd'] }, START)
    // Without a function the run is stopped while the planner still works, so no plan is taken in.
    // That run ends as "idle" and the others as "finished".
    if (happens) {
      const [first, later] = [{ a: {}, b: { agent: 'ben' }, c: {} }, { d: { agent: 'ben' } }]
      team.office.takePlan(team.office.planner, planOf([first, later]))
      await team.settle()
      await happens()
    }
    // Saving a card makes the sprint look for work. d must stay down all the same, here and after
    // the restart.
    await team.act({ type: 'autopilot_stop' }, { type: 'card_save', card: { id: 'd', title: 'Other' } })
    for (const id of team.working()) await team.end(id)
    // This card came after the stop, so it isn't covered by it. It shows that the sprint still
    // works: after the restart it is the only one to begin.
    team.add({ new: { assignee: 'cy', sprintId: 's' } })
    team = await restart(team)
    await team.act({ type: 'card_save', card: { id: 'd', title: 'Another' } })
    expect([team.begun, team.office.state.autopilot.status]).toMatchObject([
      [{ cardId: 'new' }],
      happens ? 'finished' : 'idle',
    ])

    await team.office.startCardFromBoard('d')
    await team.settle()
    expect(team.working()).toEqual(['d', 'new'])
    // What the person hasn't started again is still in To do, and Go offers just that.
    const left = team.office.board.idsIn('todo')
    expect(planSteps(team.office.snapshot()).steps.map(({ id }) => id)).toEqual(left)
    await team.act(...goActions(team.office.snapshot()))
    // The planner ends without a plan, so the sprint takes over. Ben is busy with d, and Ada takes
    // one card at a time, so one more starts at most.
    team.planners[0]?.end()
    await team.settle()
    expect(team.working()).toEqual([...left.slice(0, 1), 'd', 'new'])
  },
)

test('the owner stops the rest of a plan, in a run or without one, and has it go on', async () => {
  const snapshot = () => team.office.snapshot()
  const goesOn = (): boolean => planGoesOn(snapshot())
  const stop = () => team.act({ type: 'plan_stop' })
  planSprint('s', { a: {}, b: {}, c: {} })
  await team.act(...goActions(snapshot()))
  // While the plan goes on there is nothing to offer. After the stop, all three jobs are offered
  // again.
  expect([goesOn(), planSteps(snapshot()).steps]).toEqual([true, []])
  await stop()
  expect([goesOn(), planSteps(snapshot()).steps.length]).toEqual([false, 3])

  // It can't be planned, so the sprint does it.
  await team.act(...goActions(snapshot()))
  team.planners.at(-1)?.end()
  await team.settle()
  expect([goesOn(), team.working()]).toEqual([true, ['a']])
  // A stop leaves the running card alone: a still finishes, but b doesn't follow it.
  await stop()
  await team.end('a')
  expect([goesOn(), team.working()]).toEqual([false, []])

  await team.act(...goActions(snapshot()))
  team.office.takePlan(team.office.planner, planOf([{ b: {}, c: {} }]))
  await team.settle()
  planSprint('other', { d: { assignee: 'ben' }, e: { assignee: 'ben' } })
  await stop()
  // A sprint that is started while the run is paused is held back with it. Resuming lets both go
  // on, c in the run and d in the sprint.
  await team.act({ type: 'sprint_start', id: 'other' })
  await team.end('b')
  expect([goesOn(), team.status(), team.working()]).toEqual([false, 'paused', []])
  await team.act({ type: 'autopilot_resume' })
  expect(team.working()).toEqual(['c', 'd'])
})

test.each([{ assignee: 'person:Ben' }, { column: 'backlog' }] as const)(
  'after Go a job waits for one that a teammate has changed to %o, and starts by itself once that is done',
  async change => {
    const { office } = team
    vi.spyOn(office, 'isShared').mockReturnValue(true)
    team.set({ autoApproveTasks: false })
    planSprint('s', { a: {}, b: { assignee: 'ben', blockedBy: ['a'] }, c: { assignee: 'cy' } })
    // Plays a teammate's change to a. The time lies just ahead of now, so that the change counts
    // as newer than the card here.
    const receive = async (fields: Partial<BoardCard>): Promise<void> => {
      office.applyRemote({ cards: [{ ...team.cardOf('a'), ...fields, updatedAt: Date.now() + 1 }] })
      await team.settle()
    }
    await team.act(...goActions(office.snapshot()))
    // The change arrives while the planner is at work, so the plan has to do without a. b is in
    // it, but can't start when its turn comes.
    await receive(change)
    office.takePlan(office.planner, planOf([{ c: { agent: 'cy' }, b: { agent: 'ben' } }]))
    await team.settle()
    await team.end('c')
    expect([team.status(), team.working(), team.cardOf('b').waiting?.on]).toEqual(['finished', [], ['a']])
    expect(team.notesOf('lead').at(-1)).toBe('“b” starts by itself once “a” is done.')
    const offered = planSteps(office.snapshot()).steps.map(({ id }) => id)
    // b will start without a further word, so Go must not offer it again.
    expect(offered).not.toContain('b')
    await receive({ column: 'done' })
    expect(team.working()).toEqual(['b'])
  },
)

test('Go on what is left of a goal starts no job of it that the person stopped', async () => {
  team.set({ autoApproveTasks: false })
  planSprint('s', { a: {}, b: { assignee: 'ben' } })
  await team.act(START)
  // The person starts b and takes it back to To do, which counts as stopping it.
  await team.office.startCardFromBoard('b')
  await team.act({ type: 'card_move', id: 'b', column: 'todo' })
  await team.act(...goActions(team.office.snapshot()))
  // The prompt lists each job as "- id: title". Only a may be among them.
  expect(team.planners[0]?.prompt.match(/^- \w: \w/gm)).toEqual(['- a: a'])
})

test('a second goal can be stopped too, whatever has become of the jobs that were stopped with the first', async () => {
  planSprint('s', { a: {}, b: {} })
  // b is deleted after it was stopped, so the board no longer has a card that the stop still
  // covers.
  await team.act(START, { type: 'plan_stop' }, { type: 'card_delete', id: 'b' })
  planSprint('other', { c: { assignee: 'ben' }, d: { assignee: 'ben' } })
  await team.act({ type: 'sprint_start', id: 'other' }, { type: 'plan_stop' })
  await team.end('c')
  // Only a works on, as it had begun before either stop. d was covered by the second one.
  expect([planGoesOn(team.office.snapshot()), team.working()]).toEqual([false, ['a']])
})

test('the owner stops the jobs of the week’s plan that have yet to begin, and starts them with Go', async () => {
  const rows = ['menu', 'flyer', 'letter'].map(id => ({
    id,
    hireId: 'ada',
    title: id,
    brief: `Write the ${id}.`,
  }))
  planSprint('s', { a: { assignee: 'ben' } })
  team.office.state.week = { id: 'week', rows, choices: [], createdAt: 1, status: 'open' }
  await team.act(START, { type: 'week_start', planId: 'week', rows: rows.map(({ id }) => id), choices: {} })
  const titles = () => team.working().map(id => team.cardOf(id).title)
  // Not awaited, as the file is read right after it: the stop has to be on disk by the time the
  // call returns.
  team.office.act({ type: 'plan_stop' })
  // A kill leaves no draft in Doing.
  expect(
    readFileSync(join(team.office.dataDir, 'board.json'), 'utf8').match(/"column":\s*"todo"/g),
  ).toHaveLength(2)
  // The card made from the menu row has an id of its own, so it is found as the one at work that
  // isn't a.
  await team.end(team.working().find(id => id !== 'a') ?? '')
  team = await restart(team)
  team.office.pumpSprints()
  await team.settle()
  const { steps } = planSteps(team.office.snapshot())
  expect([titles(), steps.map(({ title }) => title)]).toEqual([['a'], ['flyer', 'letter']])
  await team.act(...goActions(team.office.snapshot()))
  // Go takes up the cards that are there: a, menu, flyer and letter are four, so no row has been
  // turned into a second card.
  expect([titles().toSorted(), team.office.board.list.length]).toEqual([['a', 'flyer'], 4])
})

test('a sprint that has ended stays so when a teammate changed it before they heard of that', async () => {
  vi.spyOn(team.office, 'isShared').mockReturnValue(true)
  planSprint('s', { a: {}, b: {} })
  await team.act(START)
  // Kept from before the close. The teammate's version is built on it, so it still says active and
  // is newer as well.
  const open = sprint()
  await team.act({ type: 'sprint_close', id: 's' })
  const push = vi.spyOn(team.office, 'push')
  const updatedAt = Date.now() + 1000
  team.office.applyRemote({ sprints: [{ ...open, goal: 'Theirs', updatedAt }] })
  await team.end('a')
  expect([sprint(), team.working()]).toMatchObject([{ goal: 'Theirs', status: 'closed' }, []])
  expect(push).toHaveBeenCalledWith({ sprint: expect.objectContaining({ status: 'closed' }) })
  // The closed status has to be sent back with a later time than theirs, or their computer would
  // keep the sprint open.
  expect(sprint().updatedAt).toBeGreaterThan(updatedAt)
})

test.each([
  ['sets its file back', 0],
  ['brings what was changed elsewhere since', 60_000],
])(
  'a sprint that has ended starts nothing more when git %s, also while the project is closed',
  async (_case, later) => {
    planSprint('s', { a: {}, b: {} })
    await team.act(START)
    const file = join(team.office.dataDir, 'sprints.json')
    // With 60,000 the time in the file is a minute later, so it looks newer than the close that
    // follows. With 0 it stays as it was.
    const older = readFileSync(file, 'utf8').replace(
      /("updatedAt": )(\d+)/,
      (_, name, at) => `${name}${Number(at) + later}`,
    )
    await team.act({ type: 'sprint_close', id: 's' })
    writeFileSync(file, older)
    // The sprint is looked at only once the office has taken in the file, or the check would pass
    // before anything happened.
    await vi.waitFor(() => expect(sprintsChanged(team.office.folder)).toBe(false))
    await team.end('a')
    expect([sprint().status, team.working()]).toEqual(['closed', []])

    // The office is closed first, so that the old file is met only at the next start.
    team.office.dispose()
    writeFileSync(file, older)
    const again = await restart(team)
    expect([again.office.sprints[0]?.status, again.working()]).toEqual(['closed', []])
  },
)

test.each([
  ['gone', undefined],
  ['damaged', '{"sprints": [{,}]}'],
  ['in a merge conflict', '<<<<<<< mine\n{"sprints": []}\n=======\n{"sprints": [ ]}\n>>>>>>> theirs\n'],
])('sprints outlast a file that is %s', async (_case, content) => {
  vi.spyOn(console, 'error').mockReturnValue()
  // The budget is used up to leave a mark, the pause, that shows whether the sprint came back
  // whole.
  planSprint('s', { a: {} }, { budgetUsd: 1 })
  await team.act(START)
  team.spend('a', 1)
  await team.end('a')
  const { office } = await restart(team)
  const file = join(office.dataDir, 'sprints.json')
  if (content) writeFileSync(file, content)
  else rmSync(file)
  // The office writes its own sprints back to the file, whether that was removed or can't be read.
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('"paused": true'))
  expect(office.sprints).toMatchObject([{ id: 's', paused: true }])
})

test('an agent whose file a branch lacks ends its card there, and takes its next one on a branch that has it', async () => {
  planSprint('s', { a: {}, b: {}, c: {} })
  await team.act(START)
  const file = join(team.office.dataDir, 'agents', 'ada.md')
  const text = readFileSync(file, 'utf8')
  // Plays a change of branch: the agent's file comes or goes, and then the office takes in the
  // team as it is on disk.
  const checkOut = async (isThere: boolean): Promise<void> => {
    if (isThere) writeFileSync(file, text)
    else rmSync(file)
    team.office.takeInTeam()
    await team.settle()
  }
  await checkOut(false)
  team.office.takeInChoice() // As when the person changes another agent there.
  await team.end('a')
  // The card of the missing agent still ends properly, but b has nobody to run it and stays where
  // it is.
  expect([team.cardOf('a').column, team.working(), team.office.agents.has('ada')]).toEqual([
    'done',
    [],
    false,
  ])
  await checkOut(true)
  expect(team.working()).toEqual(['b'])

  // The file goes and comes back during b's turn. Ada must still take c afterwards.
  await checkOut(false)
  await checkOut(true)
  await team.end('b')
  expect(team.working()).toEqual(['c'])

  // The same when the app is closed meanwhile.
  rmSync(file)
  team = await restart(team)
  planSprint('later', { d: {} })
  await team.act({ type: 'sprint_start', id: 'later' })
  // c goes on after the restart without Ada's file, while d waits until the file is there again.
  expect(team.working()).toEqual(['c'])
  await team.end('c')
  expect([team.cardOf('c').column, team.working()]).toEqual(['done', []])
  await checkOut(true)
  expect(team.working()).toEqual(['d'])
})

test('a sprint says no longer that its retro is being written once the lead’s turn has ended without one', async () => {
  planSprint('s', {})
  // With turns held, the lead's turn for the retro can't end, so the sprint keeps saying that it
  // is running.
  team.office.held = true
  await team.act(START, { type: 'sprint_close', id: 's' })
  expect(sprint().retro?.status).toBe('running')
  team.office.holdTurns(false)
  await team.settle()
  expect([sprint().status, sprint().retro]).toEqual(['closed', undefined])

  // Nor does the next sprint's retro pass for that of one whose turn has failed, or brought none.
  const ids = ['failed', 'forgotten', 'next']
  for (const id of ids) planSprint(id, {})
  const ends = [
    { ok: false, text: 'Overloaded' },
    { ok: true, text: 'It went well.' },
  ]
  // The first turn fails, the second ends without a retro, and the third proposes one. All three
  // sprints are closed at once, so that retro could be taken for one of the earlier two.
  team.office.runTurn = async () => {
    const end = ends.shift()
    if (end) return end
    team.office.proposeRetro('lead', { summary: 'Fine', wentWell: [], wentBadly: [], agentEdits: [] })
    return { ok: true, text: 'Written.' }
  }
  await team.act(...ids.map(id => ({ type: 'sprint_close', id }) as const))
  // The first entry is the sprint s from above, followed by failed, forgotten and next.
  const retros = team.office.sprints.map(({ retro }) => retro?.status)
  expect(retros).toEqual([undefined, undefined, undefined, 'proposed'])
})

test('a retro’s edit is written once, and not over instructions that have changed since', async () => {
  const agentEdits = ['ada', 'ben', 'gone'].map(agentId => ({
    agentId,
    rationale: '',
    oldInstructions: '',
    newInstructions: 'Be brief.',
  }))
  const retro = { status: 'proposed', summary: '', wentWell: [], wentBadly: [], agentEdits, at: 1 } as const
  planSprint('s', {}, { status: 'closed', retro })
  const fileOf = (id: string): string => join(team.office.dataDir, 'agents', `${id}.md`)
  // The edit was made against empty instructions. Ben has some now, so applying it would overwrite
  // them.
  writeFileSync(fileOf('ben'), '---\nname: Ben\n---\nBe kind.\n')
  // The first round accepts all three edits. The second rejects Ada's, which is decided already
  // and has to stay accepted. Those for Ben and the missing agent stay undecided.
  for (const accept of [true, false]) {
    await team.act(
      ...['ada', ...(accept ? ['ben', 'gone'] : [])].map(
        agentId => ({ type: 'retro_decide', sprintId: 's', agentId, accept }) as const,
      ),
    )
  }
  expect(sprint().retro?.agentEdits.map(({ decision }) => decision)).toEqual([
    'accepted',
    undefined,
    undefined,
  ])
  expect(['ada', 'ben'].map(id => readFileSync(fileOf(id), 'utf8').trim().split('\n').at(-1))).toEqual([
    'Be brief.',
    'Be kind.',
  ])
  expect(team.notesOf('lead').at(-1)).toMatch(/^Didn't apply the retro edit: Ben's/)
})
