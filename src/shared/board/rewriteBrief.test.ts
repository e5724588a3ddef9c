/*
 * Checks how a model's answer becomes the new brief, with a stub in place of the model that
 * returns a fixed text.
 */
import { expect, test } from 'vitest'
import { rewriteBrief } from './rewriteBrief'

const answered = (answer: string, instruction = 'Shorter') =>
  rewriteBrief('Old', instruction, async () => answer)

test.each([
  ['```markdown\n## Problem\nNew\n```\n', '## Problem\nNew'],
  ['```md\nRun:\n```sh\nls\n```\n```', 'Run:\n```sh\nls\n```'],
  ['```\nls\n```\nthen\n```\npwd\n```', '```\nls\n```\nthen\n```\npwd\n```'],
])('only a fence around the whole answer goes: %j', async (answer, brief) =>
  expect(await answered(answer)).toBe(brief),
)

test('no instruction changes nothing, and an empty answer is a failure', async () => {
  // The blank instruction trims to nothing, so the old brief comes back and the stub is not asked.
  expect(await answered('New', ' ')).toBe('Old')
  await expect(answered('```\n```')).rejects.toThrow('The rewrite came back empty. Try again.')
})
