import { expect, test } from 'vitest'
import type { Branch } from '../../../shared/channels/branches'
import { branchBadge, dirtyText, pickerList, syncText } from './branchWords'

test.each([
  ['developer', 'dev', 'dev', 'main', 7, 'dev · 7 ahead of main'],
  ['developer', 'main', 'dev', 'main', 7, 'main · dev 7 ahead'],
  ['developer', 'feature/x', 'dev', 'main', 0, 'feature/x'],
  ['developer', undefined, 'dev', 'main', 2, 'Detached HEAD · dev 2 ahead'],
  ['developer', 'main', 'main', 'main', 3, 'main'],
  ['simple', 'dev', 'dev', 'main', 7, 'Work in progress (dev) · 7 not released'],
  ['simple', 'main', 'dev', 'main', 1, 'Released (main) · 1 not released'],
  ['simple', 'main', 'main', 'main', 1, 'Released (main)'],
] as const)('%s view, on %s with the work branch %s and the base %s, %s ahead: %s', (...line) => {
  const [view, current, work, base, ahead, text] = line
  expect(branchBadge(view, current, work, base, ahead)).toBe(text)
})

test('a picker lists the current branch first, and remote ones apart', () => {
  const branch = (name: string, more: Partial<Branch> = {}): Branch => ({
    name,
    remote: false,
    current: false,
    ahead: 0,
    behind: 0,
    ...more,
  })
  const all = [
    branch('main'),
    branch('Fix/menu'),
    branch('zebra', { current: true }),
    branch('origin/fix', { remote: true }),
  ]
  const names = (query: string) => {
    const { local, remote } = pickerList(all, query)
    return [local, remote].map(group => group.map(({ name }) => name))
  }
  expect(names('  ')).toEqual([['zebra', 'Fix/menu', 'main'], ['origin/fix']])
  expect(names(' fIX')).toEqual([['Fix/menu'], ['origin/fix']])
  expect(syncText({ ahead: 2, behind: 1 })).toBe('↑2 ↓1')
})

test('changed files are counted, and the first five named', () => {
  const files = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
  expect(dirtyText({ branch: 'dev', dirty: 7, files }, 'main')).toMatch(
    /^7 files have uncommitted changes on main \(a, b, c, d, e and 2 more\)\. Keep them before switching to dev\./,
  )
  expect(dirtyText({ branch: 'dev', dirty: 1, files: [] })).toMatch(
    /^1 file has uncommitted changes on a detached HEAD\. Keep/,
  )
})
