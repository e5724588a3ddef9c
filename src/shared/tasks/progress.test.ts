/*
 * Checks what follows when a block of turns is used up, the words that explain it, and how an
 * agent's own answer about its progress is read.
 */
import { expect, test } from 'vitest'
import { outOfTurns, parseStatus, progressReason, struggleReason } from './progress'

// `autoBlocks` counts the blocks already granted, so 3 makes this the fourth and last: progress
// then gives `ceiling`, and no progress gives `stuck` without a check-in.
test.each([
  [{ blockProgress: true, autoBlocks: 2 }, 'carry-on'],
  [{ blockProgress: true, autoBlocks: 3 }, 'ceiling'],
  [{}, 'check-in'],
  [{ checkedIn: true }, 'stuck'],
  [{ autoBlocks: 3 }, 'stuck'],
] as const)('a block of turns ends: %j', (task, end) => {
  expect(outOfTurns(task)).toBe(end)
})

// 10 calls with 5 fresh aren't looping, as 5 × 2 isn't below 10; with 11 calls it is. 4 fresh
// calls don't loop either, but miss the minimum of 5.
test.each([
  [{ checks: 1, notes: 1 }, 'its test results are changing'],
  [{ calls: 10, fresh: 5 }, "it's doing new work each turn"],
  [{ calls: 11, fresh: 5 }, undefined],
  [{ calls: 4, fresh: 4 }, undefined],
])('what counts as progress: %j', (block, reason) => {
  expect(progressReason(block)).toBe(reason)
})

// Zero tries picks an empty word, which is falsy, so the number is written out instead.
test.each([
  ['checks', { tries: 1 }, 'checks failed once'],
  ['checks', { tries: 2 }, 'checks failed twice'],
  ['checks', { tries: 3 }, 'checks failed 3 times'],
  ['checks', {}, 'checks failed 0 times'],
  ['turns', { maxTurns: 60 }, '60 turns with no file changes, test changes or new output'],
  ['loop', { question: 'Bash failed 3 times in a row.' }, 'the same tool failed 3 times'],
  ['loop', {}, '8 turns without changing a file'],
] as const)('why a card moved up: %s %j', (reason, details, words) => {
  expect(struggleReason(reason, details)).toBe(words)
})

// `none` isn't taken for `no`, because a word boundary must follow. A status without a yes or no
// gives nothing.
test.each([
  ['Progress: YES\nStatus: Two tests left. \nMore', { progress: true, status: 'Two tests left.' }],
  ['PROGRESS: no', { progress: false, status: '' }],
  [`PROGRESS: no STATUS: ${'x'.repeat(300)}`, { progress: false, status: 'x'.repeat(200) }],
  ['PROGRESS: none', undefined],
  ['STATUS: fine', undefined],
])('how an agent says it is doing: %j', (answer, status) => {
  expect(parseStatus(answer)).toEqual(status)
})
