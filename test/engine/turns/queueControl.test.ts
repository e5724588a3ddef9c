/** What the person does with an agent's queue. */
import { beforeEach, expect, test, vi } from 'vitest'
import { card } from '../../kit/card'
import { hold, scriptedModel } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

let opened: OpenedOffice
// Each test gets an office and a project of its own. The ones in which a turn may run also script
// a model, while the others hold the queue or just change settings.
beforeEach(async () => {
  opened = await openOffice(await temporaryProject())
})

/** Queues a task with a card for the lead. */
const queue = (id: string): void => {
  // `opened` is read at each call, so the helper works on the office of the current test.
  const { office } = opened
  const task = { id, agentId: 'lead', title: id, brief: `Do ${id}.`, createdAt: 1, updatedAt: 1 } as const
  // The task and its card are stored before the item is queued, because the item refers to the
  // task by id and could run at once.
  office.state.tasks.put({ ...task, status: 'queued' })
  office.board.put(card(`card of ${id}`, { title: id, taskId: id, column: 'doing' }))
  office.enqueue(office.mustGet('lead'), { prompt: `Do ${id}.`, source: 'task', taskId: id })
}

/**
 * Lists items and not tasks, so a task with two items shows up twice.
 */
const order = (): readonly unknown[] => opened.office.mustGet('lead').queue.map(({ taskId }) => taskId)
const statusOf = (id: string): string | undefined => opened.office.taskById(id)?.status
const texts = (): readonly string[] =>
  opened.office.chatOf('lead').list.flatMap(message => ('text' in message ? message.text : []))

test('queued tasks change places, and one that is taken out waits in Backlog', () => {
  const { office } = opened
  office.held = true
  // “a” is queued twice on purpose, which gives a, b, a, c: moves and removals have to deal with
  // both of its items.
  for (const id of ['a', 'b', 'a', 'c']) queue(id)
  // Puts “c” in front of the first item of “a”.
  office.reorderTask('c', 'a')
  expect(order()).toEqual(['c', 'a', 'b', 'a'])
  // Without a task to go before, “a” goes to the end, and both its items move together. Putting it
  // before itself in the next call changes nothing.
  office.reorderTask('a', undefined)
  office.reorderTask('a', 'a')
  expect(order()).toEqual(['c', 'b', 'a', 'a'])
  office.promoteTask('b')
  expect(order()).toEqual(['b', 'c', 'a', 'a'])
  // Both items of “a” go, which leaves b, c and puts “c” in place 2. The task is declined, but its
  // card is kept.
  office.removeQueuedTask('a')
  expect(order()).toEqual(['b', 'c'])
  expect(office.taskById('c')?.queuePos).toBe(2)
  expect(statusOf('a')).toBe('declined')
  expect(office.board.get('card of a')?.column).toBe('backlog')
  expect(texts()).toEqual(["Removed “a” from the queue; it won't run. Its card is in Backlog."])
})

test('a running task pauses for one that the person puts first, and goes on after it', async () => {
  const model = await scriptedModel()
  const { office } = opened
  const held = hold()
  model.on(/Do long\./, held)
  model.on(/Do quick\./, 'Quick one done.')
  // The task hears why it was paused and is told to continue, so this pattern matches its second
  // turn and not its first, which is held above.
  model.on(/The user paused “long” [^]* Continue “long” where you left off/, 'Long one done.')
  queue('long')
  queue('quick')
  // “long” must really be running before “quick” is put first, or the two would just change places
  // in the queue.
  await held.reached
  office.promoteTask('quick')
  expect(office.taskById('long')).toMatchObject({ status: 'queued', paused: true })
  // Taking out a paused task has no effect: it has already begun, and below it still goes on to
  // its result.
  office.removeQueuedTask('long')
  await vi.waitFor(() => expect(statusOf('long')).toBe('done'))
  expect(office.taskById('long')).toMatchObject({ result: 'Long one done.', paused: undefined })
  expect(office.taskById('quick')?.result).toBe('Quick one done.')
  // The order of the lines proves the order of the work: the pause, then “quick”, then “long”.
  expect(texts()).toEqual([
    'Paused “long” to run “quick” first; it picks up again after.',
    'Quick one done.',
    'Long one done.',
  ])
})

test('a cleared chat is empty, and its agent has nothing more to do', async () => {
  const model = await scriptedModel()
  const { office } = opened
  const lead = office.mustGet('lead')
  const held = hold()
  model.replies('One', held)
  office.sendUserMessage('lead', 'Count')
  await held.reached
  queue('a')
  // Behind the running turn there is now a task and a message, so the clear has to deal with three
  // kinds of work.
  office.sendUserMessage('lead', 'Faster')
  office.clear('lead')
  expect(office.chatOf('lead').list).toEqual([])
  // Holds right after the clear, without a wait: a task that is dropped from the queue gets an end
  // of its own and isn't left as queued.
  expect(office.taskById('a')).toMatchObject({ status: 'failed', result: 'Stopped before it started.' })
  // The running turn takes a moment to end, unlike the chat and the queued task, which are settled
  // at once.
  await vi.waitFor(() => expect(lead.running).toBe(false))
  expect(lead.queue).toEqual([])
  // Without a session id the next message starts a new conversation, so the agent has forgotten
  // what the person no longer sees.
  expect(lead.info.sessionId).toBeUndefined()
  expect(() => office.clear('nobody')).toThrow('Unknown agent: nobody')
})

test('tasks keep their order over a restart', async () => {
  await scriptedModel()
  const { office } = opened
  office.held = true
  for (const id of ['a', 'b', 'c']) queue(id)
  // Makes the order differ from the one in which the tasks were created, so a restart that sorted
  // them by age would fail.
  office.promoteTask('c')
  const again = await opened.reopen()
  again.office.held = true
  await vi.waitFor(() =>
    expect(again.office.mustGet('lead').queue.map(({ taskId }) => taskId)).toEqual(['c', 'a', 'b']),
  )
})

test('a project that leaves the app starts nothing by itself when it comes back', async () => {
  const { office } = opened
  office.held = true
  queue('a')
  office.dispose()
  const again = await opened.reopen()
  expect(again.office.taskById('a')?.status).toBe('failed')
  expect(again.office.board.get('card of a')?.column).toBe('todo')
})

test('an agent’s model is the chosen one, or the usual one again', () => {
  const { office } = opened
  // The spaces around the name are cut off before it is stored, as the chat's note shows too.
  office.setModel('lead', ' haiku ')
  expect(office.mustGet('lead').info).toMatchObject({ model: 'haiku', effort: 'medium' })
  office.setModel('lead', '')
  // The agent's own choice is removed and not replaced by the name of the default, so the agent
  // follows the default from then on.
  expect(office.state.agents.get('lead')?.model).toBeUndefined()
  expect(texts()).toEqual([
    'Model set to haiku. It applies from the next message.',
    'Model set to the default model. It applies from the next message.',
  ])
})
