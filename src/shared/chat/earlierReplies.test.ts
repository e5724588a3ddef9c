/*
 * Checks which earlier texts of a turn wholeAnswer puts before the last one, and that a short
 * remark on the way is left out.
 */
import { expect, test } from 'vitest'
import { wholeAnswer } from './earlierReplies'

/**
 * Forty characters long, so the list and the question below, both shorter, stay for their form
 * alone.
 */
const LAST = "I've also noted that the van comes at 8."

test.each([
  ['Let me look at the folder.', false],
  ['Flowers are missing, and have to be ordered before 5 pm today.', true],
  ['- Roses\n- Tulips', true],
  ['| Firm | Price |\n| --- | --- |\n| Abel | 2 € |', true],
  ['Shall I order them?', true],
])('%j before the last words stays in sight: %s', (text, stays) => {
  const replies = [text, LAST].map(
    (each, at) => ({ id: `${at}`, at, kind: 'assistant', text: each }) as const,
  )
  expect(wholeAnswer(replies)).toBe(stays ? `${text}\n\n${LAST}` : LAST)
})
