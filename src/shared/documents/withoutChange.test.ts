import { expect, test } from 'vitest'
import { withoutChange } from './withoutChange'

const lines = (...each: readonly string[]): string => each.map(line => `${line}\n`).join('')

test.each([
  ['nothing came after it', lines('a'), lines('a', 'b'), lines('a', 'b'), lines('a')],
  [
    'others wrote elsewhere',
    lines('a', 'x', 'y', 'z'),
    lines('one', 'a', 'x', 'y', 'z'),
    lines('one', 'a', 'x', 'y', 'z', 'two'),
    lines('a', 'x', 'y', 'z', 'two'),
  ],
  [
    'it took lines away',
    lines('a', 'b', 'c', 'd', 'e'),
    lines('a', 'c', 'd', 'e'),
    lines('a', 'c', 'd', 'E'),
    lines('a', 'b', 'c', 'd', 'E'),
  ],
  ['others changed the same line', lines('a'), lines('b'), lines('c'), undefined],
  ['others wrote right beside it', lines('a'), lines('a', 'b'), lines('a', 'b', 'c'), undefined],
])('a change comes out again when %s', (_, before, after, now, left) => {
  expect(withoutChange(before, after, now)).toBe(left)
})
