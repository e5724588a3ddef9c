/*
 * Takes changes from a working tree to a base branch in real repositories, by staging, discarding,
 * committing, pull requests, conflicts, promotion and a first turn to version control. The tests
 * work the window as a person would and then ask git itself, so that a message on the screen is
 * backed by the state of the repository. The first test runs against a local GitHub server that is
 * opened once for the file, and it adds pulls' checks, comments and issues directly to that
 * server's data. Within a test each step starts from the branch, files and hooks that the step
 * before it left behind.
 */
import { rename, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { problemsOf } from '../../kit/accessibility'
import { openTool } from '../../kit/board'
import { ON_BRANCHES, writeHook } from '../../kit/branches'
import { editorOf } from '../../kit/editor'
import { openGitHub, putOnGitHub } from '../../kit/github'
import type { GitHub } from '../../kit/githubServer'
import type { ModelRequest } from '../../kit/model'
import { tool } from '../../kit/model'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { TEAM_FILES } from '../../kit/team'

let github: GitHub
beforeAll(async () => {
  github = await openGitHub()
})
const openProject = sharedApp()

/** The app on a project on GitHub, with the Changes pane open. */
const openChanges = async (files: Readonly<Record<string, string>>) => {
  const { app, model, project } = await openProject({
    files: { ...TEAM_FILES, ...files },
    prepare: putOnGitHub,
    // The general answer is registered first, and the narrower ones after it still win: the test
    // gets its commit message and the text of its pull request from them.
    script: model => {
      model.on(() => true, 'Noted.')
      model.on(({ system }: ModelRequest) => system.includes('commit message'), 'Rename the soup')
      model.on(/TITLE:/, 'TITLE: A better menu\n\nIt has fish.')
    },
  })
  const { page } = app
  const screen = screenOf(page)
  await screen.press('Show Changes')
  await screen.sees('Start a branch to open a pull request')
  return {
    ...screen,
    app,
    page,
    model,
    project,
    /** The rows of the pane: each file's name and letter, and each group's head. */
    rows: () => screen.textsOf('.changed-group > :first-child, .changed-file'),
    /** Presses a button in a file's row. */
    pressIn: (file: string, button: string) =>
      page
        .locator(`.changed-file:has([data-tip^="${file}"]) ::-p-aria([name="${button}"][role="button"])`)
        .click(),
  }
}

// Pull requests go through the gh program, so the test is skipped on a machine that doesn't have
// it.
test.runIf(hasPrograms('gh'))(
  'changes go from the working tree through a pull request into the base',
  async () => {
    const walk = await openChanges({
      'src/soup.ts': 'export const soup = 1\n'.repeat(9),
      'fish.ts': 'fish\n',
    })
    const { app, page, model, project, press, pressIn, type, sees, rows, textsOf } = walk
    const { lines } = editorOf(page)
    // Blanks at the ends are dropped and the two in the middle become one hyphen, which gives
    // better-menu.
    await type('New branch name', ' better  menu ')
    await press('Create branch')
    await sees('Switched to better-menu.')
    await expect.poll(() => textsOf('.branch-badge')).toEqual(['better-menu'])

    // A rename is staged, shown as one, and unstaged under both names.
    await rename(join(project.folder, 'src/soup.ts'), join(project.folder, 'src/stew.ts'))
    await project.write({ 'fish.ts': 'salmon\n', 'junk.txt': 'junk\n', '.halvo/facts.md': 'We sell soup.' })
    // Six rows are one group's head and five files: soup.ts is gone, stew.ts is new, fish.ts is
    // changed, and junk.txt and facts.md are there too. An unstaged rename still counts as two
    // files.
    await expect.poll(rows).toHaveLength(6)
    await pressIn('src/soup.ts', 'Stage')
    // The text of a row is joined without blanks, so this is the head of the group and its count
    // of 1.
    await expect.poll(rows).toContain('Staged changes1')
    await pressIn('src/stew.ts', 'Stage')
    // With both halves staged, git can pair them: the name, the folder src and the letter R stand
    // in one row.
    await expect.poll(rows).toContain('stew.tssrcR')
    // The keyboard goes on from the next file.
    await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toMatch(/^facts\.md/)
    await page.locator('.changed-file ::-p-text(stew.ts)').click()
    await expect.poll(lines).toContain('soup')
    await press('Hide Editor')
    await pressIn('src/stew.ts', 'Unstage')
    await expect.poll(rows).not.toContain('Staged changes1')
    // Had only the new name been unstaged, the deletion of soup.ts would still be listed here.
    expect(await project.git('diff', '--cached', '--name-only')).toBe('')

    // Everything is thrown away but the team and its board.
    await pressIn('junk.txt', 'Discard changes')
    expect(await answerQuestion(page, 'Discard')).toBe(
      "Discard changes to junk.txt? The file will be deleted. This can't be undone.",
    )
    await expect.poll(() => project.git('status', '--short', 'junk.txt')).toBe('')
    await press('Discard all changes')
    // The three are the missing soup.ts, the new stew.ts and the changed fish.ts. The changed file
    // in .halvo isn't counted, and junk.txt is already gone.
    expect(await answerQuestion(page, 'Discard')).toContain('Discard all 3 unstaged changes?')
    // The pathspec leaves .halvo out of the status, because its change is meant to remain.
    await expect.poll(() => project.git('status', '--short', '--', ':!.halvo')).toBe('')
    expect(await project.read('.halvo/facts.md')).toBe('We sell soup.')

    // A hook refuses, and the message stays, also over a restart.
    await project.write({ 'fish.ts': 'salmon\n' })
    // One line was replaced, so the row has one added and one removed line between the name and
    // the letter. The minus is the typographic sign and not a hyphen.
    await expect.poll(rows).toContain('fish.ts+1−1M')
    await press('Commit all')
    await sees('Write a commit message, or use')
    await writeHook(project, 'pre-commit', 'echo Too many fish >&2; exit 1')
    await type('Commit message', 'Serve salmon')
    await press('Commit all')
    await sees('Too many fish')
    await writeHook(project, 'pre-commit', 'exit 0')
    // The message isn't typed again after this. The subject of the commit below can only be right
    // if the draft outlived both the refusal and the reload.
    await page.reload()
    await press('Commit all')
    await sees('Committed.')
    expect(await project.git('log', '-1', '--format=%s')).toBe('Serve salmon')
    // The branch has to be on the remote before the automatic commit further down can also be
    // pushed.
    await press('Publish branch')
    await sees('Pushed.')
    await project.write({ 'soup.md': 'hot\n' })
    await expect.poll(rows).toContain('soup.md+1U')
    await press('More commit options')
    await page.locator('[role=menuitem] ::-p-text(Auto-commit)').click()
    await sees('Committed and pushed: Rename the soup')
    // Asks the repository on the server and not the project's own, so it proves that the push
    // arrived.
    expect(github.git('log', '-1', '--format=%s', 'better-menu')).toBe('Rename the soup')

    await press('Create pull request')
    // The model's draft is taken apart: its TITLE line doesn't belong to the description, and what
    // follows the blank line does. Waiting for it also makes sure that the draft is in before the
    // title is typed over.
    await expect.poll(() => page.$eval('.create-pr textarea', field => field.value)).toBe('It has fish.')
    expect(await problemsOf(page)).toEqual([])

    // What the person wrote outlasts Esc, and a switch of branch in a terminal.
    await type('Title', 'The best menu')
    await page.keyboard.press('Escape')
    expect(await answerQuestion(page, 'Keep editing')).toContain('Discard what you typed?')
    await project.git('switch', '--quiet', 'main')
    // The switch was made outside the app, so the event tells the window to look at the repository
    // again.
    await page.evaluate(() => dispatchEvent(new CustomEvent('app:repo-changed')))
    await expect.poll(() => textsOf('.pr-card')).toContainEqual(expect.stringContaining('Start a branch'))
    expect(await textsOf('.pr-card .status-line')).toEqual([])
    await press('Create PR')
    // The dialog was opened for better-menu. Going on would have made a pull request from whatever
    // branch the folder is on now.
    await sees('The folder is on another branch now.')
    await project.git('switch', '--quiet', 'better-menu')

    // Its failure is told when the dialog was closed meanwhile.
    await writeHook(
      project,
      'pre-push',
      'until test -e .git/go; do sleep 0.1; done; echo Never on Sundays; exit 1',
    )
    // The hook loops until .git/go exists, which holds the push open for as long as the test
    // needs. The dialog can so be closed in the middle, and the failure comes only once that file
    // is written.
    await press('Create PR')
    await sees('Pushing and opening')
    await press('Cancel')
    await sees('Opening the pull request…')
    await project.write({ '.git/go': '' })
    await sees('Never on Sundays')
    await writeHook(project, 'pre-push', 'exit 0')
    await press('Create pull request')
    // Reopening the dialog starts from the model's draft again, so the title has to be typed a
    // second time.
    await expect.poll(() => page.$eval('.create-pr textarea', field => field.value)).toBe('It has fish.')
    await type('Title', 'The best menu')
    await press('Create PR')
    await sees('#1 The best menu')
    const [pull] = github.pulls
    // The check and the comment are added on the server's side only, so the window can't know of
    // them until it refreshes.
    pull?.checks.push({ name: 'tests', status: 'COMPLETED', conclusion: 'FAILURE' })
    pull?.comments.push({
      body: 'Shorter?',
      url: 'https://x.test/1',
      author: { __typename: 'User', login: 'kim' },
    })
    await press('Refresh')
    await app.page.evaluate(() => dispatchEvent(new CustomEvent('app:repo-changed')))
    await press('Send 1 failing check and 1 comment')
    await expect
      .poll(() => model.requests.map(({ text }) => text).find(text => text.includes('Feedback on PR #1')))
      .toContain('- kim: Shorter?')
    await sees('Sent to an agent: 1 failing check and 1 comment.')
    // Sending doesn't settle anything on GitHub: the check still fails and the comment still
    // stands, so after a refresh both are offered again.
    await page.locator('.feedback-send ::-p-text(Refresh)').click()
    await sees('Send 1 failing check and 1 comment')

    expect(await problemsOf(page)).toEqual([])
    await press('Squash & merge')
    await answerQuestion(page, 'Squash and merge')
    await sees('Merged.')
    await expect.poll(() => textsOf('.branch-badge')).toEqual(['main'])
    // The log is that of the project's folder. It shows that the app not only merged on the server
    // but also brought the local main up to date.
    expect(await project.git('log', '-1', '--format=%s')).toBe('The best menu (#1)')

    // An issue becomes a card, and isn't offered again.
    github.issues.push({ number: 4, title: 'Cold soup', url: 'https://github.com/shop/site/issues/4' })
    await page.locator('.sidebar ::-p-text(Board)').click()
    await openTool(page, 'Import issues')
    await page.locator('.issues-list ::-p-text(Cold soup)').click()
    await press('Add 1 card')
    await sees('#4 Cold soup')
    await openTool(page, 'Import issues')
    await sees("No open issues that aren't on the board already.")
    await press('Cancel')
    // Numbers 5 to 129 make 125 issues, more than the 100 that the list shows at first, so there
    // is something left for Show more.
    for (let number = 5; number < 130; number += 1)
      github.issues.push({
        number,
        title: `Wish ${number}`,
        url: `https://github.com/shop/site/issues/${number}`,
      })
    await openTool(page, 'Import issues')
    await sees('These are the newest 100 open issues.')
    await press('Show more')
    await sees('Wish 129')
  },
)

test('in a folder of a larger repository, and during a conflict, nothing is committed by accident', async () => {
  // Each team file moves below shop/, the folder that the app opens, while the root of the
  // repository lies one level above it.
  const team = Object.fromEntries(Object.entries(TEAM_FILES).map(([name, text]) => [`shop/${name}`, text]))
  const { app, project } = await openProject({
    files: { ...team, 'top.md': 'top\n', 'shop/menu.md': 'soup\n' },
    below: 'shop/',
    // Both branches change the same line of the menu, dev to fish and main to stew, so a merge of
    // the two must conflict. The change to top.md stays uncommitted and lies outside the opened
    // folder.
    prepare: async ({ git, commit, write }) => {
      await git('switch', '--quiet', '--create', 'dev')
      await commit('Fish', { 'shop/menu.md': 'fish\n' })
      await git('switch', '--quiet', 'main')
      await commit('Stew', { 'shop/menu.md': 'stew\n' })
      await write({ 'top.md': 'changed\n' })
    },
    script: model =>
      model.on(/count/, tool('Bash', { command: 'ls', description: 'Counts the files' }), 'Two.'),
  })
  const { page } = app
  const { git, write, read } = project
  const { press, sees, textsOf, named } = screenOf(page)
  const { lines, keys } = editorOf(page)
  await press('Show Changes')
  await sees('Add a GitHub remote to open pull requests.')
  await page.locator('.changed-file ::-p-text(top.md)').click()
  await expect.poll(lines).toContain('changed')
  await press('Hide Editor')

  // A switch asks what becomes of the change.
  await page.locator('.branch-badge').click()
  await named('Find a branch', 'combobox').wait()
  expect(await problemsOf(page)).toEqual([])
  await page.keyboard.type('dev')
  await page.keyboard.press('Enter')
  // The question names a file above the opened folder too, since a switch of branch affects the
  // whole repository.
  await sees('1 file has uncommitted changes on main (top.md).')
  await press('Stash them')
  await expect.poll(() => textsOf('.branch-badge')).toEqual(['dev'])
  await page.waitForSelector('.branch-picker', { hidden: true })

  // Git exits with an error when a merge stops at a conflict. The failure is expected here, and it
  // leaves the merge open for the steps below.
  await expect(git('merge', 'main')).rejects.toThrow()
  await write({ 'shop/new.md': 'new\n' })
  await expect.poll(() => textsOf('.changed-file')).toContain('menu.mdshopC')
  await page.locator('.changed-file ::-p-text(menu.md)').click()
  await expect.poll(lines).toContain('<<<<<<<')
  await press('Hide Editor')
  await press('Stage all')
  // To git, staging a conflicted file marks it as resolved, so with the markers still in it they
  // could be committed.
  await sees('Resolve the conflicts first.')
  await press('Discard all changes')
  // Only new.md counts as the one unstaged change. The conflicted menu is left alone, as its row
  // and its markers show afterwards.
  expect(await answerQuestion(page, 'Discard')).toContain('Discard the unstaged change?')
  await expect.poll(() => textsOf('.changed-file')).toEqual(['menu.mdshopC'])
  expect(await read('shop/menu.md')).toContain('<<<<<<<')

  await page.locator('.composer textarea').fill('count them')
  await page.keyboard.press('Enter')
  await sees('Two.')
  await keys('Control+Shift+L')
  // The command was run as ls, so the filter has to ignore case to find it.
  await named('Filter commands', 'searchbox').fill('LS')
  await sees('ls')
})

test('the work branch is promoted from the overview once its checks pass', async () => {
  // The command succeeds only when there is no file named broken. The first commit on dev contains
  // one, so the checks fail until it is removed.
  const settings = { ...ON_BRANCHES, checks: { command: 'test ! -f broken' } }
  const { app, project } = await openProject({
    files: { ...TEAM_FILES, '.halvo/settings.json': JSON.stringify(settings) },
    prepare: async ({ git, commit }) => {
      await git('switch', '--quiet', '--create', 'dev')
      await commit('Write the menu', { 'menu.md': 'soup\n', broken: '' })
    },
  })
  const { press, sees, textsOf } = screenOf(app.page)
  await press('Trust this folder')
  await expect.poll(() => textsOf('.branch-badge')).toEqual(['dev · 1 ahead of main'])
  await press('Promote to main')
  await sees('Run the checks on dev first.')
  await press('Run checks')
  await sees('The checks failed on dev. Fix them before promoting.')
  await app.page.keyboard.press('Escape')

  await project.git('rm', '--quiet', 'broken')
  await project.git('commit', '--quiet', '--message', 'Mend it')
  await press('Promote to main')
  // A result holds for the commit it was run on. The commit that mends the failure makes it stale,
  // and the checks have to run again before the merge is offered.
  await sees('Out of date: new commits since')
  await press('Run checks')
  await sees('Passed')
  await press('Merge into main')
  // The two are the commit that wrote the menu and the one that mended it.
  await sees('Merged 2 commits into main.')
  await press('Done')
  await sees('up to date with main')
  await expect.poll(() => textsOf('.branch-badge')).toEqual(['dev'])
  // Reads the file out of main without switching to it, as the folder stays on dev.
  expect(await project.git('show', 'main:menu.md')).toBe('soup')
})

test('a folder that gets version control from the overview says which files are too large for it', async () => {
  const { app, project } = await openProject({
    git: false,
    files: { ...TEAM_FILES, 'film.mp4': '' },
    // The film is written empty and then stretched to 2 × 1024³ = 2,147,483,648 bytes. On file
    // systems with sparse files this takes hardly any time or space.
    prepare: ({ folder }) => truncate(join(folder, 'film.mp4'), 2 * 1024 ** 3),
  })
  const { press, textsOf } = screenOf(app.page)
  await press('Turn on version control')
  await expect
    .poll(() => textsOf('.overview .status-line'))
    .toEqual([expect.stringContaining('Left out of version control')])
  // The command lists tracked files only, so an empty answer means that neither a film nor a
  // README.md was added.
  expect(await project.git('ls-files', '--', '*.mp4', 'README.md')).toBe('')
})
