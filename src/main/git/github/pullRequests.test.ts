import { describe, expect, test } from 'vitest'
import { hasPrograms } from '../../../../scripts/testPrograms.js'
import { setEnvironment } from '../../../../test/kit/cleanup'
import { standInGitHub } from '../../../../test/kit/github'
import { temporaryProject } from '../../../../test/kit/project'
import { localBranches } from '../repository'
import { type CardPr, cardPrs } from './cardPrs'
import { currentPr, listPrs, prFeedback, prSummary } from './feedback'
import { ghReady } from './gh'
import { githubIssues } from './issues'
import { isBranchNow, holdCardPr, mergePrForBranch, mergePr } from './merging'
import { branchInfo, createPr, createPrForBranch, markPrReady, reviewPrForBranch } from './pullRequests'

/**
 * A branch without an entry in the map fails the test here, so callers get a CardPr and need no
 * check for undefined.
 */
const prOf = async (folder: string, branch = 'feature'): Promise<CardPr> =>
  (await cardPrs(folder, [branch])).get(branch) ?? expect.unreachable(`${branch} has none`)

/** A project on GitHub whose folder is on a branch with one commit. */
const onFeature = async (branch = 'feature') => {
  const project = await temporaryProject()
  const github = await standInGitHub(project)
  // A file's content is its own name, so different files never clash.
  const commit = (file: string) => project.commit(`Add ${file}`, { [file]: `${file}\n` })
  // The switch comes before the commit, so that main lacks footer.txt and the branch has something
  // to merge.
  await project.git('switch', '-c', branch)
  await commit('footer.txt')
  // The head defaults to the branch made above and not to the one checked out now, so calling this
  // after a switch asks createPr for the wrong branch.
  const open = (head = branch) =>
    createPr(project.folder, { base: 'main', head, title: 'Add a footer', body: '', draft: false })
  return { ...project, github, commit, open }
}

