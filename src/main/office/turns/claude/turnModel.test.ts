/*
 * Checks the precedence by which turnModel picks model and effort: each row gives the choices and
 * the pair that must come out.
 */
import { expect, test } from 'vitest'
import { LADDER, LEAD_EFFORT, LEAD_MODEL } from '../../../../shared/accounts/ladder'
import type { TierModel } from '../../../../shared/accounts/routing'
import { turnModel } from './turnModel'

const lead = { model: LEAD_MODEL, effort: LEAD_EFFORT }
const routed = { model: 'sonnet', effort: 'high' } as const

test.each<[string, Parameters<typeof turnModel>[0], TierModel]>([
  ['a lead without choices', { set: {}, usual: lead }, lead],
  ['a lead whose effort was set', { set: { effort: 'max' }, usual: lead }, { ...lead, effort: 'max' }],
  ['a model that was set', { set: { model: 'haiku' }, routed }, { model: 'haiku', effort: 'high' }],
  ['a routed turn', { set: { effort: 'low' }, routed, usual: lead }, routed],
  ['a ladder step', { step: LADDER[4], set: { model: 'haiku' }, routed }, { model: 'opus', effort: 'high' }],
  ['a step that names no effort', { step: LADDER[0], set: { effort: 'max' } }, { model: 'haiku' }],
])('%s', (_, choices, expected) => {
  // toEqual passes over keys that are undefined, so the last row may expect just a model: its step
  // without an effort yields effort undefined, and the 'max' that was set doesn't fill in.
  expect(turnModel(choices)).toEqual(expected)
})
