/** Cards that land through GitHub. */
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { newId } from '../../../src/shared/basics/newId'
import { needsYouItems } from '../../../src/shared/focused/needs/list'
import { changesAskedOnGitHub, waitsOnGitHub } from '../../../src/shared/landing/outcome'
import { needsYouCount } from '../../../src/shared/standing/projectNeeds'
import { ON_BRANCHES, openShop, REVIEWER_FILES, shopOf, writeHook } from '../../kit/branches'
import { standInGitHub } from '../../kit/github'
import { GITHUB_REMOTE } from '../../kit/githubServer'
import { setEnvironment } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { TEAM_FILES } from '../../kit/team'

/**
 * Without the gh program on the computer these tests are skipped, not failed.
 */
const withGitHub = test.runIf(hasPrograms('gh'))

const open = async () => {
  const shop = await openShop({ files: REVIEWER_FILES, settings: { reviewMode: 'agent' } })
  return { shop, github: await standInGitHub(shop) }
}

withGitHub(
  "a card's pull request gets each round's work and verdict, and merges; a new run gets a new one",
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    // What is said of it before is what happens.
    await office.foreseeLanding()
    expect(office.getSettings().landingResolved).toBe('pr')
    // As a shallow clone has it, where a hook asks what is new before each push.
    await shop.git('config', 'remote.origin.fetch', '+refs/heads/main:refs/remotes/origin/main')
    // The fetch runs in the middle of the push and may move the remote refs that the push was
    // prepared against, so the rounds below also show that a push copes with that.
    await writeHook(shop, 'pre-push', 'git fetch -q')
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    expect(github.pulls).toMatchObject([
      {
        baseRefName: 'dev',
        title: 'menu',
        body: 'Do menu.\n\n## Report\n\nmenu is written.',
        url: shop.cardOf('menu').prUrl,
      },
    ])
    // A failed verdict leaves the card with the same branch and pull request. The second run
    // changes menu.md, and the branch on GitHub has to show that once the run has ended.
    await shop.review('menu', '- No price\nVERDICT: FAIL')
    office.delegateCard('menu', 'ada')
    await shop.run('menu', { 'menu.md': 'Soup, 4\n' })
    await shop.end('menu')
    expect(github.git('show', 'halvo/menu-menu:menu.md')).toBe('Soup, 4')

    // This has to be set before the verdict, because a passed review is what asks GitHub to merge.
    // The card then waits without a landError, since a queue is no failure.
    github.merges = 'in a queue'
    await shop.review('menu', 'VERDICT: PASS')
    expect(waitsOnGitHub(shop.cardOf('menu'), office.state.worktrees)).toBe("Waits in GitHub's merge queue")
    expect(shop.cardOf('menu').landError).toBeUndefined()
    // The reviews reach GitHub some time after the card has changed, so the test waits for both
    // before it compares their texts.
    await vi.waitFor(() => expect(github.pulls[0]?.reviews).toHaveLength(2))
    expect(github.pulls[0]?.reviews.map(({ body }) => body)).toEqual([
      'Rita: changes needed.\n\n- No price',
      'Rita: passed.',
    ])
    // The queue has got to it, and GitHub has deleted its branch.
    github.merge(1)
    github.git('branch', '-D', 'halvo/menu-menu')
    // With the branch gone, the look has to learn of the merge from the pull request itself. It
    // also brings dev here up to date, which is why landedAs can be compared with the local tip.
    await office.lookAtPullRequests()
    await shop.columnIs('menu', 'done')
    expect(shop.notesOf('lead').at(-1)).toBe('Merged “menu” into dev (its pull request).')
    expect(await shop.subjects()).toEqual(['menu (#1)', 'First commit'])
    expect(shop.cardOf('menu').landedAs).toBe(await shop.git('rev-parse', 'dev'))

    github.merges = 'at once'
    // A message to the task of a card that is done starts another run. Its first pull request is
    // merged already, so the work lands through a second one, whose squashed subject ends in (#2).
    office.messageTask(shop.taskOf('menu').id, 'Add fish.')
    await shop.run('menu', { 'menu.md': 'Soup, 4\nFish, 9\n' })
    await shop.end('menu')
    await shop.review('menu', 'VERDICT: PASS')
    expect(await shop.subjects()).toEqual(['menu (#2)', 'menu (#1)', 'First commit'])
    // An empty list and an empty tip mean that neither this computer nor GitHub keeps anything of
    // the card's branch.
    expect([await shop.leftovers(), github.tipOf('halvo/menu-menu')]).toEqual([[], ''])
  },
)

