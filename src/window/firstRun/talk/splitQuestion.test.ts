/*
 * Checks how a reply of the manager's becomes a heading: which sentences make the title, what is
 * left as a hint, and which lines become the list. The tables go from single questions to several
 * at once and then to lists, as splitQuestion treats these differently.
 */
import { expect, test } from 'vitest'
import { splitQuestion } from './splitQuestion'

// The title runs from the first asking sentence to the last, with what stands between, and the
// hint is what follows in the same paragraph. "Take your time." is on a line of its own, so it
// gives no hint. The stop in "$12.50" has no space after it and "Dr." is a known short form, so
// neither ends a sentence.
test.each([
  [
    'Good to meet you.\n\n**Who** books most? A rough idea is fine.',
    'Who books most?',
    'A rough idea is fine.',
  ],
  ['Hi! Who buys? It helps me plan. And when?', 'Who buys? It helps me plan. And when?', undefined],
  ['Is a haircut still $12.50 on weekdays?', 'Is a haircut still $12.50 on weekdays?', undefined],
  ['Got it. Is your site still www.rye.com?', 'Is your site still www.rye.com?', undefined],
  [
    'Thanks. Do you use tools, e.g. a till? Or Dr. Bee vs. Acme Inc. (Austin)?',
    'Do you use tools, e.g. a till? Or Dr. Bee vs. Acme Inc. (Austin)?',
    undefined,
  ],
  ['Fine. Is it called "Rye?" Tell me.', 'Is it called "Rye?"', 'Tell me.'],
  ['...so who buys?', 'so who buys?', undefined],
  ['Who buys?\nTake your time.', 'Who buys?', undefined],
  ['No question. At all.', 'No question. At all.', undefined],
  ['???', '???', undefined],
  [' ', '', undefined],
])('%j asks %j', (reply, title, hint) =>
  expect(splitQuestion(reply)).toEqual({ title, ...(hint && { hint }) }),
)

// Several asking parts become one numbered list. In the last row the first part holds two items
// and the paragraph adds a third; old marks are dropped before numbering.
test.each([
  ['### How *fast* would you like to answer?', { title: 'How fast would you like to answer?' }],
  [
    'First, who buys?\n\nSecond, which days are slow?',
    { title: 'A few questions:', list: '1. First, who buys?\n2. Second, which days are slow?' },
  ],
  [
    '1. Who buys?\n2. When?\n\nAnd how do they pay?',
    { title: 'A few questions:', list: '1. Who buys?\n2. When?\n3. And how do they pay?' },
  ],
])('every question of %j can be answered', (reply, heading) => expect(splitQuestion(reply)).toEqual(heading))

const TABLE = '| Plan | For |\n| --- | --- |\n| A | Walk-ins |\n| B | Offices |'
/**
 * The second item runs over two lines, to show that a line set in by two spaces or more stays with
 * its item.
 */
const LIST = '1. Weekday sales\n2. Catering\n   for offices\n3. Reviews'

// A list after the question is taken before one ahead of it, even with a paragraph between. Lines
// without marks count as choices only after a question or a colon, so "A fine shop" gives no list.
// When the items themselves ask, "Two things:" becomes their title, while "Nice to meet you." is
// dropped and the items are joined into one.
test.each([
  [`Welcome!\n\nWhich of these matters most?\n\n${LIST}`, 'Which of these matters most?', LIST],
  [`Here is what I see:\n${LIST}\n\nWhich matters most?`, 'Which matters most?', LIST],
  [
    'Nice. Do you want:\n• more walk-ins, or\n• more regulars?',
    'Do you want:',
    '- more walk-ins, or\n- more regulars?',
  ],
  [`Which matters most?\n\nHere are the options:\n\n${LIST}`, 'Which matters most?', LIST],
  [`I could do this:\n${LIST}\n\nEach takes a week.\n\nWhich comes first?`, 'Which comes first?', LIST],
  [
    'Which matters most?\n\n**A.** Sales\n**B.** Catering',
    'Which matters most?',
    '- A. Sales\n- B. Catering',
  ],
  [
    'Nice.\n\nWhich matters most?\n\nMore walk-ins\nMore regulars\nCatering',
    'Which matters most?',
    '- More walk-ins\n- More regulars\n- Catering',
  ],
  [`Which plan fits?\n\n${TABLE}\n\nTake your time.`, 'Which plan fits?', TABLE],
  ['Good to meet you\nA fine shop\n\nWho buys?', 'Who buys?', undefined],
  ['Two things:\n1. Who buys?\n2. And when?', 'Two things:', '1. Who buys?\n2. And when?'],
  ['Nice to meet you.\n1. Who buys?\n2. And when?', 'Who buys? And when?', undefined],
  ['Thanks.\n\n2. Who buys most?', 'Who buys most?', undefined],
])('a list that is asked about stands with its question: %j', (reply, title, list) =>
  expect(splitQuestion(reply)).toEqual({ title, ...(list && { list }) }),
)
