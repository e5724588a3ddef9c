/*
 * Checks which plan, and with it which runtime and model, an agent's next turn gets, and what
 * becomes of queued work when plans are used up, disconnected or renewed. Some tests call
 * `routeTurn` on a queue of one item: undefined means that the turn can run now, a number is the
 * time until which it waits. Others send items through `enqueue` with a replaced `attempt`, or
 * open a team, and watch queues, chat and card statuses. The office reads `plans` through a
 * callback, so assigning that variable changes the sign-ins of an office that is already open.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { QueueItem, TurnResult } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import type { PlanState } from '../../../src/shared/accounts/accounts'
import { clock } from '../../../src/shared/basics/clock'
import type { Task } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { openOffice, plansOf } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'

const HOUR = 3_600_000
/**
 * Months count from zero, so this is 3 March, 14:05 local time. Expected texts are built with
 * `clock` from the same number, so they hold in any time zone.
 */
const NOW = new Date(2025, 2, 3, 14, 5).getTime()

/** The plans that the person is signed in to. */
let plans: readonly PlanState[] = []

beforeEach(() => {
  // Only `Date` is faked. Real timers still run, so files and polling make progress, while
  // `vi.setSystemTime` makes the hours pass.
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  // Tests reassign this list, so it has to be set anew each time. With both plans free, a new task
  // goes to claude.
  plans = [{ runtime: 'claude' }, { runtime: 'codex' }]
})

/** An office with one specialist, whose turns end as they are told to. */
async function open(): Promise<Office> {
  // The writer's file names no runtime and no model. That leaves the routing free to move it
  // between plans; a chosen model would tie it to one.
  const project = await temporaryProject({
    files: {
      '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\n',
      '.halvo/agents/writer.md': '---\nname: Writer\n---\n',
    },
  })
  const { office } = await openOffice(project, {
    plans: plansOf(() => plans),
  })
  return office
}

/**
 * Puts the task straight into the state, so that a test can begin with a `plan`, `planExclude` or
 * status that would otherwise take several turns to reach. The patch is spread last and so wins
 * over the defaults.
 */
const addTask = (office: Office, patch: Partial<Task> = {}): Task => {
  const task: Task = {
    id: 't',
    agentId: 'writer',
    title: 'Menu',
    brief: 'Write the menu.',
    status: 'queued',
    createdAt: 1,
    updatedAt: 1,
    ...patch,
  }
  office.state.tasks.put(task)
  return task
}

const workOn = (taskId: string): QueueItem => ({ prompt: 'Go on.', source: 'task', taskId })

/** Routes the only turn in the writer's queue. */
const routeNext = (office: Office, item = workOn('t')): number | undefined => {
  // The item must be in the queue as well as in the argument, because a handoff changes the queued
  // entry, which the first test reads back. Replacing the queue also drops what an earlier call
  // left there.
  const agent = office.mustGet('writer')
  agent.queue = [item]
  return office.routeTurn(agent, item)
}

test('a task whose plan runs out goes on on another one, and never returns to the first', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  addTask(office)
  expect(routeNext(office)).toBeUndefined()
  expect(agent.routed).toEqual({ runtime: 'claude', model: 'sonnet', effort: 'high' })

  // Claude is out until 15:05, so the second call moves the task to codex instead of returning a
  // time.
  office.limitUntil.set('claude', NOW + HOUR)
  expect(routeNext(office)).toBeUndefined()
  expect(agent.routed?.runtime).toBe('codex')
  // The queued prompt is rewritten to hold the handoff, then the task's brief, and the original
  // prompt last. In the pattern, `[^]*` also matches line breaks, which a dot wouldn't.
  expect(agent.queue).toMatchObject([
    {
      prompt: expect.stringMatching(/^\[Handoff\][^]*\n\nWrite the menu\.\n\n[^]*\n\nGo on\.$/),
      fresh: true,
    },
  ])
  expect(office.chatOf('writer').list).toMatchObject([
    { text: `Claude is used up until ${clock(NOW + HOUR)}, so I carried on using ChatGPT.` },
  ])

  // At 16:05 claude's limit has passed, but the handoff put claude in `planExclude`. So the answer
  // is 18:05, when codex resets, and not undefined.
  vi.setSystemTime(NOW + 2 * HOUR)
  office.limitUntil.set('codex', NOW + 4 * HOUR)
  expect(routeNext(office)).toBe(NOW + 4 * HOUR)
  expect(office.taskById('t')).toMatchObject({ plan: 'codex', planExclude: ['claude'] })
})

