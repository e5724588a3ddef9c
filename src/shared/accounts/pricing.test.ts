/*
 * Checks which listed model an id is priced as, what its tokens cost, and what a call was for and
 * who pays for it. Dollar amounts are worked out from the real price list, so a changed price
 * there changes the expected numbers here.
 */
import { expect, test } from 'vitest'
import { paidBy, sidePurpose, turnPurpose } from './costPurpose'
import { costOf, NO_TOKENS, pricedLike, priceFor } from './pricing'

const MILLION = 1_000_000

// A provider's prefix and a date or version behind the id are accepted, but 5-55 must not pass for
// 5-5.
test.each([
  ['claude-sonnet-5-5-20261001', 'Sonnet 5.5'],
  ['anthropic.claude-opus-5-5', 'Opus 5.5'],
  ['CLAUDE-OPUS-5-5', 'Opus 5.5'],
  ['claude-haiku-5-5@20261001', 'Haiku 5.5'],
  ['us/claude-fable-5-1:0', 'Fable 5.1'],
  ['claude-opus-5', undefined],
  ['claude-opus-5-55', undefined],
])('%s is priced as %s', (id, name) => {
  expect(priceFor(id)?.name).toBe(name)
})

// Long tokens are part of the total, not extra. For Haiku, 300,000 cost $0.03; 200,000 of them are
// then repriced from $0.02 to $0.10, which makes $0.11.
test.each([
  ['claude-opus-5-5', { input: MILLION }, {}, 4],
  ['claude-opus-5-5', { cacheWrite1h: MILLION }, {}, 8],
  ['claude-opus-5-5', { cacheRead: MILLION, output: MILLION }, {}, 20.2],
  ['claude-haiku-5-5', { input: 300_000 }, { input: 200_000 }, 0.11],
  ['gpt', { input: MILLION }, {}, null],
])('%s, %j of which %j in long requests', (model, tokens, long, usd) => {
  const cost = costOf(model, { ...NO_TOKENS, ...tokens }, { ...NO_TOKENS, ...long })
  // Rounding removes floating-point noise, and `cost &&` lets the null of an unlisted model
  // through.
  expect(cost && Number(cost.toFixed(9))).toBe(usd)
})

test('a model that is too new for the list is taken for one of its family', () => {
  const models = ['claude-sonnet-6-1', 'claude-opus-5-5', 'gpt']
  expect(models.map(pricedLike)).toEqual(['claude-sonnet-5-5', 'claude-opus-5-5', 'gpt'])
})

// An explicit purpose wins over the reviewed card, and that card over the plain task.
test.each([
  [undefined, 'chat'],
  [{ source: 'task', taskId: 't', reviewCardId: 'c', purpose: 'fix' }, 'fix'],
  [{ source: 'task', taskId: 't', reviewCardId: 'c' }, 'review'],
  [{ source: 'system', quiet: true }, 'onboarding'],
  [{ source: 'task', taskId: 't' }, 'build'],
  [{ source: 'update' }, 'plan'],
  [{ source: 'user' }, 'chat'],
] as const)('the turn %j is for %s', (request, purpose) => {
  expect(turnPurpose(request)).toBe(purpose)
})

test('short questions by name', () => {
  expect(['status', 'card plan', 'flesh out'].map(sidePurpose)).toEqual([
    'check-in',
    'plan',
    'side:flesh out',
  ])
  expect(['status', 'flesh out'].map(name => paidBy('side', name))).toEqual(['dorvu', 'user'])
  expect(paidBy('turn', 'status')).toBe('user')
})
