/*
 * Checks the steps of a first run, the owner's first message and which of the manager's questions
 * are dropped.
 */
import { expect, test } from 'vitest'
import { dropFirstRunQuestion, firstBrief, managerNameOf, nextStep } from './firstRun'

test('steps and names', () => {
  // "brief" is the last step and stays, while the unknown "team" is found at -1 and so begins at
  // the first.
  expect(['welcome', 'brief', 'team'].map(nextStep)).toEqual(['connect', 'brief', 'welcome'])
  // The emoji takes two UTF-16 units, so it would end at 21, over the limit of 20, and is left out
  // whole.
  expect([' ', `${'a'.repeat(19)}🙂b`].map(managerNameOf)).toEqual(['Avery', 'a'.repeat(19)])
})

test('the first brief says only what the owner told', () => {
  expect(firstBrief({ business: 'Wick', about: ' ', need: 'More customers ' })).toBe(
    'Wick is what takes most of my time right now.\n\nWhere I most need help: More customers',
  )
  const told = { about: 'We sell\ncandles', kind: 'A shop', another: true, others: ['Rye'] }
  expect(firstBrief({ business: 'Wick', need: 'Ads', ...told }).split('\n\n')).toEqual([
    'Wick is another business of mine. We sell\ncandles',
    'What kind of business it is: a shop.',
    "This is an additional business; my other one is Rye, and this one is separate from them, so don't mix them up. Don't ask who I am or explain how the team works.",
    'Where I most need help: Ads',
    "Please don't ask me again about what I already told you: We sell candles. Three short questions at most.",
  ])
})

// The last line with a question mark is what counts, so "Where?" hides the question above it. Four
// questions reach the cap whatever the owner told.
test.each([
  ['Which town?', 4, '', 'cap'],
  ['What does your bakery sell?', 3, '', undefined],
  ['What does your bakery sell?', 1, 'Bread', 'known'],
  ['Thanks!\nWhat does Wick do ?', 1, 'Bread', 'known'],
  ['What does Wick do for its customers?', 1, 'Bread', undefined],
  ['Who are your main customers?', 1, 'Bread', 'known'],
  ['Who are your clients’ rivals?', 1, 'Bread', undefined],
  ['What do you sell? Ah, bread.\nWhere?', 1, 'Bread', undefined],
])('%j as question %i, told %j', (text, n, about, why) =>
  expect(dropFirstRunQuestion({ text, n }, about)).toBe(why),
)
