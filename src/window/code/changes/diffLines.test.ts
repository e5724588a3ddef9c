/*
 * Checks that diffLines drops git's headers only before the first hunk, gives nothing for a blank
 * diff, and cuts a long one with a note of the rest.
 */
import { expect, test } from 'vitest'
import { diffLines } from './diffLines'

const HEAD = 'diff --git a/x b/x\nindex 1..2 100644\n--- a/x\n+++ b/x\n'

test('a diff is read without its headers, and its own lines stay whatever they look like', () => {
  expect(diffLines(`${HEAD}@@ -1,2 +1 @@\n--- an old remark\n \n+new\n`)).toEqual([
    { kind: 'hunk', text: '@@ -1,2 +1 @@' },
    { kind: 'removed', text: '--- an old remark' },
    { kind: 'same', text: ' ' },
    { kind: 'added', text: '+new' },
  ])
  expect(diffLines(' \n')).toEqual([])
})

test('of a long diff the first 2,000 lines show, and how many more there are', () => {
  const lines = diffLines(`${HEAD}@@ -1 +1 @@\n${'+x\n'.repeat(2499)}`)
  expect(lines).toHaveLength(2001)
  expect(lines.at(-1)).toEqual({ kind: 'hunk', text: '… 500 more lines' })
})