withGitHub.each([true, false])(
  'in a fresh clone, finished cards wait for the answer whether work is pushed, and go their way then: %s',
  async push => {
    const { shop, github } = await open()
    const { office } = shop
    // Git logs updates of remote branches here, those by its own pushes included, so removing the
    // logs makes the folder look like one that has pushed nothing. The answer kept in pushPlaces
    // has to go too, before learnOrigin looks again.
    await rm(join(shop.folder, '.git/logs/refs/remotes'), { recursive: true })
    office.state.pushPlaces = undefined
    await office.learnOrigin()
    await office.foreseeLanding()
    expect(office.getSettings().landingResolved).toBe('pr')
    for (const id of ['menu', 'sign']) {
      await shop.finish(id, { [`${id}.md`]: 'Soup\n' })
      await shop.review(id, 'VERDICT: PASS')
    }
    expect(shop.cardOf('sign').column).toBe('review')
    // Both cards have passed their review, yet nothing has left the computer and dev hasn't moved:
    // no pull request, and still one commit.
    expect([github.pulls, await shop.subjects()]).toEqual([[], ['First commit']])
    const offers = office.chatOf('lead').list.filter(({ kind }) => kind === 'push_offer')
    // Two cards wait, but the person is asked once. The lists of what needs them count that one
    // question too, and not the cards behind it.
    expect(offers).toHaveLength(1)
    const waits = ['menu', 'sign'].map(id => waitsOnGitHub(shop.cardOf(id), office.state.worktrees))
    expect(waits).toEqual(Array(2).fill("Waits for your answer in the lead's chat"))
    expect(needsYouItems(office.snapshot()).map(({ id }) => id)).toEqual(['push'])
    expect(needsYouCount(office.snapshot())).toBe(1)

    office.act({ type: 'push_offer_decide', messageId: offers[0]?.id ?? '', push })
    for (const id of ['menu', 'sign']) await shop.columnIs(id, 'done')
    // With push true both cards go through pull requests. With false there are none, and dev
    // doesn't appear on GitHub. Either way the local history ends with three commits: the first
    // one and one per card.
    expect(github.pulls.map(({ state }) => state)).toEqual(push ? ['MERGED', 'MERGED'] : [])
    expect(github.tipOf('dev') !== '').toBe(push)
    expect((await shop.subjects()).length).toBe(3)
  },
)

withGitHub(
  'in a fresh clone, work that waits for the person becomes a pull request once they have pushed there themselves',
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    await rm(join(shop.folder, '.git/logs/refs/remotes'), { recursive: true })
    office.state.pushPlaces = undefined
    await office.learnOrigin()
    // With a person in the review as well, the passed verdict doesn't finish the card. It can
    // therefore still be waiting for the push when origin is looked at again.
    shop.set({ reviewMode: 'agent+human' })
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    await shop.review('menu', 'VERDICT: PASS')
    expect(office.state.worktrees.get('menu')?.pr?.waitsFor).toBe('push')
    await office.seeOrigin()
    await office.lookAtPullRequests()
    // The request is opened by the look that follows seeOrigin, and stays OPEN because nobody has
    // approved the card yet.
    expect(github.pulls).toMatchObject([{ title: 'menu', state: 'OPEN' }])
  },
)

withGitHub(
  'checks that others have broken on GitHub cost no turn of a card that stands on their work',
  async () => {
    // The command passes while soup.md contains "Soup". Otherwise it runs cat on fish.md, which
    // isn't in this project, so it fails whatever the card itself has written.
    const checks = { command: 'grep -q Soup soup.md || cat fish.md', auto: true, maxFixes: 2 }
    const shop = await openShop({ files: { 'soup.md': 'Soup\n' }, settings: { checks, landing: 'pr' } })
    const github = await standInGitHub(shop)
    await shop.finish('sign', { 'sign.md': 'Open\n' })
    // The order matters: "sign" is finished on the old soup.md and passes. After the commit and
    // the fetch, "menu" starts from "Stew" and fails, and isOld marks that failure as one that was
    // there before the card's work.
    github.commit('dev', { 'soup.md': 'Stew\n' })
    await shop.git('fetch', '-q')
    await shop.finish('menu', { 'menu.md': 'Bread\n' })
    expect(shop.taskOf('sign').checks).toMatchObject({ ok: true })
    expect(shop.taskOf('menu').checks).toMatchObject({ ok: false, isOld: true })
  },
)

/**
 * The tests compare this text as a whole. It names the one card that asks, so the test swaps in
 * the next card's id once that card takes over.
 */
const TOLD =
  "Couldn't merge “menu”: GitHub wants you to sign in again. Run “gh auth login” in a terminal. It then goes on by itself."

