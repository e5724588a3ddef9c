/*
 * Holds `opened` and `written` to a round trip, and to giving an edited text its file's own mark
 * and line ends.
 */
import { expect, test } from 'vitest'
import { opened, written } from './textForm'

test.each([
  ['plain', 'one\ntwo\n'],
  ['empty', ''],
  ['without an end', 'one\r\ntwo'],
  ['of Windows, with a mark', '\uFEFFone\r\ntwo\r\n'],
  ['of an old computer', 'one\rtwo\r'],
  ['mixed', 'one\r\ntwo\nthree\rfour\n\r\nfive'],
  ['mixed, with an end', '\uFEFF\r\n\n\r\n'],
])('a text that is %s comes back as it was', (_, content) => {
  expect(opened(content)).not.toMatch(/[\r\uFEFF]/)
  expect(written(opened(content), content)).toBe(content)
})

test('an edit takes the form of its file, and leaves the other lines alone', () => {
  expect(written('one\nnew\ntwo\n', '\uFEFFone\r\ntwo\r\n')).toBe('\uFEFFone\r\nnew\r\ntwo\r\n')
  // Only "a" matches from above, and "d", "e" and the empty last line from below; the two new
  // lines take the first line's \r\n.
  expect(written('a\nnew\nnewer\nd\ne\n', 'a\r\nb\nc\nd\ne\r\n')).toBe('a\r\nnew\r\nnewer\r\nd\ne\r\n')
  expect(written('a\ne\n', 'a\r\nb\nc\nd\ne\n')).toBe('a\r\ne\n')
  expect(written('', 'a\r\nb\n')).toBe('')
  expect(written('one\ntwo', 'one')).toBe('one\ntwo')
})
