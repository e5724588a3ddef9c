import { expect, test } from 'vitest'
import type { PermissionMode } from '../../../../shared/permissions/permissions'
import { modelOffer, modeOffer } from './choices'

const offers = (list: string) => list.split(', ').map(value => ({ value, name: value }))
const GEMINI = 'other, gemini-pro:high, gemini-pro:medium, gemini-flash'
const STRONG = { routed: { model: 'gemini', effort: 'high' } } as const

test.each([
  ['big-2, big', 'big-2', { name: 'BIG' }, 'big'],
  ['small, very-big', 'small', { name: 'big' }, 'very-big'],
  ['a, b', 'b', { name: 'unknown' }, 'b'],
  ['a, b', 'b', { name: 'unknown', usual: 'a' }, 'a'],
  ['a, b', 'b', { usual: 'a' }, 'a'],
  ['a, b', 'b', { usual: 'a', routed: {} }, 'b'],
  ['a, b medium', 'refused', {}, 'b medium'],
  [GEMINI, 'gemini-flash', STRONG, 'gemini-flash'],
  [GEMINI, 'gemini-pro:medium', STRONG, 'gemini-pro:high'],
  [GEMINI, 'other', { routed: { model: 'gemini' } }, 'gemini-pro:medium'],
  ['a/xhigh, a/high', 'a/xhigh', { routed: { effort: 'high' } } as const, 'a/high'],
])('of the models %s, at %s, %j takes %s', (list, current, wanted, taken) => {
  expect(modelOffer(offers(list), current, wanted)?.value).toBe(taken)
})

test.each<[string, string, PermissionMode, string | undefined]>([
  ['Read Only, Auto, Full Access', 'Read Only', 'acceptEdits', 'Auto'],
  ['Read Only, Auto, Full Access', 'Read Only', 'bypassPermissions', 'Auto'],
  ['Read Only, Auto, Full Access', 'Auto', 'dontAsk', 'Read Only'],
  ['build, plan', 'build', 'default', undefined],
  ['build, plan', 'plan', 'default', 'build'],
])('of the modes %s, at %s, %s takes %s', (list, current, mode, taken) => {
  expect(modeOffer({ via: 'modes', current, options: offers(list) }, mode)?.value).toBe(taken)
})