withGitHub(
  'an expired sign-in at GitHub calls the person once for all cards, which then go on by themselves',
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    const ids = ['menu', 'sign', 'hour']
    for (const id of ids) await shop.finish(id, { [`${id}.md`]: 'Done\n' })
    // The board is asked with "?." because "menu" is deleted halfway through, and a card that is
    // gone must simply not count as asking.
    const asking = () => ids.filter(id => office.board.get(id)?.landError?.reason.includes('sign in again'))
    const told = () => shop.notesOf('lead').filter(text => text.includes('sign in again'))
    // Refusing starts after the cards are finished, so what fails is the step that follows their
    // verdicts. Of the three cards one carries the error, and the lead hears of it in one note.
    github.refuses = 401
    for (const id of ids) await shop.review(id, 'VERDICT: PASS')
    await shop.quiet()
    expect([asking(), told()]).toEqual([['menu'], [TOLD]])
    // Trying the landings again while GitHub still refuses must neither move the error to another
    // card nor add a second note.
    office.retryLandings(true)
    await shop.quiet()
    expect([asking(), told()]).toEqual([['menu'], [TOLD]])

    // Without the card that asks, another one does.
    office.deleteCard('menu')
    // A look that is under way doesn't know that yet.
    await office.lookAtPullRequests()
    await office.lookAtPullRequests()
    expect([asking(), told()]).toEqual([['sign'], [TOLD, TOLD.replace('menu', 'sign')]])
    github.refuses = undefined
    // One look is enough once GitHub answers again. "hour" didn't carry the error, and it lands
    // just like "sign", which did.
    await office.lookAtPullRequests()
    for (const id of ['sign', 'hour']) await shop.columnIs(id, 'done')
  },
)

