/** From the board to a draft, and from the draft to the cards that run. */
import { writeFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { boardPath } from '../../../../src/main/files/project/boardFile'
import { goActions, planSteps } from '../../../../src/shared/focused/plan'
import type { Sprint } from '../../../../src/shared/planning/sprints'
import { type HeldTeam, openHeldTeam, planOf, restart } from '../../../kit/heldTurns'

/**
 * Replaced before each test, and again by `restart` in the middle of one. The helpers below
 * therefore look it up at each call; a copy of `team.office` taken before a restart would still be
 * the closed office.
 */
let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam({ autopilotCheckpoints: 'none' })
})

const run = () => team.office.state.autopilot
const lastNote = () => team.notesOf('lead').at(-1)
/**
 * Text, as `fleshOutAsk` has to answer in text. “Mend it.” is also what a later test looks for in
 * the brief of a task, to prove that the draft got there.
 */
const draft = (problem: string, files: readonly string[] = []): string =>
  JSON.stringify({ problem, solution: 'Mend it.', doneWhen: 'Mended', files, scope: 'project' })

test('thin cards are drafted four at a time, and planned with their drafts', async () => {
  const { office } = team
  // `going` counts the drafts open at the moment and `most` keeps its peak. The settle between the
  // two changes of `going` is what lets calls overlap: without any await each call would run to
  // its end at once, and `most` would stay at 1.
  let [going, most] = [0, 0]
  office.fleshOutAsk = async prompt => {
    most = Math.max(most, ++going)
    await team.settle()
    going -= 1
    // An empty answer for t0 stands for a draft that failed. It costs that card its draft but
    // doesn't stop the planning, hence “5 of 6 drafted” below.
    return prompt.includes('title: t0') ? '' : draft('Drafted.')
  }
  await team.act({ type: 'autopilot_start' })
  expect(lastNote()).toBe('Autopilot has nothing to run: To do is empty.')
  // t0 to t4 lie in To do, t5 and t6 in the backlog. The start includes t6 alone, so 5 + 1 make
  // the “6 cards” of the first step, and t5 stays out.
  for (let at = 0; at < 7; at++) team.put(`t${at}`, { column: at < 5 ? 'todo' : 'backlog' })
  await team.act({ type: 'autopilot_start', include: ['t6'] })
  await vi.waitFor(() => expect(team.planners).toHaveLength(1))
  // Read while the planner is still open, so the fifth step has no detail yet.
  expect(run().planning?.steps.map(({ detail }) => detail)).toEqual([
    '6 cards',
    'Nothing done twice',
    'None',
    '5 of 6 drafted',
    undefined,
  ])
  expect([most, team.planners[0]?.prompt]).toEqual([
    4,
    expect.stringContaining('- t6: t6\n  Brief: ## Problem Drafted.'),
  ])
  // Ends the planner without a call of `takePlan`, which has to count as a failure and not as an
  // empty plan.
  team.planners[0]?.end()
  await team.settle()
  expect([team.status(), lastNote()]).toEqual([
    'idle',
    'Autopilot planning failed at “Planning”: The planner finished without a plan.',
  ])
})

test('a card that the lead has planned runs with that brief, and nobody is paid to write another', async () => {
  const { office } = team
  // A spy with a usable answer: if the engine did ask for a draft, “Guessed.” could slip into the
  // brief unseen, so the last line checks that no call was made.
  const asked = vi.fn(async () => draft('Guessed.'))
  office.fleshOutAsk = asked
  team.put('soup', { description: 'The soup is cold' })
  const brief = {
    problem: 'No heat.',
    solution: 'Mend the stove.',
    doneWhen: 'It steams.',
    files: ['stove.md'],
  }
  // The `cardId` ties the proposal to the card that is on the board already. The planner's prompt
  // then shows the proposal's problem and solution as that card's brief.
  const proposal = { ...brief, agentId: 'ben', title: 'soup', brief: 'Mend the stove.', cardId: 'soup' }
  office.createTask(proposal, { quiet: true })
  await team.act({ type: 'autopilot_start' })
  await vi.waitFor(() => expect(team.planners).toHaveLength(1))
  expect(team.planners[0]?.prompt).toContain('Brief: ## Problem No heat. ## Solution Mend the stove.')
  office.takePlan(office.planner, planOf([{ soup: { agent: 'ben' } }]))
  const { id: taskId } = team.taskOf('soup')
  // Changes the solution and nothing else, between the plan and its start. The pattern below also
  // fixes the order: problem, new solution, done when, file, and last the card's own description.
  // `[^]*` is used because it matches across line breaks.
  await team.act({ type: 'task_draft', taskId, draft: { solution: 'Buy one.' } }, { type: 'autopilot_run' })
  expect(team.taskOf('soup').brief).toMatch(
    /No heat\.[^]*Buy one\.[^]*It steams\.[^]*stove\.md[^]*The soup is cold/,
  )
  expect(asked).not.toHaveBeenCalled()
})

