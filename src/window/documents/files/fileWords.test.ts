/*
 * Checks the file wording helpers with tables of names and sizes, mostly at the edges: names
 * without a usable extension, sizes just under a limit and uploads without bytes.
 */
import { expect, test } from 'vitest'
import { fileKind, fileLetters, fileSize, previewMime, uploadPercent } from './fileWords'

test.each([
  ['Plan.DOCX', 'doc', 'DOCX', undefined],
  ['a.numbers', 'sheet', 'NUM', undefined],
  ['photo.JPG', 'image', 'JPG', 'image/jpeg'],
  ['photo.heic', 'image', 'HEIC', undefined],
  ['terms.pdf', 'pdf', 'PDF', 'application/pdf'],
  ['.env', 'other', 'FILE', undefined],
  ['Makefile', 'other', 'FILE', undefined],
  ['a.', 'other', 'FILE', undefined],
])('%s is a file of the kind %s', (name, kind, letters, mime) => {
  expect([fileKind(name), fileLetters(name), previewMime(name)]).toEqual([kind, letters, mime])
})

// One byte under 10 KB is about 9.999, which rounds to 10 without a decimal. One byte under 1 MB
// still reads 1024 KB, because the unit is chosen before rounding.
test.each([
  [812, '812 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [14 * 1024, '14 KB'],
  [10 * 1024 - 1, '10 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [3.2 * 1024 ** 2, '3.2 MB'],
  [2000 * 1024 ** 3, '2000 GB'],
])('%i bytes read as %s', (bytes, words) => {
  expect(fileSize(bytes)).toBe(words)
})

test('an upload goes from 0 to 100, and an empty file is there at once', () => {
  const percents = [
    [0, 3],
    [2, 3],
    [4, 3],
    [0, 0],
  ].map(([sent = 0, total = 0]) => uploadPercent({ sent, total }))
  expect(percents).toEqual([0, 67, 100, 100])
})