test('a task that has left every plan tries them all again after an hour', async () => {
  const office = await open()
  addTask(office, { plan: 'codex', planExclude: ['claude'] })
  // Codex, the task's plan, is gone and claude is excluded, so no plan is left for it.
  plans = [{ runtime: 'claude' }]
  expect(routeNext(office)).toBe(NOW + HOUR)
  // The hour counts from the first call. Asking again at 14:35 still gives 15:05; if each call
  // began a new hour, the task would never get there.
  vi.setSystemTime(NOW + HOUR / 2)
  expect(routeNext(office)).toBe(NOW + HOUR)
  vi.setSystemTime(NOW + HOUR)
  expect(routeNext(office)).toBeUndefined()
  expect(office.taskById('t')).toMatchObject({ plan: 'claude' })
})

test('a card that git brought says nothing of the person’s own plans', async () => {
  // The task `elsewhere` isn't in this office: the card comes from the board file alone, with a
  // pause that somebody else's plan caused.
  const needsInput = { reason: 'usage-limit', question: 'Paused', resumeAt: NOW + HOUR, since: NOW } as const
  const theirs = card('theirs', { column: 'doing', taskId: 'elsewhere', needsInput })
  const files = { '.halvo/board.json': JSON.stringify({ cards: [theirs] }) }
  const { office } = await openOffice(await temporaryProject({ files }))
  // The pause stays on the card as it was written, but it mustn't count as a limit here, or it
  // would hold up work whose plans are free.
  expect(office.board.get('theirs')?.needsInput).toEqual(needsInput)
  expect(office.allPlansOut()).toBe(false)
})

test('after a start, a task waits until its plan was looked at', async () => {
  const office = await open()
  addTask(office, { plan: 'codex' })
  // `expect.unreachable()` fails the test if the office has no plans, and it narrows the type for
  // the spy.
  const isRead = vi.spyOn(office.plans ?? expect.unreachable(), 'isRead').mockReturnValue(false)
  // The loop assigns the shared `plans` itself: first no plan, then claude alone. Codex is missing
  // both times, but while `isRead` is false that proves nothing, so the task is tried again in
  // five seconds instead of being moved.
  for (plans of [[], [{ runtime: 'claude' }]]) expect(routeNext(office)).toBe(NOW + 5000)
  // Codex is listed now, and that is enough to run, although `isRead` still returns false.
  plans = [{ runtime: 'claude' }, { runtime: 'codex' }]
  expect(routeNext(office)).toBeUndefined()
  expect(office.mustGet('writer').routed?.runtime).toBe('codex')
  plans = [{ runtime: 'claude' }]
  // Once the plans were read, a missing codex counts as disconnected, and the task moves to
  // claude.
  isRead.mockReturnValue(true)
  expect(routeNext(office)).toBeUndefined()
  expect(office.taskById('t')?.plan).toBe('claude')
})

test('a task leaves a plan that the person disconnected, and may return to it', async () => {
  const office = await open()
  addTask(office, { plan: 'claude' })
  plans = [{ runtime: 'codex' }]
  expect(routeNext(office)).toBeUndefined()
  expect(office.chatOf('writer').list).toMatchObject([
    { text: "Your team doesn't work on Claude any more, so I carried on using ChatGPT." },
  ])
  // Leaving a disconnected plan doesn't exclude it, unlike leaving one at its limit. With claude
  // excluded, this call would return a time an hour away.
  plans = [{ runtime: 'claude' }]
  expect(routeNext(office)).toBeUndefined()
  expect(office.taskById('t')).toMatchObject({ plan: 'claude' })
})

