/*
 * Runs the appending and the reading from the end against real files, where sizes and positions
 * count in bytes. Each test starts with neither the file nor its folder, and the first append
 * makes both.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { appendRecords, readRecords, recordsFromEnd } from './jsonLines'

let file: string

beforeEach(async () => {
  file = join(await temporaryFolder(), 'below', 'log.jsonl')
})

test('records are added at the end, in a folder that is made for them', () => {
  expect(readRecords(file)).toEqual([])
  const size = appendRecords(file, [{ a: 'é\n' }, { a: 2 }])
  expect(readFileSync(file)).toHaveLength(size)
  // `{"a":3}` is 7 bytes and its line end the eighth. No extra line end goes before it, since the
  // file already ends with one.
  expect(appendRecords(file, [{ a: 3 }])).toBe(size + 8)
  expect(readRecords(file)).toEqual([{ a: 'é\n' }, { a: 2 }, { a: 3 }])
})

test.each([
  ['half a record', '{"a":1}\n{"a":', [{ a: 1 }]],
  ['a record without its line end', '{"a":1}\n{"a":2}', [{ a: 1 }, { a: 2 }]],
  ['what a power cut leaves', '{"a":1}\n\0\0\0', [{ a: 1 }]],
  ['half a line alone', '{"a', []],
  [
    'conflict marks and Windows line ends',
    '<<<<<<< HEAD\r\n{"a":1}\r\n=======\r\n\r\n{"a":2}\r\n',
    [{ a: 1 }, { a: 2 }],
  ],
])('%s costs no other record', (_, text, records) => {
  // Appending nothing still makes the folder, without which `writeFileSync` would fail.
  appendRecords(file, [])
  writeFileSync(file, text)
  expect(readRecords(file)).toEqual(records)
  appendRecords(file, [{ a: 3 }])
  expect(readRecords(file)).toEqual([...records, { a: 3 }])
  expect(readFileSync(file, 'utf8').startsWith(text)).toBe(true)
})

test('lines of any length are read back, from any line on', () => {
  // These lie around the 65,536 bytes of one block and far above it. As é takes two bytes, a block
  // can begin inside a character.
  const lengths = [0, 1, 65_533, 65_534, 65_535, 65_536, 200_000, 3, 65_520, 1_000_000, 7, 0]
  const records = lengths.map((length, id) => ({
    [id % 3 ? 'id' : 'taskId']: id,
    text: 'é'.repeat(length / 2),
  }))
  appendRecords(file, records)
  const newestFirst = [...recordsFromEnd(file)]
  expect(newestFirst.map(({ record }) => record)).toEqual(records.toReversed())
  // For the oldest record `start` is 0, so nothing lies before it, and `next` is undefined like
  // the entry past the end.
  for (const [index, { start }] of newestFirst.entries()) {
    const [next] = recordsFromEnd(file, { before: start })
    expect(next).toEqual(newestFirst[index + 1])
  }
  const holding = [...recordsFromEnd(file, { holding: '"taskId"' })].map(({ record }) => record)
  expect(holding).toEqual(records.filter(record => 'taskId' in record).toReversed())
})
