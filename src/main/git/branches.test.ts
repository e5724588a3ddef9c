/*
 * Runs the app's git steps on real repositories in temporary folders and then asks git itself what
 * became of branches, stashes, files and checkouts. Many tests start from one fixture, a project
 * that stands on main beside a dev with one commit more, so a switch has somewhere to go and a
 * count of commits ahead is 1. The tests about turning git on start from a folder without a
 * repository instead. Within a test the steps build on each other: a stash, hook, tag or deleted
 * branch from an earlier step is often what makes a later check mean something, so reordering them
 * can empty it.
 */
import { existsSync, readdirSync } from 'node:fs'
import { symlink, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeHook } from '../../../test/kit/branches'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../../test/kit/project'
import { bringBackEdits, checkoutBranch, createBranch, ensureWorkBranch, switchBranch } from './branches'
import { lockIndex } from './checkouts/lock'
import { onBranch, removeTemporaryCheckouts } from './onBranch'
import { pullBase } from './origin'
import { currentBranch, localBranches } from './repository'
import { repoState } from './repoState'
import { turnOnGit } from './turnOn'

/**
 * Paths from the project's top, each with the text that the file gets.
 */
type Files = Record<string, string>

/** A project on main, with a branch dev that has one commit more. */
const withDev = async (onDev: Files, files?: Files): Promise<TemporaryProject> => {
  // Without files the project gets its default content, whose tracked README.md several tests
  // below edit.
  const project = await temporaryProject(files && { files })
  await project.git('switch', '-c', 'dev')
  await project.commit('On dev', onDev)
  await project.git('switch', 'main')
  return project
}

/**
 * The body of a hook that fails. As a post-checkout hook it makes git report failure after the
 * branch has already moved.
 */
const REFUSE = 'echo "The hook says no" >&2; exit 1'

test("the state counts tracked changes outside the project's data folder, and how far the work branch is", async () => {
  const { folder, write, git } = await withDev({ b: '' }, { a: '', 'shop/.halvo/board.json': '[]' })
  // A tag with the branch's name, on main's commit. Git prefers the tag when it resolves a bare
  // "dev", which would give 0 commits ahead; the 1 expected below needs the full ref of the
  // branch.
  await git('tag', 'dev', 'main')
  // Three differences, of which one counts: the board lies in the data folder and "new" is
  // untracked, so `dirty` is 1.
  await write({ a: 'changed', 'shop/.halvo/board.json': '[{}]', new: '' })
  expect(await repoState(join(folder, 'shop'), 'dev')).toMatchObject({
    repo: 'shop',
    current: 'main',
    base: 'main',
    dirty: 1,
    work: { exists: true, ahead: 1, behind: 0 },
    canPr: false,
  })
  expect((await repoState(folder, 'next')).work).toEqual({
    branch: 'next',
    exists: false,
    ahead: 0,
    behind: 0,
  })
  expect(await repoState(await temporaryFolder(), 'dev')).toMatchObject({ git: false, branches: [] })
})

test('a switch overwrites no file, not even an ignored one, and says which are in the way', async () => {
  // Seven files against a limit of five named ones: a to e are listed and 7 - 5 = 2 become "and 2
  // more". The last of them is ignored by the .gitignore below, and git would overwrite an ignored
  // file without asking if the switch didn't forbid it.
  const seven = Object.fromEntries(['a', 'b', 'c', 'd', 'e', 'f', 'g.local'].map(name => [name, 'mine']))
  const { folder, write, read } = await withDev(seven, { '.gitignore': '*.local\n' })
  await write(seven)
  await expect(switchBranch(folder, 'dev')).rejects.toThrow(
    "Can't switch to dev: untracked files here (a, b, c, d, e and 2 more) would be overwritten by dev. Move or commit them first. Nothing was stashed or switched.",
  )
  expect(await read('g.local')).toBe('mine')
})

