/*
 * Checks, in temporary git projects, which changes reach the commit prompt and how a reply becomes
 * a commit message or a pull request's title and body. State carries over within each test, so the
 * order of steps matters: the first goes from no changes to unstaged edits to a staged file, and
 * the second queues a scripted reply before each call that gets as far as the model.
 */
import { expect, test } from 'vitest'
import { scriptedModel } from '../../../test/kit/model'
import { temporaryProject } from '../../../test/kit/project'
import { commitMessagePrompt, generateCommitMessage, generatePr, parsePr } from './describe'

test('a commit message is asked for what would be committed', async () => {
  const { folder, write, git } = await temporaryProject()
  const prompt = async (): Promise<string> => (await commitMessagePrompt(folder)).prompt
  await expect(prompt()).rejects.toThrow('There are no changes to describe.')

  await write(Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`new-${index}`, 'fresh'])))
  await write({ 'README.md': 'edited\n' })
  expect(await prompt()).toMatch(/Recent commit subjects:\nFirst commit\n\nDiff:\n[^]*\+edited/)
  // Of the 40 untracked files, 30 get in.
  expect((await prompt()).match(/\+fresh/g)).toHaveLength(30)

  // Git prints more than is read.
  await write({ large: 'staged\n'.repeat(2_700_000) })
  // Once one file is staged, the README edit and the untracked files drop out of the prompt.
  await git('add', 'large')
  expect(await prompt()).toMatch(/\n…\(diff truncated\)$/)
  expect(await prompt()).not.toMatch(/edited|fresh/)
})

test("the model's replies are read back", async () => {
  const { folder, commit, write, git } = await temporaryProject()
  const model = await scriptedModel()
  await git('switch', '-c', 'feature')
  await expect(generatePr(folder, 'main')).rejects.toThrow('This branch has no commits beyond main yet.')

  await write({ 'footer.html': '<footer>' })
  model.replies('```text\nAdd a footer\n```')
  expect(await generateCommitMessage(folder)).toBe('Add a footer')

  await commit('Add a footer', { 'footer.html': '<footer>' })
  // Without a TITLE line, the title falls back to the commit's subject.
  model.replies('It adds a footer.\n')
  expect(await generatePr(folder, 'main')).toEqual({ title: 'Add a footer', body: 'It adds a footer.' })
  expect(parsePr('Here:\nTITLE: Add it \r\n\r\nWhy.\n## Changes\n', 'Other')).toEqual({
    title: 'Add it',
    body: 'Why.\n## Changes',
  })
})
