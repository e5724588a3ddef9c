/** The board's Start, and who may start a card for the person. */
import { beforeEach, expect, test, vi } from 'vitest'
import { failure, hold, scriptedModel, tool } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { openTeam, type Team, teamOf } from '../../kit/team'

/**
 * With these three texts a card has a full brief and Start goes ahead. A card without them gets a
 * draft to review first, so tests choose the path by spreading this or leaving it out.
 */
const BRIEF = { problem: 'No menu.', solution: 'Write one.', doneWhen: 'It is up.' }
const DRAFT = { ...BRIEF, files: ['menu.md'], scope: 'project' }

let team: Team
beforeEach(async () => {
  // Held turns stay in the queue, so the tests can look at statuses and queues before an agent
  // acts. The AGENTS.md text is there to be found in the drafting request.
  team = await openTeam({ held: true, files: { 'AGENTS.md': 'We cook vegan.' } })
})

/**
 * Goes through the same call as the button. With force, the card doesn't wait for those it comes
 * after.
 */
const press = (id = 'c', force = false) => team.office.startCardFromBoard(id, force)

test('Start says why a card doesn’t start', async () => {
  const { office } = team
  team.put('mine', { ...BRIEF, assignee: 'me' })
  for (const id of ['queued', 'parked', 'finished']) team.start(id)
  office.parkInput(team.taskOf('parked').id, { reason: 'asked', question: 'Soup?' })
  office.updateTask(team.taskOf('finished'), { status: 'done' })
  // A task for an agent who isn't on the team, as a card has it after that agent left.
  team.put('left', { taskId: office.createTask({ agentId: 'gone', title: 'Left', brief: '' }).id })
  team.put('bad', { ...BRIEF, assignee: 'ada' })
  // Six bad runs reach the point where a start is refused. The refusal shows the person why, and
  // their next press goes through.
  for (let run = 0; run < 6; run++) office.noteBadRun('bad', `run ${run}`)
  const outcomes = await Promise.all(
    ['none', 'mine', 'queued', 'parked', 'finished', 'left', 'bad'].map(id => press(id)),
  )
  // A press without an error turns into false here, so a card that started by mistake shows up in
  // its own place in the list.
  expect(outcomes.map(outcome => 'error' in outcome && outcome.error)).toEqual([
    'No such card.',
    "It's a person's card; agents don't start it.",
    "It's already started.",
    "It's already started.",
    "It's finished. Send it back with a note to run it again.",
    "The agent this draft was for isn't on the team any more. Pick one on the card.",
    expect.stringMatching(/^Its run failed 6 times/),
  ])
  // The person's next press clears that.
  expect(await press('bad')).toEqual({ started: true })
})

test('a card waits for those it comes after unless it is started anyway, and runs with whom it names by then', async () => {
  team.put('first')
  team.put('c', { ...BRIEF, assignee: 'ada', blockedBy: ['first'] })
  await press()
  expect(team.taskOf('c').status).toBe('waiting')
  // The assignee changes while the task is still waiting. The forced start must go by the card as
  // it is now, and put the turn in Ben's queue.
  team.office.saveCard({ id: 'c', assignee: 'ben' })
  await press('c', true)
  await vi.waitFor(() => expect(team.queueOf('ben')).toHaveLength(1))
  // Even a queued turn follows the card: it leaves Ben's queue and turns up in Ada's.
  team.office.saveCard({ id: 'c', assignee: 'ada' })
  await vi.waitFor(() => expect(team.queueOf('ada')).toHaveLength(1))
  expect(team.queueOf('ben')).toEqual([])
})

test('a thin card gets one drafted brief, and starts when the person accepts it', async () => {
  const model = await scriptedModel()
  // The first reply lacks solution and doneWhen, which brings one more request that names the
  // empty fields. The second reply is complete.
  model.replies('Sure! {"problem": "No menu."}')
  model.replies(`Here: ${JSON.stringify(DRAFT)}`)
  team.put('c', { description: 'A menu?', assignee: 'ada' })
  const outcome = { needsReview: true, draft: DRAFT }
  // Two presses at once share one drafting. There are two requests in all, the first and its
  // correction, where separate drafting would have needed more.
  expect(await Promise.all([press(), press()])).toEqual([outcome, outcome])
  expect(model.requests.map(({ text }) => text)).toEqual([
    expect.stringMatching(/Card text: A menu\?[^]*- ada: Ada, Writer[^]*We cook vegan\./),
    expect.stringContaining("couldn't be used: solution, doneWhen were empty."),
  ])
  // A draft alone creates no task. Accepting it does, and the person's own words are kept as
  // originalNote and quoted in the brief.
  expect(team.cardOf('c').taskId).toBeUndefined()
  expect(await team.office.acceptDraft('c')).toEqual({ started: true })
  expect(team.cardOf('c')).toMatchObject({ ...DRAFT, originalNote: 'A menu?', draftBrief: undefined })
  expect(team.taskOf('c').brief).toContain('## Context\n\nFrom the card: A menu?')
})