withGitHub(
  'pull requests that were merged by hand are Done at the next opening, and later edits are kept',
  async () => {
    const { shop: before, github } = await open()
    // With a person as the reviewer the finished cards stay open, which leaves their pull requests
    // to be merged by hand below.
    before.set({ reviewMode: 'off', reviewDefault: 'person:Robin' })
    for (const id of ['menu', 'sign', 'open']) await before.finish(id, { [`${id}.md`]: id })
    // This edit comes after the pull request was opened and isn't committed, so the merge on
    // GitHub doesn't contain it. It has to survive the clearing up of the checkout.
    await before.inCheckout('sign', 'echo Later > later.md')
    github.merge(1)
    github.merge(2)
    const sign = 'halvo/sign-sign'
    // A commit with the same tree is put on top of the merged branch. The branch on GitHub now
    // holds something that the merge didn't take, so it must stay there, while the branch of
    // "menu" may go.
    github.git(
      'branch',
      '-f',
      sign,
      github.git('commit-tree', `${sign}^{tree}`, '-p', sign, '-m', 'Too late'),
    )

    // The project is opened again with the merges already made, so the new office has to find out
    // about them by itself.
    const shop = shopOf(await before.reopen(), before)
    await vi.waitFor(async () =>
      expect(await shop.subjects()).toEqual(['sign (#2)', 'menu (#1)', 'First commit']),
    )
    expect(shop.office.board.list.map(({ doneNote }) => doneNote)).toEqual([
      'Done · merged into dev',
      'Done · merged into dev',
      undefined,
    ])
    // "sign" was merged last and is the tip of dev, so the commit of "menu" is the one before it.
    // Each card must record its own commit rather than the tip.
    const first = await shop.git('rev-parse', 'dev~1')
    await vi.waitFor(() => expect(shop.cardOf('menu').landedAs).toBe(first))
    // The name of the branch with the saved edits is read from the note, which checks in one go
    // that the lead is told and that the branch really holds later.md.
    const [, saved = ''] = /saved on the branch (\S+)\.$/.exec(shop.notesOf('lead').at(-1) ?? '') ?? []
    expect(await shop.git('show', `${saved}:later.md`)).toBe('Later')
    expect(github.git('for-each-ref', '--format=%(refname:short)', 'refs/heads/halvo')).toBe(
      `halvo/open-open\n${sign}`,
    )

    // A local commit that GitHub doesn't have makes the two histories of dev part as soon as
    // "open" is merged there. The card is still done, and the lead hears that the local branch
    // couldn't follow.
    await shop.git(
      'branch',
      '-f',
      'dev',
      await shop.git('commit-tree', 'dev^{tree}', '-p', 'dev', '-m', 'Mine'),
    )
    shop.office.decideReview('open', 'approve')
    await shop.columnIs('open', 'done')
    expect(shop.notesOf('lead').at(-2)).toMatch(/^Couldn't bring dev on this computer up to date/)
  },
)

withGitHub(
  "what others add to a card's branch on GitHub stays in each round, and an undone card finds its pull request",
  async () => {
    const { shop, github } = await open()
    const branch = 'halvo/menu-menu'
    await shop.finish('menu', { 'menu.md': 'Soup\n', 'sign.md': 'Open\n' })
    // The id of this commit is kept, because a later check asks whether the branch still contains
    // it. The same text in menu.md would not show that the history was kept.
    const suggested = github.commit(branch, { 'menu.md': 'Stew\n' })
    github.commit('dev', { 'news.md': 'New\n' })
    github.update(1)
    // An editor fetches all the time.
    await shop.git('fetch', '-q')
    await shop.review('menu', '- No opening hours\nVERDICT: FAIL')
    shop.office.delegateCard('menu', 'ada')
    await shop.run('menu')
    // The run itself wrote nothing, so both lines come from GitHub: "Stew" from the card's branch
    // and "New" from dev. They are in the checkout although the fetch had already moved the remote
    // refs before the round began.
    expect(await shop.inCheckout('menu', 'cat menu.md news.md')).toBe('Stew\nNew')
    await shop.inCheckout('menu', 'echo Open till 9 > sign.md')
    // This commit arrives while the agent's round is still open. It touches another file than the
    // agent's edit, so the result must hold both "Fish stew" and "Open till 9".
    github.commit(branch, { 'menu.md': 'Fish stew\n' }, 'Format')
    await shop.end('menu')
    expect(github.has(github.tipOf(branch), suggested)).toBe(true)
    expect(github.git('show', `${branch}:menu.md`, `${branch}:sign.md`)).toBe('Fish stew\nOpen till 9')

    // Somebody takes the newest commit off it.
    github.git('update-ref', `refs/heads/${branch}`, `${branch}~1`)
    // The commit that was taken off held "Open till 9". The next round starts from what GitHub has
    // now and must not push it back, so sign.md reads "Open" next to the new map.md.
    shop.office.decideReview('menu', 'send_back', 'Add a map')
    await shop.run('menu', { 'map.md': 'Here\n' })
    await shop.end('menu')
    expect(github.git('show', `${branch}:sign.md`, `${branch}:map.md`)).toBe('Open\nHere')

    await shop.office.revertCard('menu')
    shop.office.delegateCard('menu', 'ada')
    await shop.run('menu', { 'menu.md': 'Fish\n' })
    await shop.end('menu')
    // The list has exactly one entry: after the undo, the new run goes on with the existing pull
    // request instead of opening a second one.
    expect(github.pulls).toMatchObject([{ url: shop.cardOf('menu').prUrl }])
    expect(github.git('show', `${branch}:menu.md`)).toBe('Fish')
  },
)

withGitHub('work that conflicts with what was merged on GitHub goes back to its agent', async () => {
  const { shop, github } = await open()
  // Both cards write the whole of menu.md, each with its own id as the text. Once the second is
  // merged, the first can't be merged without somebody choosing between the two.
  for (const id of ['menu', 'sign']) await shop.finish(id, { 'menu.md': id })
  github.merge(2)
  await shop.review('menu', 'VERDICT: PASS')
  expect(shop.cardOf('menu').description).toContain('## Merge conflict (try 1)')
  await shop.run('menu')
  // The command is read from the card's description, so the test follows the very instructions
  // that the agent is given. GIT_EDITOR=true below lets the rebase go on without an editor.
  const [, rebase = ''] = /`(git rebase .+?)`/.exec(shop.cardOf('menu').description) ?? []
  await shop.inCheckout(
    'menu',
    `${rebase}; echo Both > menu.md; git add .; GIT_EDITOR=true git rebase --continue`,
  )
  await shop.end('menu')
  await shop.review('menu', 'VERDICT: PASS')
  expect([github.git('show', 'dev:menu.md'), github.pulls.map(({ state }) => state)]).toEqual([
    'Both',
    ['MERGED', 'MERGED'],
  ])
})

withGitHub('what nobody reviews here waits for a look on GitHub, or for the person', async () => {
  const { shop, github } = await open()
  const { office } = shop
  shop.set({ reviewMode: 'off', landing: 'pr' })
  for (const id of ['menu', 'sign']) {
    await shop.finish(id, { [`${id}.md`]: id })
    // With no review here, a finished card isn't merged in this mode. It waits for an approval on
    // GitHub, and that alone causes no notice.
    expect(waitsOnGitHub(shop.cardOf(id), office.state.worktrees)).toBe('Waits for its approval on GitHub')
  }
  expect([shop.notices(), github.pulls.map(({ state }) => state)]).toEqual([[], ['OPEN', 'OPEN']])
  // The two ways out are tried side by side: an approval on GitHub needs a look to be noticed,
  // while the person's decision here lands the other card directly.
  github.review(1, 'APPROVED')
  await office.lookAtPullRequests()
  await shop.columnIs('menu', 'done')
  office.decideReview('sign', 'approve')
  await shop.columnIs('sign', 'done')

  // The automatic way opens pull requests for what is reviewed.
  shop.set({ landing: 'auto' })
  // Reviews are still off, so "auto" resolves to a local landing. The third card is done at once,
  // and the number of pull requests stays at two.
  expect(office.getSettings().landingResolved).toBe('local')
  await shop.finish('soup', { 'soup.md': 'soup' })
  expect([shop.cardOf('soup').column, github.pulls.length]).toEqual(['done', 2])
})

withGitHub(
  'changes that were asked for on GitHub are asked of the person once, also where nobody reviews',
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    shop.set({ workBranch: 'main', reviewMode: 'off', landing: 'pr' })
    github.protect('main', { approvals: 1 })
    // An error on the card goes before the text about waiting, so the result tells whether the
    // person is being called or the card merely waits.
    const look = async (): Promise<string | undefined> => {
      await office.lookAtPullRequests()
      await shop.quiet()
      const card = shop.cardOf('menu')
      return card.landError?.reason ?? waitsOnGitHub(card, office.state.worktrees)
    }
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    github.review(1, 'CHANGES_REQUESTED', 'No price')
    expect(await look()).toContain('kim asked for changes')

    office.decideReview('menu', 'send_back', 'Add the price')
    await shop.run('menu', { 'menu.md': 'Soup, 4\n' })
    await shop.end('menu')
    // GitHub still holds the request for changes, but the round has answered it. Looking twice
    // shows that the old request doesn't come back as a new call.
    expect([await look(), await look()]).toEqual(Array(2).fill('Waits for its approval on GitHub'))
    expect(shop.cardOf('menu').review).toBeUndefined()
    expect(github.pulls[0]?.comments).toMatchObject([{ body: '## What changed since\n\nmenu is written.' }])

    // The same reviewer asks again after the answer, which counts as a new request and calls the
    // person once more.
    github.review(1, 'CHANGES_REQUESTED', 'In euros')
    expect(await look()).toContain('kim asked for changes')

    // What somebody else asks for meanwhile calls nobody, and is on the card.
    office.decideReview('menu', 'send_back', 'In euros')
    await shop.run('menu', { 'menu.md': 'Soup, 4 €\n' })
    // This request arrives during the run that answers the first one. The card goes on waiting
    // without an error, and changesAskedOnGitHub names both reviewers.
    github.review(1, 'CHANGES_REQUESTED', 'No allergens', 'lee')
    await shop.end('menu')
    expect(await look()).toBe('Waits for its approval on GitHub')
    expect(changesAskedOnGitHub(shop.cardOf('menu'), office.state.worktrees)).toBe(
      'kim and lee asked for changes on GitHub',
    )

    // A conflict comes between the answer and its way there.
    office.decideReview('menu', 'send_back', 'No allergens')
    await shop.run('menu', { 'menu.md': 'Soup without milk\n' })
    // Both sides change the same line, "Soup, 4 €", so the round ends in a conflict instead of a
    // push. It takes another run with a rebase before the answer to the reviewers can be posted.
    github.commit('halvo/menu-menu', { 'menu.md': 'Hot soup\n' })
    await shop.end('menu')
    await shop.run('menu')
    const [, rebase = ''] = /`(git rebase .+?)`/.exec(shop.cardOf('menu').description) ?? []
    await shop.inCheckout(
      'menu',
      `${rebase}; echo Hot soup without milk > menu.md; git add .; GIT_EDITOR=true git rebase --continue`,
    )
    await shop.end('menu')
    await look()
    expect(github.pulls[0]?.comments.at(-1)).toMatchObject({
      body: '## What changed since\n\nmenu is written.',
    })
  },
)

