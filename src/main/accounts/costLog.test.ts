import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { atEnd, setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { isCostRecord, type CostRecord, type OfProject, type Tokens } from '../../shared/accounts/costs'
import { costOf, NO_TOKENS } from '../../shared/accounts/pricing'
import { setUserDataFolder } from '../../shell/folders'
import { readRecords } from '../files/jsonLines'
import { flushSaves } from '../files/store'
import { payerOf, saveConfig } from './connection'
import { flushCostLog, openCostLog, recordOutcome } from './costLog'
import { acpUsage, metered, reportedCost, SdkMeter } from './metering'
import { countFrom, FRESH, sessionUsageOf, type ResultMessage, type SessionTotals } from './sessionTotals'
import { openUsageLog, recordUsage, usageSummary } from './usageLog'

let folder: string

const start = (): Promise<void> => {
  openUsageLog(join(folder, 'usage-log.json'), join(folder, 'usage'))
  return openCostLog(join(folder, 'usage'))
}

const quit = () => {
  flushCostLog()
  flushSaves()
}

beforeEach(async () => {
  folder = await temporaryFolder()
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'Date'],
    now: new Date(2026, 2, 27, 23, 59, 59, 500),
  })
  await start()
})

afterEach(() => {
  quit()
  vi.useRealTimers()
})

const inLog = (name: string) => join(folder, 'usage', name)

const days = () => readdirSync(join(folder, 'usage')).filter(name => name.endsWith('.jsonl'))

const kept = (): readonly CostRecord[] => days().flatMap(day => readRecords(inLog(day)).filter(isCostRecord))

/** A table's rows by their columns; no value in these tests holds a comma. */
const table = (name: 'records.csv' | 'summary.csv') => {
  const [header = '', ...rows] = readFileSync(inLog(name), 'utf8').trimEnd().split('\n')
  return rows.map(row => new Map(row.split(',').map((cell, index) => [header.split(',')[index], cell])))
}

const sum = (values: readonly unknown[] = []) =>
  values.reduce((total: number, value) => total + Number(value), 0)

const call = { kind: 'turn', what: 'Ada', project: 'Shop', cardId: 'card', taskId: 'task', turns: 1 } as const

test('all figures agree after weeks of mixed work, over midnights and restarts', async () => {
  const models = ['claude-opus-5-5', 'claude-sonnet-5-5-20261001', 'claude-haiku-5-5']
  const random = randomNumbers()
  /** A session's running totals, and what they were at its last result. */
  let session = FRESH
  let counted: SessionTotals | undefined
  let spent = 0
  const cards = new Map<string, number>()

  for (let step = 1; step <= 2000; step += 1) {
    const model = models[random(3)] ?? ''
    const tokens = { ...NO_TOKENS, input: random(9999), output: random(999), cacheRead: random(77_777) }
    const usd = costOf(model, tokens) ?? 0
    const card = `card ${random(40)}`
    const cardCall = { ...call, cardId: card, taskId: card }
    spent += usd
    const kind = random(3)
    if (kind > 0) cards.set(card, (cards.get(card) ?? 0) + usd)
    if (kind === 0) {
      await sideCall({ type: 'result', modelUsage: grown(FRESH, model, tokens).usage })
    } else if (kind === 1) {
      recordUsage({ ...cardCall, runtime: 'acp', ...acpUsage(model, tokens) })
    } else {
      session = grown(session, model, tokens)
      const result = { type: 'result', modelUsage: session.usage } as const
      const cost = new SdkMeter().result(result, countFrom(counted, session))
      counted = sessionUsageOf(result)
      recordUsage({ ...cardCall, runtime: 'claude', ...(cost ?? reportedCost(NaN)) })
    }
    vi.advanceTimersByTime(random(300))
    // A long break. Timers that others left in this process would tick all through it.
    if (step % 20 === 0) vi.setSystemTime(Date.now() + 5 * 3_600_000)
    if (step % 500 === 0) {
      quit()
      await start()
    }
  }
  for (const card of cards.keys()) recordOutcome({ how: 'finished', cardId: card, taskId: card })
  quit()

  const [calls, outcomes] = [false, true].map(isOutcome =>
    kept().filter(({ kind }) => (kind === 'outcome') === isOutcome),
  )
  const summary = table('summary.csv')
  const group = (name: string) => summary.filter(row => row.get('group') === name).map(row => row.get('usd'))
  expect(days().length).toBeGreaterThan(20)
  expect([
    sum(calls?.map(({ usd }) => usd)),
    sum(table('records.csv').map(row => row.get('record_usd'))),
    sum(group('project')),
    sum(group('purpose')),
    sum(group('model')),
    sum(group('paid_by')),
    usageSummary().total.usd,
  ]).toEqual(Array.from({ length: 7 }, () => expect.closeTo(spent, 3)))
  expect(outcomes?.map(({ cardId, usd }) => [cardId, usd])).toEqual(
    [...cards].map(([card, usd]) => [card, expect.closeTo(usd, 6)]),
  )
})

test('a client’s sums hold his own work alone, and tell what he has paid himself', async () => {
  setEnvironment({ ANTHROPIC_API_KEY: 'sk-ant-0123456789-abcd' })
  const usdOf = (group: string) =>
    table('summary.csv').flatMap(row =>
      row.get('group') === group ? [[row.get('key'), row.get('project_id'), row.get('usd')]] : [],
    )
  recordUsage({ ...call, projectId: 'a', connection: payerOf(), ...reportedCost(4) })
  setUserDataFolder(folder)
  saveConfig({ method: 'apiKey' })
  atEnd(() => saveConfig({}))
  recordUsage({ ...call, projectId: 'b', connection: payerOf(), ...reportedCost(2) })
  await sideCall({ type: 'result', total_cost_usd: 1 }, { project: 'Shop', projectId: 'b' })
  quit()
  expect(usdOf('project')).toEqual([
    ['Shop', 'a', '4'],
    ['Shop', 'b', '3'],
  ])
  expect(usdOf('card')).toEqual([
    ['card', 'a', '4'],
    ['card', 'b', '2'],
  ])
  expect(usdOf('connection')).toEqual([
    ['Claude account', '', '4'],
    ['API key sk-ant-…abcd', '', '3'],
  ])
  expect(table('records.csv').map(row => row.get('connection'))).toEqual([
    'Claude account',
    'API key sk-ant-…abcd',
    'API key sk-ant-…abcd',
  ])
})

