/*
 * Checks that names and roles can be read from JSON whose end hasn't arrived yet.
 */
import { expect, test } from 'vitest'
import { namedIn } from './recommendation'

test('specialists are named as soon as their name and role are complete', () => {
  const json = String.raw`{"team": [{"name": "Mo \"Ink\"", "role": "Writes"}, {"name": "Ann", "role": "Dra`
  expect(namedIn(json)).toEqual([{ name: 'Mo "Ink"', role: 'Writes' }])
  // The added `ws"` closes Ann's role, so she counts although her object and the array stay open.
  expect(namedIn(`${json}ws"`)).toHaveLength(2)
})