// Each row has the way of keeping changes, the git command that shows where they went, and the
// subject expected there.
test.each([
  [
    'commit',
    ['log', '-1', '--format=%s', '--name-only', 'main'],
    'Work in progress on main, before switching to dev',
  ],
  ['stash', ['stash', 'list', '--format=%s'], 'On main: halvo: left on main when switching to dev'],
] as const)(
  'changes are reported, or kept by a %s that leaves the board alone',
  async (keep, show, subject) => {
    const files = {
      'my notes.txt': 'a',
      'shop/.halvo/board.json': '[]',
      'shop/gone.txt': 'a',
      'shop/stays': '',
    }
    const { folder, write, git } = await withDev({ b: '' }, files)
    const shop = join(folder, 'shop')
    await write({ 'my notes.txt': 'b', 'shop/.halvo/board.json': '[{}]', untracked: '' })
    // Staging the board checks that it crosses the switch with its place in the index, neither
    // committed nor stashed.
    await git('add', 'shop')
    await git('rm', 'shop/gone.txt')
    // Without `keep` the answer is only a report: the edited and the deleted file count, the board
    // and the untracked file don't, and the folder stays on main.
    expect(await checkoutBranch(shop, 'dev')).toEqual({ dirty: 2, files: ['my notes.txt', 'shop/gone.txt'] })
    expect(await currentBranch(folder)).toBe('main')

    expect(await checkoutBranch(shop, 'dev', keep)).toEqual({})
    expect(await git('status', '--short', '--branch')).toBe('## dev\nM  shop/.halvo/board.json\n?? untracked')
    // In the stash row the edits belong to main, so nothing is offered while the folder is on dev.
    expect((await repoState(folder)).leftEdits).toBeUndefined()
    // The commit lists its files, which shows that the board stayed out of it.
    expect(await git(...show)).toBe(keep === 'commit' ? `${subject}\n\nmy notes.txt\nshop/gone.txt` : subject)
  },
)

test('edits that were stashed for a switch are known on return, and come back', async () => {
  const { folder, write, git } = await withDev({ b: '' })
  await write({ 'README.md': 'mine' })
  await checkoutBranch(folder, 'dev', 'stash')
  await write({ 'README.md': 'newer' })
  // A later stash by hand takes the first place, so the app's own is now stash@{1}. It has to be
  // found by its message and dropped by its commit; taking the newest would bring back "newer".
  await git('stash')
  await checkoutBranch(folder, 'main')
  const { leftEdits = '' } = await repoState(folder)
  await bringBackEdits(folder, leftEdits)
  expect(await git('diff', 'README.md')).toContain('+mine')
  expect((await repoState(folder)).leftEdits).toBeUndefined()
  // The stash made by hand is still there after the other was applied and dropped.
  expect(await git('stash', 'list', '--format=%gs')).toMatch(/^WIP on dev/)
})

test('a switch that fails puts the changes back, and never an older stash in their place', async () => {
  const { folder, write, git } = await temporaryProject()
  await write({ 'README.md': 'older' })
  await git('stash')
  await write({ 'README.md': 'staged' })
  await git('add', '.')
  // No such branch exists, so the switch fails after the edit was stashed. The M in the first
  // column below shows that it came back staged, as it was.
  await expect(checkoutBranch(folder, 'nowhere', 'stash')).rejects.toThrow('nowhere')
  expect(await git('status', '--short')).toBe('M  README.md')

  await git('reset', '--hard')
  // Git refuses to clone a submodule from a local path unless this protocol is allowed.
  await git('-c', 'protocol.file.allow=always', 'submodule', 'add', (await temporaryProject()).folder, 'part')
  await git('commit', '-m', 'Add a part')
  // A change inside a submodule makes the project dirty, yet git stashes nothing for it and still
  // succeeds. The newest stash is then the same before and after, which must be read as "none
  // made", or the older stash would be applied when the switch fails.
  await write({ 'part/README.md': 'changed' })
  await expect(checkoutBranch(folder, 'nowhere', 'stash')).rejects.toThrow('nowhere')
  expect(await git('status', '--short')).toBe(' m part')
  expect(await git('stash', 'list', '--format=%gd')).toBe('stash@{0}')
})

test('without a branch changes are not committed, and a hook that fails after a switch keeps their stash', async () => {
  const project = await withDev({ b: '' })
  const { folder, write, git } = project
  await git('switch', '--detach')
  await write({ 'README.md': 'mine' })
  // A commit made here would be on no branch, so it is refused. A stash doesn't depend on a branch
  // and is accepted below.
  await expect(checkoutBranch(folder, 'dev', 'commit')).rejects.toThrow("You aren't on a branch")
  await writeHook(project, 'post-checkout', REFUSE)
  // Git reports failure because of the hook, but the folder is on dev by then. The switch counts
  // as done, so the stash isn't put back onto the wrong branch.
  await checkoutBranch(folder, 'dev', 'stash')
  expect(await git('stash', 'list', '--format=%s')).toContain('left on a detached HEAD')
})

test('commits that no branch has are not left behind', async () => {
  const { folder, commit, git } = await withDev({ b: '' })
  await git('switch', '--detach')
  await commit('Mine', { 'README.md': 'mine' })
  await expect(checkoutBranch(folder, 'dev')).rejects.toThrow('your commits here would be left behind')
  // Making a branch is exempt from the check for loose commits, since the new branch is what holds
  // them from then on.
  await createBranch(folder, 'kept')
  await checkoutBranch(folder, 'dev')
  expect(await git('log', '-1', '--format=%s', 'kept')).toBe('Mine')
})

