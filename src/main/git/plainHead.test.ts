/*
 * Tries out, in temporary repositories, what the app finds out about a folder's branch and commit,
 * and how its own git calls and an agent's behave. The first test takes one repository with two
 * checkouts through a chain of states, so each step rests on the ones before it and can't be
 * moved. The other tests make projects of their own and change what git finds around it: PATH,
 * HOME, or the environment of a single process.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { agentGitEnv, gitCommitting } from './git'
import { headOf } from './headOf'
import { plainCommit, plainHead, surelyLacks } from './plainHead'
import { commitOf, currentBranch, pathFromRoot } from './repository'

test('branch and commit are those that git names, however the repository keeps them', async () => {
  const { folder, git } = await temporaryProject()
  const checkout = join(await temporaryFolder(), 'checkout')
  const first = await git('rev-parse', 'HEAD')
  // The commit is expected twice because headOf and commitOf have to agree on it. An undefined
  // branch means a detached HEAD or no repository, an undefined commit that there is none yet.
  const isOn = async (place: string, branch: string | undefined, commit: string | undefined) =>
    expect([await currentBranch(place), await headOf(place), await commitOf(place, 'HEAD')]).toEqual([
      branch,
      commit,
      commit,
    ])
  // This asks from the second checkout, where ".git" is a file, so the branch is found only by way
  // of the shared folder.
  const leadsTo = async (branch: string, commit: string | undefined) =>
    expect(await commitOf(checkout, `refs/heads/${branch}`)).toBe(commit)

  await git('worktree', 'add', '-b', 'card/menu', checkout)
  // Only main moves on. From here the checkouts stand on different commits, and taking one's HEAD
  // for the other's would show.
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
  const lacked = (...branches: readonly string[]) =>
    Promise.all(branches.map(branch => surelyLacks(checkout, `refs/heads/${branch}`)))
  // There is no branch "card", yet the answer is false: "card/menu" makes it a folder among the
  // refs, and whatever exists there leaves a doubt.
  expect(await lacked('main', 'card/menu', 'mai', 'card')).toEqual([false, false, true, false])

  // Packing takes away the branches' own files, so now the names have to be found in
  // "packed-refs". There "menu" mustn't match the end of "refs/heads/card/menu".
  await git('pack-refs', '--all')
  expect(await lacked('main', 'card/menu', 'mai', 'menu')).toEqual([false, false, true, true])
  await leadsTo('main', second)
  await isOn(folder, 'main', second)
  await isOn(checkout, 'card/menu', first)
  // HEAD now leads to master and master to main. The expected branch is the last of the chain.
  await git('symbolic-ref', 'refs/heads/master', 'refs/heads/main')
  await git('symbolic-ref', 'HEAD', 'refs/heads/master')
  await leadsTo('master', second)
  await isOn(folder, 'main', second)
  // The dot is outside the characters that plainHead accepts in a branch name, so it leaves this
  // one to git.
  await git('switch', '--create', 'v1.2')
  await isOn(folder, 'v1.2', second)
  await git('checkout', '--detach', 'HEAD~')
  await isOn(folder, undefined, first)
  // HEAD names a branch that has no commit yet, so the name is known and the commit isn't.
  await git('switch', '--orphan', 'new')
  await isOn(folder, 'new', undefined)
  await isOn(await temporaryFolder(), undefined, undefined)
})

test('git is asked about a folder only if that is in a repository, also by a link', async () => {
  const { folder } = await temporaryProject({ files: { 'apps/shop/menu.md': 'Soup\n' } })
  const outside = await temporaryFolder()
  const link = join(outside, 'shop')
  await symlink(join(folder, 'apps/shop'), link)
  expect(await pathFromRoot(link)).toBe('apps/shop/')
  // Which error comes now tells whether git was started: the link needs it, while the folder
  // outside is turned down without it.
  setEnvironment({ PATH: outside }) // There is no git.
  await expect(pathFromRoot(link)).rejects.toThrow("git isn't installed")
  await expect(pathFromRoot(outside)).rejects.toThrow('not a git repository')
})

test("a commit is the person's as long as git knows them, and then the product's", async () => {
  setEnvironment({ HOME: await temporaryFolder() })
  const { folder, git } = await temporaryProject()
  const commit = () => gitCommitting(folder, ['commit', '--allow-empty', '-m', 'One more'])
  await commit()
  // Without this, git would make up an address from the names of the user and the computer, and
  // the commit wouldn't fail.
  await git('config', 'user.useConfigOnly', 'true')
  await git('config', '--unset', 'user.email')
  // Git is asked for a name once, and again after a failure.
  await expect(commit()).rejects.toThrow('auto-detection is disabled')
  await commit()
  // The newest comes first. Only the address was unset, so the product's stands beside the
  // person's name, and the failed attempt left no commit.
  expect(await git('log', '-2', '--format=%an %ae')).toBe(
    'Robin Tester halvo@localhost\nRobin Tester robin@example.com',
  )
})

test('an agent’s git doesn’t obey a folder that only looks like the inside of a repository', async () => {
  const { folder, git } = await temporaryProject()
  await git('init', '--bare', 'docs')
  const runs = `touch '${join(folder, 'ran')}'; false`
  // As a bare repository it would have no files to look at. With a work tree, "git status" would
  // get as far as starting the fsmonitor program, which leaves the file "ran" behind.
  await git('--git-dir=docs', 'config', 'core.bare', 'false')
  await git('--git-dir=docs', 'config', 'core.worktree', '..')
  await git('--git-dir=docs', 'config', 'core.fsmonitor', runs)
  const env = { ...process.env, ...(await agentGitEnv(folder)) }
  const look = (place: string): Promise<unknown> =>
    promisify(execFile)('git', ['status'], { cwd: join(folder, place), env })
  await expect(look('docs')).rejects.toThrow('safe.bareRepository')
  // The same environment still has to work at the top of an ordinary repository.
  await look('.')
  expect(existsSync(join(folder, 'ran'))).toBe(false)
})
