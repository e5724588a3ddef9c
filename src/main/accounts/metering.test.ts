/*
 * Checks that a turn is charged for what it added to its session's running totals, at this app's
 * prices, with the provider's figure kept beside them. Most tests feed an `SdkMeter` by hand:
 * single requests go in through `observe`, and `result` then compares the totals with those of the
 * result before. The side calls let `metered` drive the meter over a made-up session and look at
 * the last record in the log. Turns on other programs go through `acpUsage`, which needs no meter.
 */
import { expect, test, vi } from 'vitest'
import { NO_TOKENS } from '../../shared/accounts/pricing'
import { acpUsage, metered, SdkMeter } from './metering'
import {
  countFrom,
  FRESH,
  STARTED_OVER,
  type ModelTotals,
  type SessionMessage,
  withPaid,
} from './sessionTotals'
import { usageRecords } from './usageLog'

const OPUS = 'claude-opus-5-5'
const HAIKU = 'claude-haiku-5-5'

const used = (totals: Partial<ModelTotals>): ModelTotals => ({
  inputTokens: 0,
  outputTokens: 0,
  cacheReadInputTokens: 0,
  cacheCreationInputTokens: 0,
  costUSD: 0,
  ...totals,
})

/**
 * The same `id` with another count stands for a further part of one answer, which replaces the
 * earlier count.
 */
const answer = (id: string, input_tokens: number, model = OPUS) =>
  ({ type: 'assistant', message: { id, model, usage: { input_tokens } } }) as const

test('a turn of a resumed session costs what it added to the totals', () => {
  const before = {
    usage: { [OPUS]: used({ inputTokens: 1000, costUSD: 0.004 }), [HAIKU]: used({}) },
    usd: 0.004,
  }
  const modelUsage = {
    [OPUS]: used({ inputTokens: 1500, costUSD: 0.006 }),
    [HAIKU]: used({}),
    // By the name that a cloud provider gives it.
    'eu.sonnet': used({ outputTokens: 100, costUSD: 0.001, canonicalModel: 'claude-sonnet-5-5' }),
    other: used({ outputTokens: 1, costUSD: 0.5 }),
  }
  const result = { type: 'result', total_cost_usd: 0.507, modelUsage } as const
  // Haiku didn't grow, so it gets no line. `other` has no price, so its `usd` is null and the sum
  // takes its reported dollars: 0.002 + 0.001 + 0.5 = 0.503, which is also 0.507 - 0.004.
  expect(new SdkMeter().result(result, before)).toEqual({
    lines: [
      { model: OPUS, tokens: { ...NO_TOKENS, input: 500 }, usd: 0.002, reportedUsd: 0.002 },
      { model: 'claude-sonnet-5-5', tokens: { ...NO_TOKENS, output: 100 }, usd: 0.001, reportedUsd: 0.001 },
      { model: 'other', tokens: { ...NO_TOKENS, output: 1 }, usd: null, reportedUsd: 0.5 },
    ],
    usd: 0.503,
    reportedUsd: 0.503,
    unpriced: true,
  })
})

test.each([
  ['more of everything', { [OPUS]: used({ inputTokens: 2 }) }, 0.2, false],
  ['fewer dollars', { [OPUS]: used({ inputTokens: 2 }) }, 0.05, true],
  ['fewer tokens', { [OPUS]: used({ inputTokens: 0 }) }, 0.2, true],
  ['a model less', {}, 0.2, true],
])('a session with %s than at its last result', (_, usage, usd, startedOver) => {
  const before = { usage: { [OPUS]: used({ inputTokens: 1 }) }, usd: 0.1 }
  // `toBe` asks for the very object, so totals that only grew must give back `before` itself.
  expect(countFrom(before, { usage, usd })).toBe(startedOver ? STARTED_OVER : before)
})

test.each([
  ['as the totals say', { cacheCreationEphemeral1hInputTokens: 250 }, 250],
  ["as the turn's own requests did", {}, 750],
])('cache writes last an hour %s', (_, totals, cacheWrite1h) => {
  const modelUsage = { [OPUS]: used({ cacheCreationInputTokens: 1000, ...totals }) }
  // Used only when the totals don't split the writes: 300 of 400 is a share of 0.75, so 750 of the
  // 1000 count as an hour's.
  const usage = { cache_creation_input_tokens: 400, cache_creation: { ephemeral_1h_input_tokens: 300 } }
  expect(new SdkMeter().result({ type: 'result', modelUsage, usage })?.lines[0]?.tokens).toEqual({
    ...NO_TOKENS,
    cacheWrite5m: 1000 - cacheWrite1h,
    cacheWrite1h,
  })
})

