/*
 * Checks the dollar cost worked out from the Claude Agent SDK's messages, with a scripted model
 * that reports fixed token counts. One test resumes a session and hands its running totals from
 * query to query; the other leaves a query early and reads the usage log.
 */
import { query } from '@anthropic-ai/claude-agent-sdk'
import { expect, test } from 'vitest'
import { metered, SdkMeter } from '../../../src/main/accounts/metering'
import { countFrom, sessionUsageOf, type SessionTotals } from '../../../src/main/accounts/sessionTotals'
import { usageRecords } from '../../../src/main/accounts/usageLog'
import { scriptedModel, tool, usage } from '../../kit/model'

const options = { model: 'claude-opus-5-5', permissionMode: 'bypassPermissions' } as const

test('the turns of a session cost what Claude Code says in all, also after it is resumed', async () => {
  const model = await scriptedModel()
  model.replies(
    [usage({ input_tokens: 900, cache_creation_input_tokens: 5000 }), tool('Bash', { command: 'ls' })],
    [usage({ input_tokens: 40, cache_read_input_tokens: 5900 }), 'One file.'],
  )
  model.replies([usage({ input_tokens: 7000, output_tokens: 10 }), 'Yes.'])

  let before: SessionTotals | undefined
  let resume: string | undefined
  const costs: number[] = []
  for (const prompt of ['How many files?', 'Sure?']) {
    const meter = new SdkMeter()
    for await (const message of query({ prompt, options: { ...options, resume } })) {
      meter.observe(message)
      if (message.type !== 'result') continue
      const now = sessionUsageOf(message)
      // The result of a resumed query carries the totals of the whole session, so the earlier
      // totals are taken off here. Otherwise the first prompt would be paid for twice.
      costs.push(meter.result(message, countFrom(before, now))?.usd ?? 0)
      before = now
      resume = message.session_id
    }
  }
  // 7000 input tokens at 4 dollars a million and 10 output tokens at 20 make 0.028 + 0.0002 =
  // 0.0282 dollars.
  expect(costs[1]).toBeCloseTo((7000 * 4 + 10 * 20) / 1_000_000, 9)
  expect((costs[0] ?? 0) + (costs[1] ?? 0)).toBeCloseTo(before?.usd ?? 0, 9)
})

test('a side call that is left after its first answer is recorded all the same', async () => {
  const model = await scriptedModel()
  model.replies([usage({ input_tokens: 1000, output_tokens: 0 }), 'A title'])
  for await (const message of metered('title', query({ prompt: 'A title, please.', options }))) {
    if (message.type === 'assistant') break
  }
  // The loop broke off before a result message, yet 1000 input tokens at 4 dollars a million are
  // booked as 0.004.
  expect(usageRecords().at(-1)).toMatchObject({ what: 'title', usd: 0.004, unpriced: false })
})
