/*
 * Checks that the cost of turns is booked once, for the right day, and alike for agent, task,
 * card, day and project, also over midnight, restarts and stopped turns. A scripted model answers
 * with fixed token counts; turns go in through the queue or as a message, and their cost is read
 * from the office and the usage log. Tests that need a certain day fake `Date` alone, so that
 * timers, and with them the waiting, go on as usual. The usage log may hold earlier entries, so
 * tests remember its length and look only at what was added.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import { sideCall } from '../../../src/main/accounts/sideCall'
import { usageRecords } from '../../../src/main/accounts/usageLog'
import { flushSaves } from '../../../src/main/files/store'
import type { QueueItem } from '../../../src/main/office/agents/liveAgent'
import { readState } from '../../../src/main/office/state/projectState'
import { localDay } from '../../../src/shared/basics/localDay'
import { runCost } from '../../../src/shared/planning/run/runRules'
import { card } from '../../kit/card'
import { setEnvironment } from '../../kit/cleanup'
import { hold, scriptedModel, tool, usage } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/**
 * The first check is made at once, so this needs `enqueue` to mark the agent as running before it
 * returns. Otherwise it would be over before the turn began.
 */
const run = async ({ office }: OpenedOffice, item: QueueItem): Promise<void> => {
  const lead = office.mustGet('lead')
  office.enqueue(lead, item)
  await vi.waitFor(() => expect(lead.running).toBe(false), { interval: 20 })
}

/**
 * A missing amount counts as 0, and an empty list gives 0.
 */
const sum = (amounts: readonly (number | undefined)[]): number =>
  amounts.reduce((total: number, usd = 0) => total + usd, 0)

test('what turns cost is the same in every count, over midnight and a restart, until all of it is reset', async () => {
  // Ten minutes before midnight, local time, on the last day of March; months count from 0.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 31, 23, 50) })
  const model = await scriptedModel()
  // One reply for each of the four turns. The uneven token counts make a part that is lost,
  // doubled or rounded show in the sums.
  for (const input_tokens of [1000, 3333, 50_001, 7]) model.replies([usage({ input_tokens }), 'Yes.'])
  const before = usageRecords().length
  const opened = await openOffice(await temporaryProject())
  const { state, board } = opened.office
  const task = { id: 't', agentId: 'lead', title: 'Menu', brief: 'Write it.', createdAt: 1, updatedAt: 1 }
  state.tasks.put({ ...task, status: 'queued' })
  // The card is tied to the task, so the second turn has to show in the costs of both.
  board.put(card('c', { taskId: 't' }))
  await run(opened, { prompt: 'Hello?', source: 'user' })
  await run(opened, { prompt: 'Write it.', source: 'task', taskId: 't' })
  vi.setSystemTime(new Date(2025, 3, 1, 0, 10))
  await run(opened, { prompt: 'And now?', source: 'user' })
  // The last turn runs in a reopened office, which must add to the saved sums instead of starting
  // from 0.
  const again = await opened.reopen()
  await run(again, { prompt: 'Still there?', source: 'user' })

  const calls = usageRecords().slice(before)
  // The expected sums come from the log's single records, so each total of the office is compared
  // with the same source, to nine digits.
  const costOf = (picks: (call: (typeof calls)[number]) => boolean): unknown =>
    expect.closeTo(sum(calls.filter(picks).map(({ usd }) => usd)), 9)
  const { office } = again
  expect(calls.map(({ taskId }) => taskId)).toEqual([undefined, 't', undefined, undefined])
  expect(office.mustGet('lead').info.costUsd).toEqual(costOf(() => true))
  expect(office.taskById('t')?.costUsd).toEqual(costOf(({ taskId }) => taskId === 't'))
  expect(office.board.get('c')?.actual?.usd).toEqual(costOf(({ cardId }) => cardId === 'c'))
  expect(office.snapshot().spendInAll).toEqual(costOf(() => true))
  // Two turns ran on either side of midnight. Each day has just its own.
  expect([...office.state.spend]).toEqual(
    ['2025-03-31', '2025-04-01'].map(day => [day, costOf(({ at }) => localDay(at) === day)]),
  )

  // What nobody on the team spent counts as well.
  const inAll = office.spendInAll()
  // Side spending belongs to no agent or task, so only the overall sum shows it.
  office.addSideSpend(0.5)
  expect(again.events.findLast(({ type }) => type === 'spend')).toMatchObject({ total: inAll + 0.5 })

  // The card had cost something when a run took it.
  office.saveRun({ status: 'paused', plan: [{ cardId: 'c', sprintId: 's', tag: 'auto', startUsd: 1 }] })
  // The costs go to 0 everywhere, but the card stays in the run, which noted 1 dollar as its cost
  // at the start.
  office.resetCosts()
  expect([office.mustGet('lead').info.costUsd, office.snapshot().spendInAll]).toEqual([0, 0])
  expect(office.taskById('t')?.costUsd).toBeUndefined()
  expect(office.board.get('c')?.actual?.usd).toBe(0)
  expect(office.spendToday()).toBe(0)
  office.board.put(card('c', { actual: { minutes: 0, usd: 0.5 } }))
  // The card has cost 0.50 since the reset. Were the old start of 1 still taken off, the run's
  // cost would come out wrong.
  expect(runCost(office.state.autopilot, office.board)).toBe(0.5)
})

