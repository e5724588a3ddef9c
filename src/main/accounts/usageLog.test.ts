/*
 * Runs the usage log on real files in temporary folders, where opening it a second time plays the
 * part of a restart. The log is one state of its module that all tests here share, so a test opens
 * or resets it before it counts. Saves are delayed, and flushSaves brings them to disk at once;
 * without it, what was recorded since counts as lost in a crash. The last test is about the flags
 * for spending caps, which have a file of their own.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { NO_TOKENS } from '../../shared/accounts/pricing'
import { flushSaves, writeText } from '../files/store'
import { flushCostLog, openCostLog } from './costLog'
import { openDevFlags, setDevFlags, unlimitedUsage } from './devFlags'
import { reportedCost } from './metering'
import { openUsageLog, recordUsage, resetUsage, usageRecords, usageSummary } from './usageLog'

test('keeps the latest 20,000 calls, across a restart', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'usage-log.json')
  openUsageLog(file, folder)
  // The cost doubles as the call's number. The call of 39,999 is the 40,000th and cuts the list to
  // 20,000; the one of 40,000 makes it 20,001, so the oldest that may be given out is 20,001.
  for (let usd = 0; usd <= 40_000; usd += 1) recordUsage({ kind: 'turn', what: 'Ada', ...reportedCost(usd) })
  flushSaves()
  openUsageLog(file, folder)
  expect(usageRecords()).toHaveLength(20_000)
  expect([usageRecords()[0]?.usd, usageRecords().at(-1)?.usd]).toEqual([20_001, 40_000])
})

test('the app starts without a cost log that can’t be read', async () => {
  const folder = await temporaryFolder()
  // A folder has the name of a log file, so reading it as text fails.
  mkdirSync(join(folder, '2026-03-27.jsonl'))
  vi.spyOn(console, 'error').mockReturnValue()
  openUsageLog(join(folder, 'usage-log.json'), folder)
  expect(usageRecords()).toEqual([])
})

test('breaks down what calls cost', () => {
  resetUsage(1)
  const line = (model: string, usd: number | null) => ({ model, tokens: { ...NO_TOKENS, input: 10 }, usd })
  const turn = { kind: 'turn', what: 'Ada', agentId: 'ada', project: 'Shop', runtime: 'claude' } as const
  // Costs of calls and of their lines differ on purpose: 5 against 2 in the second call shows
  // which sums come from where.
  recordUsage({ ...turn, lines: [line('claude-opus-5-5', 1)], usd: 1, reportedUsd: 2 })
  recordUsage({ ...turn, lines: [line('claude-opus-5-5', 2), line('odd', null)], usd: 5, reportedUsd: 5 })
  recordUsage({ kind: 'side', what: 'title', lines: [], usd: 3 })

  const { since, total, byModel, byAgent, side, deltaPct, recent } = usageSummary()
  expect({ since, deltaPct, recent: recent.map(({ what }) => what) }).toEqual({
    since: 1,
    deltaPct: -50,
    recent: ['title', 'Ada', 'Ada'],
  })
  // The second call has a line without a price, so the comparison rests on the first alone: (1 -
  // 2) / 2 is -50 %.
  expect(total).toMatchObject({ usd: 9, credits: 9_000_000, reportedUsd: 7, count: 3, unpricedTokens: 10 })
  expect(
    [...byModel, ...byAgent, ...side].map(row => [row.key, row.label, row.usd, row.tokens.input]),
  ).toEqual([
    ['claude-opus-5-5', 'Opus 5.5', 3, 20],
    ['odd', 'odd', 0, 10],
    ['Shop:ada', 'Ada (Shop)', 6, 30],
    ['title', 'title', 3, 0],
  ])
})

test('what was spent while the clock ran ahead is counted once, and after a crash what came later is there too', async () => {
  const folder = await temporaryFolder()
  const [file, costs] = [join(folder, 'usage-log.json'), join(folder, 'usage')]
  // Timers stay real, so delayed saves and file work go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-05') })
  onTestFinished(() => void vi.useRealTimers())
  await openCostLog(costs)
  openUsageLog(file, costs)
  const spend = (day: string, usd: number): void => {
    vi.setSystemTime(new Date(day))
    recordUsage({ kind: 'turn', what: 'Ada', ...reportedCost(usd) })
    flushCostLog()
  }
  spend('2026-01-05', 1)
  spend('2026-02-05', 2)
  flushSaves()
  spend('2026-01-06', 4)
  // First 1 + 2 are saved, and 4 comes from the cost log. The 2 of February is in both and must
  // not count again. The next round adds the 8.
  for (const total of [7, 15]) {
    openUsageLog(file, costs)
    expect(usageSummary().total.usd).toBe(total)
    spend('2026-01-07', 8)
    flushSaves()
  }
})

test('spending caps are lifted until somebody wants them', async () => {
  const file = join(await temporaryFolder(), 'dev-flags.json')
  openDevFlags(file)
  expect(unlimitedUsage()).toBe(true)
  // A key that the flags don't know must outlive a change.
  writeText(file, '{"unlimitedUsage":true,"later":1}')
  openDevFlags(file)
  setDevFlags({ unlimitedUsage: false })
  expect(readFileSync(file, 'utf8')).toBe('{\n  "unlimitedUsage": false,\n  "later": 1\n}')
  openDevFlags(file)
  expect(unlimitedUsage()).toBe(false)
})
