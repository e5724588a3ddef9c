/** Tasks: how they are made, started and changed, and how their cards follow. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Task, TaskStatus } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { scriptedModel } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

let opened: OpenedOffice
beforeEach(async () => {
  opened = await openOffice(await temporaryProject())
})

/**
 * Puts a task straight into the store, so the chat message and the call for attention that
 * `createTask` brings don't come with it. `patch` is spread last and wins over the defaults:
 * without one the task is proposed and belongs to the lead.
 */
const add = (id: string, patch: Partial<Task> = {}): Task => {
  const task = { id, agentId: 'lead', title: id, brief: '', createdAt: 1, updatedAt: 1 } as const
  const added: Task = { ...task, status: 'proposed', ...patch }
  opened.office.state.tasks.put(added)
  return added
}

const attentions = (): readonly unknown[] => opened.events.filter(({ type }) => type === 'attention')

// The task starts as proposed each time. A finished one takes its card from Doing to Review, but a
// card that is in Done already stays there. A failure sends the card back to To do, while declined
// and carded leave it where it was.
test.each<[from: BoardCard['column'], status: TaskStatus, to: BoardCard['column']]>([
  ['todo', 'queued', 'doing'],
  ['backlog', 'running', 'doing'],
  ['doing', 'input', 'doing'],
  ['doing', 'done', 'review'],
  ['done', 'done', 'done'],
  ['doing', 'failed', 'todo'],
  ['backlog', 'declined', 'backlog'],
  ['backlog', 'carded', 'backlog'],
  ['todo', 'waiting', 'doing'],
])('a card in %s whose task turns %s is in %s', (from, status, to) => {
  const { office } = opened
  office.board.put(card('c', { column: from, taskId: 't' }))
  office.updateTask(add('t', { step: 'Reading' }), { status })
  expect(office.board.get('c')?.column).toBe(to)
  // The step tells what a run is doing at the moment, so of these statuses it outlives only
  // `running`; the others clear it.
  expect(office.taskById('t')?.step).toBe(status === 'running' ? 'Reading' : undefined)
})

test('a card that has to wait before it starts goes back to To do', () => {
  const { office } = opened
  // With this on the card, the status `waiting` means that the work hasn't begun, so the card
  // leaves Doing. Without it the same status takes a card to Doing, as the last row of the table
  // above shows.
  const waiting = { on: ['d'], reason: '', label: '', kind: 'after', since: 1 } as const
  office.board.put(card('c', { column: 'doing', taskId: 't', waiting }))
  office.updateTask(add('t'), { status: 'waiting' })
  expect(office.board.get('c')?.column).toBe('todo')
})

test('a card counts the minutes of its runs, also those it waited for the person', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
  const { office } = opened
  const review = { verdict: 'pass', notes: '', by: 'lead', at: 1 } as const
  office.board.put(card('c', { taskId: 't', review }))
  const task = add('t')
  // The clock moves 90 seconds after each update. The two spells of `running` make 2 × 1.5 = 3
  // minutes; with the time spent in `input` and `queued` it would be 6.
  for (const status of ['running', 'input', 'queued', 'running', 'declined'] as const) {
    office.updateTask(task, { status })
    vi.setSystemTime(Date.now() + 90_000)
  }
  expect(office.board.get('c')).toMatchObject({ actual: { usd: 0, minutes: 3 } })
  expect(office.board.get('c')?.review).toBeUndefined()
})

test('a proposal asks the person, one planned in the background doesn’t, and a project can approve by itself', async () => {
  const { office } = opened
  office.held = true
  // The 5 is there to be found again: linking a task to a card must not count as a change of the
  // card.
  office.board.put(card('c', { updatedAt: 5 }))
  const work = { agentId: 'lead', title: 'Menu', brief: 'Write it.' }
  const task = office.createTask({ ...work, after: [], cardId: 'c' })
  expect(task.after).toBeUndefined()
  expect(office.board.get('c')).toMatchObject({ taskId: task.id, updatedAt: 5 })
  expect(office.chatOf('lead').list).toMatchObject([{ kind: 'task', taskId: task.id }])
  expect(attentions()).toMatchObject([{ text: expect.stringMatching(/: Menu$/), key: `task:${task.id}` }])

  office.createTask(work, { quiet: true })
  office.settings = { ...office.settings, autoApproveTasks: true }
  // The decision is replaced, so nothing starts, while `cardTask` is only watched and does its
  // work.
  const decide = vi.spyOn(office, 'decideTask').mockReturnValue()
  const put = vi.spyOn(office, 'cardTask')
  const approved = office.createTask(work)
  const later = office.createTask({ ...work, suggest: 'backlog' })
  // Approval comes after `createTask` has returned, so its caller holds the task before anything
  // happens to it. A task with a `suggest` column becomes a card there and isn't approved, which
  // is why one decision is expected for two tasks.
  expect(decide).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(put).toHaveBeenCalledExactlyOnceWith(later.id, 'backlog'))
  expect(decide).toHaveBeenCalledExactlyOnceWith({ taskId: approved.id, approve: true, joinSprint: true })
  expect(attentions()).toHaveLength(1)
})

