/*
 * Runs the reading and the changing of front matter on short literal files. Reading is checked by
 * the values and the body that come out. Changing is checked by the exact text, so that an
 * untouched comment or line end counts too, and at the end by reading back what was written.
 */
import { describe, expect, test } from 'vitest'
import { changeFrontmatter, parseFrontmatter } from './frontmatter'

describe('reading', () => {
  // The first closing line ends the block, so later rules stay in the body. Text between rules
  // parses as a plain string, not as keys, and `---js` opens no block: both files come back whole
  // as body.
  test.each([
    ['a block', '---\na: 1\n---\n\nHello\n', { a: 1 }, '\nHello\n'],
    ['Windows line ends and a byte order mark', '\uFEFF---\r\na: 1\r\n---\r\nHello\r\n', { a: 1 }, 'Hello\n'],
    ['a rule in the text', '---\na: 1\n---\nHello\n---\nb: 2\n---\n', { a: 1 }, 'Hello\n---\nb: 2\n---\n'],
    ['nothing below the block', '---\na: 1\n---', { a: 1 }, ''],
    ['an empty block', '---\n---\nHello', {}, 'Hello'],
    ['no block', 'Hello\n', {}, 'Hello\n'],
    ['a block without its end', '---\na: 1\n', {}, '---\na: 1\n'],
    ['plain text between rules', '---\nHello\n---\n', {}, '---\nHello\n---\n'],
    ['a block of code', '---js\n{ a: process.exit() }\n---\n', {}, '---js\n{ a: process.exit() }\n---\n'],
  ])('%s', (_, file, values, body) => {
    expect(parseFrontmatter(file)).toMatchObject({ values, body })
  })

  test('texts come as they were typed', () => {
    // As numbers, 007 would be 7 and 1234e567 infinite, so the typed source is given instead.
    // Quotes are dropped, and a key without a value counts like a missing one.
    const { values, text, texts } = parseFrontmatter(
      '---\ntitle: 007\nname: 2024-01-01\nrole: True\nicon: "1.10"\nmodel:\ncards: [1234e567, 0012, ab]\n---\n',
    )
    expect(['title', 'name', 'role', 'icon', 'model', 'owner'].map(text)).toEqual([
      '007',
      '2024-01-01',
      'True',
      '1.10',
      undefined,
      undefined,
    ])
    expect(texts('cards')).toEqual(['1234e567', '0012', 'ab'])
    expect(texts('title')).toBeUndefined()
    expect(values.role).toBe(true)
  })

  // Lines count from the opening "---". In the first row `role: ` takes six columns, so the fault
  // is at column 7. An alias without its anchor only fails on conversion, and that message names
  // it without a place.
  test.each([
    ['---\nrole: tests: all\n---\n', 'at line 2, column 7.'],
    ['---\r\n\r\nid: 1\r\nid: 2\r\n---\r\n', 'at line 4, column 1.'],
    ['---\ntitle: *Important*\n---\n', 'Important*.'],
  ])('a block that is no YAML is reported and never rewritten: %j', (file, where) => {
    expect(() => parseFrontmatter(file)).toThrow(where)
    // Even a change that would replace the broken title fails, since the block is read before any
    // key is changed.
    expect(() => changeFrontmatter(file, { title: 'New' })).toThrow(where)
  })
})

describe('changing', () => {
  // Each oddity would be lost if the block were written anew from its values: the library number
  // has more digits than a JavaScript number holds exactly.
  const AGENT = `---
# Hired in spring.
name: Ada   # after the countess
library: 12345678901234567890
cards:
  - 0012   # the first
  - ab

# Which model it runs on.
model: >-
  a model
  with a long name
role: "Engineer"
---
Writes code.
`
  // A changed value keeps the comment behind it, while a removed key takes its own along. The "12"
  // gets quotes, or it would be read as a number.
  test.each<[string, Readonly<Record<string, unknown>>, string, string]>([
    ['a value beside a comment', { name: 'Bo' }, 'name: Ada   #', 'name: Bo   #'],
    ['a value of several lines', { model: 'x' }, 'model: >-\n  a model\n  with a long name\n', 'model: x\n'],
    ['a list', { cards: ['12'] }, 'cards:\n  - 0012   # the first\n  - ab\n', 'cards: ["12"]\n'],
    ['a key removed', { name: undefined }, 'name: Ada   # after the countess\n', ''],
    ['a list removed', { cards: undefined }, 'cards:\n  - 0012   # the first\n  - ab\n', ''],
    ['new keys', { area: 'a: b', at: 5 }, '"Engineer"\n', '"Engineer"\narea: "a: b"\nat: 5\n'],
    ['nothing new', { name: 'Ada', cards: ['0012', 'ab'], role: 'Engineer', area: undefined }, '', ''],
  ])('%s leaves the rest as it is', (_, changes, before, after) => {
    expect(changeFrontmatter(AGENT, changes)).toBe(AGENT.replace(before, after))
    const windows = (text: string) => `\uFEFF${text.replaceAll('\n', '\r\n')}`
    // Inserted lines must take the file's own line ends, and the mark must stay in front.
    expect(changeFrontmatter(windows(AGENT), changes)).toBe(windows(AGENT.replace(before, after)))
  })

  // Keys in braces or indented are first laid out one to a line. A new key at the margin wouldn't
  // belong to an indented block.
  test.each([
    ['a new file', '', '---\nb: 2\n---\n\nNew\n'],
    ['a file without a block', 'Old\r\n', '---\r\nb: 2\r\n---\r\n\r\nNew\r\n'],
    ['a file that ends with its block', '---\nb:\n---', '---\nb: 2\n---\n\nNew\n'],
    ['values in braces', '---\n{ a: 1, b: 1 }\n---\nOld', '---\na: 1\nb: 2\n---\n\nNew\n'],
    ['indented keys', '---\n  a: 1\n---\nOld', '---\na: 1\nb: 2\n---\n\nNew\n'],
  ])('%s gets a key and a body', (_, file, changed) => {
    expect(changeFrontmatter(file, { b: 2 }, '\nNew\n')).toBe(changed)
  })

  test.each([
    ['', ' a ', 'a: b', 'a #b', '- a', '# a', '---', '*a*', '@a', 'yes', 'null', '2024-01-01', '1e5', 'a\nb'],
    [
      '“a”, ‘b’',
      '"a"',
      "it's",
      '{a}',
      'a\\nb',
      'x'.repeat(300),
      `${'x '.repeat(100)}x`,
      '\uFEFFa',
      'a\u00A0',
    ],
  ])('what is written reads the same: %j', (...values) => {
    const fields = Object.fromEntries(values.map((value, index) => [`key${index}`, value]))
    // Each text stands alone, in a list and in a nested map, because commas and braces need quotes
    // only inside the latter two.
    const all = { ...fields, values, source: fields }
    expect(parseFrontmatter(changeFrontmatter('', all)).values).toEqual(all)
  })
})