test('a turn after a full disk, on which its session couldn’t save its totals, is charged for itself alone', async () => {
  const model = await scriptedModel()
  // The second turn is dear and the third almost free, so a second charge for the second turn
  // can't go unnoticed.
  for (const input_tokens of [100_000, 50_000, 10]) model.replies([usage({ input_tokens }), 'Yes.'])
  const opened = await openOffice(await temporaryProject())
  for (const prompt of ['Hello?', 'And now?']) await run(opened, { prompt, source: 'user' })
  // The sessions are saved here as lines of JSON, in folders below this one.
  const sessions = join(process.env.CLAUDE_CONFIG_DIR ?? '', 'projects')
  const [file = ''] = readdirSync(sessions, { recursive: true, encoding: 'utf8' }).filter(name =>
    name.endsWith('.jsonl'),
  )
  const lines = readFileSync(join(sessions, file), 'utf8').split('\n')
  // Without its last line of totals, the file is as if the second turn's had never been written:
  // the session goes on from those of an earlier turn.
  const last = lines.findLastIndex(line => line.includes('"totalCostUSD"'))
  // Also rules out -1, with which `toSpliced` would quietly take out the last line instead.
  expect(last).toBeGreaterThan(0)
  writeFileSync(join(sessions, file), lines.toSpliced(last, 1).join('\n'))

  const again = await opened.reopen()
  const before = again.office.spendToday()
  await run(again, { prompt: 'Still there?', source: 'user' })
  // The ten tokens of this turn cost next to nothing. What the second turn cost was charged before
  // the restart.
  expect(again.office.spendToday() - before).toBeLessThan(0.01)
})

test('what a turn had cost when the app ended counts from the next start on, once, and for its own day', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 31, 23, 50) })
  const model = await scriptedModel()
  const held = hold()
  const read = tool('Glob', { pattern: '*.md' })
  // The first reply is paid for, then the held one keeps the turn open, so the app ends in the
  // middle of it. The reply after it is never asked for.
  model.replies([usage({ input_tokens: 200_000 }), read], held, 'Never heard.')
  model.replies([usage({ input_tokens: 10 }), 'All read.'])
  const opened = await openOffice(await temporaryProject())
  const lead = opened.office.mustGet('lead')
  opened.office.act({ type: 'send', agentId: 'lead', text: 'Read it.' })
  await held.reached
  // What a running turn has cost so far is kept apart; the agent's own sum, checked below, has
  // none of it until it is booked.
  await vi.waitFor(() => expect(opened.office.spendingNow()).toBeGreaterThan(0.1))
  const used = opened.office.spendingNow()
  expect(lead.info.costUsd).toBe(0)

  // What waits to be saved is made only then.
  opened.office.persist()
  flushSaves()
  // Read from the file as the app left it, and kept to be put back further down.
  const { openBills } = readState(opened.office.stateFile).state
  vi.setSystemTime(new Date(2025, 3, 1, 8))
  const again = await opened.reopen()
  const { office } = again
  await vi.waitFor(() => expect(office.mustGet('lead').info.costUsd).toBeCloseTo(used, 9))
  // The start is on 1 April, but the money was spent on 31 March and counts there.
  expect([...office.state.spend]).toEqual([['2025-03-31', expect.closeTo(used, 9)]])
  await vi.waitFor(() => expect(office.lastReply('lead')).toBe('All read.'))
  await vi.waitFor(() => expect(office.mustGet('lead').running).toBe(false))
  // Today has only the resumed turn with its ten tokens, and nothing of the bill from the day
  // before.
  expect(office.spendToday()).toBeLessThan(0.01)
  const inAll = office.spendInAll()
  expect(office.mustGet('lead').info.costUsd).toBeCloseTo(inAll, 9)

  // An older version, which doesn't know of such bills, goes on with the session and leaves them in the file.
  office.state.openBills = openBills
  office.persist()
  const { office: updated } = await again.reopen()
  await vi.waitFor(() => expect(updated.state.openBills).toEqual([]))
  // The bills are gone and the sum is the same, so they were recognised as paid.
  expect(updated.spendInAll()).toBeCloseTo(inAll, 9)
})

