/*
 * Merges two changed texts, ours and theirs, by way of the old text that both came from, and
 * compares the result letter for letter. Where both add something at one place, the expected texts
 * put theirs first. The large texts are built once and changed by replacing a few words, so the
 * expected result is the same text with both replacements. The last tests get their old text from
 * commonText or withHeard instead of writing it out.
 */
import { expect, it } from 'vitest'
import { commonText, mergeLines, mergeTexts, withHeard } from './mergeTexts'

const LONG = Array.from({ length: 3000 }, (_, at) => `line ${at}\n`).join('')

/**
 * Only the headings differ: the table line and the blank lines come back 2000 times and can't tell
 * one chapter from another.
 */
const BOOK = Array.from({ length: 2000 }, (_, at) => `## ${at}\n\n| Unit |\n\n`).join('')

/**
 * Neighbouring paragraphs differ by their number alone, so a changed one still looks much like
 * those around it.
 */
const PAGES = Array.from({ length: 200 }, (_, at) => `What stands on ${at} it says.\n\n`).join('')

// After its name, each row has the old text, ours, theirs and the merged one. In "a b c d", ours
// drops "b" while theirs puts "new" before it and "4" at the end: "b" goes and both additions
// stay, as "a new c d 4". A paragraph that one side drops and the other edits is kept in its
// edited form, as "Very very long." shows.
it.each([
  ['nothing of ours', 'a b', 'a b', 'a c', 'a c'],
  ['nothing of theirs', 'a b', 'a c', 'a b', 'a c'],
  ['two places', 'one two three', 'one 2 three', 'one two three four', 'one 2 three four'],
  ['the same twice', 'one', 'one two', 'one two', 'one two'],
  ['a word further along', 'x', 'x Hello wor', 'x Hello world', 'x Hello world'],
  ['one place', 'a\n\nz', 'a\n\nours\n\nz', 'a\n\ntheirs\n\nz', 'a\n\ntheirs\n\nours\n\nz'],
  ['a paragraph of each at the end', 'a', 'a\n\nours', 'a\n\ntheirs', 'a\n\ntheirs\n\nours'],
  ['lines with nothing left of them', '- a b\n- c', '- d\n- e', '- f\n- g', '- f\n- g\n- d\n- e'],
  ['two additions that begin alike', 'a', 'a with leeks', 'a with butter', 'a with butter with leeks'],
  [
    'two ends of one sentence',
    'Buy bread.',
    'Buy bread and milk.',
    'Buy bread and tea.',
    'Buy bread and tea and milk.',
  ],
  ['two sentences behind one', 'Soup.', 'Soup. Hot.', 'Soup. With tea.', 'Soup. With tea. Hot.'],
  [
    'a sentence that ends earlier and one that goes on elsewhere',
    'Buy bread and milk, now.',
    'Buy bread, now.',
    'Then buy bread and milk, now!',
    'Then buy bread, now!',
  ],
  [
    'two lines of a list',
    '- a',
    '- a\n- milk',
    '- a\n- almond milk\n- tea',
    '- a\n- almond milk\n- tea\n- milk',
  ],
  [
    'two lines that are much alike',
    '- a',
    '- a\n- Never run the tests with the oven on',
    '- a\n- Never run the tests with the till open',
    '- a\n- Never run the tests with the till open\n- Never run the tests with the oven on',
  ],
  ['two lines amid a list', '- a\n- z', '- a\n- b c\n- z', '- a\n- b d\n- z', '- a\n- b d\n- b c\n- z'],
  [
    'a line that both went on with, and one more of each',
    '- a\n- z',
    '- a b\n- c\n- z',
    '- a d\n- e\n- z',
    '- a d\n- e\n- a b\n- c\n- z',
  ],
  ['the same addition beside another change', 'a b c', '1 b new c', 'a b new c', '1 b new c'],
  ['a removal where a word was added', 'a b c d', 'a c d', 'a new b c d 4', 'a new c d 4'],
  ['a removal beside an addition', 'a b c', 'a c', 'a b c d', 'a c d'],
  ['a word for another beside an addition', 'a b', 'a c', 'a b d\n', 'a c d\n'],
  [
    'a line that is gone and a word in it',
    '- milk\n- brown bread\n- eggs',
    '- milk\n- eggs',
    '- milk\n- brown bread, sliced\n- eggs',
    '- milk\n- brown bread, sliced\n- eggs',
  ],
  [
    'a shorter chapter and words in what it leaves out',
    '# One\n\nIt is long.\n\nVery long.\n\nToo long.\n\n# Two',
    '# One\n\nShort.\n\n# Two',
    '# One\n\nIt is long.\n\nVery very long.\n\nToo long.\n\n# Two',
    '# One\n\nShort.\n\nVery very long.\n\n# Two',
  ],
  ['an empty old text', '', 'same\nours', 'same\ntheirs', 'same\ntheirs\nours'],
  [
    'a long text',
    LONG,
    `ours\n${LONG}`,
    LONG.replace('line 2999', 'theirs'),
    `ours\n${LONG}`.replace('line 2999', 'theirs'),
  ],
  [
    'changes at both ends of a book',
    BOOK,
    BOOK.replace('## 3\n', '## Heat\n').replace('## 1900', '## 1900 and light'),
    BOOK.replace('## 5\n', '## Waves\n').replace('## 1950', '## 1950 and stars'),
    BOOK.replace('## 3\n', '## Heat\n')
      .replace('## 1900', '## 1900 and light')
      .replace('## 5\n', '## Waves\n')
      .replace('## 1950', '## 1950 and stars'),
  ],
  [
    'changes far apart',
    PAGES,
    PAGES.replace('on 3 it', 'on three it').replace('on 180 it', 'on 180, it'),
    PAGES.replace('on 1 it', 'on one it').replace('on 190 it', 'on 190, it'),
    PAGES.replace('on 1 it', 'on one it')
      .replace('on 3 it', 'on three it')
      .replace('on 180 it', 'on 180, it')
      .replace('on 190 it', 'on 190, it'),
  ],
])('brings %s together', (_what, old, ours, theirs, merged) => {
  expect(mergeTexts(old, ours, theirs)).toBe(merged)
})

