/** Cards that wait for others: how they come to, when they go on, and what happens when the others don't get done. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Task } from '../../../src/shared/tasks/tasks'
import { openTeam, type Team, teamOf } from '../../kit/team'

/**
 * Set anew before each test. The test that reopens the project also assigns it, so that its last
 * lines read the board as it was loaded again.
 */
let team: Team
beforeEach(async () => {
  team = await openTeam({ held: true })
})

/**
 * Names no waiting card, only Ada: the card is the one her running task belongs to, so `team.work`
 * has to come first. The blank reason ends up on the card as "Needs them first".
 */
const adaWaitsFor = (...ids: string[]) => team.office.waitFor(team.office.mustGet('ada'), ids, ' ')
/**
 * Writes the outcome straight into the task, so a test can have it fail or finish without playing
 * a turn.
 */
const end = (id: string, patch: Partial<Task>): void => team.office.updateTask(team.taskOf(id), patch)
/**
 * Polls, because a label may follow a change only after a moment. What has to hold at once is
 * checked with a plain `expect` instead.
 */
const labelIs = (label: string, id = 'c'): Promise<void> =>
  vi.waitFor(() => expect(team.cardOf(id).waiting?.label).toBe(label))

test('a wait that could never end is refused, and a turn parks its card only once', async () => {
  // Ada has no card in work yet, so there is nothing that could be parked.
  expect(adaWaitsFor('c').text).toMatch(/^wait_for is for a task on a card/)
  await team.work('c')
  team.put('done', { column: 'done' })
  team.put('rider', { column: 'doing', bundledWith: 'c' })
  team.put('next', { blockedBy: ['c'] })
  // Closes a chain: “later” waits on “next”, which waits on “c”. If “c” then waited on “later”,
  // none of the three could go on.
  team.put('later', { blockedBy: ['next'] })
  team.put('idle', { column: 'doing', assignee: 'ben' })
  expect(['none', 'c', 'done', 'rider', 'later', 'idle'].map(id => adaWaitsFor(id))).toEqual([
    { isError: true, text: 'No card none. Call board_list for the ids.' },
    { isError: true, text: "A card can't wait on itself." },
    { text: '“done” is already done. Carry on.' },
    { isError: true, text: expect.stringMatching(/^“rider” is part of this task: its brief/) },
    { isError: true, text: expect.stringMatching(/^“later” can't be done before “c”/) },
    { isError: true, text: expect.stringMatching(/^“idle” isn't running/) },
  ])
  // None of the six answers above may have parked the card, not even the one without an error.
  expect(team.taskOf('c').status).toBe('running')

  team.start('other', { assignee: 'ben' })
  team.put('third')
  // A task's id works as well as a card's. “done” needs no waiting, so of the two only “other” is
  // left in `on`.
  expect(adaWaitsFor(team.taskOf('other').id, 'done').text).toMatch(/^Parked “c”\. Waiting on Ben: other\./)
  // The card is already parked in this turn. Neither this second wait nor the question after it
  // may change what it waits on or why.
  adaWaitsFor('third')
  team.office.askUser(team.office.mustGet('ada'), 'Soup?')
  expect(team.cardOf('c').waiting).toMatchObject({
    on: ['other'],
    reason: 'Needs them first',
    kind: 'parked',
  })
  expect(team.office.mustGet('ada').pendingPark).toBeUndefined()
  expect(team.office.mustGet('ada').info.waiting).toEqual(['c'])
})

test('after a long wait a card goes on in a fresh session, which hears the brief again', async () => {
  await team.work('c')
  team.put('other')
  adaWaitsFor('other')
  const { waiting } = team.cardOf('c')
  // Moves the start of the wait back by an hour and one millisecond, so the card counts as long
  // parked without the test having to sit through it.
  team.office.saveCard({ id: 'c', waiting: waiting && { ...waiting, since: Date.now() - 3_600_001 } })
  // A deleted card holds nobody up: the wait ends as if the card had been done.
  team.office.deleteCard('other')
  await team.taskIs('c', 'queued')
  expect(team.taskOf('c').freshSession).toBe(true)
  expect(team.queueOf('ada')).toEqual([
    expect.stringMatching(
      /^What you were waiting for is done\.[^]*fresh session[^]*The brief:\n\nDo c\.(?:$|\n\n)/,
    ),
  ])
})

test('a document that several cards worked on reaches the one that waited for them once', async () => {
  const { office } = team
  await team.work('c')
  team.put('one')
  team.put('two')
  office.saveNote({ title: 'Handbook', body: 'Sixty pages.', kind: 'document', cardIds: ['one', 'two'] })
  adaWaitsFor('one', 'two')
  office.userMoveCard('one', 'done')
  office.userMoveCard('two', 'done')
  await team.taskIs('c', 'queued')
  const [prompt = ''] = team.queueOf('ada')
  // The note hangs on both cards, so its heading comes twice, but its text only under the first.
  // With the `g` flag the matches come in the order of the prompt, which shows where the text
  // stands.
  expect(prompt.match(/Sixty pages|### Note.*/g)).toEqual([
    '### Note: Handbook',
    'Sixty pages',
    '### Note: Handbook',
  ])
})

test('ready cards go on as there is room, the longest wait first', async () => {
  const { office } = team
  // Lists in the fixed order a, b, c, whatever started first. It tells only that a card no longer
  // waits, not that it runs.
  const started = (): string[] => ['a', 'b', 'c'].filter(id => team.taskOf(id).status !== 'waiting')
  team.set({ parallel: 'manual', maxParallel: 1 })
  await team.work('busy', { assignee: 'ben' })
  team.put('first')
  for (const id of ['b', 'c', 'a']) {
    team.start(id, { blockedBy: ['first'] })
    // Keeps the starts of the waits at least a millisecond apart. With equal times, “b” before “c”
    // before “a” would not be certain.
    await new Promise(resolve => setTimeout(resolve, 2))
  }
  office.userMoveCard('first', 'done')
  // Once `due` is empty, the ready cards have been looked at. Without this, the empty list below
  // could merely mean that nothing had happened yet.
  await vi.waitFor(() => expect(office.due.size).toBe(0))
  expect(started()).toEqual([])
  // A card that waits for an answer gives up its place. That makes room for one, and “b” has
  // waited longest, though “a” comes first by name.
  office.parkInput(team.taskOf('busy').id, { reason: 'asked', question: 'Soup?' })
  await vi.waitFor(() => expect(started()).toEqual(['b']))
  team.set({ maxParallel: 2 })
  await vi.waitFor(() => expect(started()).toEqual(['a', 'b', 'c']))
})

test('a card whose blocker stops says so once, and waits on when that runs again', async () => {
  team.start('first', { assignee: 'ben' })
  team.start('c', { blockedBy: ['first'] })
  end('first', { status: 'failed', result: 'Interrupted by something.' })
  await labelIs('Blocked: “first” stopped (interrupted)')
  // Nothing has changed since the last look, so this one must not add a second notice.
  team.office.checkWaiters()
  expect(team.notices()).toEqual(['Blocked: c'])
  team.office.act({ type: 'blocker_retry', cardId: 'first' })
  await labelIs('Waiting on Ben: first')
  expect(team.cardOf('c').waiting?.blocked).toBeUndefined()

  // A limit ends by itself.
  const limited = { reason: 'usage-limit', question: 'Paused until later' } as const
  team.office.saveCard({ id: 'first', needsInput: { ...limited, since: 1 } })
  team.office.checkWaiters()
  expect(team.cardOf('c').waiting?.blocked).toBeUndefined()

  // To the agent's own question, "Stop, unfinished" would be an answer like any other.
  team.office.parkInput(team.taskOf('first').id, { reason: 'asked', question: 'Soup?' })
  await labelIs('Blocked: “first” stopped (needs input)')
  // So would "Carry on", and the agent would go by it.
  team.office.act({ type: 'blocker_retry', cardId: 'first' })
  // The retry left the question standing, so it was not taken for an answer to it.
  expect(team.cardOf('first')).toMatchObject({ needsInput: { question: 'Soup?' } })
  // Closes the blocker as it is: it counts as done for “c”, and its note keeps on record that it
  // was unfinished.
  team.office.act({ type: 'blocker_done', cardId: 'first' })
  await team.taskIs('c', 'queued')
  expect(team.cardOf('first')).toMatchObject({ column: 'done', doneNote: 'Unfinished' })

  team.office.act({ type: 'task_retry', taskId: team.taskOf('first').id })
  expect(team.cardOf('first').column).toBe('doing')
})

test('a card that waits for one marked as blocked is blocked, until the mark is gone', async () => {
  team.put('first', { assignee: 'ben', blocked: 'Not signed in' })
  team.start('c', { blockedBy: ['first'] })
  await labelIs("Blocked: “first” isn't running")
  team.office.act({ type: 'card_save', card: { id: 'first', blocked: undefined } })
  // Looks at once, so that the next line can check without polling.
  team.office.checkWaiters()
  expect(team.cardOf('c').waiting?.blocked).toBeUndefined()
})

test('a card told to stop waiting goes on without the others, and hears why', async () => {
  await team.work('c')
  team.start('first', { assignee: 'ben' })
  adaWaitsFor('first')
  // Makes the loop after the wait has begun, when `waitFor` can no longer refuse it. It has to be
  // found by the check of those already waiting.
  team.office.saveCard({ id: 'first', blockedBy: ['c'] })
  team.office.checkWaiters()
  await labelIs("Blocked: “first” can't be done before it")
  team.office.act({ type: 'wait_stop', id: 'c' })
  expect(team.cardOf('c')).toMatchObject({ waiting: undefined, blockedBy: undefined })
  expect(team.queueOf('ada')).toEqual([
    expect.stringContaining("“first”, which can't be done before this card."),
  ])
  expect(team.office.state.inbox.get('lead')).toEqual(['The user told “c” to stop waiting on “first”.'])
})

test('a dismissed draft that is tried again gets one card, which its waiters then wait for', async () => {
  const { office } = team
  const draft = office.createTask({ agentId: 'ben', title: 'Prices', brief: 'Find them.' })
  // A draft has no card yet, so the wait names its task's id. It has to hold on when the draft
  // becomes a card.
  team.start('c', { blockedBy: [draft.id] })
  office.decideTask({ taskId: draft.id, approve: false })
  await labelIs('Blocked: “Prices” stopped (declined)')
  office.act({ type: 'blocker_retry', cardId: draft.id })
  // A second retry of the same draft must find the card that the first one made, or the list below
  // would have three entries.
  office.act({ type: 'task_retry', taskId: draft.id })
  expect(office.board.list).toMatchObject([
    { id: 'c' },
    { title: 'Prices', column: 'doing', assignee: 'ben' },
  ])
  await labelIs('Waiting on Ben: Prices')
  expect(team.taskOf('c').status).toBe('waiting')
})

test('“Blocked by” from outside makes no loop, and starts nothing that has ended or waits for the person', async () => {
  const { office } = team
  team.put('a', { blockedBy: ['b'] })
  team.put('b', { blockedBy: ['c'] })
  team.put('c')
  expect(office.waitCard('c', ['a'], '')).toMatch(/“a” already waits on “c” \(through other cards\)\. Remove/)
  expect(office.waitCard('c', ['b'], '')).toMatch(/“b” already waits on “c”\. Remove/)

  const ends: Record<string, Partial<Task>> = {
    done: { status: 'done' },
    input: { status: 'input' },
    stopped: { status: 'failed', endedBy: 'person', result: 'Stopped.' },
    broke: { status: 'failed', result: 'Error: odd.' },
  }
  // `waitCard` gives a text when it refuses and undefined when it agrees. All four cards take the
  // new blocker, but only the task that broke by itself goes back to waiting; the one a person
  // stopped stays failed.
  const after = Object.entries(ends).map(([id, patch]) => {
    team.start(id)
    end(id, patch)
    expect(office.waitCard(id, ['c'], '')).toBeUndefined()
    expect(team.cardOf(id).blockedBy).toEqual(['c'])
    return team.taskOf(id).status
  })
  expect(after).toEqual(['done', 'input', 'failed', 'waiting'])

  team.start('unstarted', { blockedBy: ['a'] })
  // Adds to the blockers that are there: “a” stays, and “c” comes after it. Each has to be taken
  // away before the card is queued.
  office.waitCard('unstarted', ['c'], '')
  expect(team.cardOf('unstarted')).toMatchObject({
    column: 'todo',
    waiting: { on: ['a', 'c'], kind: 'after' },
  })
  office.unblockCard('unstarted', ['a'])
  await labelIs('Waiting on c', 'unstarted')
  office.unblockCard('unstarted', ['c'])
  await team.taskIs('unstarted', 'queued')
})

test('a card that needs a file of another running one waits for that at the end of its turn', async () => {
  const { office } = team
  const claim = (...paths: string[]): string => office.claimFilesFor(office.mustGet('ada'), paths).text
  await team.work('prices', { assignee: 'ben', files: ['data/prices.csv'] })
  await team.work('c', { files: ['menu.md'] })
  expect(claim('logo.svg')).toBe('Claimed logo.svg. Carry on.')
  // Claims path by path: the free file is Ada's even though the other one is taken, and only the
  // free one gets into `claims`.
  expect(claim('a.md', 'data/prices.csv')).toMatch(
    /^Claimed a\.md\. data\/prices\.csv is being edited by “prices”\./,
  )
  // The refused claim by itself doesn't park the card. This call does, at the end of the turn, and
  // the label shortens data/prices.csv to its file name.
  expect(office.claimPark(team.taskOf('c').id)).toBe(true)
  expect(team.cardOf('c')).toMatchObject({
    claims: ['logo.svg', 'a.md'],
    waiting: { on: ['prices'], label: 'Waiting for prices.csv, which “prices” is editing' },
  })
})

test('cards that older versions made for drafts are drafts again, unless somebody touched them', async () => {
  const { office } = team
  const [first, second] = ['a', 'b', 'touched'].map(id => {
    const task = office.createTask({ agentId: 'ada', title: id, brief: id })
    // “a” and “b” were last changed in the moment they were made, which marks them as untouched.
    // Five seconds later counts as somebody's change.
    const updatedAt = task.createdAt + (id === 'touched' ? 5000 : 0)
    const blockedBy = id === 'a' ? undefined : ['a', 'b'].filter(other => other !== id)
    team.put(id, { taskId: task.id, createdBy: 'lead', createdAt: task.createdAt, updatedAt, blockedBy })
    return task.id
  })
  office.saveBoard()
  team = teamOf(await team.reopen())
  // Only the touched card is left. Its blockers were the cards “a” and “b” and are now the ids of
  // their tasks, so it still waits for the same work.
  expect(team.office.board.list).toMatchObject([{ id: 'touched', blockedBy: [first, second] }])
})

test('a card that is dragged away while its turn ends doesn’t go on with the next one', async () => {
  const { office } = team
  await team.work('c')
  // Has the turn count as still going on, so that the wait is stopped and the card moved before it
  // has ended.
  office.markInFlight('ada', { prompt: '', source: 'task', taskId: team.taskOf('c').id })
  team.put('other')
  adaWaitsFor('other')
  office.stopWaiting('c')
  office.userMoveCard('c', 'backlog')
  expect(team.queueOf('ada')).toEqual([])
  expect(team.taskOf('c').status).toBe('failed')
})
