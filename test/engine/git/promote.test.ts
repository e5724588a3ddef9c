/*
 * Promotes a work branch into main in real repositories, by a merge on this computer or by a pull
 * request. `withLandedCard` prepares dev with one commit and two cards, and the tests then go
 * through the window's requests: the checks come first, then the promotion. What git says
 * afterwards about branches, worktrees and files is the proof. The last test calls `mergeIntoBase`
 * directly, since it is about how the board's own files are joined.
 */
import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { setAppView } from '../../../src/main/basics/appView'
import { mergeIntoBase } from '../../../src/main/git/mergeIntoBase'
import { registerBranches } from '../../../src/main/ipc/branches'
import { registerGithub } from '../../../src/main/ipc/github'
import { card } from '../../kit/card'
import { standInGitHub } from '../../kit/github'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { listedProject } from './listedProject'

registerBranches()
registerGithub()

const checking = (command: string) => ({ checks: { command, auto: false, maxFixes: 0 } })

/** A project whose folder is on dev, where one card has landed. */
const withLandedCard = async (command: string, below = '') => {
  const project = await temporaryProject({ files: { [`${below}.gitignore`]: 'node_modules/\n*.local\n' } })
  await project.git('switch', '-c', 'dev')
  await project.commit('Add a footer', { [`${below}footer.txt`]: 'broken\n' })
  // `below` puts the project in a folder inside the repository, so that paths from git's root and
  // from the project's folder differ.
  const listed = await listedProject(join(project.folder, below), { workBranch: 'dev', ...checking(command) })
  // The title ends in a space and the commit's subject doesn't, so matching the two has to allow
  // for that.
  listed.office.board.put(card('footer', { title: 'Add a footer ', column: 'done' }))
  listed.office.board.put(card('header', { title: 'Add a header' }))
  return { ...project, ...listed }
}

test('only a commit that passed its checks is merged, and the folder stays where it is', async () => {
  // Passes only where footer.txt is fixed and the dependencies can be listed, in the project's
  // folder inside the repository.
  const { ask, set, write, commit, git } = await withLandedCard(
    'grep fixed footer.txt && ls node_modules',
    'shop/',
  )
  await expect(ask('git:promote')).rejects.toThrow('Run the checks on dev first.')

  // The fix is in the folder but not committed. The checks still fail, because they look at the
  // commit on dev, where the file says "broken".
  await write({ 'shop/footer.txt': 'fixed\n', 'shop/node_modules/tool': '' })
  expect((await ask('git:promoteChecks')).gate.reason).toBe(
    'The checks failed on dev. Fix them before promoting.',
  )

  await commit('Add a header (#3)', { 'shop/footer.txt': 'fixed\n' })
  // The folder is now on neither dev nor main, so both the checks and the merge have to do without
  // switching it.
  await git('switch', '-c', 'mine', 'main')
  // Commits are listed newest first, and the "(#3)" doesn't keep the header's card from being
  // found. "tool" in the output shows that the checks had the dependencies, although git ignores
  // them and a bare checkout lacks them.
  expect(await ask('git:promoteChecks')).toMatchObject({
    commits: [{ subject: 'Add a header (#3)' }, { subject: 'Add a footer' }],
    cards: [{ id: 'footer' }, { id: 'header' }],
    checks: { ok: true, output: expect.stringContaining('tool') },
    via: 'merge',
    gate: { ok: true },
  })
  // A result holds for the command it came from. With another command the same commit counts as
  // unchecked.
  set(checking('true'))
  expect((await ask('git:promoteInfo')).checks).toBeUndefined()
  await ask('git:promoteChecks')

  setAppView('simple')
  await expect(ask('git:promote')).rejects.toThrow('Switch to Advanced view to change this.')
  setAppView('developer')
  // The person agreed to a pull request, so a GitHub that is out of reach doesn't make it a merge.
  await expect(ask('git:promote', 'pr')).rejects.toThrow('origin')
  // Of two at once, one merges. The other has to look again after that and find nothing left, or
  // main would get a second merge.
  const twice = await Promise.allSettled([ask('git:promote'), ask('git:promote')])
  expect(twice).toMatchObject([
    { value: { merged: true } },
    { reason: { message: "dev has nothing main doesn't." } },
  ])
  expect(await git('log', '-1', '--format=%s', 'main')).toBe('Promote dev to main: 2 commits')
  // The pattern fits a single line, so it proves two things: no extra worktree is left, and the
  // folder is still on mine.
  expect(await git('worktree', 'list')).toMatch(/^.*\[mine\]$/)
})