test('a switch neither commits the marks of a conflict nor ends a merge', async () => {
  const { folder, git, commit, write } = await withDev({ 'README.md': 'theirs' })
  await commit('Mine', { 'README.md': 'mine' })
  await expect(git('merge', 'dev')).rejects.toThrow()
  for (const keep of ['commit', 'stash'] as const)
    await expect(checkoutBranch(folder, 'dev', keep)).rejects.toThrow('Resolve the conflicts first.')
  expect(await git('status', '--short')).toBe('UU README.md')

  await write({ 'README.md': 'both' })
  // The conflict is resolved but the merge isn't committed, so it is now the merge under way that
  // stops the stash, no longer the conflict.
  await git('add', '--all')
  await expect(checkoutBranch(folder, 'dev', 'stash')).rejects.toThrow('Finish it first')
  // Fails the test if the merge was ended, because git then finds no such ref.
  await git('rev-parse', '--verify', 'MERGE_HEAD')
})

test("branches come from origin's, and a name never acts as an option", async () => {
  const origin = await withDev({ b: '' })
  await origin.git('branch', 'feature')
  await origin.git('switch', '-c', 'team')
  await origin.commit('Our team', { '.halvo/agents/lead.md': 'theirs', '.halvo/changelog.jsonl': '1\r\n' })
  await origin.git('switch', 'main')
  // Git clones into an existing folder only when it is empty.
  const { folder, git, read, write } = await temporaryProject({ git: false, files: {} })
  await git('clone', origin.folder, '.')
  // Two calls race for dev: the one whose `git branch` comes second fails, finds the branch there
  // and takes that as success. Origin has no "next", so that one starts from the base branch.
  await Promise.all([
    ensureWorkBranch(folder, 'dev'),
    ensureWorkBranch(folder, 'dev'),
    ensureWorkBranch(folder, 'next'),
  ])
  expect(await git('log', '-1', '--format=%s', 'dev')).toBe('On dev')
  await switchBranch(folder, 'origin/feature')
  expect(await git('status', '--short', '--branch')).toBe('## feature...origin/feature')

  await write({ '.halvo/agents/lead.md': 'mine', '.halvo/changelog.jsonl': '1\n2\n' })
  await switchBranch(folder, 'team')
  expect(await git('status', '--short', '--branch')).toBe('## team...origin/team\n M .halvo/changelog.jsonl')
  expect([await read('.halvo/agents/lead.md'), await read('.halvo/changelog.jsonl')]).toEqual([
    'theirs',
    '1\r\n2\n',
  ])

  const work = async () => (await repoState(folder, 'dev')).work
  // From here only origin has main. The commits ahead are still counted, and a step on main still
  // gets a checkout of it.
  await git('branch', '-D', 'main')
  expect(await work()).toEqual({ branch: 'dev', exists: true, ahead: 1, behind: 0 })
  await onBranch(folder, 'main', async checkout => expect(await currentBranch(checkout)).toBe('main'))
  // Origin's default branch now points at a ref that doesn't exist, and the base must still be
  // found.
  await git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/its-old-name')
  expect(await repoState(folder)).toMatchObject({ base: 'main' })

  await origin.commit('Later', { c: '' })
  // Local main moves forward although team is the branch checked out.
  await pullBase(folder, 'main')
  expect(await git('log', '-1', '--format=%s', 'main')).toBe('Later')

  await expect(ensureWorkBranch(folder, '-D')).rejects.toThrow("“-D” isn't a valid branch name.")
  // Git treats branch names like paths, so "feature" can't be a branch and a folder of branches at
  // once.
  await expect(ensureWorkBranch(folder, 'feature/kim')).rejects.toThrow(
    "Git can't have a branch feature/kim beside feature.",
  )
  // Read as an option, this name would have git run a command that leaves a file called "ran".
  await pullBase(folder, '--upload-pack=touch ran;')
  expect(existsSync(join(folder, 'ran'))).toBe(false)
  expect(await localBranches(folder)).toEqual(['dev', 'feature', 'main', 'next', 'team'])
})

