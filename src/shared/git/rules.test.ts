/*
 * Feeds the git helpers plain strings and records and compares what comes back, so no repository
 * or git process is needed. Branch listings, remote addresses, ignore files, commits and file
 * sizes are all written out by hand here. The tests share no state and can run in any order.
 * Several expectations depend on the order in which a helper tries its cases, so moving a
 * condition there can fail a row here.
 */
import { expect, test } from 'vitest'
import { branchLabel, branchNameProblem, parseBranches, repoLabel } from './branches'
import { cardsInCommits, promoteGate } from './promote'
import { omittedText, tooLargeForGit } from './largeFiles'
import { ignoreBlock } from './quietIgnores'
import { BRING_CHANGES, branchParkChoice, branchParkOptions, sharedStartPlan } from './workBranch'

// The bars stand in for the NUL bytes that separate fields, and are swapped just before parsing.
// `zebra` beats the alphabet because it is checked out, and its `[gone]` matches neither count, so
// both are 0. `origin/main` is dropped since a local `main` exists, and `origin/HEAD` is skipped
// as no branch of its own.
test('the checked-out branch comes first, and last the remote ones that have no local one', () => {
  const listing = [
    ' |refs/heads/main|origin/main|[ahead 2, behind 1]',
    '*|refs/heads/zebra|origin/zebra|[gone]',
    ' |refs/remotes/origin/HEAD||',
    ' |refs/remotes/origin/feature||',
    ' |refs/remotes/origin/main||',
  ]
  expect(parseBranches(listing.join('\n').replaceAll('|', '\0'))).toEqual([
    { name: 'zebra', remote: false, current: true, ahead: 0, behind: 0, upstream: 'origin/zebra' },
    { name: 'main', remote: false, current: false, ahead: 2, behind: 1, upstream: 'origin/main' },
    { name: 'origin/feature', remote: true, current: false, ahead: 0, behind: 0 },
  ])
})

// Only a final `.git` is cut, so `site.js` keeps its ending, and the trailing slash and newline
// don't count. With no remote, the last non-empty piece of the folder's path is used, split at
// either kind of slash.
test.each([
  ['/home/kim/site', 'git@github.com:shop/site.git', 'shop/site'],
  ['/home/kim/site', 'https://github.com/shop/site.js/\n', 'shop/site.js'],
  ['C:\\Users\\kim\\My site\\', undefined, 'My site'],
])('%s with the remote %j is called %s', (folder, remote, label) =>
  expect(repoLabel(folder, remote)).toBe(label),
)

test('a new branch needs a name that git takes', () => {
  expect(branchNameProblem(' ')).toBe('Give the branch a name.')
  expect(branchNameProblem('my idea')).toBe("Branch names can't have spaces.")
  const names = ['a/', 'a..b', 'a.lock', '-D', '@', 'a[1]', 'a@{1}', '.a', ' kim/footer ']
  // A slash inside a name is fine, and outer spaces are trimmed before the test. The filter
  // returns the names as typed, hence the spaces in the expected one.
  expect(names.filter(name => !branchNameProblem(name))).toEqual([' kim/footer '])
})

// In the second row `main` is both base and work branch: the base is compared first, so it reads
// as released.
test.each([
  ['simple', 'dev', 'dev', 'Work in progress (dev)'],
  ['simple', 'main', 'main', 'Released (main)'],
  ['developer', 'dev', 'dev', 'dev'],
] as const)('in the %s view %s, with the work branch %s, reads %s', (view, branch, work, label) =>
  expect(branchLabel(view, branch, { work, base: 'main' })).toBe(label),
)

test('a card in the shared folder asks only when a switch would meet changes, and its answers are understood', () => {
  const repo = { git: true, current: 'main', workBranch: 'dev', dirty: 1 }
  const cases = [repo, { ...repo, dirty: 0 }, { ...repo, current: 'dev' }, { ...repo, git: false }]
  expect(cases.map(sharedStartPlan)).toEqual(['ask', 'switch', 'stay', 'stay'])
  // The offered texts go back through the parser, which knows them by their opening words.
  // Rewording an option without changing the parser breaks this.
  const answers = [...branchParkOptions('main', 'dev'), BRING_CHANGES, 'No']
  expect(answers.map(branchParkChoice)).toEqual(['commit', 'stash', 'here', 'bring', undefined])
})

