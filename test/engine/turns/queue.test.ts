/*
 * Drives an agent's queue through the office's own methods and checks what runs, in which order,
 * and what is left after a stop, a budget, a used-up plan or a restart. Most tests replace the
 * step that would ask a model, so a turn ends at once and its prompt is recorded. `office.held`
 * keeps turns from starting, which lets a test look at a queue or change it, and
 * `holdTurns(false)` lets them go. After a reopen, `held` has to be set at once, before what was
 * restored can run.
 */
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { liveFile } from '../../../src/main/files/store'
import type { LiveAgent, QueueItem, TurnResult } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import { RESUME_PROMPT } from '../../../src/shared/chat/turnNotes'
import type { Task } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { scriptedModel } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/**
 * `ran` is the very array that the replaced `runWithContext` pushes to, so it keeps filling after
 * `open` has returned. It is read-only just for the tests.
 */
type Opened = { readonly office: Office; readonly agent: LiveAgent; readonly ran: readonly string[] }

/** An office whose agent is done at once with whatever it gets; `ran` leaves out the news of its own tasks. */
async function open(): Promise<Opened> {
  await scriptedModel() // Without a connection no turn starts.
  const { office } = await openOffice(await temporaryProject())
  const ran: string[] = []
  // Replaced on this one office, so queueing, preparation and the end of a turn still run as they
  // are, and just the answer is made up.
  office.runWithContext = async (_agent, { prompt, source }): Promise<TurnResult> => {
    if (source !== 'update') ran.push(prompt)
    return { ok: true, text: 'Done.' }
  }
  return { office, agent: office.mustGet('lead'), ran }
}

/**
 * Tells that no turn runs, not that the queue is empty: with `office.held` set it passes while
 * items still wait.
 */
const idle = ({ agent }: Opened): Promise<void> => vi.waitFor(() => expect(agent.running).toBe(false))

/**
 * Stores the task and gives back its item, but doesn't queue it, so the caller can change the item
 * or choose where it goes. The id is also the prompt, which is why `ran` reads as a list of ids.
 * `patch` comes last and can override any field, the status included.
 */
const addTask = ({ office }: Opened, id: string, patch: Partial<Task> = {}): QueueItem => {
  const task = { id, agentId: 'lead', title: id, brief: '', createdAt: 1, updatedAt: 1 } as const
  office.state.tasks.put({ ...task, status: 'queued', ...patch })
  return { prompt: id, source: 'task', taskId: id }
}

test('tasks run in order, and each knows its place until then', async () => {
  const opened = await open()
  const { office, agent, ran } = opened
  office.held = true
  for (const id of ['a', 'b', 'c']) office.enqueue(agent, addTask(opened, id))
  // A second item for a task that is already queued. It gets no place of its own: “a” stays first
  // in the list below, and “c” is third.
  office.enqueue(agent, { prompt: 'a again', source: 'task', taskId: 'a' })
  const places = (): readonly unknown[] =>
    office.state.tasks.list.map(({ status, queuePos }) => [status, queuePos])
  expect(places()).toEqual([
    ['queued', 1],
    ['queued', 2],
    ['queued', 3],
  ])
  await idle(opened)
  office.holdTurns(false)
  await idle(opened)
  // The second turn of a task that is done has nothing left to do.
  expect(ran).toEqual(['a', 'b', 'c'])
  // A task that is done has no place in the queue any more, so `queuePos` is gone and not left at
  // its last number.
  expect(places()).toEqual(['a', 'b', 'c'].map(() => ['done', undefined]))
})

test('a task that waited for a plan says so no more once another is put before it', async () => {
  const opened = await open()
  const { office, agent } = opened
  office.held = true
  office.enqueue(agent, addTask(opened, 'a', { waitsFor: 'Claude is used up: waits until 10:00' }))
  expect(office.taskById('a')?.waitsFor).toBeDefined()
  // “b” goes in ahead, so “a” moves from place 1 to 2. What now holds “a” up is “b”, and the old
  // reason is cleared with the move.
  office.enqueueNext(agent, addTask(opened, 'b'))
  expect(office.taskById('a')).toMatchObject({ queuePos: 2, waitsFor: undefined })
})