withGitHub(
  "work whose commits origin's rule refuses goes there under its card's title, or asks for another one",
  async () => {
    const { shop, github } = await open()
    shop.set({ reviewMode: 'off', landing: 'pr' })
    // For each ref that is pushed, the rule lists the subjects of commits the repository doesn't
    // have yet, and refuses the push if one lacks the prefix. grep prints the offending subject
    // before the echo, which is why the detail further down has two lines.
    const rule = `#!/bin/sh
while read old new ref; do
  git log --format=%s $new --not --all | grep -v '^BANK-' && echo 'has no ticket' && exit 1
done
exit 0`
    const hooks = join(github.git('rev-parse', '--absolute-git-dir'), 'hooks')
    // Git runs a hook only if the file is executable, hence the mode.
    await writeFile(join(hooks, 'pre-receive'), rule, { mode: 0o755 })
    const newest = (branch = '') => github.git('log', '-1', '--format=%s', branch)

    await shop.begin('BANK-1 Soup', { 'soup.md': 'Soup\n' })
    await shop.inCheckout('BANK-1 Soup', 'git add soup.md; git commit -qm "Write soup"; echo Hot > soup.md')
    await shop.end('BANK-1 Soup')
    // The rule would refuse "Write soup", the agent's own subject, so the branch arrives under the
    // card's title, which has the prefix.
    expect(newest(github.pulls[0]?.headRefName)).toBe('BANK-1 Soup')

    await shop.begin('Fish', { 'fish.md': 'Fish\n' })
    await shop.inCheckout('Fish', 'git add fish.md; git commit -qm "Write fish"')
    await shop.end('Fish')
    // The detail names "Fish" and not "Write fish": the title was tried as well, and was refused
    // in its turn.
    expect(shop.cardOf('Fish').landError).toMatchObject({ titleRefused: true, detail: 'Fish\nhas no ticket' })
    // The output is one line long because status prints nothing. The refused attempt has left the
    // agent's commit and the files in the checkout as they were.
    expect(await shop.inCheckout('Fish', 'git log -1 --format=%s; git status --short')).toBe('Write fish')
    shop.office.act({ type: 'card_save', card: { id: 'Fish', title: 'BANK-2 Fish' } })
    await vi.waitFor(() => expect(github.pulls).toHaveLength(2))
    expect(newest(github.pulls[1]?.headRefName)).toBe('BANK-2 Fish')
  },
)

