/*
 * Checks the way from a person's request to a new card: reading the model's answer, outlining the
 * project for the prompt, and refusing empty input or output. The model is a plain function passed
 * in, so no test needs a real one.
 */
import { expect, test } from 'vitest'
import { generateBrief, parseNewCard, projectOutline } from './generateBrief'

test.each([
  [
    '```md\nTitle: “Fix it”\n\n## Problem\nBroken.\n## Touches\nScope: App\n- `a.ts`\n## Why\nMoney.\n```',
    {
      title: 'Fix it',
      problem: 'Broken.',
      scope: 'app',
      files: ['a.ts'],
      brief: expect.stringContaining('Money.'),
    },
  ],
  [
    '# Fix it\n## Solution\nMend.\n## Touches\nScope: moon',
    { title: 'Fix it', solution: 'Mend.', brief: '## Solution\n\nMend.' },
  ],
  ['## Problem\nBroken.', { title: 'It broke', problem: 'Broken.', brief: '## Problem\n\nBroken.' }],
  ['No idea.', { title: 'It broke', brief: 'No idea.' }],
  ['Title: Fix it', { title: 'Fix it', brief: 'It broke. Badly.' }],
])('the answer %j makes a card', (answer, expected) => {
  expect(parseNewCard(answer, ' It broke. Badly. ')).toEqual(expected)
})

test('a large project is shown by its folders, two deep', () => {
  const paths = ['top.md', 'z/a.ts', ...Array.from({ length: 200 }, (_, index) => `src/ui/deep/${index}.ts`)]
  // 202 paths exceed the limit of 150, so the 200 deep files shrink to one folder; exactly 150 are
  // returned untouched.
  expect(projectOutline(paths)).toEqual(['src/ui/', 'z/', 'top.md'])
  expect(projectOutline(paths.slice(0, 150))).toHaveLength(150)
})

test('nothing in, or nothing back, is said', async () => {
  await expect(generateBrief('  ', [], () => expect.unreachable())).rejects.toThrow(
    'Describe your issue first.',
  )
  await expect(generateBrief('x', [], async () => ' ')).rejects.toThrow(
    'The card came back empty. Try again.',
  )
})
