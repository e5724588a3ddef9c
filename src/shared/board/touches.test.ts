/*
 * Covers when two cards' file lists collide, and which card holds a file against another that
 * wants it. The first part compares plain lists of paths; the second works on whole cards, where
 * column, bundle, start and agent decide too.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { holderOf, overlap } from './touches'

test.each([
  ['the same file', ['./src/a.ts '], ['src/a.ts'], { on: 'src/a.ts' }],
  ['different files', ['src/a.ts'], ['src/b.ts'], undefined],
  ['names that begin alike', ['src/a'], ['src/a.ts'], undefined],
  ['a file in a folder', ['src/main/*'], ['src/b.ts', 'src/main/a.ts'], { on: 'src/main/a.ts' }],
  ['a folder in a folder', ['src/'], ['src/main/'], { on: 'src/' }],
  ['no files', ['src/a.ts'], [' ', '*'], { unknown: true }],
  ['one name in two folders', ['a/index.ts'], ['b/index.ts'], undefined],
  ['a hot name in two folders', ['a/go.sum'], ['b/go.sum'], { on: 'go.sum' }],
  ['a lock file and its manifest', ['yarn.lock'], ['web/package.json'], { on: 'package.json' }],
  ['a hot name of the project', ['a/routes.ts'], ['b/routes.ts'], { on: 'routes.ts' }, ['x/routes.ts']],
  ['a hot folder', ['db/1.sql'], ['db/2.sql'], { on: 'db/' }, ['db/']],
  ['end-to-end tests', ['tests/e2e/a.ts'], ['tests/e2e/b.ts'], { on: 'the e2e tests' }],
])('cards overlap on %s', (_case, a, b, expected, hot?: string[]) => {
  // Paths match by whole names, so "src/a" doesn't meet "src/a.ts". A hot file meets its namesake
  // in any folder, and a list with nothing but blanks or "*" gives unknown instead of no overlap.
  expect(overlap(a, b, { hot })).toEqual(expected)
})

test('a card whose Touches often miss counts with the folders of its files', () => {
  const cautious = { a: true }
  expect(overlap(['src/a.ts'], ['src/b.ts'], { cautious })).toEqual({ on: 'src/b.ts' })
  // Files at the root have no folder to widen to, so caution changes nothing for them.
  expect(overlap(['a.ts'], ['b.ts'], { cautious })).toBeUndefined()
})

test('a file is held by the running card that touches or claimed it, outside the asking card’s bundle', () => {
  const cards = [
    card('waits', { files: ['a.ts'] }),
    card('no files', { column: 'doing' }),
    card('head', { column: 'doing', files: ['a.ts'] }),
    card('asks', { column: 'doing', bundledWith: 'head', files: ['a.ts'] }),
    card('beside', { column: 'doing', bundledWith: 'head', files: ['a.ts'] }),
    card('other', { column: 'doing', files: ['b.ts'], claims: ['a.ts'] }),
  ]
  expect(holderOf('b.ts', cards, 'asks')?.id).toBe('other')
  // "head" and "beside" name the file too, but they share the asking card's bundle and so don't
  // hold it.
  expect(holderOf('a.ts', cards, 'asks')).toBeUndefined()
  // For a card outside the bundle, "head" does hold it. "waits" comes earlier in the list but
  // isn't running.
  expect(holderOf('a.ts', cards, 'no files')?.id).toBe('head')
  expect(holderOf('c.ts', cards, 'asks')).toBeUndefined()
})

test.each([
  ['the other started first', { startedAt: 2 }, { startedAt: 1 }, true],
  ['the other started later', { startedAt: 1 }, { startedAt: 2 }, false],
  ['the other is queued', { startedAt: 1 }, {}, false],
  ['only the queued one has it', { startedAt: 1, files: [] }, {}, true],
  ['it is queued for the same agent', { startedAt: 1, files: [] }, { assignee: 'ada' }, false],
])('of two cards on one file: %s', (_case, ours, theirs, isHeld) => {
  const cards = [
    card('other', { column: 'doing', assignee: 'ben', files: ['a.ts'], ...theirs }),
    card('asks', { column: 'doing', assignee: 'ada', files: ['a.ts'], ...ours }),
  ]
  // Where both cards name the file, the earlier start wins, and a card that has started isn't held
  // by a queued one. If the asking card doesn't name it, a queued card holds it too, unless both
  // have the same agent.
  expect(holderOf('a.ts', cards, 'asks') !== undefined).toBe(isHeld)
})
