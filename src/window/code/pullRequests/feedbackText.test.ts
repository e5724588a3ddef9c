import { expect, test } from 'vitest'
import type { PrFeedback } from '../../../shared/channels/github'
import { feedbackMessage, sendLabel } from './feedbackText'

test('an agent gets every failing check with the end of its log, and every comment', () => {
  const feedback: PrFeedback = {
    number: 7,
    url: 'https://x.test/7',
    checks: [
      { name: 'lint', state: 'pass' },
      { name: 'tests', state: 'fail', url: 'https://x.test/run', log: `${'x'.repeat(9000)}end` },
      { name: 'deploy', state: 'fail' },
    ],
    reviews: [{ author: 'kim', state: 'CHANGES_REQUESTED', body: '' }],
    comments: [
      { author: 'ada', body: ' Shorter? ', url: '', path: 'src/a.ts', line: 3 },
      { author: 'ada', body: 'Nice', url: '' },
    ],
  }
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
- kim: CHANGES_REQUESTED
- ada on src/a.ts:3: Shorter?
- ada: Nice`,
  )
})

test.each([
  [1, 1, 'Send 1 failing check and 1 comment'],
  [2, 0, 'Send 2 failing checks'],
  [0, 3, 'Send 3 comments'],
])('%i failing and %i comments: %s', (failing, remarks, label) => {
  expect(sendLabel(failing, remarks)).toBe(label)
})
