import { expect, test } from 'vitest'
import { stagedWithoutUndone } from './undoneLines'

const LONG = Array.from({ length: 4000 }, (_, at) => `${at}\n`).join('')
const ends = (first: string, last: string): string => `${first}\n${LONG}${last}\n`

test.each([
  {
    does: 'takes out a line alone beside one that the person has left out',
    committed: 'a\nb\nc\n',
    before: 'a\nAGENT\nSECRET\n',
    staged: 'a\nAGENT\nc\n',
    after: 'a\nb\nSECRET\n',
    next: 'a\nb\nc\n',
  },
  {
    does: 'keeps a line out that the agent had deleted on disk alone',
    committed: 'a\nb\nc\n',
    before: 'a\nSECRET\n',
    staged: 'a\nb\nc\n',
    after: 'a\nb\nSECRET\n',
    next: 'a\nb\nc\n',
  },
  {
    does: 'brings back a line whose deletion was staged beside the person’s own',
    committed: 'a\nb\nc\nd\n',
    before: 'a\nOWN\nd\n',
    staged: 'a\nOWN\nd\n',
    after: 'a\nb\nOWN\nd\n',
    next: 'a\nb\nOWN\nd\n',
  },
  {
    does: 'takes a photo whole',
    committed: '\0old\n1\n',
    before: '\0agent\n2\n',
    staged: '\0agent\n2\n',
    after: '\0own\n1\n',
    next: '\0own\n1\n',
  },
  {
    does: 'follows the disk in a text that is too long to compare, if all of it was staged',
    committed: ends('a', 'b'),
    before: ends('AGENT', 'OWN'),
    staged: ends('AGENT', 'OWN'),
    after: ends('a', 'OWN'),
    next: ends('a', 'OWN'),
  },
  {
    does: 'says nothing of one where the person has left lines out',
    committed: ends('a', 'b'),
    before: ends('AGENT', `SECRET\n${LONG}MORE`),
    staged: ends('AGENT', `b\n${LONG}c`),
    after: ends('a', `SECRET\n${LONG}MORE`),
    next: undefined,
  },
])('what is staged after an undo $does', ({ committed, next, ...texts }) => {
  expect(stagedWithoutUndone({ ...texts, left: texts.before, known: [committed] })).toBe(next)
})