test('an approved task runs to its report, and its card to Done', async () => {
  const model = await scriptedModel()
  const { office } = opened
  model.on(/New task from the lead: Menu\n\nWrite it\./, 'The menu is written.')
  model.on(/\[Task update\]/, 'Good.')
  office.board.put(card('c', { taskId: 't' }))
  office.startTask(add('t', { title: 'Menu', brief: 'Write it.' }))
  expect(office.board.get('c')?.column).toBe('doing')
  await vi.waitFor(() => expect(office.taskById('t')?.status).toBe('done'))
  // After a whole run the card stands in Done, not in Review as after the bare status change in
  // the table above.
  expect(office.board.get('c')?.column).toBe('done')
  expect(office.taskById('t')?.result).toBe('The menu is written.')
})

test('a task that was stopped while it was made ready isn’t queued, and one started anew is queued once', async () => {
  const { office } = opened
  office.held = true
  const ready: (() => void)[] = []
  // Getting ready lasts until the test calls the matching entry of `ready`, so a task can be
  // stopped or started anew in between.
  office.ensureWorktree = () => new Promise(resolve => ready.push(() => resolve(undefined)))
  office.startTask(add('stopped'))
  office.startTask(add('again'))
  await vi.waitFor(() => expect(ready).toHaveLength(2))
  office.updateTask({ id: 'stopped' }, { status: 'failed' })
  office.updateTask({ id: 'again' }, { status: 'failed' })
  // The same id is now being made ready twice. When all three preparations finish below, the first
  // one for “again” is out of date and must not queue it, although its task is alive once more.
  office.startTask({ ...add('again') })
  await vi.waitFor(() => expect(ready).toHaveLength(3))
  for (const finish of ready) finish()
  // Without this wait, a second entry that came late would be missed. The match below also
  // compares the length of the queue.
  await vi.waitFor(() => expect(office.preparing.size).toBe(0))
  expect(office.mustGet('lead').queue).toMatchObject([{ taskId: 'again' }])

  vi.spyOn(console, 'error').mockReturnValueOnce()
  office.ensureWorktree = () => Promise.reject(new Error('The disk is full.'))
  office.startTask(add('broken'))
  await vi.waitFor(() =>
    expect(office.taskById('broken')).toMatchObject({
      status: 'failed',
      result: "Couldn't start: The disk is full.",
    }),
  )
})

test('questions that nobody has to answer any more are settled when the project opens', async () => {
  const { office } = opened
  office.board.put(card('c', { title: 'Menu', taskId: 't', column: 'doing' }))
  const needsInput = { reason: 'asked', question: 'Soup?', since: 1 } as const
  office.saveCard({ id: 'c', needsInput })
  add('t', { title: 'Menu', status: 'input' })
  add('over', { title: 'Sign', status: 'failed', result: 'Stopped.' })
  const note = { kind: 'note', at: 1 } as const
  // Written straight to the chat's log, then stored and read back, since the settling happens on
  // opening. “first” asks something other than the card's open question, “untagged” has just its
  // error tone and the quoted title to tie it to a failed task, “other” names that task without
  // being a question, and “now” is still open.
  office.log.write('lead', [
    { ...note, id: 'first', text: 'Ann asks about “Menu”: Fish?', needs: { taskId: 't' } },
    { ...note, id: 'untagged', text: '“Sign”: Carry on?', tone: 'error' },
    { ...note, id: 'other', text: 'The “Sign” is up.' },
    { ...note, id: 'now', text: 'Ann asks about “Menu”: Soup?', needs: { taskId: 't' } },
  ])
  office.persist()
  const again = await opened.reopen()
  const outcomes = (): readonly unknown[] =>
    again.office
      .chatOf('lead')
      .list.map(message => (message.kind === 'note' ? message.needs?.outcome : 'not a note'))
  expect(outcomes()).toEqual(['Replaced by a newer question', 'Stopped', undefined, undefined])
  again.office.updateTask({ id: 't' }, { status: 'queued' })
  expect(outcomes()[3]).toBe('Running again')
  expect(again.events).toContainEqual({ type: 'attention_resolved', key: 'card:c' })
})

test('a lead that proposes open work again is sent to it', () => {
  const { office } = opened
  const work = { title: 'Paint the shop window red', text: 'The window looks old', files: ['shop.css'] }
  // Asked again after each change, as the answer depends on how far the work has come: a draft is
  // named by itself, then by its card once it has one, and finished work no longer stands in the
  // way.
  const answer = (): string | undefined => office.routeFollowUp(work)
  expect(answer()).toBeUndefined()
  add('draft', { title: work.title, brief: work.text })
  expect(answer()).toContain('draft task draft “Paint the shop window red”, which is still waiting')
  office.board.put(card('c', { title: work.title, description: work.text, taskId: 'draft' }))
  expect(answer()).toContain('card c “Paint the shop window red” (task draft, proposed), which hasn')
  office.updateTask({ id: 'draft' }, { status: 'running' })
  expect(answer()).toContain('which is running now')
  office.updateTask({ id: 'draft' }, { status: 'done' })
  expect(answer()).toBeUndefined()
})
