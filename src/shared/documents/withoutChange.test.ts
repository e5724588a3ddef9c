import { expect, test } from 'vitest'
import { takeOut, withoutChange } from './withoutChange'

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
  [
    'others have taken a part of it back',
    lines('a', 'b', 'c', 'd', 'e', 'f'),
    lines('A', 'B', 'c', 'd', 'E', 'new', 'f'),
    lines('A', 'b', 'c', 'd', 'e', 'f', 'two'),
    lines('a', 'b', 'c', 'd', 'e', 'f', 'two'),
  ],
  ['others changed the same line', lines('a'), lines('b'), lines('c'), undefined],
  ['others wrote right beside it', lines('a'), lines('a', 'b'), lines('a', 'b', 'c'), undefined],
])('a change comes out again when %s', (_, before, after, now, left) => {
  expect(withoutChange(before, after, now)).toBe(left)
})

test.each([
  [
    'the same line',
    lines('a', 'b', 'c', 'd', 'e'),
    lines('a', 'B', 'c', 'd', 'e'),
    lines('a', 'mine', 'c', 'd', 'e', 'more'),
    lines('a', 'b', 'c', 'd', 'e', 'more'),
  ],
  [
    'the line beside it',
    lines('a', 'b', 'c', 'd'),
    lines('a', 'B', 'c', 'd'),
    lines('a', 'B', 'mine', 'd'),
    lines('a', 'b', 'mine', 'd'),
  ],
  [
    'the end of lines that it added',
    lines('a', 'z'),
    lines('a', 'new', 'newer', 'z'),
    lines('a', 'new', 'newer', 'mine', 'z'),
    lines('a', 'mine', 'z'),
  ],
])('where others changed %s, only that is given up', (_, before, after, now, text) => {
  expect(takeOut(before, after, now)).toEqual({ text, clashes: true })
})