describe.runIf(hasPrograms('gh'))('with GitHub', () => {
  test('a draft is opened, made ready, commented on and merged, and its branch goes', async () => {
    const { folder, github, git, write } = await onFeature()
    expect(await branchInfo(folder)).toMatchObject({ current: 'feature', base: 'main', ghReady: true })
    expect(await currentPr(folder)).toBeNull()
    expect(await prFeedback(folder)).toBeNull()

    // A title that looks like a gh option has to arrive as plain text.
    const url = await createPr(folder, {
      base: 'main',
      head: 'feature',
      title: '--web',
      body: '',
      draft: true,
    })
    expect(await listPrs(folder)).toEqual([
      { number: 1, title: '--web', url, state: 'draft', checks: 'none' },
    ])
    await markPrReady(folder, 1)
    // The empty body came back as one space, because asBody never hands gh an empty text.
    expect(await currentPr(folder)).toMatchObject({
      url,
      body: ' ',
      isDraft: false,
      base: 'main',
      head: 'feature',
    })
    // Five characters 50,000 times make 250,000, of which asBody keeps the first 65,000.
    await reviewPrForBranch(folder, 'feature', 'long '.repeat(50_000))
    expect(github.pulls[0]?.reviews[0]?.body).toHaveLength(65_000)

    // This file is never committed, yet the merge below still switches to main and deletes the
    // branch. An edit to footer.txt keeps the local branch in a later test.
    await write({ '.halvo/board.json': '[]' })
    await mergePr(folder, 'squash', 1)
    // The decorations show that the folder is on main, and that main has already caught up with
    // the squashed commit on origin.
    expect(await git('log', '-1', '--format=%s%d')).toBe('--web (#1) (HEAD -> main, origin/main)')
    expect(await localBranches(folder)).toEqual(['main'])
    expect(github.tipOf('feature')).toBe('')
  })

  test('a base that origin lacks is pushed, and asking twice gives the same pull request', async () => {
    const { folder, github, git } = await onFeature()
    // Only feature is pushed by hand, since createPrForBranch expects a pushed head. The missing
    // dev is pushed by open, through pushIfMissing.
    await git('branch', 'dev', 'main')
    await git('push', 'origin', 'feature')
    const pr = { base: 'dev', head: 'feature', title: 'Add a footer', body: 'Why' }
    // The second call makes gh fail, and createPrForBranch reads the address of the open pull
    // request out of that error.
    expect(await createPrForBranch(folder, pr)).toBe(await createPrForBranch(folder, pr))
    // An array has to match in length too, so this also proves that no second pull request was
    // made.
    expect(github.pulls).toMatchObject([{ baseRefName: 'dev', body: 'Why' }])
  })

  test('a yes to one pull request never reaches that of the branch the folder has moved to', async () => {
    const { folder, github, git, open, commit } = await onFeature()
    await open()
    await git('switch', '--quiet', '-c', 'other')
    const moved = 'The folder is on another branch now.'
    await expect(mergePr(folder, 'squash', 1)).rejects.toThrow(moved)
    await commit('other.txt')
    // This asks for feature while other is checked out. createPr confirms the branch before it
    // pushes, which is why origin has no other afterwards.
    await expect(open()).rejects.toThrow(moved)
    expect(github.tipOf('other')).toBe('')
    // Now the current branch has a pull request of its own, so number 1 has to be refused for its
    // number and not for want of any.
    await open('other')
    await expect(mergePr(folder, 'squash', 1)).rejects.toThrow(moved)
    await expect(markPrReady(folder, 1)).rejects.toThrow(moved)
    expect(github.pulls.map(({ state }) => state)).toEqual(['OPEN', 'OPEN'])
  })

  test('a merge counts when GitHub shows it, whatever gh says', async () => {
    const { folder, github, open } = await onFeature()
    await open()
    github.merges = 'refused'
    await expect(mergePrForBranch(folder, await prOf(folder))).rejects.toThrow('approving review')
    github.merges = 'in a queue'
    // Waiting in a queue is neither a failure nor a merge: the call resolves to false, and both
    // copies of the branch stay.
    expect(await mergePr(folder, 'squash', 1)).toBe(false)
    expect(await localBranches(folder)).toContain('feature')
    expect(github.tipOf('feature')).not.toBe('')
    await holdCardPr(folder, await prOf(folder))
    // Here gh fails although the merge went through, and the state on GitHub decides.
    github.merges = 'with an error afterwards'
    expect(await mergePr(folder, 'squash', 1)).toBe(true)
    expect(github.pulls[0]?.state).toBe('MERGED')
  })

  test('a branch has merged with what others added on GitHub, but not with what it got since', async () => {
    const { folder, github, open, commit } = await onFeature()
    await open()
    // Builds a commit with the same files on top of feature, on GitHub's side alone. The local
    // branch is then one commit behind what gets merged, and must still count as merged.
    const added = github.git('commit-tree', 'feature^{tree}', '-p', 'feature', '-m', 'A suggestion')
    github.git('update-ref', 'refs/heads/feature', added)
    github.merge(1)
    github.git('branch', '-D', 'feature')
    const isMerged = async (): Promise<boolean> =>
      isBranchNow(folder, 'feature', { headRefOid: (await prOf(folder)).head })
    expect([(await prOf(folder)).state, await isMerged()]).toEqual(['MERGED', true])
    expect(await currentPr(folder)).toMatchObject({ number: 1, state: 'MERGED' })

    // This commit isn't part of the merged head, so the old pull request no longer speaks for the
    // branch and a second one can be opened.
    await commit('later.txt')
    expect(await isMerged()).toBe(false)
    expect(await currentPr(folder)).toBeNull()
    await open()
    expect(await currentPr(folder)).toMatchObject({ number: 2, state: 'OPEN' })
  })

  // The fields local and onOrigin say where feature is still expected after the merge. An
  // uncommitted edit keeps only the local branch, while the other two cases keep both.
  test.each([
    { why: 'has a commit that was never pushed', unpushed: true, local: true, onOrigin: true },
    { why: 'is the work branch', workBranch: 'feature', local: true, onOrigin: true },
    { why: 'has an edit', edited: 'footer.txt', local: true, onOrigin: false },
  ])('a merged branch stays when it $why', async ({ unpushed, workBranch, edited, local, onOrigin }) => {
    const { folder, github, open, commit, write, git } = await onFeature()
    if (edited) {
      await write({ [edited]: 'first\n' })
      await git('add', edited)
      await git('commit', '--quiet', '--message', 'First')
    }
    await open()
    // Committing after open leaves the commit unpushed, since createPr pushes only what is there
    // when it runs.
    if (unpushed) await commit('later.txt')
    if (edited) await write({ [edited]: 'mine\n' })
    await mergePr(folder, 'merge', 1, workBranch)
    expect(github.pulls[0]?.state).toBe('MERGED')
    expect([(await localBranches(folder)).includes('feature'), github.tipOf('feature') !== '']).toEqual([
      local,
      onOrigin,
    ])
  })

  test('a note that changed joins what the base has of it, and holds up no merge', async () => {
    const { folder, open, write, read, git } = await onFeature()
    const note = '.halvo/notes/menu.md'
    await write({ [note]: 'first\n' })
    await git('add', note)
    await git('commit', '--quiet', '--message', 'First')
    await open()
    // The edit stays uncommitted, as in the case above that keeps its branch, but a note lets the
    // branch go and keeps its text.
    await write({ [note]: 'mine\n' })
    await mergePr(folder, 'merge', 1)
    expect(await localBranches(folder)).not.toContain('feature')
    expect(await read(note)).toBe('mine\n')
  })

  test("feedback has every check, review and page of comments but what is settled, and a summary doesn't fail what waits", async () => {
    const { folder, github, open } = await onFeature()
    await open()
    const [pull] = github.pulls
    const author = { __typename: 'User', login: 'kim' }
    // Checks come in two shapes, one with a status and conclusion, the other with a context and
    // state. A required action counts as failed.
    pull?.checks.push(
      { name: 'build', status: 'COMPLETED', conclusion: 'SUCCESS' },
      {
        name: 'deploy',
        status: 'COMPLETED',
        conclusion: 'ACTION_REQUIRED',
        detailsUrl: 'https://x.test/actions/runs/7',
      },
      { name: 'tests', status: 'IN_PROGRESS' },
      { context: 'licence', state: 'SUCCESS' },
    )
    // An approval with a blank body is left out below, while a request for changes counts even
    // without words.
    pull?.reviews.push(
      { state: 'APPROVED', body: ' ', author },
      { state: 'CHANGES_REQUESTED', body: '', author },
    )
    pull?.comments.push(
      { body: 'Nice', url: 'https://x.test/1' },
      { body: 'Coverage 3 %', url: 'https://x.test/0', isMinimized: true },
    )
    const state = 'SUBMITTED'
    const resolved = {
      isResolved: true,
      path: 'a.txt',
      line: 1,
      comments: [{ author, state, body: 'Rename it' }],
    }
    // A pending comment is left out of the feedback, even in an open thread.
    const noted = { author, state: 'PENDING', body: 'To think about' }
    // Sixty resolved threads put the last open one in 62nd place, so reading must go on that far.
    // It has no line, and its originalLine is used instead.
    pull?.reviewThreads.push(
      {
        path: 'a.txt',
        line: 3,
        comments: [{ author, state, body: 'Two\nlines', url: 'https://x.test/2' }, noted],
      },
      ...Array.from({ length: 60 }, () => resolved),
      { path: 'a.txt', originalLine: 9, comments: [{ state, body: 'Old', url: 'https://x.test/3' }] },
    )
    const feedback = await prFeedback(folder, '1')
    expect(feedback?.checks).toEqual([
      { name: 'build', state: 'pass' },
      { name: 'deploy', state: 'fail', url: 'https://x.test/actions/runs/7' },
      { name: 'tests', state: 'pending' },
      { name: 'licence', state: 'pass' },
    ])
    expect(feedback?.reviews).toEqual([
      { id: 'review-1', author: 'kim', state: 'CHANGES_REQUESTED', body: '' },
    ])
    expect(feedback?.comments).toEqual([
      { author: '', body: 'Nice', url: 'https://x.test/1' },
      { author: 'kim', body: 'Two\nlines', path: 'a.txt', line: 3, url: 'https://x.test/2' },
      { author: '', body: 'Old', path: 'a.txt', line: 9, url: 'https://x.test/3' },
    ])
    expect((await currentPr(folder))?.checks).toEqual({ total: 4, passed: 2, failed: 1, pending: 1 })
    // Although deploy has failed, the summary says pending as long as tests is running.
    expect(await prSummary(folder, '1')).toMatchObject({ state: 'open', checks: 'pending' })
    expect(await prSummary(folder, 'https://github.com/shop/site/pull/1')).toMatchObject({ number: 1 })
    // What names a pull request is checked first, so an option or an address on another host is
    // refused.
    await expect(prSummary(folder, '--web')).rejects.toThrow("isn't a valid branch name")
    await expect(prSummary(folder, 'https://x.test/shop/site/pull/1')).rejects.toThrow("aren't on x.test")
  })

  test('a check that was run again counts as it went the last time', async () => {
    const { folder, github, open } = await onFeature()
    await open()
    const run = (conclusion: string, from: string, to: string) =>
      github.pulls[0]?.checks.push({
        name: 'tests',
        status: 'COMPLETED',
        conclusion,
        startedAt: `2026-01-01T${from}:00Z`,
        completedAt: `2026-01-01T${to}:00Z`,
      })
    run('FAILURE', '09:00', '09:10')
    // This run starts at 10:00, after the first ended at 09:10, so it replaces that one.
    run('SUCCESS', '10:00', '10:10')
    expect((await prFeedback(folder))?.checks).toEqual([{ name: 'tests', state: 'pass' }])
    expect((await currentPr(folder))?.checks).toMatchObject({ total: 1, failed: 0 })
    expect(await prSummary(folder, '1')).toMatchObject({ checks: 'pass' })
    // Those of a push and of the pull request run side by side.
    run('FAILURE', '10:05', '10:15')
    // The third run began at 10:05, before the second ended at 10:10, so neither replaces the
    // other and both are listed. The one from 09:00 stays out.
    expect((await prFeedback(folder))?.checks.map(({ state }) => state)).toEqual(['pass', 'fail'])
  })

  test('a hundred issues are listed unless more are asked for, each with the names of its labels', async () => {
    const { folder, github } = await onFeature()
    // With 150 issues, the default limit of 100 shows. The invisible characters in title and body
    // have to be gone from the result, while the visible HTML comment stays.
    for (let number = 1; number <= 150; number += 1)
      github.issues.push({
        number,
        title: 'Slow\u200B',
        body: '<!-- Version -->\u{E0041} 2',
        url: `https://x.test/${number}`,
        labels: [{ name: 'bug' }],
      })
    const issues = await githubIssues(folder)
    expect(issues).toHaveLength(100)
    expect(await githubIssues(folder, 200)).toHaveLength(150)
    expect(issues[0]).toEqual({
      number: 1,
      title: 'Slow',
      body: '<!-- Version --> 2',
      url: 'https://x.test/1',
      labels: ['bug'],
    })
  })

  test('without a sign-in, issues say what to do in place of what gh prints', async () => {
    setEnvironment({ GH_TOKEN: undefined, GITHUB_TOKEN: undefined })
    const { folder } = await temporaryProject()
    await expect(githubIssues(folder)).rejects.toThrow(/^Sign in to GitHub first: run `gh auth login`/)
  })

  test('a lost connection is no sign-out', async () => {
    // A token is set but the proxy can't be reached, so ghReady has to tell a failed connection
    // from a missing sign-in.
    setEnvironment({ GH_TOKEN: 'any', HTTPS_PROXY: 'http://127.0.0.1:1' })
    const { folder } = await temporaryProject()
    expect(await ghReady(folder)).toBe(true)
  })
})
