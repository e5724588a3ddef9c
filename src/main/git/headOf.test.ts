/*
 * Compares headOf with git's own answer for a plain branch, packed refs and a detached HEAD, and
 * expects undefined outside a repository.
 */
import { expect, test } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { headOf } from './headOf'

test('the commit is the one that git names, however the repository keeps it', async () => {
  const { folder, git } = await temporaryProject()
  // The order matters: HEAD~ steps back from the commit that the first step adds.
  const steps = [
    ['commit', '--allow-empty', '-m', 'Second'],
    ['pack-refs', '--all'],
    ['checkout', '--detach', 'HEAD~'],
  ]
  for (const step of steps) {
    await git(...step)
    expect(await headOf(folder)).toBe(await git('rev-parse', 'HEAD'))
  }
  expect(await headOf(await temporaryFolder())).toBeUndefined()
})
