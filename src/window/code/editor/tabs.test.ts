import { expect, test, vi } from 'vitest'
import * as tabs from './tabs'

const { activate, addTab, closeTab, diffKey, onTabClosed, openDiffInEditor, openInEditor, parseDiffKey } =
  tabs

// The hook's own part is React's.
vi.mock('react', () => ({
  useCallback: (run: unknown) => run,
  useSyncExternalStore: (_watch: unknown, read: () => unknown) => read(),
}))

const open = (project: string): string =>
  tabs
    .useTabs(project)
    .tabs.map(({ path, line = '' }) => (path === tabs.useTabs(project).active ? `[${path} ${line}]` : path))
    .join(' ')

test('a tab keeps its place, takes the new line and goes there again', () => {
  openInEditor('a', './x.ts', 3)
  openInEditor('a', 'y.ts')
  const [before] = tabs.useTabs('a').tabs
  openInEditor('a', 'x.ts')
  expect(open('a')).toBe('[x.ts ] y.ts')
  expect(tabs.useTabs('a').tabs[0]?.nonce).toBeGreaterThan(before?.nonce ?? Infinity)
  expect(tabs.useTabs('b')).toBe(tabs.useTabs('c'))

  openDiffInEditor('a', 'x.ts', true)
  openDiffInEditor('a', 'x.ts', false)
  const first = tabs.useTabs('a').tabs[2]
  openDiffInEditor('a', 'x.ts', true)
  expect(tabs.useTabs('a').tabs[2]?.nonce).toBeGreaterThan(first?.nonce ?? Infinity)
  expect(open('a')).toBe('x.ts y.ts [diff:staged:x.ts ] diff:working:x.ts')
  expect(['x.ts', diffKey('./diff:a', false)].map(parseDiffKey)).toEqual([
    undefined,
    { path: 'diff:a', staged: false },
  ])
})

test('a tab that is added shows only while there is no other', () => {
  addTab('none', 'x.ts')
  expect(open('none')).toBe('[x.ts ]')
  openInEditor('some', 'asked.ts')
  addTab('some', 'x.ts')
  addTab('some', 'asked.ts')
  expect(open('some')).toBe('x.ts [asked.ts ]')
})

test('closing shows the neighbour, first the one on the right', () => {
  const closed = vi.fn()
  onTabClosed(closed)
  closeTab('new', 'x')
  for (const path of ['1', '2', '3']) openInEditor('d', path)
  activate('d', '2')
  const left: string[] = []
  for (const path of ['2', '1', '3']) {
    closeTab('d', path)
    left.push(open('d'))
  }
  expect(left).toEqual(['1 [3 ]', '[3 ]', ''])
  expect(tabs.useTabs('d')).not.toHaveProperty('active')
  expect(closed.mock.calls).toEqual(['2', '1', '3'].map(path => ['d', path]))
})