test.each([
  [[{ a: {}, x: {} }], 'No card with id x. Use the ids from the request.'],
  [[{ a: {} }, { a: {} }, { a: {} }], 'Card a is in the plan already.'],
  [[{ a: { after: ['b'] }, b: {} }], 'These cards would wait on each other for ever: a “a”, b “b”.'],
])('a plan that can’t be run is refused, and changes nothing', async (phases, text) => {
  // b waits for a on the board already. The plan in the third row has a come after b, so the
  // circle a, b, a shows only when the links of the board and of the plan are taken together.
  team.add({ a: {}, b: { blockedBy: ['a'] } })
  await team.act({ type: 'autopilot_start' })
  // Kept to compare by identity: with `toBe`, a refused plan may not even replace the state by an
  // equal copy.
  const before = run()
  expect(team.office.takePlan(team.office.planner, planOf(phases))).toEqual({
    isError: true,
    text: expect.stringContaining(text),
  })
  expect(run()).toBe(before)
})

test('a card needs the person when no agent can work on it', async () => {
  // Slips that don't spoil a plan are mended, not refused: “ BEN ” is matched to ben, and a's
  // links to itself and to a card that doesn't exist are dropped, which leaves `after` empty. For
  // b the assignee on the card decides, whatever agent the plan names.
  await team.plan([{ a: { agent: ' BEN ', after: ['a', 'gone'] }, b: { agent: 'lead', assignee: 'me' } }])
  expect(run().plan).toMatchObject([
    { tag: 'auto', agentId: 'ben', after: [] },
    { tag: 'needs-you', need: 'manual', reason: "It's assigned to a person." },
  ])
})