withGitHub('a key that was taken out of a card’s work again is in no commit that is pushed', async () => {
  setEnvironment({ SHOP_KEY: 'made-up-shop-key' })
  const { shop, github } = await open()
  shop.set({ reviewMode: 'off', landing: 'pr' })
  await shop.begin('menu', { 'menu.md': 'Soup\n', 'env.txt': 'made-up-shop-key\n' })
  // The first commit contains env.txt and the second removes it. The final files look harmless,
  // but pushing the two commits as they are would publish the value in the history.
  await shop.inCheckout('menu', 'git add -A; git commit -qm Menu; git rm -q env.txt; git commit -qm Tidy')
  await shop.end('menu')
  // The log is read with -p, so the contents of each commit count and not just the last state.
  // Finding "Soup" first makes sure that the second check isn't passed by an empty log.
  expect(github.git('log', '-p', 'halvo/menu-menu')).toContain('Soup')
  expect(github.git('log', '-p', 'halvo/menu-menu')).not.toContain('made-up-shop-key')
})

withGitHub('a release gets the work of its cards, and nothing of what is new on the base', async () => {
  const { shop, github } = await open()
  await shop.git('branch', 'release/1')
  await shop.git('push', '-q', 'origin', 'release/1')
  // The release branch is made before this commit, so next.md in a checkout would mean that the
  // card had started from main. Both ways of landing are tried, as each could choose its own
  // starting point.
  github.commit('main', { 'next.md': 'Next\n' })
  for (const landing of ['pr', 'local'] as const) {
    shop.set({ workBranch: 'release/1', landing })
    await shop.begin(landing, { [`${landing}.md`]: 'Mended\n' })
    expect(await shop.inCheckout(landing, 'ls')).not.toContain('next.md')
  }
  expect(github.git('log', '--format=%s', 'release/1')).toBe('First commit')
})

withGitHub('a card whose pull request gets another base on GitHub goes there, and says so', async () => {
  const { shop, github } = await open()
  const { office } = shop
  shop.set({ workBranch: 'main', reviewMode: 'off', landing: 'pr' })
  await shop.git('push', '-q', 'origin', 'main:release/1')
  for (const file of ['next', 'later']) github.commit('main', { [`${file}.md`]: 'Next\n' }, 'Next')
  for (const id of ['menu', 'sign']) await shop.finish(id, { [`${id}.md`]: 'Soup\n' })
  // The base is changed on GitHub alone, while the setting here still says main. The cards'
  // branches contain the two "Next" commits, which the release doesn't have.
  for (const pull of github.pulls) pull.baseRefName = 'release/1'
  github.commit('release/1', { 'release.md': '1\n' }, 'Cut')
  await office.lookAtPullRequests()

  office.decideReview('menu', 'send_back', 'Add the price')
  await shop.run('menu', { 'menu.md': 'Soup, 4\n' })
  await shop.end('menu')
  // The range lists what the pull request would add to the release. Had the work kept its old
  // base, the two "Next" commits would be in it besides the two rounds of "menu".
  expect(github.git('log', '--format=%s', 'release/1..halvo/menu-menu')).toBe('menu\nmenu')
  github.merge(1)
  github.merge(2)
  await office.lookAtPullRequests()
  for (const id of ['menu', 'sign']) {
    await shop.columnIs(id, 'done')
    expect(shop.cardOf(id).doneNote).toBe('Done · merged into release/1')
  }
})

withGitHub(
  'what GitHub had against a card needs nobody any more once GitHub has nothing against it',
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    shop.set({ workBranch: 'main', landing: 'pr' })
    github.protect('main', { approvals: 1, checks: ['tests'] })
    // This reads what the card says at the moment, without asking GitHub. It serves after the
    // approval below, where the card has to change without a look from the test.
    const stands = (): string | undefined =>
      shop.cardOf('menu').landError?.reason ?? waitsOnGitHub(shop.cardOf('menu'), office.state.worktrees)
    const look = async (): Promise<string | undefined> => {
      await office.lookAtPullRequests()
      await shop.quiet()
      return stands()
    }
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    await shop.review('menu', 'VERDICT: PASS')
    github.check(1, 'tests', 'FAILURE')
    expect(await look()).toContain('its checks failed')
    github.pulls[0]?.checks.splice(0)
    github.check(1, 'tests', 'SUCCESS')
    // The checks pass now, but main also requires an approval, so the card goes from an error to
    // waiting and not to done.
    expect(await look()).toBe('Waits for its approval on GitHub')

    github.review(1, 'CHANGES_REQUESTED')
    expect(await look()).toContain('kim asked for changes')
    // The person's approval here settles the call, though not the rule of the protected branch:
    // the card still has to wait for GitHub.
    office.decideReview('menu', 'approve')
    await shop.quiet()
    expect(stands()).toBe('Waits for its approval on GitHub')

    github.close(1)
    expect(await look()).toContain('was closed')
    // Landing by pull request is asked for again after the closing, which takes the error off the
    // card and puts it back to waiting.
    await office.landCard('menu', 'pr')
    expect(await look()).toBe('Waits for its approval on GitHub')
    // The person was called three times: for the failed checks, the requested changes and the
    // closing. None of those notes may still ask for anything.
    const asked = shop.office.messages.get('lead')?.list.filter(note => note.kind === 'note' && note.needs)
    expect(asked?.map(note => note.kind === 'note' && note.needs?.outcome)).toEqual(
      Array(3).fill('No longer needed'),
    )
  },
)