test('a review runs on another plan than the work, or thinks harder on the same model', async () => {
  const office = await open()
  const writer = office.mustGet('writer')
  // A review has no `taskId`. The routing gets from card `c` to task `t`, whose `donePlan` says
  // where the work was done.
  const review: QueueItem = { prompt: 'Check it.', source: 'task', reviewCardId: 'c', fresh: true }
  const escalation = {
    rung: 'opus-high',
    model: 'opus',
    effort: 'high',
    label: 'Opus high',
    moves: [],
  } as const
  addTask(office, { status: 'done', donePlan: 'claude', escalation })
  office.saveCard({ id: 'c', title: 'Menu', taskId: 't' })
  expect(routeNext(office, review)).toBeUndefined()
  // `toEqual` would fail on a defined `model`, so the task's step up to opus isn't carried over to
  // codex.
  expect(writer.routed).toEqual({ runtime: 'codex', effort: 'high' })
  // With claude alone, the review shares the plan of the work instead of waiting for another one.
  plans = [{ runtime: 'claude' }]
  expect(routeNext(office, review)).toBeUndefined()
  expect(writer.routed).toMatchObject({ runtime: 'claude', effort: 'high' })
})

test('an agent for which something was chosen waits for its own plan', async () => {
  const office = await open()
  addTask(office)
  // A default model is enough to tie the agent to claude. Codex is free, yet both the task and the
  // plain message wait until 15:05, where the first test moved on at the same limit.
  office.settings = { ...office.settings, defaults: { model: 'sonnet' } }
  office.limitUntil.set('claude', NOW + HOUR)
  expect(routeNext(office)).toBe(NOW + HOUR)
  expect(routeNext(office, { prompt: 'Hello', source: 'user' })).toBe(NOW + HOUR)
})

test('a message goes ahead of a card that waits, and the earliest plan back wakes the queue', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  const ran: string[] = []
  // Replacing `attempt` leaves the queue and the routing real, and records in which order the
  // turns got through.
  office.attempt = async (_agent, { prompt }): Promise<TurnResult> => {
    ran.push(prompt)
    return { ok: true, text: '' }
  }
  // The card may only go on on ChatGPT.
  addTask(office, { plan: 'codex', planExclude: ['claude'] })
  // The card can use only codex, which is out until 16:05. The message belongs to no task, so it
  // runs on claude although it came later.
  office.limitUntil.set('codex', NOW + 2 * HOUR)
  const idle = (): Promise<void> => vi.waitFor(() => expect(agent.running).toBe(false))
  office.enqueue(agent, workOn('t'))
  await idle()
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await idle()
  expect(ran).toEqual(['Hello?'])
  expect(office.taskById('t')).toMatchObject({ status: 'queued', queuePos: 1 })

  // Now both plans are out, claude until 15:05 and codex until 16:05. The queue wakes at the
  // earlier time, even though the card can't use claude.
  office.limitUntil.set('claude', NOW + HOUR)
  office.enqueue(agent, { prompt: 'Plan', source: 'system', silent: true })
  office.enqueue(agent, { prompt: 'And now?', source: 'user' })
  await idle()
  expect(office.wakeTime).toBe(NOW + HOUR)
  const waits = `Your plans are used up, so this waits until ${clock(NOW + HOUR)}. It goes on by itself then.`
  expect(office.chatOf('writer').list).toMatchObject([{ text: waits }])
  // Waking too early tries the same items again. They still wait, and the chat must not get the
  // same note twice; only a new message adds one.
  office.wakeQueues()
  await idle()
  expect(office.chatOf('writer').size).toBe(1)
  office.enqueue(agent, { prompt: 'Or now?', source: 'user' })
  await idle()
  expect(office.chatOf('writer').size).toBe(2)
  vi.setSystemTime(NOW + HOUR)
  office.wakeQueues()
  await idle()
  // At 15:05 claude takes the three waiting items in the order in which they came. `Go on.` is
  // missing because the card still waits for codex.
  expect(ran).toEqual(['Hello?', 'Plan', 'And now?', 'Or now?'])
})