test('a card that is started anyway still is once its brief and its agent are found', async () => {
  const { office } = team
  // Answers the drafting request directly, so no scripted model is needed.
  office.fleshOutAsk = async () => JSON.stringify(DRAFT)
  team.put('first')
  // “first” is never finished, so both cards would wait if the wish to start anyway got lost. “c”
  // has to carry it past the review, and “free” past the review and the choice of an agent.
  for (const id of ['c', 'free'])
    team.put(id, { blockedBy: ['first'], assignee: id === 'c' ? 'ada' : undefined })
  for (const id of ['c', 'free']) {
    expect(await press(id, true)).toMatchObject({ needsReview: true })
    await office.acceptDraft(id)
  }
  office.assignCard('free', 'ben')
  for (const id of ['c', 'free']) {
    expect(team.taskOf(id).status).toBe('queued')
    // The wish is spent with the start it was meant for, so it doesn't stay behind on the card.
    expect(team.cardOf(id).startAnyway).toBeUndefined()
  }
})

test('a draft that fails, or comes for a card that is gone, leaves the board alone', async () => {
  const model = await scriptedModel()
  model.replies(failure(400))
  team.put('c')
  await expect(press()).rejects.toThrow(/^The request failed/)
  // Deletes the card while its draft is being written. The late draft must not save the card back,
  // which the empty board below confirms.
  team.office.fleshOutAsk = async () => {
    team.office.deleteCard('c')
    return JSON.stringify(DRAFT)
  }
  await expect(press()).rejects.toThrow('No such card.')
  expect(team.office.board.size).toBe(0)
})

// Both rows drag the card into Doing while the draft is under way. With Ada on it the card starts,
// so the draft is dropped. With nobody on it the drag can't start a run, and the draft stays for
// review.
test.each([
  ['is offered no more once its card was started as it is', 'ada', { started: true }, undefined],
  ['still waits for the person where nobody is on the card', undefined, { needsReview: true }, DRAFT],
])('a draft %s', async (_, assignee, outcome, draftBrief) => {
  const { office } = team
  team.put('c', { assignee })
  office.fleshOutAsk = async () => {
    office.userMoveCard('c', 'doing')
    return JSON.stringify(DRAFT)
  }
  expect(await press()).toMatchObject(outcome)
  expect(team.cardOf('c').draftBrief).toEqual(draftBrief)
})

test('a draft that was there before its card was started as it is replaces no brief', async () => {
  const { office } = team
  team.put('c', { assignee: 'ada', draftBrief: DRAFT })
  office.userMoveCard('c', 'doing')
  const card = team.cardOf('c')
  expect(await office.acceptDraft('c')).toEqual({ error: "It's already started." })
  // Compares identity, not content: a refused draft must not even replace the card with an equal
  // copy.
  expect(team.cardOf('c')).toBe(card)
})