test('a turn over midnight counts for both days, and no part of it twice', async () => {
  setDevFlags({ unlimitedUsage: false })
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 31, 23, 50) })
  const model = await scriptedModel()
  const held = hold()
  const read = tool('Glob', { pattern: '*.md' })
  // The first reply falls before midnight and the last one after it, with the held reply in
  // between to keep the turn open.
  model.replies([usage({ input_tokens: 200_000 }), read], held, [
    usage({ input_tokens: 50_000 }),
    'All read.',
  ])
  const { office } = await openOffice(await temporaryProject())
  // Its long requests have a price of their own.
  office.setSettings({
    ...office.settings,
    defaults: { model: 'haiku' },
    budget: { perTaskUsd: 0, dailyUsd: 1 },
  })
  office.act({ type: 'send', agentId: 'lead', text: 'Read it.' })
  await held.reached
  await vi.waitFor(() => expect(office.spendingNow()).toBeGreaterThan(0.09))
  // About 0.10 of the dollar is used by a turn that isn't over, so running turns already lessen
  // what is left.
  expect(office.leftToday()).toBeLessThan(0.91)

  vi.setSystemTime(new Date(2025, 3, 1, 0, 10))
  // The new day starts with its full dollar, although the same turn still runs: its 0.10 belongs
  // to the day before.
  expect(office.leftToday()).toBe(1)
  held.release()
  await vi.waitFor(() => expect(office.mustGet('lead').running).toBe(false))
  // The turn costs about 0.105 in all. Booked whole on its last day, it would leave March empty;
  // booked by running totals, April would have the 0.10 as well.
  expect([...office.state.spend]).toEqual([
    ['2025-03-31', expect.closeTo(0.1, 3)],
    ['2025-04-01', expect.closeTo(0.005, 3)],
  ])
})

test('an answer counts as one turn, however many files the agent reads in it', async () => {
  const model = await scriptedModel()
  const read = tool('Glob', { pattern: '*.md' })
  // Three replies with four reads, two reads and the text. Counted by replies that makes 3 turns,
  // counted by reads it would be 6 or more.
  model.replies([read, read, read, read], [read, read], 'All read.')
  const before = usageRecords().length
  const opened = await openOffice(await temporaryProject())
  const { state } = opened.office
  const task = { id: 't', agentId: 'lead', title: 'Menu', brief: 'Read it.', createdAt: 1, updatedAt: 1 }
  state.tasks.put({ ...task, status: 'queued' })
  await run(opened, { prompt: 'Read it.', source: 'task', taskId: 't' })
  expect(opened.office.taskById('t')).toMatchObject({ status: 'done', turnsUsed: 3 })
  expect(usageRecords()[before]?.turns).toBe(3)
})