test('what the person said and what a lead has to hear outlast a restart', async () => {
  await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  const { office } = opened
  const lead = office.mustGet('lead')
  office.held = true
  // The four items differ in what becomes of them: the update ends up in the lead's inbox, the
  // plain message is queued again, and the ones with a `driver` or `quiet` are not in the restored
  // queue.
  office.enqueue(lead, { prompt: 'The menu is done.', source: 'update' })
  office.enqueue(lead, { prompt: 'Make it 49 dollars', source: 'user' })
  office.enqueue(lead, { prompt: 'Hello from Ann', source: 'user', driver: 'ann' })
  office.enqueue(lead, { prompt: 'Suggest somebody', source: 'system', quiet: true })
  const again = await opened.reopen()
  again.office.held = true
  // Restoring takes a moment, hence the wait. `toMatchObject` also compares the length of an
  // array, so the one entry shows that nothing else came back.
  await vi.waitFor(() =>
    expect(again.office.mustGet('lead').queue).toMatchObject([{ prompt: 'Make it 49 dollars' }]),
  )
  expect(again.office.state.inbox.get('lead')).toEqual(['The menu is done.'])
})

test('what the person writes to a busy agent is kept in the same step, for a kill leaves no time', async () => {
  const { office, agent } = await open()
  // Reads the live file from disk and not the office's memory, since the disk is what a killed
  // process leaves behind.
  const waiting = (): unknown => JSON.parse(readFileSync(liveFile(office.stateFile), 'utf8')).waiting
  office.held = true
  // Marks the agent as busy by hand, so the message has to wait in the queue and no turn takes it.
  agent.running = true
  office.sendUserMessage('lead', 'Make it 49 dollars')
  // There is deliberately no wait before this check. A save that came even slightly later would
  // fail it.
  expect(waiting()).toMatchObject([{ agentId: 'lead', item: { prompt: 'Make it 49 dollars' } }])
})

test('what the person said just before a quit is said again, until the agent has heard it', async () => {
  await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  const lead = opened.office.mustGet('lead')
  // A promise that never settles keeps the turn in its preparation: the agent counts as working,
  // but the message hasn't reached it.
  opened.office.ensureAreaNote = () => new Promise(() => undefined)
  opened.office.enqueue(lead, { prompt: 'Make it 49 dollars', source: 'user' })
  await vi.waitFor(() => expect(lead.info.status).toBe('working'))
  const again = await opened.reopen()
  again.office.held = true
  await vi.waitFor(() =>
    expect(again.office.mustGet('lead').queue).toMatchObject([{ prompt: 'Make it 49 dollars' }]),
  )
  // The message waits in the queue again, so it must not also stand in the chat, or the person
  // would see it twice once it runs.
  expect(again.office.chatOf('lead').list).toEqual([])

  // The restored message is taken out, and the next two calls set up the other case by hand: a
  // message in flight that the agent has already heard. After the restart it gets `RESUME_PROMPT`
  // in place of the same words again.
  again.office.mustGet('lead').queue = []
  again.office.markInFlight('lead', { prompt: 'Make it 59', source: 'user', replyTo: 'general' })
  again.office.markHeard('lead')
  const { office } = await again.reopen()
  office.held = true
  // Whoever asked in the team's chat still gets the reply.
  await vi.waitFor(() =>
    expect(office.mustGet('lead').queue).toMatchObject([{ prompt: RESUME_PROMPT, replyTo: 'general' }]),
  )
})