test("a temporary checkout goes whatever happens, and one left behind goes later, but never the person's", async () => {
  const project = await withDev({ b: '' })
  const { folder, git } = project
  const checkouts = async (): Promise<number> => (await git('worktree', 'list')).split('\n').length
  // A checkout of the person's own, whose name only begins like the app's. It must outlive every
  // cleanup below.
  await git('worktree', 'add', '--detach', join(await temporaryFolder(), 'halvo-dev-mine'))
  const failing = onBranch(folder, 'dev', async checkout => {
    // The link leads back into the project. Removing the checkout must remove the link and not
    // follow it, which the empty status at the end confirms.
    await symlink(folder, join(checkout, 'node_modules'))
    // A cleanup in the middle of a step must spare the checkout in use; the error below can name
    // dev only if it did.
    await removeTemporaryCheckouts(folder)
    throw new Error(`On ${await currentBranch(checkout)}`)
  })
  await expect(failing).rejects.toThrow('On dev')

  // Stands for a checkout that an earlier run left behind. It is locked, which makes git refuse an
  // ordinary removal.
  await git('worktree', 'add', '--lock', join(await temporaryFolder(), `halvo-dev-${'0'.repeat(16)}`), 'dev')
  await removeTemporaryCheckouts(folder)
  await writeHook(project, 'post-checkout', REFUSE)
  // A hook has no say in a checkout that git has made.
  await onBranch(folder, 'dev', async checkout => expect(await currentBranch(checkout)).toBe('dev'))
  // The project's folder and the person's own checkout are what remains.
  expect(await checkouts()).toBe(2)
  expect(await git('status', '--short')).toBe('')
})

test('a step on a branch follows it when the folder leaves it before the step’s turn', async () => {
  const { folder, git } = await withDev({ b: '' })
  let commit: Promise<unknown> | undefined
  // It has the lock before anybody else asks for it.
  await new Promise<void>(begun => {
    // `begun` is called inside the lock, so the wait ends once the lock is held, while the switch
    // to dev is still running. The step on main therefore queues behind it.
    commit = lockIndex(folder, () => {
      begun()
      return git('switch', 'dev')
    })
  })
  const places: string[] = []
  await onBranch(folder, 'main', async checkout => void places.push(checkout))
  await commit
  // The step ran once, outside the folder, because the folder had gone to dev by its turn.
  expect(places).toEqual([expect.not.stringContaining(folder)])
})

test("git is turned on for somebody whom it doesn't know, and a quiet try that fails leaves no repository", async () => {
  const home = await temporaryProject({
    git: false,
    files: {
      'dist/index.html': '',
      'film.mp4': '',
      '.gitignore': '*.log',
      '.env': 'KEY=1',
      'api/.env.local': 'KEY=2',
      '.env.sample': 'KEY=',
    },
  })
  // Stops git from making up a name and address from the computer's account, so a commit fails
  // unless the app supplies an author.
  await home.git('config', '--global', 'user.useConfigOnly', 'true')
  await turnOnGit(home.folder, { ignoreMedia: true })
  await home.write({ 'later.txt': '' })
  // A second call changes nothing: later.txt isn't in the log, which still has one commit.
  await turnOnGit(home.folder)
  expect(await home.git('log', '--format=%an: %s%d', '--name-only')).toBe(
    'Halvo: First commit (HEAD -> main)\n\n.env.sample\n.gitignore\ndist/index.html',
  )

  const nested = await temporaryProject({ git: false })
  // A nested repository without a commit can't be added, so the first commit fails after git was
  // set up. The folder must then be as it was, without a .git.
  await nested.git('init', 'part')
  await expect(turnOnGit(nested.folder, { ignoreMedia: true })).rejects.toThrow('part')
  expect(existsSync(join(nested.folder, '.git'))).toBe(false)
})

test('installed packages stay out of a first commit, also where nothing says so', async () => {
  const files = { 'package.json': '{}', 'node_modules/menu/index.js': '', 'api/.venv/lib/soup.py': '' }
  const { folder, git } = await temporaryProject({ git: false, files })
  await turnOnGit(folder)
  expect(await git('ls-files')).toBe('package.json')
  // Empty also for untracked files, so the packages are ignored and not merely left out once.
  expect(await git('status', '--short')).toBe('')
})

test('a film and an archive stay out of a first commit, and the person hears which', async () => {
  const { folder, git, write } = await temporaryProject({ git: false, files: { 'menu.txt': 'Soup' } })
  // Square brackets are a pattern to git, so this name must be taken literally to be left out.
  const large = ['Film [1].mp4', 'old/stock.zip']
  for (const file of large) {
    await write({ [file]: '' })
    // Stretches the empty file to 51 MiB without writing that much content.
    await truncate(join(folder, file), 51 * 1024 ** 2)
  }
  const omitted = await turnOnGit(folder)
  expect(await git('ls-files')).toBe('menu.txt')
  expect(omitted.toSorted()).toEqual(large)
  expect(await git('status', '--short')).toBe('')
})

test('a project that is the person’s whole home gets no history of their keys', async () => {
  const { folder } = await temporaryProject({ git: false, files: { '.ssh/id_ed25519': 'KEY' } })
  setEnvironment({ HOME: folder })
  await expect(turnOnGit(folder, { ignoreMedia: true })).rejects.toThrow('home folder')
  // The refusal comes before anything is written: neither a .git nor a .gitignore is there.
  expect(readdirSync(folder)).toEqual(['.ssh'])
})
