import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { gitCommitting } from './git'
import { headOf } from './headOf'
import { plainCommit, plainHead } from './plainHead'
import { commitOf, currentBranch } from './repository'

test('branch and commit are those that git names, however the repository keeps them', async () => {
  const { folder, git } = await temporaryProject()
  const checkout = join(await temporaryFolder(), 'checkout')
  const first = await git('rev-parse', 'HEAD')
  const isOn = async (place: string, branch: string | undefined, commit: string | undefined) =>
    expect([await currentBranch(place), await headOf(place), await commitOf(place, 'HEAD')]).toEqual([
      branch,
      commit,
      commit,
    ])
  const leadsTo = async (branch: string, commit: string | undefined) =>
    expect(await commitOf(checkout, `refs/heads/${branch}`)).toBe(commit)

  await git('worktree', 'add', '-b', 'card/menu', checkout)
  await git('commit', '--allow-empty', '-m', 'Second')
  const second = await git('rev-parse', 'HEAD')
  await isOn(folder, 'main', second)
  await isOn(checkout, 'card/menu', first)
  // For these git needn't be asked.
  expect(await plainHead(folder)).toEqual({ branch: 'main', commit: second })
  expect(await plainHead(checkout)).toEqual({ branch: 'card/menu', commit: first })
  expect(await plainCommit(checkout, 'refs/heads/main')).toBe(second)
  await leadsTo('main', second)
  await leadsTo('mai', undefined)

  await git('pack-refs', '--all')
  await leadsTo('main', second)
  await isOn(folder, 'main', second)
  await isOn(checkout, 'card/menu', first)
  await git('symbolic-ref', 'refs/heads/master', 'refs/heads/main')
  await git('symbolic-ref', 'HEAD', 'refs/heads/master')
  await leadsTo('master', second)
  await isOn(folder, 'main', second)
  await git('switch', '--create', 'v1.2')
  await isOn(folder, 'v1.2', second)
  await git('checkout', '--detach', 'HEAD~')
  await isOn(folder, undefined, first)
  await git('switch', '--orphan', 'new')
  await isOn(folder, 'new', undefined)
  await isOn(await temporaryFolder(), undefined, undefined)
})

test("a commit is the person's as long as git knows them, and then the product's", async () => {
  const { folder, git } = await temporaryProject()
  const commit = () => gitCommitting(folder, ['commit', '--allow-empty', '-m', 'One more'])
  await commit()
  await git('config', 'user.useConfigOnly', 'true')
  await git('config', '--unset', 'user.email')
  // Git is asked for a name once, and again after a failure.
  await expect(commit()).rejects.toThrow('auto-detection is disabled')
  await commit()
  expect(await git('log', '-2', '--format=%an %ae')).toBe(
    'Robin Tester halvo@localhost\nRobin Tester robin@example.com',
  )
})