test('the lead picks someone for a card with nobody on it, and may do so after asking first', async () => {
  const model = await scriptedModel()
  const { office } = team
  model.on(() => true, 'Fine.')
  // The lead answers with a question and calls no tool, so its turn ends with nobody assigned.
  model.on(/\[Assign\] .* card c /, 'Ada or Ben?')
  // The person's chat message says just "Ben, please.". This pattern matches only if the card and
  // the lead's question are sent along with it, so the lead can tell what the answer is about.
  model.on(
    /card c “c”[^]*“Ada or Ben\?”[^]*Ben, please/,
    tool('mcp__office__assign_card', { cardId: 'c', agentId: 'ben' }),
  )
  office.holdTurns(false)
  office.act({ type: 'send', agentId: 'lead', text: 'Good morning.' })
  await team.idle()
  // Holding turns again keeps the request in the queue, where the second press can be seen to add
  // none.
  office.holdTurns(true)
  team.put('c', BRIEF)
  expect([await press(), await press()]).toEqual([{ assigning: true }, { assigning: true }])
  expect(team.queueOf('lead')).toHaveLength(1)
  office.holdTurns(false)
  // The mark goes away when the lead's turn ends, even without a pick. The card then quotes what
  // the lead said.
  await vi.waitFor(() => expect(team.cardOf('c').assigning).toBeUndefined())
  expect(team.cardOf('c').unassigned).toBe('Nobody was assigned. The lead said: “Ada or Ben?”')
  office.act({ type: 'send', agentId: 'lead', text: 'Ben, please.' })
  await vi.waitFor(() => expect(office.taskById(team.cardOf('c').taskId)?.status).toBe('done'))
  expect(team.taskOf('c').agentId).toBe('ben')
  expect(team.cardOf('c').unassigned).toBeUndefined()
  await team.idle()

  // The lead is stopped in the middle of picking. The card must not stay on the list of those to
  // ask about, or the stop would be followed by the same question.
  const picking = hold()
  model.on(/\[Assign\] .* card e /, picking)
  team.put('e', BRIEF)
  await press('e')
  await picking.reached
  office.act({ type: 'stop', agentId: 'lead' })
  await team.idle()
  expect(office.state.toAssign).toEqual([])

  // When the request itself fails, the card gives that reason in place of the lead's words.
  model.on(/\[Assign\] .* card d /, failure(400, 'Your credit balance is too low'))
  team.put('d', BRIEF)
  await press('d')
  await vi.waitFor(() => expect(team.cardOf('d').unassigned).toMatch(/^Nobody was assigned: .*credit/i))
  await team.idle()
})

test.each([
  ['the person', { assignee: 'ben' }, 'Nobody has to be picked for “c” any more: Ben does it.'],
  ['a teammate', { assignee: 'person:Ana' }, 'Nobody has to be picked for “c” any more: Ana does it.'],
  [
    'a teammate, for a hire of theirs',
    { assignee: 'mia@1000' },
    "Nobody has to be picked for “c” any more: a teammate's agent does it.",
  ],
  [
    'a teammate who starts it',
    { assignee: 'ada', column: 'doing', taskId: 'hers' },
    "Nobody has to be picked for “c” any more: it runs on a teammate's computer.",
  ],
  ['a teammate who puts it off', { column: 'backlog' }, 'Nobody has to be picked for “c” any more.'],
] as const)(
  'what %s says of a card counts while the lead is asked who does it',
  async (who, change, said) => {
    // Replaces the team from the setup, as changes from teammates need a shared board.
    team = await openTeam({ held: true, isShared: () => true })
    const { office } = team
    team.put('c', { ...BRIEF, assignee: 'mia@2000' })
    // The card names an agent, but not one who can take it here, so Start asks the lead as if
    // nobody were on it.
    expect(await press()).toEqual({ assigning: true })
    expect(team.queueOf('lead')).toHaveLength(1)
    // The person's change goes in as an action, the others as a remote copy of the card. That copy
    // is dated one millisecond ahead so that it is newer than the local one.
    if (who === 'the person') office.act({ type: 'card_save', card: { id: 'c', ...change } })
    else office.applyRemote({ cards: [{ ...team.cardOf('c'), ...change, updatedAt: Date.now() + 1 }] })
    await vi.waitFor(() => expect(team.queueOf('lead')).toEqual([]))
    expect(team.cardOf('c').assigning).toBeUndefined()
    expect(team.notesOf('lead')).toContain(said)
    // A pick by the lead that comes too late is refused, and the change of the person or teammate
    // stays on the card.
    expect(office.assignCard('c', 'ada').isError).toBe(true)
    expect(team.cardOf('c')).toMatchObject(change)
    // Only Ben is an agent here, so just that row queues a turn. The others must leave no task on
    // this computer.
    if (who === 'the person') await vi.waitFor(() => expect(team.queueOf('ben')).toHaveLength(1))
    else expect(office.state.tasks.list).toEqual([])
  },
)