test("a set-up runs once however often it is asked for, and never on the person's dependencies", async () => {
  const { folder, ask, set, write, git } = await withLandedCard('true')
  // The set-up waits for this file, so the test decides how long it runs.
  const goOn = join(await temporaryFolder(), 'go on')
  // The set-up begins by emptying node_modules. If that were the person's own folder, or a link to
  // it, their `tool` would be gone at the end of the test.
  const setup = `rm -rf node_modules/*; until [ -e '${goOn}' ]; do sleep 0.05; done; echo No network; false`
  set({ worktreeSetup: setup })
  await write({ 'node_modules/tool': '' })
  await git('switch', 'main')

  // Not awaited, so that the second request arrives while the set-up is still waiting.
  const first = ask('git:promoteChecks')
  expect(await ask('git:promoteChecks')).toMatchObject({
    running: true,
    gate: { reason: 'The checks are running.' },
  })
  await writeFile(goOn, '')
  // "No network" stands there once, so the set-up ran once for both requests.
  expect((await first).checks).toMatchObject({ ok: false, output: `Setup (${setup}) failed:\nNo network\n` })
  expect(existsSync(join(folder, 'node_modules/tool'))).toBe(true)
})

// The obstacles are cleared one by one, and each refusal shows the next: staged changes, a merge
// under way, an ignored file, and a real conflict.
test("a merge in the person's folder loses nothing of theirs", async () => {
  const { folder, ask, write, read, commit, git } = await withLandedCard('')
  // dev tracks a file that .gitignore covers. On main the person has their own, which `git status`
  // doesn't list and a plain `git merge` would overwrite without a word.
  await commit('Add settings', { 'db.local': 'sample' })
  await git('switch', 'main')
  await write({ 'footer.txt': 'mine\n', 'db.local': 'mine', 'notes.txt': '' })
  await git('add', 'footer.txt')
  await expect(ask('git:promote')).rejects.toThrow('Commit or stash your changes on main first.')

  await git('commit', '-m', 'My footer')
  // Makes a commit with the same files as HEAD. Merging it changes nothing in the folder, so a
  // look at the changed files alone wouldn't notice the merge under way.
  await git('branch', 'theirs', await git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD', '-m', 'Theirs'))
  await git('merge', '--no-commit', '--no-ff', 'theirs')
  await expect(ask('git:promote')).rejects.toThrow('A merge is under way on main.')
  await git('merge', '--abort')
  await expect(ask('git:promote')).rejects.toThrow('dev would overwrite db.local')
  await rm(join(folder, 'db.local'))
  // Both branches added footer.txt, one with "mine" and one with "broken".
  await expect(ask('git:promote')).rejects.toThrow(/^dev doesn't merge cleanly into main\.\n[^]*CONFLICT/)
  // The failed merge has to be undone completely. `-uno` leaves out notes.txt, which isn't tracked
  // and was there before.
  expect([await read('footer.txt'), await git('status', '--short', '-uno')]).toEqual(['mine\n', ''])

  // Drops the person's commit of footer.txt, and with it the conflict.
  await git('reset', '--hard', 'HEAD~')
  expect(await ask('git:promote')).toEqual({ merged: true })
})

// Needs the real `gh` program, and is skipped where that isn't installed.
test.runIf(hasPrograms('gh'))(
  'a promote by pull request is merged, and the work branch lives on',
  async () => {
    const project = await withLandedCard('test -f footer.txt')
    const { ask, git } = project
    await git('switch', 'main')
    const github = await standInGitHub(project)
    await git('switch', 'dev')
    const { via, headSha = '' } = await ask('git:promoteChecks')
    expect(via).toBe('pr')

    const promoted = await ask('git:promote')
    // Asking again gives the same pull request. The list below has one entry, so no second was
    // opened.
    expect(await ask('git:promote')).toEqual(promoted)
    expect(promoted).toEqual({ prUrl: github.pulls[0]?.url })
    expect(github.pulls).toMatchObject([
      {
        title: 'Promote dev to main: 1 commit',
        body: `Cards:\n- Add a footer \n\nCommits:\n- Add a footer\n\nChecks: \`test -f footer.txt\` passed on ${headSha.slice(0, 7)}.`,
      },
    ])
    await ask('pr:merge', 'merge', 1)
    // dev is the same commit here, in the upstream and on GitHub, so the merge neither deleted nor
    // moved it.
    expect([await git('rev-parse', 'dev', 'dev@{upstream}'), github.tipOf('dev')]).toEqual([
      `${headSha}\n${headSha}`,
      headSha,
    ])
    expect((await ask('git:promoteInfo')).gate.reason).toBe("dev has nothing main doesn't.")

    // The next one is squashed, and what it brought isn't listed again.
    await git('switch', '-q', 'dev')
    await project.commit('Add a header', { 'header.txt': 'header\n' })
    await ask('git:promoteChecks')
    await ask('git:promote')
    github.merge(2)
    // The merge took place on the server, and this repository learns of it by the fetch.
    await git('fetch', '-q')
    expect(await ask('git:promoteInfo')).toMatchObject({
      commits: [],
      gate: { reason: "dev has nothing main doesn't." },
    })
    // After a squash, "Add a header" isn't in main's history although its content is. Counting by
    // history alone would give 2 commits ahead, not 1.
    await project.commit('Add a menu', { 'menu.txt': 'menu\n' })
    expect((await ask('git:promoteInfo')).commits).toMatchObject([{ subject: 'Add a menu' }])
    expect((await ask('git:repoState')).work).toMatchObject({ ahead: 1 })
  },
)

test('version control is turned on quietly once, with a work branch', async () => {
  const { folder, git } = await temporaryProject({ git: false })
  const { ask, office } = await listedProject(folder)
  const turnedOn = await Promise.all([ask('git:turnOnQuietly'), ask('git:turnOnQuietly')])
  // Of two requests at once, one reports that it turned version control on.
  expect(turnedOn.filter(Boolean)).toHaveLength(1)
  expect(office.settings.workBranch).toBe('dev')
  // One commit that carries both branches, with the folder left on main.
  expect(await git('log', '--format=%s%d')).toBe('First commit (HEAD -> main, dev)')
  expect(await ask('git:repoState')).toMatchObject({ dirty: 0, work: { exists: true } })
})

test.each([
  ['elsewhere', 'mine'],
  ['on the base', 'main'],
])('a board that was committed on both branches is joined, with the folder %s', async (_, current) => {
  const { folder, git, commit, read, write } = await temporaryProject()
  const [BOARD, LOG] = ['.halvo/board.json', '.halvo/changelog.jsonl']
  // `updatedAt` follows the place in the list, so "both" gets 1 and the next card 2. The
  // indentation matters too: `titles` looks for a space after the colon.
  const boardOf = (...titles: readonly string[]): string =>
    JSON.stringify({ cards: titles.map((title, at) => card(title, { updatedAt: at + 1 })) }, null, 2)
  await git('switch', '-qc', 'dev')
  // The branches add the same two files separately, so they have no common earlier text and a
  // plain merge by lines would clash.
  await commit('Work', { [BOARD]: boardOf('both', 'dev'), [LOG]: '{"id":"dev"}\n', 'a.txt': 'a\n' })
  await git('switch', '-q', 'main')
  await commit('Ours', { [BOARD]: boardOf('both', 'main'), [LOG]: '{"id":"main"}\n' })
  // Gives `switch -q main` for the base, and `switch -q -c mine` for a new branch that starts at
  // main.
  await git('switch', '-q', current === 'main' ? 'main' : '-c', ...(current === 'main' ? [] : [current]))
  // "new" is never committed before the merge, so it may not turn up on main.
  await write({ [BOARD]: boardOf('both', 'main', 'new') })

  await mergeIntoBase(folder, {
    work: 'dev',
    commit: await git('rev-parse', 'dev'),
    base: 'main',
    message: 'Promote',
  })
  const titles = (text: string): readonly string[] =>
    Array.from(text.matchAll(/"title": "(\w+)"/g), ([, title = '']) => title).toSorted()
  expect(titles(await git('show', `main:${BOARD}`))).toEqual(['both', 'dev', 'main'])
  // Sorted, since what counts is that both entries survive, not their order.
  expect((await git('show', `main:${LOG}`)).split('\n').toSorted()).toEqual(['{"id":"dev"}', '{"id":"main"}'])
  expect(await git('log', '-1', '--format=%B', 'main')).toBe('Promote\n')
  // What changed since stays where the person is.
  expect(titles(await read(BOARD))).toEqual(
    current === 'main' ? ['both', 'dev', 'main', 'new'] : ['both', 'main', 'new'],
  )

  await commit('Mine', { 'a.txt': 'mine\n' })
  // On mine the commit above doesn't touch main, so nothing would clash there.
  if (current !== 'main') return
  await git('switch', '-q', '-f', 'dev')
  // The board could be joined, but a.txt now differs on both sides. Joining the board must not
  // hide a clash in another file.
  await commit('Theirs', { [BOARD]: boardOf('later'), 'a.txt': 'theirs\n' })
  const failing = mergeIntoBase(folder, {
    work: 'dev',
    commit: await git('rev-parse', 'dev'),
    base: 'main',
    message: 'Promote',
  })
  await expect(failing).rejects.toThrow("dev doesn't merge cleanly into main.")
})
