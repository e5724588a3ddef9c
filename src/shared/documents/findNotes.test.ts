/*
 * Looks for one guide by searches typed in different ways, each of which must fail with a foreign
 * word added.
 */
import { expect, test } from 'vitest'
import { findNotes } from './findNotes'

const GUIDE = {
  title: 'L’Alsace',
  body: 'Die Öff\u00ADnungs\u00ADzeiten: 10\u00A0–\u202F12\u00A0h in der *Rue de l’Église*\nam [Markt](https://a.example/m), „Café“.',
}

test.each([
  '',
  ' öffnungszeiten ',
  'O\u0308ffnungszeiten: 10 - 12 h',
  "l'alsace",
  'der Rue de l’Église am Markt, "café"',
  '*rue',
  'a.example/m',
])('“%s” is found in a guide', search => {
  // An empty search returns both notes, so only the guide's presence counts.
  expect(findNotes([GUIDE, { title: 'Other', body: '' }], search)).toContain(GUIDE)
  expect(findNotes([GUIDE], `${search} Basel`)).toEqual([])
})