test('what the person changes on the board while a plan is made, or before its start, holds', async () => {
  const { office } = team
  office.fleshOutAsk = async () => draft('Drafted.')
  team.put('thin', { description: 'The soup is cold' })
  await team.act({ type: 'autopilot_start' })
  await vi.waitFor(() => expect(team.planners).toHaveLength(1))
  // Added while the planner is open, so the request that it got can't have held them; the plan may
  // name them all the same. `last` goes to the backlog before the plan arrives, and the other
  // changes come after it.
  team.add({ a: {}, b: {}, later: {}, last: {}, theirs: {}, pulled: {} })
  await team.act({ type: 'card_move', id: 'last', column: 'backlog' })
  const ben = { agent: 'ben' }
  office.takePlan(
    office.planner,
    planOf([
      {
        thin: { agent: 'cy' },
        a: {},
        b: { ...ben, after: ['a'] },
        later: ben,
        last: ben,
        theirs: ben,
        pulled: ben,
      },
    ]),
  )
  await team.act(
    { type: 'card_save', card: { id: 'thin', problem: 'No heat.' } },
    { type: 'card_save', card: { id: 'a', assignee: 'me' } },
    { type: 'card_save', card: { id: 'b', blockedBy: [] } },
    { type: 'card_move', id: 'later', column: 'backlog' },
  )
  // So does what a teammate changes, or a pull.
  const [thin, b, theirs] = [team.cardOf('thin'), team.cardOf('b'), team.cardOf('theirs')]
  // The heading inside the description counts as part of the card: its “It steams” has to come out
  // in the task's brief, after the solution.
  const description = `${thin.description}\n\n## Done when\n\nIt steams`
  // The cards are copied after the person's saves and differ in one field each. From an earlier
  // copy, the teammate's change would carry old values of the other fields along.
  office.applyRemote({
    cards: [
      { ...thin, description },
      { ...b, assignee: 'ada' },
      { ...theirs, column: 'backlog' },
    ],
  })
  // What the board holds is written out before the file is replaced by hand, so that no save still
  // pending can write over the copy in which `pulled` lies in the backlog.
  office.flushBoard()
  const pulled = office.board.list.map(each => (each.id === 'pulled' ? { ...each, column: 'backlog' } : each))
  writeFileSync(boardPath(office.folder), JSON.stringify({ cards: pulled }))
  office.takeInBoard()
  // Seven cards were planned at one dollar each. `last`, `later`, `theirs` and `pulled` are in the
  // backlog by now, which leaves thin, a and b: 3.
  expect(run()).toMatchObject({ estimateUsd: 3 })
  await team.act({ type: 'autopilot_run' })
  // One brief from three sources: the person's problem, the draft's solution, and the teammate's
  // “Done when”.
  expect(team.taskOf('thin').brief).toMatch(/No heat\.[^]*Mend it\.[^]*It steams/)
  expect([team.cardOf('a').assignee, office.board.idsIn('backlog')]).toEqual([
    'me',
    expect.toSatisfy((ids: string[]) => ids.toSorted().join() === 'last,later,pulled,theirs'),
  ])
  await team.end('thin')
  // b was saved with an empty `blockedBy`, but that doesn't undo the plan's `after`: it starts
  // once a, which is the person's, is done. It then goes to ada, the teammate's choice, and not to
  // ben from the plan.
  expect([team.working(), team.status()]).toEqual([[], 'waiting'])
  await team.act({ type: 'card_move', id: 'a', column: 'done' })
  expect([team.working(), team.taskOf('b').agentId]).toEqual([['b'], 'ada'])
})

test('a planner that was stopped has no say in the next planning', async () => {
  team.add({ a: {} })
  await team.act({ type: 'autopilot_start' })
  await team.act({ type: 'autopilot_stop' }, { type: 'autopilot_start' })
  // The first planner in the list is the one that was stopped. Its own `planning` is handed to
  // `takePlan` below, in place of `office.planner`, to show that a late plan is refused by the
  // planning it belongs to, though its content would be fine.
  const [old] = team.planners
  expect(old?.planning.stop.signal.aborted).toBe(true)
  expect(team.office.takePlan(old?.planning, planOf([{ a: {} }])).isError).toBe(true)
  // The end of the old planner without a plan mustn't fail the new planning either, which is why
  // the status is still “planning”.
  old?.end()
  await team.settle()
  expect(team.status()).toBe('planning')

  // A planner doesn't live through a restart, so the planning is marked as failed on loading
  // instead of being shown as going on for ever.
  team = await restart(team)
  expect([team.status(), run().planning?.failed]).toEqual(['idle', true])
  expect(lastNote()).toBe('Autopilot planning failed at “Planning”: The app was closed while it planned.')

  // Killed between the plan and its start, it waits for another Go.
  team.office.saveRun({ status: 'awaiting', runWhenPlanned: true })
  team = await restart(team)
  expect([team.status(), run().runWhenPlanned]).toEqual(['awaiting', undefined])
})

test('a lead on another program plans in a turn, and fails the planning when that ends without a plan', async () => {
  const { office } = team
  const lead = office.mustGet('lead')
  lead.config = { ...lead.config, runtime: 'gemini' }
  // Takes away what is set on the office object itself, so that a `runPlanner` of its class shows
  // through again.
  Reflect.deleteProperty(office, 'runPlanner')
  team.add({ a: {} })
  await team.act({ type: 'autopilot_start' })
  expect(run().planning?.steps.at(-1)?.error).toBe('The planner finished without a plan.')

  // The first start let the lead's turn run out, which failed the last step. With turns held, the
  // request stays in the lead's queue, where a stop has to find it and take it out; otherwise the
  // lead would plan for nobody later on.
  office.held = true
  await team.act({ type: 'autopilot_start' })
  expect(team.queueOf('lead')).toEqual([expect.stringMatching(/^\[Autopilot\]/)])
  await team.act({ type: 'autopilot_stop' })
  expect(team.queueOf('lead')).toEqual([])
})