withGitHub(
  'what GitHub takes out of its merge queue joins it again only once somebody asks for that',
  async () => {
    const { shop, github } = await open()
    const { office } = shop
    github.merges = 'in a queue'
    const stands = async (): Promise<string | undefined> => {
      await office.lookAtPullRequests()
      await shop.quiet()
      return (
        shop.cardOf('menu').landError?.reason ?? waitsOnGitHub(shop.cardOf('menu'), office.state.worktrees)
      )
    }
    const IN_QUEUE = "Waits in GitHub's merge queue"
    const TAKEN_OUT = "Not merged: GitHub's merge queue took it out."
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    await shop.review('menu', 'VERDICT: PASS')
    github.leaveQueue(1)
    // The second look shows that the card keeps its error and doesn't quietly join the queue
    // again.
    expect([await stands(), await stands()]).toEqual([TAKEN_OUT, TAKEN_OUT])
    // A general retry isn't enough either: queuedOid stays undefined, and there is still just one
    // notice.
    office.retryLandings(true)
    expect([await stands(), github.pulls[0]?.queuedOid]).toEqual([TAKEN_OUT, undefined])
    expect(shop.notices()).toEqual(["Couldn't merge: menu"])

    // Three requests put the card back in the queue, one after another: a retry of this blocker,
    // an approval, and a further round with a passed review.
    office.act({ type: 'blocker_retry', cardId: 'menu' })
    expect(await stands()).toBe(IN_QUEUE)
    github.leaveQueue(1)
    expect(await stands()).toBe(TAKEN_OUT)
    office.decideReview('menu', 'approve')
    expect(await stands()).toBe(IN_QUEUE)

    // Nothing was wrong with the work, so a further round changes nothing.
    github.leaveQueue(1)
    expect(await stands()).toBe(TAKEN_OUT)
    office.decideReview('menu', 'send_back', 'Look at the failed checks')
    await shop.run('menu')
    await shop.end('menu')
    await shop.review('menu', 'VERDICT: PASS')
    expect(await stands()).toBe(IN_QUEUE)
    // The queue has merged it, which GitHub doesn't show yet.
    github.leaveQueue(1)
    // The same content is now on dev, although the pull request still counts as open and has left
    // the queue. That must read as waiting for an answer, not as being taken out once more.
    github.commit('dev', { 'menu.md': 'Soup\n' })
    expect(await stands()).toBe('Waits for GitHub to answer')
    github.merge(1)
    await office.lookAtPullRequests()
    await shop.columnIs('menu', 'done')
  },
)

withGitHub("an issue's pull request says what changed, and goes when the work is thrown away", async () => {
  const { shop, github } = await open()
  const issueUrl = 'https://github.com/shop/site/issues/200'
  const issue = { title: '#200 The menu is cold', issueUrl, description: '### Describe the bug\n\nCold.' }
  await shop.begin('menu', { 'menu.md': 'Hot soup\n' }, issue)
  await shop.inCheckout('menu', 'git add .; git commit -qm "Heat the soup"')
  await shop.end('menu')
  // The pull request is named after the agent's commit and not after the issue, and the issue's
  // description isn't repeated. The closing line is the form by which GitHub links a pull request
  // to its issue.
  expect(github.pulls).toMatchObject([
    { title: 'Heat the soup', body: `## Report\n\nmenu is written.\n\nCloses ${issueUrl}` },
  ])
  await shop.office.landCard('menu', 'discard')
  expect([github.pulls[0]?.state, github.tipOf('halvo/200-the-menu-is-cold-menu')]).toEqual(['CLOSED', ''])
  expect(shop.cardOf('menu')).toMatchObject({ column: 'todo', prUrl: undefined })
})