test('a task that carries on hears its brief where its session doesn’t know it', async () => {
  await scriptedModel()
  const { office } = await openOffice(await temporaryProject())
  const agent = office.mustGet('lead')
  const prompts: unknown[] = []
  // Replaces a later step than `open` does, so the code that puts the prompt together still runs.
  // Turns from other sources are left out of the list.
  office.runTurn = async (_agent, prompt, { source }): Promise<TurnResult> => {
    if (source === 'task') prompts.push(prompt)
    return { ok: true, text: '' }
  }
  // Passes the prompt through as it is, so the comparison below sees just what the task itself
  // adds.
  office.withContext = (_agent, { prompt }) => prompt
  const task: Task = {
    id: 't',
    agentId: 'lead',
    title: 'Menu',
    brief: 'Write the menu.',
    status: 'queued',
    createdAt: 1,
    updatedAt: 1,
  }
  const item: QueueItem = { prompt: 'Carry on with “Menu”.', source: 'task', taskId: 't' }
  // Sets up the task and the session anew for each case. Without a `sessionId` the agent's old one
  // is overwritten with undefined. `runItem` is called directly, so the queue has no part in this.
  const run = async (patch: Partial<Task>, sessionId?: string): Promise<void> => {
    office.state.tasks.put({ ...task, ...patch })
    agent.info = { ...agent.info, sessionId }
    await office.runItem(agent, item)
  }
  // A budget held it back before its first turn, in a chat that goes on; then it goes on itself; then the chat is new.
  await run({}, 'chat')
  // The task has used turns and the session is still there, so it knows the brief and the short
  // prompt is enough. In the case before, the session existed but the task had no turns in it.
  await run({ turnsUsed: 3 }, 'chat')
  // Three turns are used, but without a session nobody remembers them, so the brief is told in
  // full again.
  await run({ turnsUsed: 3 })
  const whole = 'New task from the lead: Menu\n\nWrite the menu.\n\nCarry on with “Menu”.'
  expect(prompts).toEqual([whole, 'Carry on with “Menu”.', whole])
})

test('what a task was to hear when a budget stopped it comes with its next turn', async () => {
  const opened = await open()
  const { office, agent, ran } = opened
  office.held = true
  // The card is tied to the task by `taskId`, so the answer to card “c” below brings task “a”
  // back.
  office.board.put(card('c', { taskId: 'a' }))
  const item = addTask(opened, 'a', { brief: 'Write the menu.' })
  // Two items for the same task: its start, and what it was to hear afterwards. Both are still
  // queued when the budget stops them.
  for (const prompt of ['New task: Write the menu.', 'The checks fail.'])
    office.enqueue(agent, { ...item, prompt })
  await idle(opened)
  // The predicate accepts everything, so the queue is emptied. The prompts have to survive on the
  // task, as the items are gone.
  office.parkQueued(() => true, 'Paused: no money.')
  expect(agent.queue).toEqual([])
  office.answerCard('c', 'Carry on')
  await idle(opened)
  office.holdTurns(false)
  // One turn carries both: first what was left unheard, then the person's answer after a blank
  // line.
  await vi.waitFor(() => expect(ran).toEqual([expect.stringMatching(/^The checks fail\.\n\nThe user asks/)]))
  // Once told, it is removed from the task; if it stayed, later turns would hear it again.
  expect(office.taskById('a')?.unheard).toBeUndefined()
})

test('a task that gets nowhere stops with its question, but hears an answer first', async () => {
  const opened = await open()
  const { office, agent, ran } = opened
  office.settings = { ...office.settings, escalation: { enabled: false, top: 'opus-medium' } }
  // Gives the same verdict for each task, so “a” and “b” differ just in `answersCard`. That is why
  // “a” may still run to hear its answer, while “b” stops before its turn.
  office.runaway = () => ({ reason: 'loop', question: 'Carry on?' })
  office.board.put(card('c', { taskId: 'b' }))
  office.enqueue(agent, { ...addTask(opened, 'a'), answersCard: 'card' })
  office.enqueue(agent, addTask(opened, 'b'))
  await idle(opened)
  expect(ran).toEqual(['a'])
  expect(office.state.tasks.list).toMatchObject([{ status: 'done' }, { status: 'input' }])
  expect(office.board.get('c')?.needsInput).toMatchObject({ reason: 'loop', question: 'Carry on?' })
})