test('an update places new cards in a live run, which doesn’t end meanwhile', async () => {
  const { office } = team
  await team.run([{ a: {} }])
  office.saveCard({ id: 'b', title: 'b', draftBrief: undefined })
  // The draft guesses “guess/” as files and the plan says “b.md”. The last check shows which goes
  // first: the problem comes from the draft, the files come from the plan.
  office.fleshOutAsk = async () => draft('Drafted.', ['guess/'])
  await team.act({ type: 'autopilot_update' })
  // Nothing is left to run after a. Without regard to the update the run would finish here, and b
  // would have no run to join.
  await team.end('a')
  expect(run()).toMatchObject({ status: 'running', updating: true })
  const phaseId = run().sprints?.[0]?.id
  const cards = [{ cardId: 'b', tag: 'auto', agent: 'ben', estimateUsd: 2, files: ['b.md'] }] as const
  // The plan names the id of the phase that exists, so b joins it and no second phase is made.
  office.takePlan(office.planner, { phases: [{ phaseId, goal: '', budgetUsd: 5, cards }] })
  await team.settle()
  // The budget is the 10 of the first plan plus 5 from this one, and the estimate is 1 for a plus
  // 2 for b.
  expect(run()).toMatchObject({
    budgetUsd: 15,
    newCards: [],
    sprints: [{ cardIds: ['a', 'b'], estimateUsd: 3 }],
  })
  expect(team.cardOf('b')).toMatchObject({ column: 'doing', problem: 'Drafted.', files: ['b.md'] })

  // Go on another goal takes its cards along, and its budget frees a run that is at its cap. So does the next Go.
  team.set({ autoApproveTasks: false })
  // Brings the spending to the whole budget of 15, so the run stands at its cap. Each phase
  // planned from here on adds 10: 25 after c, 35 after d. The run is then no longer held by its
  // cap, but it stays paused until the resume.
  team.spend('b', 15)
  team.add({ c: {} })
  await team.act({ type: 'autopilot_start', run: true })
  team.add({ d: {} })
  await team.act({ type: 'autopilot_start', run: true })
  office.takePlan(office.planner, planOf([{ c: { tag: 'needs-you' } }]))
  expect(run()).toMatchObject({ status: 'paused', pausedAtCap: false, budgetUsd: 25 })
  // The Go for d came while c was still being planned, so d is planned after it. The settle lets
  // that begin, and `office.planner`, read again below, is then the planner for d.
  await team.settle()
  office.takePlan(office.planner, planOf([{ d: {} }]))
  expect(run()).toMatchObject({ updating: false, budgetUsd: 35, newCards: [] })
  await team.act({ type: 'autopilot_resume' })
  await team.end('b')
  expect(team.working()).toEqual(['c'])
})

test('merges at the start keep what drafts and one-line cards say, and none is made that would wait on itself', async () => {
  const { office } = team
  team.put('thin', { description: 'The soup is cold' })
  office.fleshOutAsk = async () => draft('No heat.')
  const duplicates = [
    { keep: 'thin', drop: 'b', reason: 'Same pot.' },
    { keep: 'e', drop: 'c', reason: 'Same bowl.' },
  ]
  team.add({ b: {}, c: {}, d: {}, e: {} })
  await team.act({ type: 'autopilot_start' })
  // Each card after the first two waits for the one before it: c for b, d for c, e for d. If c
  // were merged into e, then e would wait for d and d for e, so that merge is left out. The one of
  // b into thin is made, and c's link to b moves to thin.
  const phases = [{ thin: {}, b: {}, c: { after: ['b'] }, d: { after: ['c'] }, e: { after: ['d'] } }]
  office.takePlan(office.planner, { ...planOf(phases), duplicates })
  await team.act({ type: 'autopilot_run' })
  expect(team.taskOf('thin').brief).toMatch(
    /No heat\.\n\nFrom “b”: Lacks b\.[^]*b stands[^]*The soup is cold/,
  )
  expect(team.cardOf('b')).toMatchObject({ column: 'done', mergedInto: 'thin' })
  expect(team.cardOf('c')).toMatchObject({ column: 'todo', blockedBy: ['thin'] })
  expect(run().checked).toEqual(['b'])
})

