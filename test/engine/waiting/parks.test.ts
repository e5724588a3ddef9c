/** Cards that stop for the person, and what an answer does. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Park } from '../../../src/main/office/agents/liveAgent'
import type { BoardCard } from '../../../src/shared/board/board'
import { PAUSED } from '../../../src/shared/tasks/budgetStops'
import type { Task } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { hold, scriptedModel, tool } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/**
 * Replaced before each test, so the helpers below read it when they are called and must not keep
 * an office from an earlier test.
 */
let opened: OpenedOffice
beforeEach(async () => {
  opened = await openOffice(await temporaryProject())
  // Nothing is taken from the queue while this is set, so a test can read what an answer put
  // there. Tests that let the model run switch it off themselves.
  opened.office.held = true
})

/** A card in Doing with its running task. */
const work = (id = 't', patch: Partial<Task> = {}): void => {
  const task = { id, agentId: 'lead', title: 'Menu', brief: 'Write it.', createdAt: 1, updatedAt: 1 } as const
  opened.office.state.tasks.put({ ...task, status: 'running', ...patch })
  // The card's id differs from the task's, so code that mixes up the two finds nothing.
  opened.office.board.put(card(`card of ${id}`, { title: 'Menu', column: 'doing', taskId: id }))
}

const cardOf = (id = 't'): BoardCard | undefined => opened.office.cardForTask(id)
const answer = (text: string, id = 't'): void => opened.office.answerCard(`card of ${id}`, text)
const prompts = (): readonly string[] => opened.office.mustGet('lead').queue.map(({ prompt }) => prompt)
/**
 * Gives one entry for each note that asked something. The inner list keeps `undefined`, which
 * stands for a question that is still open.
 */
const outcomes = (): readonly unknown[] =>
  opened.office
    .chatOf('lead')
    .list.flatMap(message => (message.kind === 'note' && message.needs ? [message.needs.outcome] : []))

/**
 * Brings no options of its own, so the card gets the usual three.
 */
const LOOP: Park = { reason: 'loop', question: 'Bash failed 3 times.' }

test('a card stops with its question, and a newer question takes the older one’s place', () => {
  const { office, events } = opened
  work()
  office.parkInput('t', { reason: 'asked', question: 'Soup or fish?' })
  expect(cardOf()?.needsInput).toEqual({
    reason: 'asked',
    question: 'Soup or fish?',
    since: expect.any(Number),
  })
  expect(office.taskById('t')?.status).toBe('input')
  office.parkInput('t', LOOP)
  expect(cardOf()?.needsInput?.options).toEqual(['Carry on', 'Back to To do', 'Stop, unfinished'])
  expect(outcomes()).toEqual(['Replaced by a newer question', undefined])
  // What the agent asked is announced in its own words. For a stop by the app, the title of the
  // card is given instead.
  expect(events.filter(({ type }) => type === 'attention')).toMatchObject([
    { text: 'Soup or fish?', key: 'card:card of t' },
    { text: 'Needs input: Menu', key: 'card:card of t' },
  ])
  work('loose')
  // Without a card there is nowhere to ask, so the task fails and keeps the question as its result
  // instead of waiting forever.
  office.deleteCard('card of loose')
  office.parkInput('loose', LOOP)
  expect(office.taskById('loose')).toMatchObject({ status: 'failed', result: LOOP.question })
})

test('a question that the agent asked goes on with the person’s words', async () => {
  const model = await scriptedModel()
  const { office } = opened
  office.held = false
  const held = hold()
  model.on(/Hello/, 'Hi', held, ' there.')
  model.on(/\[Task update\]/, 'Good.')
  model.on(/You asked: Soup or fish\?\nTheir answer: Close/, 'Written.')
  work()
  office.parkInput('t', { reason: 'unfinished', question: 'Soup or fish?', options: ['Send', 'Close'] })
  // The `driver` keeps this from being taken as the answer to the parked card, so it starts a turn
  // of its own.
  office.sendUserMessage('lead', 'Hello', { driver: 'ann' })
  await held.reached
  // 'Close' is one of this question's own options. It goes to the agent as an answer and must not
  // end the task, as the same word does in a loop.
  answer('Close')
  // The running turn goes on, and its end isn't taken for the task's.
  expect(office.taskById('t')).toMatchObject({ status: 'queued', answeredMidTurn: true })
  held.release()
  await vi.waitFor(() => expect(office.taskById('t')?.status).toBe('done'))
  expect(office.taskById('t')?.result).toBe('Written.')
  expect(cardOf()).toMatchObject({
    column: 'done',
    ownerAnswers: [{ question: 'Soup or fish?', answer: 'Close' }],
  })
  expect(outcomes()).toEqual(['Answered: Close'])
})

