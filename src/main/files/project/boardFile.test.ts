/*
 * Writes a board with one sound and one damaged card to a temporary project, then checks that
 * `readBoard` takes from the damaged card just the fields that fail.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { card } from '../../../../test/kit/card'
import { temporaryFolder } from '../../../../test/kit/project'
import { boardPath, readBoard } from './boardFile'

test('a card loses what the window could not draw, and nothing else', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const sound = {
    estimate: { usd: 1 },
    needsInput: { reason: 'asked', question: 'Which?', options: ['A'], since: 1 },
    plan: { status: 'no-fit', reason: 'Other.', at: 1 },
    review: { verdict: 'pass', notes: '', by: 'me', at: 1 },
  }
  // The cost is text, `options` is no list, the wait has no `label`, the merge has no `reason`,
  // and 1e30 lies far beyond the last moment a `Date` can hold.
  const odd = {
    estimate: { usd: '1' },
    needsInput: { reason: 'asked', question: 'Which?', options: 'A' },
    waiting: { on: [] },
    plan: { status: 'merge', into: 'sound' },
    revision: {},
    landError: {},
    startedAt: 1e30,
  }
  const folder = await temporaryFolder()
  mkdirSync(dirname(boardPath(folder)))
  const cards = [
    { ...card('sound'), ...sound },
    { ...card('odd'), ...odd },
  ]
  writeFileSync(boardPath(folder), JSON.stringify({ cards }))
  expect(readBoard(folder)).toEqual([cards[0], card('odd')])
  expect(log).toHaveBeenCalledWith(expect.stringContaining('parts of it are damaged'))
})