test('what a helper has cost after the reply counts as soon as it is stopped', async () => {
  const model = await scriptedModel()
  const held = hold()
  const read = tool('Glob', { pattern: '*.md' })
  // Matched by the helper's prompt, so these replies don't get mixed up with those that the lead
  // takes in order.
  model.on(/Look at all files/, [usage({ output_tokens: 50_000 }), read], held, 'Never heard.')
  const input = { description: 'Look', prompt: 'Look at all files.', subagent_type: 'general-purpose' }
  model.replies(tool('Agent', input), 'Somebody looks now.')
  model.replies('You are welcome.')
  const opened = await openOffice(await temporaryProject())
  const { office } = opened
  office.act({ type: 'send', agentId: 'lead', text: 'Have somebody look.' })
  await held.reached
  // The lead has answered while its helper is still held, so the helper's cost comes after the
  // reply.
  await vi.waitFor(() => expect(office.lastReply('lead')).toBe('Somebody looks now.'))
  office.act({ type: 'stop', agentId: 'lead' })
  await vi.waitFor(() => expect(office.mustGet('lead').running).toBe(false))
  const used = office.spendToday()
  // The helper's 50,000 output tokens alone cost more than a dollar, so it is certain that they
  // were counted at the stop.
  expect(used).toBeGreaterThan(1)
  // The session's next result has all of that in it as well.
  await run(opened, { prompt: 'Thanks.', source: 'user' })
  // Only the short answer may be added; the helper's cost, booked at the stop, must not come again
  // with the session's total.
  expect(office.spendToday() - used).toBeLessThan(0.05)
})

test.each([
  ['asks the person', tool('mcp__workspace__ask_user', { question: 'Soup?' }), 'asked'],
  ['wants what only they may allow', tool('Bash', { command: 'git push --force' }), 'destructive'],
])('an agent that %s isn’t paid for another answer', async (_, call, reason) => {
  const model = await scriptedModel()
  // The second reply is there to be asked for. If the turn went on after the tool call, it would
  // show as a second request.
  model.replies(call, 'I wait.')
  const opened = await openOffice(await temporaryProject())
  const { office } = opened
  // The engine is busy with others just then, so its Stop comes late.
  const take = office.takeToolResults
  vi.spyOn(office, 'takeToolResults').mockImplementation((...results) => {
    const until = performance.now() + 200
    // Blocks the thread for 200 ms. A timer would let the engine go on with other work meanwhile,
    // and the stop wouldn't be late.
    while (performance.now() < until);
    // The original was taken off the office above, so it needs the office given as `this`.
    take.apply(office, results)
  })
  const task = { id: 't', agentId: 'lead', title: 'Menu', brief: 'Write it.', createdAt: 1, updatedAt: 1 }
  office.state.tasks.put({ ...task, status: 'queued' })
  office.board.put(card('c', { taskId: 't', column: 'doing' }))
  await run(opened, { prompt: 'Write it.', source: 'task', taskId: 't' })
  expect(office.board.get('c')?.needsInput?.reason).toBe(reason)
  // The card waits for the person, and the model wasn't asked again after the tool call, even with
  // the late stop.
  expect(model.requests).toHaveLength(1)
})

test('no session is paid for a title that nobody sees', async () => {
  const model = await scriptedModel()
  // Claude Code asks for it only where it may also turn to other servers, which it doesn't get to here.
  const nowhere = 'http://127.0.0.1:9'
  // `undefined` takes the variable away. The proxies lead to a port of this machine instead of to
  // other servers, and the exception keeps the scripted model within reach.
  setEnvironment({
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: undefined,
    DISABLE_TELEMETRY: '1',
    DISABLE_ERROR_REPORTING: '1',
    DISABLE_AUTOUPDATER: '1',
    HTTPS_PROXY: nowhere,
    HTTP_PROXY: nowhere,
    NO_PROXY: '127.0.0.1',
  })
  // Answers everything, so a request for a title would succeed and be listed below instead of
  // failing unseen.
  model.on(() => true, 'Blue.')
  const question = 'Which colour is best for the kitchen?'
  await run(await openOffice(await temporaryProject()), { prompt: question, source: 'user' })
  await sideCall('Colours', 'You help.', question)
  // Exactly two requests: the turn's, which has more text around the question, and the side
  // call's, which is the question alone.
  expect(model.requests.map(({ text }) => text)).toEqual([expect.stringContaining(question), question])
})