test('an agent asks the person in the middle of its work', async () => {
  const model = await scriptedModel()
  const { office } = opened
  // The spaces around the question are trimmed before it reaches the card.
  const ask = tool('mcp__workspace__ask_user', { question: ' Soup? ', options: ['Yes', 'No'] })
  // The agent still says something after asking. Those words end the turn but mustn't finish the
  // task, whose result has to be 'Written.' from the turn after the answer.
  model.on(/Write it\./, ask, 'I go on without you.')
  model.on(/Their answer: Yes/, 'Written.')
  model.on(/\[Task update\]/, 'Good.')
  work('t', { status: 'queued' })
  office.held = false
  office.enqueue(office.mustGet('lead'), { prompt: 'Write it.', source: 'task', taskId: 't' })
  await vi.waitFor(() => expect(office.taskById('t')?.status).toBe('input'))
  expect(cardOf()?.needsInput).toMatchObject({ reason: 'asked', question: 'Soup?', options: ['Yes', 'No'] })
  answer('Yes')
  await vi.waitFor(() => expect(office.taskById('t')?.result).toBe('Written.'))
  const said = office.chatOf('lead').list.flatMap(({ kind, ...rest }) => (kind === 'tool' ? rest : []))
  expect(said).toMatchObject([{ output: expect.stringContaining('Asked the user. “Menu” waits') }])
  // The task is done by now, so there is no card the question could wait on, and the agent gets an
  // error.
  expect(office.askUser(office.mustGet('lead'), 'Fish?').isError).toBe(true)
})

// After a loop, 'Retry' in any case and with spaces simply goes on, while other words are added as
// a note. After a question of the agent's, even 'Stop, unfinished' is passed on as the answer.
test.each<[park: Park, said: string, prompt: string]>([
  [LOOP, ' RETRY ', 'It had stopped: Bash failed 3 times.'],
  [LOOP, 'Use npm', "It had stopped: Bash failed 3 times.\n\nThe user's note: Use npm"],
  [{ reason: 'asked', question: 'Soup?' }, 'Stop, unfinished', 'Their answer: Stop, unfinished'],
  [{ reason: 'usage-limit', question: 'Paused.' }, 'Carry on', 'The usage limit has reset.'],
  [{ reason: 'destructive', question: 'Wants to run `rm`.' }, 'allow once', 'The user allowed it once'],
  [
    {
      reason: 'permission',
      question: 'Wanted to',
      pending: { agentId: 'lead', toolName: 'Bash', input: {} },
    },
    'Allow',
    'said yes to the step',
  ],
])('after %j, “%s” becomes the next turn', (park, said, prompt) => {
  work('t', { blockedCall: 'Bash {}', idleTurns: 8 })
  opened.office.parkInput('t', park)
  answer(said)
  expect(prompts()).toEqual([expect.stringContaining(prompt)])
  const task = opened.office.taskById('t')
  // Both 'allow once' and 'Allow' let through the very call that was blocked, and nothing wider
  // than that.
  expect(task?.allowOnce).toEqual(/^allow/i.test(said) ? ['Bash {}'] : undefined)
  // The count of idle turns starts again after a loop, and stays at 8 after any other stop.
  expect(task?.idleTurns).toBe(park.reason === 'loop' ? 0 : 8)
  expect(cardOf()?.needsInput).toBeUndefined()
})

test.each([
  ['Back to To do', 'failed', 'todo', undefined],
  ['close', 'declined', 'done', 'Unfinished'],
])('“%s” ends the run', (said, status, column, doneNote) => {
  const { office } = opened
  work()
  office.parkInput('t', LOOP)
  answer(said)
  expect(office.taskById('t')?.status).toBe(status)
  expect(cardOf()).toMatchObject({ column, doneNote })
  // The agent learns of the end through its inbox. Nothing is queued, since a prompt would start a
  // turn for work that is over.
  expect(office.state.inbox.get('lead')).toEqual([expect.stringContaining(LOOP.question)])
  expect(prompts()).toEqual([])
})