test('a table with the columns of an earlier version is made anew', async () => {
  recordUsage({ ...call, ...reportedCost(1) })
  quit()
  writeFileSync(inLog('records.csv'), 'at,record_usd\n1,1\n')
  await start()
  expect(table('records.csv').map(row => row.get('record_usd'))).toEqual(['1'])
  expect(table('records.csv')[0]?.has('connection')).toBe(true)
})

test('a batch over midnight goes into both days', async () => {
  recordUsage({ ...call, ...reportedCost(1) })
  vi.advanceTimersByTime(999)
  recordUsage({ ...call, ...reportedCost(2) })
  expect(days()).toEqual([])
  vi.advanceTimersByTime(1)
  expect(days()).toEqual(['2026-03-27.jsonl', '2026-03-28.jsonl'])
  expect(table('records.csv').map(row => row.get('record_usd'))).toEqual(['1', '2'])
})

test('what a full disk refuses is written with the next call', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  recordUsage({ ...call, ...reportedCost(1) })
  mkdirSync(inLog('2026-03-27.jsonl'))
  quit()
  rmdirSync(inLog('2026-03-27.jsonl'))
  recordUsage({ ...call, ...reportedCost(2) })
  quit()
  expect(kept().map(({ usd }) => usd)).toEqual([1, 2])
})

test('no name runs as a formula in a spreadsheet', () => {
  recordUsage({ ...call, project: '=Shop', what: '@Ada', ...reportedCost(1) })
  quit()
  expect(table('records.csv').map(row => [row.get('project'), row.get('what')])).toEqual([
    ["'=Shop", "'@Ada"],
  ])
  expect(table('summary.csv').map(row => row.get('key'))).toContain("'=Shop")
})

test('half a line at the end, as after a kill, costs nobody else a record', async () => {
  recordUsage({ ...call, ...reportedCost(1) })
  quit()
  for (const file of ['2026-03-27.jsonl', 'records.csv']) appendFileSync(inLog(file), '{"at":1')
  await start()
  recordUsage({ ...call, ...reportedCost(2) })
  quit()
  expect(kept().map(({ usd }) => usd)).toEqual([1, 2])
  expect(table('records.csv').map(row => row.get('record_usd'))).toEqual(['1', undefined, '2'])

  rmSync(inLog('records.csv'))
  await start()
  expect(table('records.csv').map(row => row.get('record_usd'))).toEqual(['1', '2'])
})

test('a crash costs the breakdown no call that its day file has', async () => {
  const spend = (usd: number) => {
    vi.advanceTimersByTime(2000)
    recordUsage({ ...call, ...reportedCost(usd) })
  }
  spend(1)
  quit()
  await start()
  for (const usd of [2, 4]) spend(usd)
  vi.advanceTimersByTime(2000)
  await start()
  expect(usageSummary().recent.map(({ usd }) => usd)).toEqual([4, 2, 1])
})

test('what happens while earlier runs are still being counted is in the figures too', async () => {
  recordUsage({ ...call, ...reportedCost(1) })
  quit()
  vi.advanceTimersByTime(5000)
  const counted = start()
  recordOutcome({ how: 'failed', cardId: 'card', taskId: 'task' })
  recordUsage({ ...call, ...reportedCost(2) })
  await counted
  quit()
  expect(kept().at(1)).toMatchObject({ kind: 'outcome', usd: 1, turns: 1, durationMs: 5000 })
  expect(
    table('summary.csv')
      .find(row => row.get('group') === 'card')
      ?.get('usd'),
  ).toBe('3')
})

test('a quit in the middle of that leaves the tables for the next start to make', async () => {
  recordUsage({ ...call, ...reportedCost(1) })
  quit()
  rmSync(inLog('records.csv'))
  const counted = start()
  recordUsage({ ...call, ...reportedCost(2) })
  quit()
  await counted
  quit()
  await start()
  quit()
  expect(table('records.csv').map(row => row.get('record_usd'))).toEqual(['1', '2'])
  expect(table('summary.csv')[0]?.get('usd')).toBe('3')
})

/** Gives whole numbers from 0 up to a limit, the same ones in every run. */
function randomNumbers(): (below: number) => number {
  let seed = 1
  return below => (seed = (seed * 48_271) % 2_147_483_647) % below
}

async function sideCall(result: ResultMessage, of?: OfProject): Promise<void> {
  const session = async function* () {
    yield result
  }
  for await (const message of metered('title', session(), { of })) expect(message).toBe(result)
}

/** A session's totals after it used more. */
function grown({ usage, usd }: SessionTotals, model: string, tokens: Tokens): SessionTotals {
  const before = usage[model]
  const now = {
    inputTokens: (before?.inputTokens ?? 0) + tokens.input,
    outputTokens: (before?.outputTokens ?? 0) + tokens.output,
    cacheReadInputTokens: (before?.cacheReadInputTokens ?? 0) + tokens.cacheRead,
    cacheCreationInputTokens: 0,
    costUSD: 0,
  }
  return { usage: { ...usage, [model]: now }, usd }
}