test('a message waits for a limit that has reset already by this computer’s clock', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  plans = [{ runtime: 'claude' }]
  // The limit ended a second ago by the local clock. Taken as it stands, the plan would count as
  // free, and the message would run into the same limit over and over.
  office.attempt = async (): Promise<TurnResult> => {
    office.endAtLimit(agent, { until: NOW - 1000 }, 'claude', 'Limit reached.')
    return { ok: false, text: '' }
  }
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await vi.waitFor(() => expect(agent.running).toBe(false))
  expect(agent.queue).toMatchObject([{ prompt: 'Hello?' }])
})

test('a plan that another project used up is back after the computer slept', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  const attempt = vi.spyOn(office, 'attempt').mockResolvedValue({ ok: true, text: '' })
  // `outUntil` comes with the list of plans, not from this office's own `limitUntil`, and must set
  // the wake time just the same.
  plans = [{ runtime: 'claude', outUntil: NOW + HOUR }]
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await vi.waitFor(() => expect(office.wakeTime).toBe(NOW + HOUR))
  // No timer runs meanwhile.
  vi.setSystemTime(NOW + HOUR)
  // The timer for 15:05 runs on real time, so it can't have fired. With the wake time already
  // reached, this call has to start the queue within the second that `waitFor` allows by default.
  office.scheduleWake()
  await vi.waitFor(() => expect(attempt).toHaveBeenCalledOnce())
})

test('a message is answered while a review before it waits for a model that is used up', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  const ran: string[] = []
  office.attempt = async (_agent, { prompt }): Promise<TurnResult> => {
    ran.push(prompt)
    return { ok: true, text: '' }
  }
  plans = [{ runtime: 'claude' }]
  // This limit is on one model, not on the plan: claude can still answer the message.
  office.modelLimitUntil.set('opus', NOW + HOUR)
  // Holding the turns lets both items queue up before either is tried, so the review really stands
  // ahead of the message.
  office.held = true
  office.enqueue(agent, { prompt: 'Check it', source: 'task', reviewCardId: 'c', fresh: true })
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await vi.waitFor(() => expect(agent.running).toBe(false))
  office.holdTurns(false)
  await vi.waitFor(() => expect(agent.running).toBe(false))
  expect([ran, agent.queue]).toMatchObject([['Hello?'], [{ prompt: 'Check it' }]])
})

test('the person hears of usage limits once all plans are used up, and each card waits for a plan it can use', async () => {
  const plan = { ...plansOf(() => plans), markOut: vi.fn(), markRefused: vi.fn() }
  const team = await openTeam({
    held: true,
    files: { '.halvo/agents/ben.md': '---\nname: Ben\nmodel: sonnet\n---\n' },
    plans: plan,
  })
  const { office } = team
  await team.work('free')
  await team.work('bound', { assignee: 'ben' })
  // Codex alone is out, so ada's turn goes on and no notice appears. The one array checks both.
  office.hitUsageLimit(NOW + HOUR, 'codex')
  expect([office.mustGet('ada').abort?.signal.aborted, ...team.notices()]).toEqual([false])
  // Without a runtime the limit counts for claude. The next call names an earlier time, but the
  // later one stands: `bound` waits until 16:05 below, and `markOut` isn't called a third time.
  // The notice gives 15:05, when codex is back.
  office.hitUsageLimit(NOW + 2 * HOUR)
  office.hitUsageLimit(NOW + HOUR)
  expect(office.mustGet('ada').abort?.signal.aborted).toBe(true)
  expect(team.notices()).toEqual([`Your plans are used up. Work picks up at ${clock(NOW + HOUR)}.`])
  expect(plan.markOut).toHaveBeenCalledTimes(2)

  const statuses = (): readonly string[] => ['free', 'bound'].map(id => team.taskOf(id).status)
  for (const id of ['free', 'bound']) office.parkInput(team.taskOf(id).id, office.limitPark())
  vi.setSystemTime(NOW + HOUR)
  office.limitReset()
  // At 15:05 codex returns and frees only the card that can use it. The other is parked anew until
  // claude's own reset at 16:05.
  expect(statuses()).toEqual(['queued', 'input'])
  expect(office.board.get('bound')?.needsInput?.resumeAt).toBe(NOW + 2 * HOUR)
  vi.setSystemTime(NOW + 2 * HOUR)
  office.limitReset()
  expect(statuses()).toEqual(['queued', 'queued'])
})