test('no answer is said to be the person’s where a plan’s limit or the day’s budget is over', () => {
  const { office } = opened
  work('limit')
  work('budget')
  office.parkInput('limit', { reason: 'usage-limit', question: 'Paused.', resumeAt: 1 })
  office.parkInput('budget', { reason: 'budget', question: `${PAUSED}Today’s budget is used.` })
  office.limitReset()
  office.resumeAfterBudget()
  // Both tasks go on, but the chat must not show an answer that nobody gave.
  expect(prompts()).toHaveLength(2)
  expect(outcomes()).toEqual(['Carried on by itself', 'Carried on by itself'])
  expect(JSON.stringify(office.chatOf('lead').list)).not.toContain('Answer')
})

test('an answer counts for the question it was given to, and only once', () => {
  const { office } = opened
  work()
  office.parkInput('t', LOOP)
  // `since` names the question that was on screen. It doesn't fit the one that is open now, so the
  // answer is dropped, as is a blank one.
  office.answerCard('card of t', 'Carry on', { since: 1 })
  answer('  ')
  expect(prompts()).toEqual([])
  answer('Carry on')
  // The first 'Carry on' took the question off the card, so this one finds nothing to answer and
  // queues no second turn.
  answer('Carry on')
  expect(prompts()).toHaveLength(1)
})

test('a budget stop holds cards back, but no message and no answer', () => {
  const { office, events } = opened
  const lead = office.mustGet('lead')
  for (const id of ['a', 'b', 'other']) work(id, { status: 'queued' })
  office.enqueue(lead, { prompt: 'Hello', source: 'user' })
  for (const taskId of ['a', 'a', 'b', 'other'])
    office.enqueue(lead, { prompt: taskId, source: 'task', taskId })
  office.parkInput('b', { reason: 'asked', question: 'Soup?' })
  // This answer moves to the front of the queue, ahead of 'Hello' and the four prompts for tasks.
  answer('Yes', 'b')
  const notified = events.filter(({ type }) => type === 'attention').length
  // Both prompts for 'a' leave the queue for one question on its card. 'b' stays because it has an
  // answer waiting, 'other' because the function leaves it out, and 'Hello' because it belongs to
  // no task.
  office.parkQueued(id => id !== 'other', 'Paused: no money.')
  expect(prompts()).toEqual([expect.stringContaining('Yes'), 'Hello', 'b', 'other'])
  expect(cardOf('a')?.needsInput).toMatchObject({ reason: 'budget', question: 'Paused: no money.' })
  // The cards are stopped without an announcement for each, as a whole queue may stop at once.
  expect(events.filter(({ type }) => type === 'attention')).toHaveLength(notified)
  answer('Carry on', 'a')
  expect(office.mustGet('lead').queue[0]).toMatchObject({ taskId: 'a', answersCard: 'card of a' })
})

// Each row gives the state of the task, what the agent says when asked, and the question the
// person should see, if any. With 4 fresh calls out of 10 the agent isn't even asked. Three blocks
// before this one make four, and 4 × 60 turns are the 240 in the last row.
test.each<[what: string, patch: Partial<Task>, status: string | undefined, question: string | undefined]>([
  ['carries on while it gets on', { blockProgress: true, block: { files: 1 } }, undefined, undefined],
  ['is asked, and carries on', {}, 'STATUS: Half done\nPROGRESS: yes', undefined],
  ['is asked, and stops', {}, 'PROGRESS: no', '60 turns with no file changes'],
  ['isn’t asked twice', { checkedIn: true }, undefined, '60 turns with no file changes'],
  ['isn’t asked in a loop', { block: { calls: 10, fresh: 4 } }, undefined, '60 turns with no file changes'],
  ['stops after four blocks', { blockProgress: true, autoBlocks: 3 }, undefined, 'Used 240 turns.'],
])('a task that used its turns %s', async (_, patch, status, question) => {
  const { office } = opened
  office.settings = { ...office.settings, maxTurns: 60 }
  const ask = vi.fn(() => Promise.resolve(status ?? ''))
  office.statusAsk = ask
  work('t', { turnsUsed: 60, ...patch })
  // Gives a stop in every row, also where the task goes on. Whether the person is asked is settled
  // after `parkInput`, which is why the status is waited for.
  const park = office.runaway('t')
  expect(park?.reason).toBe('turns')
  if (park) office.parkInput('t', park)
  await vi.waitFor(() => expect(office.taskById('t')?.status).toBe(question ? 'input' : 'queued'))
  expect(ask).toHaveBeenCalledTimes(status ? 1 : 0)
  expect(cardOf()?.needsInput?.question).toEqual(question && expect.stringContaining(question))
  if (question) answer('Carry on')
  // However the task went on, its turns are counted afresh. Otherwise it would be stopped again at
  // once.
  expect(office.runaway('t')).toBeUndefined()
  expect(prompts()).toHaveLength(1)
})