// The rows have ours, theirs and the merged lines; the old line is the same for all. When ours
// makes it the oven's and theirs the till's, both lines stay whole, theirs first, and no words of
// the two are mixed.
it.each([
  [
    'both changed',
    '- oven.ts: bakes',
    '- till.ts: counts money',
    '- till.ts: counts money\n- oven.ts: bakes',
  ],
  ['one took out', '', '- shop.ts: sells bread', '- shop.ts: sells bread'],
  ['one added to', '- shop.ts: sells\n- Run it cold', '- shop.ts: sells', '- shop.ts: sells\n- Run it cold'],
])('keeps a line whole that %s, where nobody types together', (_what, ours, theirs, merged) => {
  // Without lines there is no line break either, or an emptied list would leave a blank line
  // between the headings.
  const text = (lines: string): string => `# Map\n${lines && `${lines}\n`}# Traps\n`
  expect(mergeLines(text('- shop.ts: sells'), text(ours), text(theirs))).toBe(text(merged))
})

it('is quick with a whole handbook, during which nothing else gets done', () => {
  // One sentence fills every paragraph ten times over, so only the number at its end sets it apart
  // from the other 999.
  const book = Array.from({ length: 1000 }, (_, at) => `${'So geht es „gut“. '.repeat(10)}${at}.\n\n`).join(
    '',
  )
  // The blank before the number and the full stop behind it make each pattern fit one whole
  // number, not the end of a longer one such as 13.
  const [ours, theirs] = [book.replace(' 3.', ' drei.'), book.replace(' 900.', ' 900 und mehr.')]
  const began = performance.now()
  expect(mergeTexts(book, ours, theirs)).toBe(ours.replace(' 900.', ' 900 und mehr.'))
  // In milliseconds, for the one merge between the two readings of the clock.
  expect(performance.now() - began).toBeLessThan(5000)
})

it('keeps all words of two texts that nobody knows the origin of', () => {
  const [ours, theirs] = ['Soup. Hot.\n\nBread.', 'Soup.\n\nBread. Warm.']
  // "Hot." is only in ours and "Warm." only in theirs. Measured against what the two share, both
  // are additions, so neither is taken for something that the other side removed.
  expect(mergeTexts(commonText(ours, theirs), ours, theirs)).toBe('Soup. Hot.\n\nBread. Warm.')
})

it.each([
  [
    'once',
    'Soup. Very hot. Hot today. From noon on.',
    'Soup. Very hot. Hot today. From noon on. With leeks.',
  ],
  [
    'though they heard nothing',
    'Soup. Call the baker today.',
    'Soup. Call the baker today. Hot today. With leeks.',
  ],
])('has what others may have heard of ours %s', (_, theirs, merged) => {
  // In the first row theirs already has "Hot today.", which mustn't come twice. In the second it
  // shares only the word "today" with it, by chance; were the sentence part of the start, its
  // absence from theirs would count as a removal and it would be lost.
  const start = withHeard('Soup.', 'Soup. Hot today.', theirs)
  expect(mergeTexts(start, 'Soup. Hot today. With leeks.', theirs)).toBe(merged)
})