test('a split card’s parts take its place in the plan, and its share of the cost', async () => {
  // `covers` counts the lines of “Done when” from 1, while `after` counts the parts from 0. So
  // “three”, with covers [3] and after [0], takes the line “z” and waits for “one”.
  const child = (title: string, covers: readonly number[], after: readonly number[] = []) => ({
    title,
    problem: 'P',
    solution: 'S',
    files: [title === 'one' ? 'big.md' : `${title}.md`],
    covers,
    after,
  })
  const children = [child('one', [1]), child('two', [2]), child('three', [3], [0])]
  const others = [{ ...child('x', [1]), files: ['edited.md'] }, child('y', [2])]
  const splits = [
    { cardId: 'big', children },
    { cardId: 'edited', children: others },
  ]
  // One answer splits both cards, and both splits are kept with the plan; they are carried out at
  // its start.
  team.office.splitAsk = async () => JSON.stringify({ splits })
  const big = { doneWhen: '- x\n- y\n- z' }
  await team.plan([{ big, last: { after: ['big'] }, edited: { doneWhen: '- x\n- y', after: ['last'] } }])
  expect(run().splits).toHaveLength(2)
  // The parts of one that the person has changed since wouldn't know of that.
  await team.act(
    { type: 'card_save', card: { id: 'edited', solution: 'In blue.' } },
    { type: 'autopilot_run' },
  )
  const ids = team.cardOf('big').splitInto ?? []
  // A third of big's one dollar is 0.33 for a part. What waited for big now waits for its three
  // parts, and `edited` stays whole, since it was changed after its split was made.
  expect(run().plan).toMatchObject([
    { cardId: ids[0], estimateUsd: 0.33, startUsd: 0 },
    { cardId: ids[1] },
    { cardId: ids[2], after: [ids[0]] },
    { cardId: 'last', after: ids },
    { cardId: 'edited' },
  ])
  expect([run().newCards, run().sprints?.[0]?.cardIds, team.working()]).toEqual([
    [],
    [...ids, 'last', 'edited'],
    [ids[0]],
  ])
})

test('Go runs its goal’s steps alone, in the place of a plan with nothing left, and they go on when it can’t be planned', async () => {
  const { office } = team
  team.set({ autoApproveTasks: true, fillIdle: undefined })
  // Leaves a plan whose one card is deleted, so there is a draft in the way that has nothing left
  // to run.
  await team.plan([{ gone: {} }])
  await team.act({ type: 'card_delete', id: 'gone' })
  const goal = (id: string, createdAt: number): Sprint => ({
    id,
    goal: id,
    createdAt,
    status: 'planning',
    cardIds: [],
    burndown: [],
  })
  office.sprints = [goal('other', 1), goal('mine', 2)]
  const of = (sprintId: string, assignee: string) => ({ sprintId, assignee })
  // One card for each goal and one for none. Go takes the goal “mine” here, so the prompt may list
  // a, but neither b nor i.
  team.add({ a: of('mine', 'ada'), b: of('other', 'ben'), i: { assignee: 'cy' } })
  await team.act(...goActions(office.snapshot()))
  const planner = team.planners.at(-1)
  expect(planner?.prompt.match(/^- \w: \w/gm)).toEqual(['- a: a'])
  // Fails the planning. The status goes back to idle, and yet a is at work: the steps have their
  // agents already and can start without a plan.
  planner?.end()
  await team.settle()
  expect([team.status(), team.working()]).toEqual(['idle', ['a']])

  // Nor does a run take what was planned for a sprint that hasn't started.
  await team.act({ type: 'card_delete', id: 'i' })
  // Of what is on the board now, c is in the plan and b belongs to a goal that hasn't started. The
  // run takes c, and b remains as a step to come.
  team.add({ c: { assignee: 'cy' } })
  await team.act({ type: 'autopilot_start' })
  office.takePlan(office.planner, planOf([{ c: { agent: 'cy' } }]))
  await team.act({ type: 'autopilot_run' })
  expect([team.working(), planSteps(office.snapshot()).steps]).toMatchObject([['a', 'c'], [{ id: 'b' }]])
})

