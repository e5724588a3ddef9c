import { expect, test } from 'vitest'
import { landRetryWait } from './rules'
import { conflictLines, landErrorReason } from './texts'

test('the wait doubles up to the longest', () => {
  expect([0, 1, 2, 5, 6, 2000].map(tries => landRetryWait(tries, 60, 1800))).toEqual([
    60, 60, 120, 960, 1800, 1800,
  ])
})

test('edits in the way count before GitHub does', () => {
  expect(landErrorReason(['a', 'b'], true)).toContain('unsaved edits to 2 of the same files')
})

test("of git's account, at most eight lines are kept, and those that tell if there are any", () => {
  const lines = (word: string) => Array.from({ length: 12 }, (_, at) => `${word} ${at}`)
  const said = `Rebasing (1/2)\r${lines('CONFLICT').join('\nhint: no\n')}`
  expect(conflictLines(said).split('\n')).toEqual(lines('CONFLICT').slice(0, 8))
  expect(conflictLines(lines('other').join('\n')).split('\n')).toEqual(lines('other').slice(0, 8))
})
