/*
 * Exercises the git operations behind a project's working tree (status, stage, discard, commit,
 * diff, push and sync) against real repositories in temporary folders. Each test builds its own
 * project, changes it through the helpers that come with it or straight on disk, calls the
 * functions, and then holds their results or error texts against what git or the disk says. The
 * steps of a test build on each other: later expectations count on the files, commits and remotes
 * that earlier steps left. Hooks, lock files, a wrapped fetch and a silent server play the part of
 * other programs that get in the way.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { writeHook } from '../../../test/kit/branches'
import { atEnd, setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import type { GitDiffMode } from '../../shared/channels/branches'
import { branchDiff, branchFileDiff } from './branchDiff'
import { gitCommitStaged, gitDiscard, gitDiscardHunk, gitInit, gitStage, gitUnstage } from './changes'
import { gitDiff, gitFileVersions } from './fileDiff'
import { gitCommitting } from './git'
import { gitPush, gitSync } from './remote'
import { gitStatus, projectEnv, statusEntries } from './status'

const lines = (count: number): string =>
  Array.from({ length: count }, (_, index) => `line ${index}\n`).join('')

test('a folder becomes a repository, whose files can be staged and unstaged before the first commit', async () => {
  const { folder, write } = await temporaryProject({
    git: false,
    files: { 'a.txt': 'a\n', '.env': 'KEY=1' },
  })
  expect(await gitStatus(folder)).toEqual({
    repo: false,
    below: '',
    ahead: 0,
    behind: 0,
    staged: [],
    changes: [],
    hasCommits: false,
  })
  expect(await projectEnv(folder)).toEqual({ folder, git: null })
  // An empty list has to pass even where there is no repository, while a named file is refused
  // there.
  await gitStage(folder, [])
  await expect(gitStage(folder, ['a.txt'])).rejects.toThrow('not a git repository')

  await gitInit(folder)
  await gitStage(folder, ['a.txt'])
  // The pattern takes both main and master, as the first branch's name depends on how git is set
  // up.
  expect(await gitStatus(folder)).toMatchObject({
    branch: expect.stringMatching(/^ma\w+$/),
    hasCommits: false,
    staged: [{ status: 'A' }],
  })
  await write({ 'a.txt': 'a\nb\n' })
  await gitUnstage(folder, ['a.txt'])
  // Without a first commit there is no HEAD to go back to, so unstaging makes the file untracked
  // again, with both of its lines counted. The lists must also match in length, so .env may not
  // turn up among the changes.
  expect(await gitStatus(folder)).toMatchObject({ staged: [], changes: [{ status: 'U', insertions: 2 }] })
})

test('every kind of change is listed under its true name, and reading leaves the index alone', async () => {
  const files = {
    'old.txt': lines(9),
    'moved.txt': 'x\ny\n',
    'my notes.txt': 'a\n',
    'logo.png': '\0a',
    same: 'a',
  }
  const { folder, write, git } = await temporaryProject({ files })
  // The rename is staged at once. Git puts names with such letters in quotes and escapes unless
  // told otherwise, which would show in the expected path.
  await git('mv', 'old.txt', 'Übersicht.md')
  await write({ 'my notes.txt': 'a\nb\n' })
  await git('add', 'my notes.txt')
  await rm(join(folder, 'moved.txt'))
  // "my notes.txt" now differs twice: from "a" to "a, b" in the index, and from there to "c" on
  // disk. So it is in both lists, with 1 insertion staged, and 1 insertion and 2 deletions not
  // staged.
  await write({
    'my notes.txt': 'c\n',
    'logo.png': '\0b',
    'new/empty': '',
    'new/large': 'x\n'.repeat(1_100_000),
    'there.txt': 'x\ny\n',
  })
  // Git now knows of the file without having its content. It has the same text as the removed
  // moved.txt, and the two are expected as one change with no lines counted.
  await git('add', '--intent-to-add', 'there.txt')
  // The content stays the same but the time no longer fits the index, which tempts git to refresh
  // the index and write it anew while it reads the status.
  await utimes(join(folder, 'same'), 1, 1)
  const indexBefore = await stat(join(folder, '.git/index'))

  // Asked from a folder below the top, and still the paths are expected from the top.
  const { staged, changes } = await gitStatus(join(folder, 'new'))
  expect(staged).toEqual([
    { path: 'my notes.txt', status: 'M', insertions: 1, deletions: 0, binary: false },
    { path: 'Übersicht.md', from: 'old.txt', status: 'R', insertions: 0, deletions: 0, binary: false },
  ])
  expect(changes).toEqual([
    { path: 'logo.png', status: 'M', insertions: 0, deletions: 0, binary: true },
    { path: 'my notes.txt', status: 'M', insertions: 1, deletions: 2, binary: false },
    { path: 'there.txt', status: 'U', insertions: 0, deletions: 0, binary: false },
    { path: 'new/empty', status: 'U', insertions: 1, deletions: 0 },
    { path: 'new/large', status: 'U', insertions: 0, deletions: 0 },
  ])
  // Six different paths, as "my notes.txt" counts once. The lines are the sums of both lists: 1
  // staged, 1 not staged and 1 for new/empty make 3 insertions.
  expect((await projectEnv(folder)).git).toEqual({
    branch: 'main',
    changedFiles: 6,
    untracked: 2,
    insertions: 3,
    deletions: 2,
    lastCommit: 'First commit',
  })
  // Git replaces its index by renaming a new file over it, so the same inode means that nobody
  // wrote it.
  expect((await stat(join(folder, '.git/index'))).ino).toBe(indexBefore.ino)
})

test('a conflict is one change, also without a branch', async () => {
  const { folder, commit, git } = await temporaryProject()
  await commit('Ours', { 'README.md': 'ours\n' })
  // Starting from the commit before "Ours" gives both sides their own change to the same line, and
  // leaves HEAD without a branch.
  await git('switch', '--detach', 'HEAD~')
  await commit('Theirs', { 'README.md': 'theirs\n' })
  await expect(git('merge', 'main')).rejects.toThrow('Command failed')
  expect(await gitStatus(folder)).toMatchObject({
    branch: 'HEAD',
    staged: [],
    changes: [{ path: 'README.md', status: 'C' }],
  })
  expect((await projectEnv(folder)).git?.branch).toBe('detached')
})

test('a name is no pattern, and nothing outside the repository is discarded or shown', async () => {
  const outside = await temporaryProject({ git: false, files: { key: 'secret' } })
  // Read as a pattern, report[1].txt matches report1.txt and not itself. Discarding by pattern
  // would hit the wrong file.
  const { folder, write, read } = await temporaryProject({
    files: { 'report[1].txt': 'a', 'report1.txt': 'a' },
  })
  await write({ 'report[1].txt': 'b', 'report1.txt': 'b', 'new.txt': 'one\ntwo', 'new.bin': '\0' })
  await symlink(outside.folder, join(folder, 'link'))
  const key = join(outside.folder, 'key')

  expect(await gitDiff(folder, 'new.txt', false)).toBe('new file\n@@ -0,0 +1 @@\n+one\n+two')
  expect(await gitDiff(folder, 'new.bin', false)).toBe('(binary file)')
  expect(await gitFileVersions(folder, 'new.bin', { kind: 'working' })).toEqual({
    original: '',
    modified: '',
    binary: true,
  })
  // Two ways out of the repository: an absolute path, and a path through a link inside it.
  for (const path of [key, 'link/key']) {
    expect(await gitDiff(folder, path, false)).toBe('')
    expect(await gitFileVersions(folder, path, { kind: 'working' })).toMatchObject({ modified: '' })
  }

  await expect(gitDiscard(folder, [''])).rejects.toThrow('No file was named.')
  await gitDiscard(folder, ['report[1].txt', 'new.txt', 'link', key])
  expect([await read('report[1].txt'), await read('report1.txt')]).toEqual(['a', 'b'])
  // existsSync follows links, so false for the link means that the link itself is gone, as the
  // file it led to is still there.
  expect([join(folder, 'new.txt'), join(folder, 'link'), key].map(existsSync)).toEqual([false, false, true])
  expect(await gitDiff(folder, 'report[1].txt', false)).toBe('')
})

test('a discarded file that git was only told of is gone, and a submodule is not passed over in silence', async () => {
  const { folder, write, git } = await temporaryProject({ files: { 'a.txt': 'a' } })
  // Git refuses to clone a submodule from a local path by default. The setting allows it for this
  // one command.
  await git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', folder, 'parts')
  await git('commit', '--quiet', '--message', 'Parts')
  await write({ 'new.txt': 'new', 'a.txt': 'b', 'parts/a.txt': 'b' })
  await git('add', '--intent-to-add', 'new.txt')
  await expect(gitDiscard(folder, ['a.txt', 'new.txt', 'parts'])).rejects.toThrow('parts is a repository')
  // The call was refused because of the submodule, yet the other two files named with it have been
  // discarded. The next check, which finds parts alone, shows that for a.txt.
  expect(existsSync(join(folder, 'new.txt'))).toBe(false)
  expect((await gitStatus(folder)).changes).toMatchObject([{ path: 'parts' }])
  // Marks the commit before the submodule was added, so that the comparison further down starts
  // from nothing.
  await git('branch', 'before', 'HEAD~1')
  // Moves the submodule past the commit that the outer repository has recorded, so the working
  // versions differ in their ids.
  await git('-C', 'parts', 'commit', '--quiet', '--all', '--message', 'Newer')
  const textAt = async (...at: string[]) => `Subproject commit ${await git(...at)}\n`
  const old = await textAt('rev-parse', 'HEAD:parts')
  const versions = (mode: GitDiffMode) => gitFileVersions(folder, 'parts', mode)
  expect(await versions({ kind: 'working' })).toMatchObject({
    original: old,
    modified: await textAt('-C', 'parts', 'rev-parse', 'HEAD'),
  })
  expect(await versions({ kind: 'branch', base: 'before', head: 'HEAD' })).toMatchObject({
    original: '',
    modified: old,
  })
})

test('a file comes back in place of a folder, but never over a new file that nobody discarded', async () => {
  const { folder, write } = await temporaryProject({ files: { menu: 'soup' } })
  await rm(join(folder, 'menu'))
  await write({ 'menu/fish': 'fish' })
  // Bringing back the file means removing the folder, and with it a file that git has no copy of.
  // Only naming that one too allows it.
  await expect(gitDiscard(folder, ['menu'])).rejects.toThrow('menu/fish is in the way')
  expect(existsSync(join(folder, 'menu/fish'))).toBe(true)
  await gitDiscard(folder, ['menu', 'menu/fish'])
  expect((await gitStatus(folder)).changes).toEqual([])
})

test('after a hook has refused a commit of everything, nothing is staged that was not before', async () => {
  const { folder, write, read, git } = await temporaryProject({ files: { 'a.txt': 'good' } })
  // grep prints the line that it finds, and the exclamation mark turns finding into failure. So
  // the commit is refused while a.txt has "bad" in it, and the error holds that word.
  const hook = '#!/bin/sh\n! grep bad a.txt\n'
  await writeFile(join(folder, '.git/hooks/pre-commit'), hook, { mode: 0o755 })
  await write({ 'a.txt': 'bad', 'new.txt': 'new' })
  await expect(gitCommitStaged(folder, 'Both', 'all')).rejects.toThrow('bad')
  expect(await gitStatus(folder)).toMatchObject({ staged: [], changes: [{}, { status: 'U' }] })
  await write({ 'a.txt': 'better' })
  await gitCommitStaged(folder, 'Both')
  expect(await git('show', 'HEAD:a.txt')).toBe(await read('a.txt'))
})

test('one hunk is discarded, and only what is staged is committed', async () => {
  const { folder, write, read, git } = await temporaryProject({ files: { 'src/a.txt': lines(30) } })
  // This setting drops the a/ and b/ before the paths in a diff. Applying a patch strips one level
  // by default, which would turn src/a.txt into a.txt.
  await git('config', 'diff.noprefix', 'true')
  const edited = lines(30).replace('line 1\n', 'first\n')
  await write({ 'src/a.txt': edited.replace('line 28\n', 'last\n'), 'b.txt': 'b\n' })
  // The edits are 27 lines apart, too far to share a hunk. Splitting before each "@@" gives the
  // header, the first hunk and the second, and the first is skipped.
  const [header, , second] = (await gitDiff(folder, 'src/a.txt', false)).split(/^(?=@@)/m)
  await gitDiscardHunk(folder, `${header}${second}`.trimEnd())
  expect(await read('src/a.txt')).toBe(edited)

  await gitStage(folder, ['src/a.txt'])
  expect(await gitFileVersions(folder, 'src/a.txt', { kind: 'staged' })).toMatchObject({
    original: lines(30),
    modified: edited,
  })
  await gitCommitStaged(folder, 'Staged')
  expect(await git('status', '--short')).toBe('?? b.txt')
  // Without a third argument, what is staged is committed alone, as above. With nothing staged, it
  // takes everything, here b.txt.
  await gitCommitStaged(folder, 'The rest')
  await expect(gitCommitStaged(folder, 'Nothing')).rejects.toThrow('nothing to commit')

  // An agent committed or staged something while the person wrote the message.
  await write({ 'c.txt': 'c\n', 'd.txt': 'd\n' })
  // Asking for what is staged must not fall back to everything, or files would be committed that
  // the person never chose.
  await expect(gitCommitStaged(folder, 'Chosen', 'staged')).rejects.toThrow('Nothing is staged any more')
  expect(await git('status', '--short')).toBe('?? c.txt\n?? d.txt')
  await gitStage(folder, ['c.txt'])
  await gitCommitStaged(folder, 'Everything', 'all')
  expect(await git('status', '--short')).toBe('')
})

test('a renamed file and one in conflict are held against what they were, also from below the top', async () => {
  const { folder, commit, git, write } = await temporaryProject({
    files: { 'app/a.txt': 'old\n', 'b.txt': 'b\n' },
  })
  await git('switch', '--quiet', '--create', 'other')
  await commit('Theirs', { 'b.txt': 'theirs\n' })
  await git('switch', '--quiet', 'main')
  await commit('Mine', { 'b.txt': 'mine\n' })
  await expect(git('merge', 'other')).rejects.toThrow()
  const versions = await gitFileVersions(folder, 'b.txt', { kind: 'working' })
  // A file in conflict has no single staged version, so the current branch's last commit stands in
  // as the original.
  expect(versions).toMatchObject({ original: 'mine\n', modified: expect.stringContaining('<<<<<<<') })
  await expect(gitCommitStaged(join(folder, 'app'), 'All')).rejects.toThrow('Resolve the conflicts first.')

  await git('merge', '--abort')
  await git('mv', 'app/a.txt', 'app/z.txt')
  // Comes after the staged rename and isn't staged itself, so the staged versions below are both
  // still "old".
  await write({ 'app/z.txt': 'old\nnew\n' })
  const app = join(folder, 'app')
  const [renamed] = (await gitStatus(app)).staged
  expect(await gitStatus(app)).toMatchObject({ below: 'app/' })
  expect(renamed).toMatchObject({ path: 'app/z.txt', from: 'app/a.txt' })
  // Git can't pair a rename when it is asked for the new path alone, so the old path is handed
  // over as well.
  expect(await gitDiff(app, 'app/z.txt', true, renamed?.from)).toContain('rename from app/a.txt')
  expect(await gitFileVersions(app, 'app/z.txt', { kind: 'staged' }, renamed?.from)).toMatchObject({
    original: 'old\n',
    modified: 'old\n',
  })
})

test("a branch is pushed to origin and held against origin's base", async () => {
  const { folder, commit, git, write } = await temporaryProject({ files: { 'src/old.txt': lines(9) } })
  await expect(gitPush(folder)).rejects.toThrow('There is no remote to push to yet.')
  const origin = await temporaryFolder()
  await git('init', '--bare', origin)
  await git('remote', 'add', 'origin', origin)
  await gitPush(folder)
  await commit('Add a logo', { 'logo.png': '\0' })
  expect(await gitStatus(folder)).toMatchObject({
    branch: 'main',
    upstream: 'origin/main',
    ahead: 1,
    behind: 0,
  })

  await git('switch', '-c', 'feature')
  // A tag with the branch's name, on the first commit. Git prefers the tag for a short name, and
  // the comparison with "feature" below would then find no change.
  await git('tag', 'feature', 'HEAD~')
  await git('mv', 'src/old.txt', 'src/new.txt')
  await commit('Add a line', { 'src/new.txt': lines(10) })
  await git('commit', '-m', 'Rename')
  const renamed = {
    path: 'src/new.txt',
    from: 'src/old.txt',
    status: 'R',
    insertions: 1,
    deletions: 0,
    binary: false,
  }
  // With no head given, the base is origin/main, which hasn't got the logo yet. With "feature"
  // given, it is the local main, which has it, so only the rename is left.
  expect(await branchDiff(folder, 'main')).toMatchObject({
    base: 'origin/main',
    files: [{ path: 'logo.png', status: 'A', insertions: 0, binary: true }, renamed],
    commits: [
      { subject: 'Rename', author: 'Robin Tester' },
      { subject: 'Add a line' },
      { subject: 'Add a logo' },
    ],
  })
  expect(await branchDiff(folder, 'main', 'feature')).toMatchObject({ base: 'main', files: [renamed] })
  expect(await branchFileDiff(folder, 'main', 'src/new.txt')).toContain('+line 9')
  expect(await gitFileVersions(folder, 'src/old.txt', { kind: 'branch', base: 'main' })).toMatchObject({
    original: lines(9),
    modified: '',
  })
  // Git would take a name that starts with dashes for an option.
  await expect(branchDiff(folder, '--output=x', 'feature')).rejects.toThrow("isn't a valid branch name")
  await expect(
    gitFileVersions(folder, 'src/old.txt', { kind: 'branch', base: 'main', head: 'landed' }),
  ).rejects.toThrow("landed isn't there any more.")

  await git('switch', 'main')
  await gitSync(folder)
  expect(await gitStatus(folder)).toMatchObject({ ahead: 0 })

  // Somebody else shares the team, which this computer has new files of its own for.
  const other = await temporaryProject()
  await other.git('pull', '--rebase', origin, 'main')
  await other.commit('Our team', { '.halvo/agents/lead.md': 'theirs', 'plan.txt': 'theirs' })
  await other.git('push', origin, 'main')
  await write({ '.halvo/agents/lead.md': 'mine', 'plan.txt': 'mine' })
  await expect(gitSync(folder)).rejects.toThrow('plan.txt')
  // The refused sync must leave both of the person's own files where they were.
  expect(await git('status', '--short', '-uall')).toBe('?? .halvo/agents/lead.md\n?? plan.txt')
  await rm(join(folder, 'plan.txt'))
  await gitSync(folder)
  // Both versions of the team's file have to survive, in two files below the folder. The search
  // includes what git ignores or doesn't track, so neither can hide from it.
  expect(
    await git('grep', '--untracked', '--no-exclude-standard', '-h', '-E', 'mine|theirs', '--', '.halvo'),
  ).toBe('theirs\nmine')

  // Git would write over what it ignores without a word.
  await other.commit('A film', { 'film.mp4': 'theirs' })
  await other.git('push', origin, 'main')
  await write({ 'film.mp4': 'mine', '.git/info/exclude': '/film.mp4\n' })
  await expect(gitSync(folder)).rejects.toThrow('film.mp4')
  expect(await readFile(join(folder, 'film.mp4'), 'utf8')).toBe('mine')
  await rm(join(folder, 'film.mp4'))
  await gitSync(folder)

  // Another fetch brings the same news once this one has heard of it.
  await other.commit('A song', { song: '' })
  await other.git('push', origin, 'main')
  // Serves the fetch, and then starts a second one before the first has ended. mkdir succeeds just
  // once, which keeps the inner fetch from starting another. The outer one then finds origin's
  // branch moved already.
  const twice = 'fetch() { git-upload-pack "$@"; if mkdir .git/once; then git fetch; fi; }; fetch'
  await git('config', 'remote.origin.uploadpack', twice)
  await gitSync(folder)
  expect(await gitStatus(folder)).toMatchObject({ behind: 0 })

  // Somebody else pushes first.
  await other.commit('Theirs', { theirs: '' })
  await other.git('push', origin, 'main')
  await commit('Mine', { mine: '' })
  await expect(gitPush(folder)).rejects.toThrow('rejected')
  expect(await gitStatus(folder)).toMatchObject({ ahead: 1, behind: 1 })
  // With one new commit on each side there is nothing to fast-forward, and the sync tells so.
  await expect(gitSync(folder)).rejects.toThrow('both have new commits')
})

test('a lock that another program holds for a moment is waited for, and one that stays is told', async () => {
  const { folder, write, git, commit } = await temporaryProject({ files: { 'a.txt': 'a\n' } })
  await git('switch', '-c', 'card')
  await commit('A card', { 'b.txt': 'b\n' })
  await git('switch', 'main')
  await write({ 'a.txt': 'b\n' })
  const lock = join(folder, '.git/index.lock')
  for (const change of [
    () => gitDiscard(folder, ['a.txt']),
    () => gitCommitting(folder, ['merge', '--squash', 'card']),
  ]) {
    await writeFile(lock, '')
    // Not awaited yet: the change has to meet the lock, which goes away 100 ms later.
    const changed = change()
    await pause(100)
    await rm(lock)
    await changed
  }
  // a.txt isn't listed, so the discard went through, and b.txt is staged but not committed, as a
  // squash merge leaves it.
  expect(await git('status', '--short')).toBe('A  b.txt')
  // Nobody removes this lock, so the waiting has to end with an error.
  await writeFile(lock, '')
  await expect(gitStage(folder, ['a.txt'])).rejects.toThrow('Another git process seems to be running')
})

test('a push that waited for another one publishes no branch that was switched to meanwhile', async () => {
  const { folder, git } = await temporaryProject()
  const origin = await temporaryFolder()
  await git('init', '--bare', origin)
  await git('remote', 'add', 'origin', origin)
  // The first push is held up for a second and then finds another branch checked out, while the
  // second waits its turn. The capital -C also works when the branch is there already, should the
  // hook run again.
  await writeHook({ folder }, 'pre-push', 'sleep 1; git switch -q -C draft')
  const ends = await Promise.allSettled([gitPush(folder), gitPush(folder)])
  // Sorted, as it doesn't matter which of the two calls gets through.
  expect(ends.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])
  expect(await git('branch', '--remotes')).toBe('  origin/main')
})

test('a push to a remote that falls silent ends, and says so', async () => {
  // Takes connections and never answers. Without the listener, a connection that breaks off would
  // throw in the test's own process.
  const server = createServer(socket => socket.on('error', () => undefined))
  // Port 0 has the system choose a free one, which is read from the address afterwards.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  atEnd(() => server.close())
  const address = server.address()
  const { folder, git } = await temporaryProject({ files: { a: 'a' } })
  await git(
    'remote',
    'add',
    'origin',
    `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}/a.git`,
  )
  // Two minutes, unless somebody sets it.
  setEnvironment({ GIT_HTTP_LOW_SPEED_TIME: '1' })
  await expect(gitPush(folder)).rejects.toThrow('Operation too slow')
})

test('a large file that only looks changed is read twice, however often it is asked what has changed', async () => {
  const { folder, git, write } = await temporaryProject({
    files: { '.gitattributes': '*.bin filter=slow\n', 'model.bin': 'Model' },
  })
  // Stands in for the time that a large file takes.
  await git('config', 'filter.slow.clean', 'echo read >> .git/reads; sleep 2.2; cat')
  // The same text again, but with a new time on disk, so git has to run the filter to find out
  // that nothing has changed. Each run adds a line to .git/reads and takes over two seconds.
  await write({ 'model.bin': 'Model' })
  const asked = Array.from({ length: 4 }, () => statusEntries(folder))
  expect(await Promise.all(asked)).toEqual([[], [], [], []])
  // Four questions at once cost two reads and not four, so calls that overlap have to share an
  // answer.
  expect((await readFile(join(folder, '.git/reads'), 'utf8')).trim().split('\n')).toHaveLength(2)
})