// `/node_modules\r` and `dist` count as present because whitespace and outer slashes are ignored,
// which leaves eight of the ten patterns. The block opens with two newlines when the existing text
// lacks a final one, and with one otherwise. Appending twice adds nothing, as the last row shows.
test.each([
  ['', /^# Big media.*\n\*\.mp4\n[^]*dist\/\n$/],
  ['/node_modules\r\ndist', /^\n\n# Big media.*\n(\*\.\w+\n){8}$/],
  ['*.zip\n', /^\n# Big media/],
  [ignoreBlock(''), /^$/],
])('to the ignore file %j comes %s', (existing, block) => expect(ignoreBlock(existing)).toMatch(block))

// Every row changes a standing that would pass. A blank command opens the gate without any checks
// having run.
test.each([
  [{ work: 'main' }, "Agents' work lands straight on main, so there's nothing to promote."],
  [{ ahead: 0 }, "dev has nothing main doesn't."],
  [{ checksCommand: ' ', checks: undefined }, undefined],
  [{ running: true }, 'The checks are running.'],
  [{ headSha: 'newer' }, 'Run the checks on dev first.'],
  [{ checks: { sha: 'tip', ok: false } }, 'The checks failed on dev. Fix them before promoting.'],
  [{}, undefined],
])('with %j a promote waits because: %s', (change, reason) => {
  const passed = { work: 'dev', base: 'main', ahead: 1, checksCommand: 'test', headSha: 'tip' }
  // `toEqual` treats an undefined `reason` like an absent one, so the open gate's `{ ok: true }`
  // matches too.
  expect(promoteGate({ ...passed, checks: { sha: 'tip', ok: true }, ...change })).toEqual({
    ok: !reason,
    reason,
  })
})

test("a card is known by its commit, also by GitHub's", () => {
  const cards = ['#4 Cold soup', 'Fish', 'Stew'].map(title => ({ id: title, title }))
  // Without `Card ` and `(#12)` the first subject becomes `#4 Cold soup`, which is the first
  // card's title.
  const commits = ['Card #4 Cold soup (#12)', 'Fish'].map(subject => ({ sha: 'c0ffee', subject }))
  expect(cardsInCommits(cards, commits)).toEqual(cards.slice(0, 2))
  const bread = { id: 'bread', title: '#5 No bread' }
  // No subject has this title, so the match comes from `landedAs` beginning with the commit's
  // `c0ffee`. Only id and title are returned, which is why the result equals `bread`.
  expect(cardsInCommits([{ ...bread, landedAs: 'c0ffee12' }], commits)).toEqual([bread])
})

test('a first commit leaves out each very large file, and the largest of what is too much together', () => {
  // Sizes rise from 40 MB by 0.1 MB a photo, each under the 50 MB limit for one file.
  const photos = Array.from({ length: 30 }, (_, at) => ({
    path: `${at}.raw`,
    size: (40 + at / 10) * 1024 ** 2,
  }))
  const film = { path: 'film.mp4', size: 51 * 1024 ** 2 }
  expect(tooLargeForGit([film, ...photos.slice(0, 20)])).toEqual(['film.mp4'])
  // Counting from the smallest, 24 photos make 987.6 MB, and the next one, of 42.4 MB, passes 1024
  // MB. It and the larger ones stay out. The film is refused for its own size and isn't added to
  // the sum.
  const omitted = tooLargeForGit([film, ...photos])
  expect(omitted).toEqual(['film.mp4', '29.raw', '28.raw', '27.raw', '26.raw', '25.raw', '24.raw'])
  expect(omittedText(omitted)).toContain(': film.mp4, 29.raw, 28.raw, 27.raw, 26.raw and 2 more.')
  expect(omittedText([])).toBeUndefined()
})