test('cards that the person splits or merges during a run keep their place in it', async () => {
  const big = { doneWhen: '- x\n- y', files: ['big.md'] }
  team.add({ other: { assignee: 'ben' } })
  await team.run([{ a: {}, big: { ...big, after: ['a'] }, last: { agent: 'ben', after: ['big', 'other'] } }])
  const part = { problem: 'P', solution: 'S', files: ['big.md'] }
  // Each part takes one line of big's “Done when”, so the two cover it between them. Both edit the
  // same file and so can't run side by side.
  const children = ['x', 'y'].map(title => ({ ...part, title, doneWhen: `- ${title}` }))
  await team.act(
    { type: 'cards_split', cardId: 'big', children },
    { type: 'cards_merge', cardIds: ['other', 'last'], draft: { ...part, title: 'Both', doneWhen: '- z' } },
  )
  const { splitInto = [] } = team.cardOf('big')
  // `other` was outside the run and takes the place of `last`, which waited for big and for
  // `other`. The first link now points to big's parts, and the second is gone, as it would have
  // `other` wait for itself.
  expect(team.cardOf('other').blockedBy).toEqual(splitInto)
  // The order matters: a part has to be at work before it can be ended, and each starts when the
  // one before it has landed.
  for (const id of ['a', ...splitInto]) await team.end(id)
  expect([team.working(), run().newCards]).toEqual([['other'], []])
})

test('no card starts by a split that was put off, and one that takes another’s place keeps its agent and its order', async () => {
  const big = { doneWhen: '- x\n- y', files: ['big.md'] }
  await team.run([
    { a: {}, big: { ...big, after: ['a'] }, next: { after: ['a'] }, last: { after: ['next'] } },
  ])
  team.add({ other: { assignee: 'ben', column: 'backlog' } })
  const part = { problem: 'P', solution: 'S', files: ['big.md'] }
  const children = ['x', 'y'].map(title => ({ ...part, title, doneWhen: `- ${title}` }))
  // big goes to the backlog before its split, so its parts must stay there too, even when a, which
  // it waited for, is done.
  await team.act(
    { type: 'card_move', id: 'big', column: 'backlog' },
    { type: 'cards_split', cardId: 'big', children },
    { type: 'card_save', card: { id: 'next', blockedBy: ['other'] } },
    { type: 'cards_merge', cardIds: ['other', 'last'], draft: { ...part, title: 'Both', doneWhen: '- z' } },
  )
  // `last` came after `next`, and `next` was just made to wait for `other`. If the merge handed
  // that wait to `other`, the two would hold each other up for ever, so `other` starts at once,
  // with its own agent.
  expect([team.working(), team.taskOf('other').agentId]).toEqual([['a', 'other'], 'ben'])
  await team.end('a')
  expect(team.working()).toEqual(['other'])
  await team.end('other')
  expect([team.working(), team.office.board.idsIn('backlog')]).toEqual([
    ['next'],
    team.cardOf('big').splitInto,
  ])
})

test('a card that a person had for a while still needs what the planner found', async () => {
  await team.plan([{ paid: { tag: 'needs-you' }, plain: {} }])
  // Both cards go to the person first and then to ben. Having been the person's leaves no mark on
  // `plain`, while `paid` keeps the need that the planner gave it.
  for (const assignee of ['me', 'ben'])
    for (const id of ['paid', 'plain']) await team.act({ type: 'card_save', card: { id, assignee } })
  expect(run().plan).toMatchObject([
    { tag: 'needs-you', agentId: 'ben' },
    { tag: 'auto', agentId: 'ben' },
  ])
})
