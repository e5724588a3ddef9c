import { expect, test } from 'vitest'
import type { FileChange } from '../../../shared/channels/git'
import { discardable, stagedPaths } from './groups'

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
  expect(discardable({ changes, below: 'shop/' })).toEqual(['.halvo/mine.txt', 'shop/a.ts'])
})

test('a rename is unstaged under both names, and a copy leaves its source alone', () => {
  const files = [file('new.ts', 'R', 'old.ts'), file('copy.ts', 'M', 'source.ts')]
  expect(stagedPaths(files)).toEqual(['old.ts', 'new.ts', 'copy.ts'])
})