test('a turn that another plan takes over is told of once, with its reply', async () => {
  const opened = await open()
  const { office, agent } = opened
  const item: QueueItem = { prompt: 'Check it', source: 'task', reviewCardId: 'c', fresh: true }
  const done = vi.fn()
  // The callback is registered under the item object itself, so it must be this same object that
  // is queued below.
  office.turnDone.set(item, done)
  office.finishReview = vi.fn()
  // `unshift` returns the new length, which is at least 1, so this puts the item back in front and
  // reports that another plan takes it.
  office.retryElsewhere = (_agent, again) => agent.queue.unshift(again) > 0
  const answer = office.runWithContext.bind(office)
  // The first call refuses and the second answers. The working version has to be put back before
  // the throw, or the retry would be refused as well.
  office.runWithContext = async () => {
    agent.refusedPlan = 'codex'
    office.runWithContext = answer
    throw new Error("ChatGPT couldn't take this job on your plan.")
  }
  office.enqueue(agent, item)
  await idle(opened)
  const reply = { ok: true, text: 'Done.' }
  // Two attempts, one result: the refused one must not reach `turnDone` or `finishReview`, nor
  // leave a line in the chat.
  expect(done).toHaveBeenCalledExactlyOnceWith(reply)
  expect(office.finishReview).toHaveBeenCalledExactlyOnceWith('c', agent, reply)
  expect(office.chatOf('lead').list).toEqual([])
})

test('a review whose plan runs out is done once the plan is back', async () => {
  const opened = await open()
  const { office, agent } = opened
  const verdicts: TurnResult[] = []
  office.finishReview = (_card, _reviewer, result) => void verdicts.push(result)
  const runs = office.runWithContext
  office.runWithContext = async () => {
    // The limit lies an hour ahead (3,600,000 ms), so it can't run out during the test, and the
    // review has to wait.
    office.endAtLimit(agent, { until: Date.now() + 3_600_000 }, 'claude', 'Used up.')
    return { ok: false, text: 'Used up.' }
  }
  office.enqueue(agent, { prompt: 'Check it', source: 'task', reviewCardId: 'menu', fresh: true })
  await idle(opened)
  // No verdict yet, and the review is back in the queue. Taking “Used up.” for the reviewer's
  // answer would have ended it here.
  expect([verdicts, agent.queue]).toMatchObject([[], [{ reviewCardId: 'menu' }]])

  // The order matters: the working step comes back and the limit is cleared before the queues are
  // woken, since a woken queue looks at both.
  office.runWithContext = runs
  office.limitUntil.clear()
  office.wakeQueues()
  await idle(opened)
  expect([verdicts, agent.queue]).toEqual([[{ ok: true, text: 'Done.' }], []])
})

test('Stop reaches a turn that is still being prepared, and a failure after a turn stops no other', async () => {
  const opened = await open()
  const { office, agent, ran } = opened
  // Silences a single call, for the failure that this test provokes. Further errors are still
  // printed.
  vi.spyOn(console, 'error').mockReturnValueOnce()
  office.finishTask = () => Promise.reject(new Error('The disk is full.'))
  // The first turn hangs in its preparation, so Stop has to reach it before there is any run to
  // end.
  office.ensureAreaNote = () => new Promise(() => undefined)
  office.enqueue(agent, addTask(opened, 'a'))
  await vi.waitFor(() => expect(agent.info.status).toBe('working'))
  office.act({ type: 'stop', agentId: 'lead' })
  // Preparation works again from here, so the second turn shows whether the queue still moves
  // after the first one was stopped and its `finishTask` failed.
  office.ensureAreaNote = () => undefined
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await idle(opened)
  // “a” is missing because its turn was stopped before it ran.
  expect(ran).toEqual(['Hello?'])
  expect(office.chatOf('lead').list).toMatchObject([
    { kind: 'task' },
    { text: 'Stopped.' },
    { text: 'Something went wrong after this turn: The disk is full.' },
  ])
})