test('a card that waits for a used-up plan goes on when the person connects another one, or another account', async () => {
  plans = [{ runtime: 'claude' }]
  const team = await openTeam({
    held: true,
    plans: plansOf(() => plans),
  })
  const { office } = team
  office.noticePlans()
  await team.work('free')
  const status = (): string => team.taskOf('free').status
  // The last `noticePlans` finds no new plan, so the card has to stay parked; the status checks
  // after each `useUp` rely on that.
  const useUp = (): void => {
    office.hitUsageLimit(NOW + HOUR)
    office.parkInput(team.taskOf('free').id, office.limitPark())
    office.noticePlans()
  }
  useUp()
  expect(status()).toBe('input')
  plans = [{ runtime: 'claude' }, { runtime: 'codex' }]
  office.noticePlans()
  expect(status()).toBe('queued')

  plans = [{ runtime: 'claude' }]
  useUp()
  expect(status()).toBe('input')
  // The list of runtimes is the same as before, so another account can't be seen from it.
  // `renewed` says that claude's limit no longer holds, an hour early.
  office.noticePlans({ renewed: ['claude'] })
  expect(status()).toBe('queued')
})

test('work waits for the first plan that can be tried again, and says which refused it', async () => {
  const office = await open()
  const agent = office.mustGet('writer')
  const ran: string[] = []
  office.attempt = async ({ info }, { prompt }): Promise<TurnResult> => {
    // Turns of other agents pass through here too and would blur the order, so only the writer's
    // are noted.
    if (info.id === 'writer') ran.push(prompt)
    return { ok: true, text: '' }
  }
  const idle = (): Promise<void> => vi.waitFor(() => expect(agent.running).toBe(false))
  office.limitUntil.set('claude', NOW + 72 * HOUR)
  // Codex has just refused the message and claude is out for 72 hours, so there is nowhere to go.
  // The call also records the refusal, which holds for an hour and gives the wake time of 15:05
  // below.
  expect(office.retryElsewhere(agent, { prompt: 'Hi', source: 'user' }, 'codex')).toBe(false)
  addTask(office)
  office.enqueue(agent, workOn('t'))
  await idle()
  expect(office.wakeTime).toBe(NOW + HOUR)
  const why = "Claude is used up, and ChatGPT couldn't take work on your plan"
  expect(office.taskById('t')?.waitsFor).toBe(`${why}: waits until ${clock(NOW + HOUR)}`)
  // With claude disconnected, the note speaks of ChatGPT alone.
  plans = [{ runtime: 'codex' }]
  office.enqueue(agent, { prompt: 'Hello?', source: 'user' })
  await idle()
  expect(office.chatOf('writer').list).toMatchObject([
    {
      text: `ChatGPT couldn't take work on your plan, so this waits until ${clock(NOW + HOUR)}. It goes on by itself then.`,
    },
  ])
  expect(ran).toEqual([])

  // They have paid for a better plan.
  office.noticePlans({ renewed: ['codex'] })
  // The renewal lifts the refusal before its hour is over. The card runs first, since it was
  // queued first.
  await vi.waitFor(() => expect(ran).toEqual(['Go on.', 'Hello?']))
  expect(office.taskById('t')?.waitsFor).toBeUndefined()
})
