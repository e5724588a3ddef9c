/*
 * Pins down how a written reference splits into path and line, which texts count as paths, and how
 * full paths shorten to the project's own.
 */
import { expect, test } from 'vitest'
import { fromFolder, looksLikePath, parseRef } from './fileRef'

// Rows without a third entry expect no `line` at all. A range gives its first line, and a stray
// "%" stays as it is.
test.each([
  ['src/app.py:42', 'src/app.py', 42],
  ['src/app.py#L42', 'src/app.py', 42],
  ['src/app.py:42:7', 'src/app.py', 42],
  ['src/app.py#L10-L20', 'src/app.py', 10],
  ['src/app.py:10-20', 'src/app.py', 10],
  [' my%20notes.md ', 'my notes.md'],
  ['100%.md', '100%.md'],
  ['src/app.py', 'src/app.py'],
])('%s names a file and perhaps a line', (text, path, line?) => {
  expect(parseRef(text)).toEqual(line === undefined ? { path } : { path, line })
})

test('tells paths from other code', () => {
  const paths =
    'README.md .env docs/ src/app.py:10 src/app.py:10:4 src/app.py#L5 ../up/file.go /abs/path.txt Größe.md'
  expect(paths.split(' ').filter(text => !looksLikePath(text))).toEqual([])
  // Split at "|" because one entry holds a space; the "||" yields an empty text. The last entry
  // has 204 characters, over the limit of 200.
  const others =
    'Makefile|src|foo bar|https://example.com/a.html|~/x.txt|x.toString()||src/app.py:10-20|a//b.md'
      .split('|')
      .concat('src/app.py#L5-L9', `${'a/'.repeat(100)}b.md`)
  expect(others.filter(looksLikePath)).toEqual([])
})

test('a full path in the project is the same as its short one', () => {
  // The fourth path shares the folder's beginning but isn't below it, so it stays whole.
  const paths = ['./src/a.ts', '/home/lena/shop/src/a.ts', 'src/a.ts', '/home/lena/shop2/a.ts', 'docs//']
  expect(paths.map(path => fromFolder(path, '/home/lena/shop'))).toEqual([
    'src/a.ts',
    'src/a.ts',
    'src/a.ts',
    '/home/lena/shop2/a.ts',
    'docs',
  ])
})