withGitHub('a card that is closed, deleted or undone says that its pull request is still open', async () => {
  const { shop, github } = await open()
  const { office } = shop
  github.merges = 'in a queue'
  const ends = {
    menu: () => office.act({ type: 'card_review', id: 'menu', decision: 'close' }),
    sign: () => office.deleteCard('sign'),
    blog: () => office.revertCard('blog'),
  }
  // The cards run in the order of the object's keys, so the position of a card is also the
  // position of its pull request in the list.
  for (const [at, [id, end]] of Object.entries(ends).entries()) {
    await shop.finish(id, { [`${id}.md`]: 'Soup\n' })
    await shop.review(id, 'VERDICT: PASS')
    // The card has to be in the queue before it is ended. Otherwise the undefined queuedOid below
    // would also be found if nothing had taken it out.
    await vi.waitFor(() => expect(github.pulls[at]?.queuedOid).toBeTruthy())
    await end()
    const text = `The pull request of “${id}” is still open, so its work could be merged there. If nobody needs it, close it on GitHub: ${github.pulls[at]?.url}`
    await vi.waitFor(() => expect(shop.notesOf('lead')).toContain(text))
    await vi.waitFor(() => expect(github.pulls[at]?.queuedOid).toBeUndefined())
    // Ending the card takes its request out of the queue, so it isn't merged unasked, but leaves
    // it open. Closing it is up to the person, whom the note tells where to find it.
    expect(github.pulls[at]?.state).toBe('OPEN')
  }
})

withGitHub("a fork's cards are offered to the team's repository", async () => {
  const { shop, github } = await open()
  await shop.git('remote', 'rename', 'origin', 'upstream')
  await shop.git('remote', 'add', 'origin', github.fork('kim'))
  await shop.git('fetch', '-q', 'origin')
  await shop.office.seeOrigin()
  // The commit goes to the team's main after the fork was fetched, so it can reach the card's
  // checkout only from the team's repository. That is what the log with "News" in it shows.
  github.commit('main', { 'news.md': 'New\n' }, 'News')
  shop.set({ workBranch: 'main', landing: 'pr' })
  await shop.finish('menu', { 'menu.md': 'Soup\n' })
  expect(github.pulls).toMatchObject([{ headRefName: 'halvo/menu-menu', fork: 'kim', baseRefName: 'main' }])
  expect(await shop.inCheckout('menu', 'git log --format=%s')).toBe('menu\nNews\nFirst commit')
  await shop.review('menu', 'VERDICT: PASS')
  expect([shop.cardOf('menu').column, github.git('log', '-1', '--format=%s', 'main')]).toEqual([
    'done',
    'menu (#1)',
  ])
})

withGitHub('where branches must be up to date, all cards that wait land one after another', async () => {
  const { shop, github } = await open()
  const ids = ['menu', 'sign', 'maps']
  for (const id of ids) await shop.finish(id, { [`${id}.md`]: id })
  // Each merge moves dev, which puts the cards that still wait out of date. They have to be
  // brought up to date and checked again before their turn.
  github.protect('dev', { checks: ['tests'], upToDate: true })
  for (const id of ids) await shop.review(id, 'VERDICT: PASS')
  for (const [at, id] of ids.entries()) {
    await vi.waitFor(async () => {
      // The result is reported inside the retried block, because a branch that was brought up to
      // date has a new commit, and an earlier result doesn't count for it.
      github.check(at + 1, 'tests', 'SUCCESS')
      await shop.office.lookAtPullRequests()
      await shop.quiet()
      expect(shop.cardOf(id).column).toBe('done')
    })
  }
})

/** Another person's computer, with a clone of what is on GitHub. */
const teammate = async () => {
  // Git clones only into an empty folder, so the project starts without a repository and files.
  // The team's files are written after the clone.
  const project = await temporaryProject({ git: false, files: {} })
  await project.git('clone', '--quiet', GITHUB_REMOTE, '.')
  await project.write(TEAM_FILES)
  const opened = await openOffice(project, { projectName: `Hers ${newId()}`, isShared: () => true })
  const hers = shopOf(opened, project)
  hers.set({ ...ON_BRANCHES, landing: 'pr' })
  return { project, hers }
}

withGitHub(
  'work that is done anew on another computer leaves the pull request of the first alone',
  async () => {
    const { shop: his, github } = await open()
    his.set({ reviewMode: 'off', landing: 'pr' })
    await his.finish('menu', { 'menu.md': 'Soup\n' })

    const { hers } = await teammate()
    // Her board takes over his card as it stands, with the branch and the link of his pull
    // request. Starting over has to part with both before her run pushes anything.
    hers.office.applyRemote({ cards: [his.cardOf('menu')] })
    hers.office.startOver(hers.cardOf('menu'))
    await hers.run('menu', { 'menu.md': 'Salad\n' })
    await hers.end('menu')
    await vi.waitFor(() => expect(github.pulls).toHaveLength(2))
    const [first, second] = github.pulls
    expect(hers.cardOf('menu')).toMatchObject({ branch: second?.headRefName, prUrl: second?.url })
    expect(github.git('show', `${first?.headRefName}:menu.md`)).toBe('Soup')
    // The two branches hold different menus, so her push has neither replaced nor extended his
    // work, and her card points to the second pull request.
    expect(github.git('show', `${second?.headRefName}:menu.md`)).toBe('Salad')

    hers.office.decideReview('menu', 'approve')
    await hers.columnIs('menu', 'done')
    // Her approval merges her own pull request. His stays open, as the decision about it isn't
    // hers.
    expect(github.pulls.map(({ state }) => state)).toEqual(['OPEN', 'MERGED'])
  },
)
