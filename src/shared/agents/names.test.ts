/*
 * Checks how a hire gets a first name through `withFirstName`, and how `pickName` chooses one once
 * names run short.
 */
import { expect, test } from 'vitest'
import { FIRST_NAMES, pickName, withFirstName } from './names'

// Clashes go by the first word in any case, so "Maya Lopez" falls to "maya" and the next free name
// is Theo.
test.each<[string, string, readonly string[], readonly [string, string]]>([
  [' Sam ', 'Writer', [], ['Sam', 'Writer']],
  ['Copywriter', 'Words', [], ['Copywriter', 'Words']],
  ['Content writer', '', [], ['Maya', 'Content writer']],
  ['Data Analyst', 'Numbers', ['Maya'], ['Theo', 'Numbers']],
  ['Anna Maria Berg', 'Books', [], ['Maya', 'Books']],
  ['Maya Lopez', 'Books', ['maya'], ['Theo', 'Books']],
  ['Robin', 'Books', [], ['Maya', 'Books']],
  ['', '', [], ['Maya', '']],
])('the hire "%s" (%s) beside %o is %o', (name, role, taken, expected) => {
  const named = withFirstName({ name, role, instructions: '' }, taken, ['robin'])
  expect([named.name, named.role]).toEqual(expected)
})

test('a preferred name counts while it is free, and names get numbers once all are in use', () => {
  expect([pickName([], [], 'Priya'), pickName([], ['priya K'], 'Priya')]).toEqual(['Priya', 'Maya'])
  // With the whole list taken, "Maya 2" is tried first; once that is avoided too, "Theo 2"
  // follows.
  expect([pickName(FIRST_NAMES), pickName(FIRST_NAMES, ['maya 2'])]).toEqual(['Maya 2', 'Theo 2'])
})