test('only requests above the line have the long-context price, each of them once', () => {
  const meter = new SdkMeter()
  const turn = (inputTokens: number) =>
    meter.result({ type: 'result', modelUsage: { [HAIKU]: used({ inputTokens }) } })?.usd
  meter.observe(answer('at the line', 100_000, HAIKU))
  meter.observe(answer('above', 120_000, HAIKU))
  meter.observe(answer('above', 120_000, HAIKU))
  // Exactly 100,000 isn't above the line. The other 120,000 cost 0.06, counted once since both
  // messages have one id.
  expect(turn(220_000)).toBeCloseTo(0.01 + 0.06, 9)
  // The totals grew by 100,000, and the first result used up the long request, so the plain price
  // holds again.
  expect(turn(320_000)).toBeCloseTo(0.01, 9)
})

test('what was cut off on a model too new for the price list costs what its family does, and only once', () => {
  const [model, meter] = ['claude-opus-9-1', new SdkMeter()]
  meter.observe(answer('a', 1000, model))
  const cutOff = meter.unanswered() ?? expect.unreachable()
  expect(cutOff).toMatchObject({ usd: 0.004, unpriced: false })
  const modelUsage = { [model]: used({ inputTokens: 3000, costUSD: 0.012 }) }
  const result = { type: 'result', total_cost_usd: 0.012, modelUsage } as const
  // A new meter has no requests of its own, so the 1000 tokens already paid come off the 3000:
  // 0.012 - 0.004 = 0.008.
  expect(new SdkMeter().result(result, withPaid(FRESH, cutOff.lines))?.usd).toBeCloseTo(0.008, 9)
})

test.each<[string, readonly SessionMessage[], number, object]>([
  [
    'left before its result',
    [answer('a', 1), answer('a', 1000), answer('b', 2000), answer('never read', 1)],
    0.012,
    { lines: [{ model: OPUS, tokens: { ...NO_TOKENS, input: 3000 }, usd: 0.012 }], usd: 0.012 },
  ],
  [
    'with dollars alone',
    [answer('a', 1), { type: 'result', total_cost_usd: 0.3, num_turns: 2, duration_ms: 40 }],
    0.3,
    { lines: [], usd: 0.3, reportedUsd: 0.3, unpriced: false, turns: 2, durationMs: 40 },
  ],
])('a side call %s', async (_, messages, dollars, record) => {
  const session = async function* () {
    yield* messages
  }
  const spent = vi.fn()
  const read: SessionMessage[] = []
  for await (const message of metered('status', session(), { spent })) {
    read.push(message)
    // Leaving the loop ends the generator at its `yield`, and its `finally` then charges what was
    // observed: 1000 for `a` and 2000 for `b`. The second session ends by itself before this.
    if (read.length === 3) break
  }
  expect(read).toEqual(messages.slice(0, 3))
  expect(spent).toHaveBeenCalledExactlyOnceWith(dollars)
  expect(usageRecords().at(-1)).toMatchObject({
    what: 'status',
    purpose: 'check-in',
    paidBy: 'dorvu',
    ...record,
  })
})

test.each([
  ['a known model', OPUS, 5000, 0.9, { usd: 0.02, unpriced: false, reportedUsd: 0.9 }],
  ['another model', 'gpt', 5000, 0.9, { usd: 0.9, unpriced: true, reportedUsd: 0.9 }],
  ['dollars alone', undefined, 0, 0.9, { usd: 0.9, unpriced: false, reportedUsd: 0.9 }],
  ['nothing', 'gpt', 0, 0, { usd: 0, unpriced: false, lines: [] }],
])('a turn on another program: %s', (_, model, input, reported, cost) => {
  // Without a price the reported dollars stand in, but `unpriced` is set only if tokens were used.
  expect(acpUsage(model, { ...NO_TOKENS, input }, reported)).toMatchObject(cost)
})
