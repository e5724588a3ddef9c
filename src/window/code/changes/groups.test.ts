/*
 * Checks which files the group actions cover and in what order they are listed, with small made-up
 * changes in which only path, status and earlier name matter.
 */
import { expect, test } from 'vitest'
import type { FileChange } from '../../../shared/channels/git'
import { discardable, ownFirst, stagedPaths } from './groups'

const file = (path: string, status: FileChange['status'] = 'M', from?: string): FileChange => ({
  path,
  status,
  insertions: 0,
  deletions: 0,
  ...(from && { from }),
})

test('discarding everything spares the team, the board and files in conflict', () => {
  const changes = [
    file('shop/.halvo/board.json', 'U'),
    file('.halvo/mine.txt', 'U'),
    file('shop/a.ts'),
    file('b.ts', 'C'),
  ]
  // With the project in shop/, only shop/.halvo/ is the team's, so .halvo/mine.txt outside it is
  // discarded like any other file.
  expect(discardable({ changes, below: 'shop/' })).toEqual(['.halvo/mine.txt', 'shop/a.ts'])
})

test('the team’s files stand last, but for those in conflict', () => {
  const files = [
    file('.halvo/board.json', 'C'),
    file('.halvo/agents/ada.md'),
    file('a.ts'),
    file('b/.halvo/c'),
  ]
  expect(ownFirst(files, { below: '' }).map(({ path }) => path)).toEqual([
    '.halvo/board.json',
    'a.ts',
    'b/.halvo/c',
    '.halvo/agents/ada.md',
  ])
})

test('a rename is unstaged under both names, and a copy leaves its source alone', () => {
  // Only status R adds the earlier name; the second file has one as well, but is M.
  const files = [file('new.ts', 'R', 'old.ts'), file('copy.ts', 'M', 'source.ts')]
  expect(stagedPaths(files)).toEqual(['old.ts', 'new.ts', 'copy.ts'])
})