test('a lead that is being asked who does a card is stopped once the person has picked someone', async () => {
  const model = await scriptedModel()
  const { office } = team
  const thinks = hold()
  model.on(() => true, 'Fine.')
  // The lead is held before its tool call, so its pick of Ada would come after the person has
  // chosen Ben.
  model.on(/\[Assign\]/, thinks, tool('mcp__office__assign_card', { cardId: 'c', agentId: 'ada' }))
  team.put('c', BRIEF)
  await press()
  office.holdTurns(false)
  // The lead's request has to be out before the card is saved, or there would be only a queued
  // request to withdraw and no turn to stop.
  await vi.waitFor(() => expect(model.requests).toHaveLength(1))
  office.act({ type: 'card_save', card: { id: 'c', assignee: 'ben' } })
  await vi.waitFor(() => expect(team.taskOf('c').status).toBe('done'))
  thinks.release()
  await team.idle()
  expect(team.taskOf('c').agentId).toBe('ben')
  // Ben's report tells the lead once more of what it read before.
  const asked = model.requests.filter(({ text }) => /\[Assign\](?![^]*\[Task update\])/.test(text))
  // The lookahead skips an [Assign] that is followed by [Task update]. "[Assign] x" counts,
  // "[Assign] x [Task update] y" doesn't, so the lead's later turn on Ben's report isn't taken for
  // a second asking.
  expect(asked).toHaveLength(1)
  expect(team.notesOf('lead')).toEqual([
    'Picking a teammate for “c”.',
    'Nobody has to be picked for “c” any more: Ben does it.',
  ])
})

test('a lead that is alone does a card with nobody on it itself, and isn’t asked first who should', async () => {
  team = teamOf(await openOffice(await temporaryProject()))
  team.office.held = true
  // Carries the note of an earlier attempt, which must be gone once the lead takes the card.
  team.put('c', { ...BRIEF, unassigned: 'Nobody was assigned.' })
  expect(await press()).toEqual({ started: true })
  await vi.waitFor(() => expect(team.queueOf('lead')).toEqual([expect.stringContaining('New task')]))
  expect(team.cardOf('c')).toMatchObject({ assignee: 'lead', unassigned: undefined })
})

test('the lead starts nothing that the person didn’t, or has stopped since', async () => {
  const assign = (id: string, agentId = 'ada'): string => team.office.assignCard(id, agentId).text
  const refused = /hasn't started .* propose_task/
  for (const id of ['c', 'put off', 'unasked']) team.put(id, BRIEF)
  // Both presses ask the lead, whose turns are held, so neither card has an agent when “put off”
  // is moved away.
  await Promise.all([press(), press('put off')])
  team.office.userMoveCard('put off', 'backlog')
  team.office.saveBoard()
  team = teamOf(await team.reopen())
  // The reopened office doesn't take over the hold, so it is set again before anything is
  // assigned.
  team.office.held = true
  expect(team.cardOf('c').assigning).toBeUndefined()
  expect(team.cardOf('c').unassigned).toMatch(/^Nobody was assigned: the app closed/)
  expect(assign('unasked')).toMatch(refused)
  expect(assign('put off')).toMatch(refused)
  expect(assign('c', 'lead')).toMatch(/^No teammate "lead"/)
  // The press from before the restart still counts, though the request to the lead was lost with
  // it. “unasked” was never pressed, and the move to Backlog took back the press on “put off”.
  expect(assign('c')).toBe('Started: Ada is on it.')
  team.office.userMoveCard('c', 'todo')
  expect(assign('c')).toMatch(/^The user stopped “c”/)
  // Approving tasks automatically lets the lead start “unasked”, but it doesn't outweigh the
  // person's stop of “c”.
  team.set({ autoApproveTasks: true })
  expect(assign('c')).toMatch(/^The user stopped “c”/)
  expect(assign('unasked')).toBe('Started: Ada is on it.')
})

test('a drop closes a failed run only in another column, and a refused start puts the card back', () => {
  const { office } = team
  team.start('c')
  office.updateTask(team.taskOf('c'), { status: 'failed', result: 'Odd.' })
  // The card is in To do already, so this drop changes nothing and the failed run stays open.
  office.userMoveCard('c', 'todo')
  expect(team.taskOf('c').status).toBe('failed')
  for (let run = 0; run < 6; run++) office.noteBadRun('c', `run ${run}`)
  office.userMoveCard('c', 'doing')
  // This drag is the first start after the sixth bad run, so it is the one refused. The card goes
  // back where it was, and the message takes its last error from the task's result.
  expect(team.cardOf('c')).toMatchObject({
    column: 'todo',
    blocked: expect.stringContaining('Last error: Odd.'),
  })
})
