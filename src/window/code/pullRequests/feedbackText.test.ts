/*
 * Pins down the exact message an agent receives and what counts as new once something has been
 * sent. Both tests use plain feedback objects, so neither needs a window or a network.
 */
import { expect, test } from 'vitest'
import type { PrFeedback } from '../../../shared/channels/github'
import { countFeedback, feedbackMessage, idsIn, newsIn } from './feedbackText'

test('an agent gets every failing check with the end of its log, and every comment', () => {
  // Covers the edges: a passing check that must not appear, a failing one without link or log, a
  // review with an empty body, and a comment with spaces around it.
  const feedback: PrFeedback = {
    number: 7,
    url: 'https://x.test/7',
    checks: [
      { name: 'lint', state: 'pass' },
      { name: 'tests', state: 'fail', url: 'https://x.test/run', log: `${'x'.repeat(9000)}end` },
      { name: 'deploy', state: 'fail' },
    ],
    head: 'c0ffee',
    reviews: [{ id: 'r1', author: 'kim', state: 'CHANGES_REQUESTED', body: '' }],
    comments: [
      { author: 'ada', body: ' Shorter? ', url: '', path: 'src/a.ts', line: 3 },
      { author: 'ada', body: 'Nice', url: '' },
    ],
  }
  // The log has 9003 characters and its last 4000 are kept: 3997 times x, then "end".
  expect(feedbackMessage(feedback)).toBe(
    `Feedback on PR #7 (https://x.test/7). Address it on the PR's branch, then say what you changed.

## Failing checks
### tests (https://x.test/run)
\`\`\`
${'x'.repeat(3997)}end
\`\`\`

### deploy
(No log available.)

## Review comments
- kim: Asked for changes.
- ada on src/a.ts:3: Shorter?
- ada: Nice`,
  )
})

test('what an agent has been sent is left out, until a check fails on another commit', () => {
  const comment = { author: 'ada', body: 'Nice', url: 'c1' }
  const before: PrFeedback = {
    number: 7,
    url: '',
    head: 'one',
    checks: [{ name: 'tests', state: 'fail' }],
    reviews: [],
    comments: [comment],
  }
  const sent = idsIn(before)
  // The ids sent are "one tests" and "c1". Two more comments leave 2 new, while head "two" turns
  // the check's id into "two tests", which wasn't sent.
  const counts = [
    before,
    { ...before, comments: [comment, { ...comment, url: 'c2' }, { ...comment, url: 'c3' }] },
    { ...before, head: 'two' },
  ].map(feedback => [countFeedback(feedback), countFeedback(newsIn(feedback, sent))])
  expect(counts).toEqual([
    ['1 failing check and 1 comment', ''],
    ['1 failing check and 3 comments', '2 comments'],
    ['1 failing check and 1 comment', '1 failing check'],
  ])
})
