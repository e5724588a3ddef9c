/*
 * Pins the ids that let two windows seed one text once.
 */
import { expect, it } from 'vitest'
import { seedClientId } from './noteCollab'

it('seeds by the text', () => {
  expect(seedClientId('abc', 'x')).toBe(1_552_651_761)
  expect(seedClientId('a', '😀')).toBe(seedClientId('a', '😁'))
})
