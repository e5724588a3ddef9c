/** What a checkout is made with, and that nobody's work goes when it does. */
import { existsSync } from 'node:fs'
import { cp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { promoteChecksOf, runPromoteChecks } from '../../../src/main/checks/promoteChecks'
import { flushSaves } from '../../../src/main/files/store'
import { createWorktree } from '../../../src/main/git/checkouts/making'
import { checkoutsFolder, listWorktrees } from '../../../src/main/git/checkouts/places'
import { startCardPreview } from '../../../src/main/office/landing/previews'
import { DAY } from '../../../src/shared/basics/durations'
import { newId } from '../../../src/shared/basics/newId'
import { rebaseCommand, WORK_ELSEWHERE } from '../../../src/shared/landing/texts'
import { ON_BRANCHES, openShop, type Shop, shell, shopOf, writeFiles, writeHook } from '../../kit/branches'
import { hold, scriptedModel, tool } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryFolder, type TemporaryProject, temporaryProject } from '../../kit/project'
import { answerOf } from '../../kit/site'
import { TEAM_FILES } from '../../kit/team'

/**
 * With a person as reviewer a finished card isn't merged by itself, so its work is still on the
 * card's branch when a test moves, closes, undoes or deletes the card.
 */
const BY_PERSON = { reviewer: 'person:Robin' }
/**
 * Capitals, the colon, the spaces and the exclamation mark go when a name is made of this, and the
 * id is cut to six characters: `fix-login-page-3f9a2c`.
 */
const LOGIN = { id: '3f9a2c71', title: 'Fix: Login page!' }

/**
 * The stars stand for the card's title and for what follows `undone`, so a test needn't know the
 * full name. Without such a branch the answer is empty.
 */
const setAside = (shop: Shop, id: string): Promise<string> =>
  shop.git('for-each-ref', '--format=%(refname:short)', `refs/heads/halvo/${id}-*-undone-*`)

const addSubmodule = async (
  { git }: Pick<TemporaryProject, 'git'>,
  path: string,
  { folder }: TemporaryProject,
): Promise<void> => {
  // Git refuses by default to clone a submodule from a local path, so the setting has to go with
  // both the add and the update. The recursive update also brings the submodules inside the added
  // one.
  const fromFolder = ['-c', 'protocol.file.allow=always', 'submodule', '-q']
  await git(...fromFolder, 'add', folder, path)
  await git(...fromFolder, 'update', '--init', '--recursive')
  // `submodule add` has staged the entry and `.gitmodules` already, so nothing needs adding before
  // the commit.
  await git('commit', '-qm', path)
}

test('a checkout is named after its card, made once, and never takes a folder that is not its own', async () => {
  const project = await temporaryProject()
  const projectName = newId()
  // A kill in the middle of this leaves the mark of a checkout that is still being made.
  const command = 'echo ran $(cat "$(git rev-parse --git-dir)/locked") >> setup.log'
  // The clone further down is given the same project name, so two repositories compete for one
  // checkouts folder.
  const make = (card = LOGIN, folder = project.folder) =>
    createWorktree(folder, { projectName, card, command, workBranch: 'dev' })
  const path = join(checkoutsFolder(projectName), 'fix-login-page-3f9a2c')
  // The folder that the card would get exists already, but git knows no checkout there. The card
  // still gets this path, and the listing below shows that the stray file isn't in it.
  await writeFiles(path, { 'leftover.txt': '' })
  const branch = 'halvo/fix-login-page-3f9a2c'
  expect(await make()).toMatchObject({
    path,
    branch,
    base: 'dev',
    setup: expect.stringMatching(/s \(ran setup\)$/),
  })
  // The second call finds the checkout and runs no setup, hence the empty text and the single line
  // in `setup.log`. That line also shows that the checkout was locked as `initializing` while the
  // command ran.
  expect(await make()).toMatchObject({ path, setup: '' })
  expect(await shell(path, 'ls; cat setup.log')).toBe('README.md\nsetup.log\nran initializing')

  // Its making was cut off, and a checkout of the person's is on a drive that isn't there now.
  await project.git('worktree', 'lock', '--reason', 'initializing', path)
  // With a tracked file gone and the lock back on, the checkout looks half made. That README.md is
  // there again after the next call shows that it was not taken as finished.
  await rm(join(path, 'README.md'))
  const persons = join(await temporaryFolder(), 'mine')
  await project.git('worktree', 'add', '-q', '--detach', persons)
  // Git counts a checkout whose folder is missing as one to prune. Were its record dropped while a
  // card's checkout is made, `git status` would fail in it once the folder is back.
  await rename(persons, `${persons}-away`)
  await make()
  expect(await shell(path, 'ls')).toBe('README.md\nsetup.log')
  // Now the card's folder is gone while git still has a record of it, which must not keep the next
  // call from making it again.
  await rm(path, { recursive: true })
  await make()
  await rename(`${persons}-away`, persons)
  expect(await shell(persons, 'git status --short --branch')).toBe('## HEAD (no branch)')

  const clone = await temporaryFolder()
  await project.git('clone', '-q', '.', clone)
  // The clone has no record of the checkout at this path, since that belongs to the other
  // repository, so it must take the next free name instead of the folder.
  expect((await make(LOGIN, clone)).path).toBe(`${path}-2`)
  // Nothing of this id or title can be used in a name, so `card` stands in for the title and the
  // id's part stays empty. The slashes and dots can't lead out of the checkouts folder.
  expect((await make({ id: '/../..', title: 'Привет' })).branch).toBe('halvo/card-')
  const bare = await temporaryFolder()
  await shell(bare, 'git init -q')
  await expect(make(LOGIN, bare)).rejects.toThrow('There is no commit on dev yet.')
  // The project folder itself is now on the branch that card 1 with the title Mine would get, and
  // git doesn't check out one branch in two places. The pattern below allows for both of git's
  // wordings.
  await project.git('switch', '-qc', 'halvo/mine-1')
  await expect(make({ id: '1', title: 'Mine' })).rejects.toThrow(/already (checked out|used)/)
  // Neither the project folder, nor the person's own detached checkout, nor that of the clone is
  // listed.
  expect((await listWorktrees(project.folder, projectName)).map(each => each.branch).toSorted()).toEqual([
    'halvo/card-',
    branch,
  ])
})

test("the person's secrets and dependencies are there to use, and never land", async () => {
  const files = { '.gitignore': 'node_modules/\n', '.env': 'KEY=\n', 'yarn.lock': '1' }
  // The setup command would empty `node_modules`, so it shows below whether it ran, and whether it
  // reached the project's own folder.
  const shop = await openShop({ files, settings: { worktreeSetup: 'rm -rf node_modules/*' } })
  await shop.write({
    '.env': 'KEY=real\n',
    '.env.local': 'PIN=1\n',
    '.env.example': '',
    'node_modules/lint': 'true',
  })
  // The hook fails where `node_modules` is missing, so the card's commit also depends on the
  // reused dependencies.
  await writeHook(shop, 'pre-commit', 'sh node_modules/lint')
  await shop.begin('menu', { 'menu.md': 'Soup\n', '.env.new': 'X=1\n', 'docs/.env': '' })
  expect(shop.checkoutOf('menu').setup).toMatch(/s \(reused node_modules\)$/)
  // `.env` is tracked, so the checkout has the committed `KEY=` and not the person's `KEY=real`.
  // The untracked `.env.local` was brought along, and `.env.example` was not.
  expect(await shop.inCheckout('menu', 'cat .env .env.local; ls .env.example || true')).toBe('KEY=\nPIN=1')
  await shop.end('menu')
  // Of the files that the card made, `.env.new` at the top stays out, while `docs/.env` lands like
  // other work.
  expect(await shop.git('diff', '--name-only', 'main', 'dev')).toBe('docs/.env\nmenu.md')

  // The checkout gets the committed lock file, `1`, while the project folder now has `2`. What is
  // installed there may not suit the card, so the setup command runs.
  await shop.write({ 'yarn.lock': '2' })
  await shop.begin('poster')
  expect(shop.checkoutOf('poster').setup).toMatch(/ran setup\)$/)
  expect(await shop.read('node_modules/lint')).toBe('true')
})

test('a card that can have no checkout works in the project folder, and its agent hears why', async () => {
  const shop = await openShop({ settings: { worktreeSetup: 'echo No network; false' } })
  await shop.begin('menu')
  // Git would read this name as an option, so it has to be turned down before it is used as a
  // branch.
  shop.set({ workBranch: '-D' })
  await shop.begin('poster')
  const opening = "Couldn't make a worktree, so the card works in the project folder: "
  // What the shell printed before the message is cut from the first line break up to `No net`, so
  // that the comparison doesn't depend on it.
  expect(
    shop.notesOf('ada').map(note =>
      note
        .replace(opening, '')
        .replace(/\n[^]*(?=No net)/, ' ')
        .trim(),
    ),
  ).toEqual(['Worktree setup (echo No network; false) failed: No network', "“-D” isn't a valid branch name."])
  expect(shop.office.taskFolder(shop.taskOf('menu'))).toBe(shop.folder)
})

test('of thousands of files that git could not write, one is named', async () => {
  const shop = await openShop()
  // As on a full disk, git can't write them.
  const names = ['a', 'b', 'c'].map(letter => letter.repeat(300))
  const blob = await shop.git('rev-parse', 'HEAD:.halvo/agents/ada.md')
  // The entries go straight into the index with the content of a file that is there already, so
  // nothing is written in the project folder. They go one after another because git locks the
  // index for each.
  for (const name of names) await shop.git('update-index', '--add', '--cacheinfo', `100644,${blob},${name}`)
  await shop.git('commit', '-qm', 'Long names')
  await shop.begin('menu')
  expect(shop.notesOf('ada').at(-1)).toMatch(
    /project folder: Git couldn't write 3 files, such as a{300}: File name too long\.$/,
  )
})

test("two projects in one repository work in their own folders and leave each other's checkouts alone", async () => {
  const inFolder = (name: string) =>
    Object.entries(TEAM_FILES).map(([file, text]) => [`${name}/site/${file}`, text])
  // Both projects are subfolders of one repository, and they share the project name too, so their
  // checkouts lie in one folder and their cards land on one `dev`.
  const project = await temporaryProject({ files: Object.fromEntries(['a', 'b'].flatMap(inFolder)) })
  const projectName = newId()
  const open = async (name: string): Promise<Shop> => {
    const shop = shopOf(
      await openOffice({ folder: join(project.folder, name, 'site') }, { projectName }),
      project,
    )
    shop.set(ON_BRANCHES)
    return shop
  }
  const [one, other] = [await open('a'), await open('b')]
  await project.write({ 'a/site/.env': 'KEY=real\n' })
  await one.begin('menu', { 'menu.md': 'Soup\n' })
  // The secret lies in `a/site`, not at the top of the repository, so it has to come to the same
  // subfolder of the checkout.
  expect(await one.inCheckout('menu', 'cat .env')).toBe('KEY=real')
  await other.begin('poster', { 'poster.md': 'Blue\n' })
  // The card `menu` isn't on this office's board. Its checkout must not be taken for a leftover,
  // or the landing below would have nothing to land.
  await other.office.sweepWorktrees()
  // Both landings move the same work branch at once, and neither may fail or lose the other's
  // commit.
  await Promise.all([one.end('menu'), other.end('poster')])
  expect([one.cardOf('menu').landError, other.cardOf('poster').landError]).toEqual([undefined, undefined])
  expect(await project.git('diff', '--name-only', 'main', 'dev')).toBe('a/site/menu.md\nb/site/poster.md')
})

test('git may set the board back: what was worked on since stays there, isn’t done again, and lands', async () => {
  const shop = await openShop()
  const { office } = shop
  for (const id of ['menu', 'prices']) shop.put(id)
  // In this state `menu` hasn't been started, and `new` and `running` don't exist yet.
  const older = JSON.stringify({ cards: office.board.list })
  await shop.finish('menu', { 'menu.md': 'Soup\n' }, BY_PERSON)
  await shop.finish('new', { 'new.md': 'New\n' }, BY_PERSON)
  await shop.begin('running')
  const cards = ['menu', 'new', 'running'].map(shop.cardOf)
  const asBefore = (opened: Shop): void =>
    expect(['menu', 'new', 'running'].map(opened.cardOf)).toMatchObject(
      cards.map(({ column, taskId, branch }) => ({ column, taskId, branch })),
    )
  // What is still to be saved goes to the disk first, as it would otherwise overwrite the older
  // board written next.
  office.flushBoard()
  await shop.write({ '.halvo/board.json': older })
  office.takeInBoard()
  asBefore(shop)

  // The same once more, but now the older board is found when an office opens and not while one
  // runs. Pending saves go out before the file is replaced.
  flushSaves()
  office.disposed = true
  await shop.write({ '.halvo/board.json': older })
  const again = shopOf(await shop.reopen(), shop)
  asBefore(again)
  await again.office.sweepWorktrees()
  // The older board didn't have this card at all, yet its branch is still tied to it and can land.
  again.office.act({ type: 'card_move', id: 'new', column: 'done' })
  await again.columnIs('new', 'done')
  expect(await shop.subjects()).toContain('new')
})

test.each(['moved', 'copied'])(
  'a project that was %s goes on with its cards when it is opened as a new one',
  async how => {
    const shop = await openShop()
    await addSubmodule(shop, 'lib', await temporaryProject())
    await shop.begin('menu', { 'menu.md': 'Soup\n' })
    // One version is committed and a later one isn't, so the content of `menu.md` tells below
    // which of the two a checkout has.
    await shop.inCheckout('menu', 'git add . && git commit -qm Soup && echo Fish > menu.md')
    const { path } = shop.checkoutOf('menu')
    flushSaves()
    shop.office.dispose()
    const folder = join(await temporaryFolder(), 'shop')
    await (how === 'moved' ? rename(shop.folder, folder) : cp(shop.folder, folder, { recursive: true }))
    // The checkouts folder goes by the project name, so the new office looks where the old one
    // left the card's checkout. Git's links between the two still name the old project folder.
    const { projectName } = shop.office
    const other = shopOf(await openOffice({ folder }, { projectName }), shop)
    other.set(ON_BRANCHES)
    other.office.act({ type: 'blocker_retry', cardId: 'menu' })
    await vi.waitFor(() => expect(other.taskOf('menu').status).toBe('queued'))
    await other.quiet()
    // What isn't committed stays with the one checkout that has it.
    expect(await other.inCheckout('menu', 'cat menu.md')).toBe(how === 'moved' ? 'Fish' : 'Soup')
    expect(await shell(path, 'cat menu.md && git branch --show-current')).toBe('Fish\nhalvo/menu-menu')
    // Git prints a space before the M for a change that isn't staged, and the helper trims it. So
    // the uncommitted edit is still there as it was.
    expect(await shell(path, 'git status --short')).toBe('M menu.md')
  },
)

test('a card and the checks before a promote have the submodules that the project has', async () => {
  const [deep, lib] = [
    await temporaryProject({ files: { 'b.md': 'Deep\n' } }),
    await temporaryProject({ files: { 'a.md': 'Old\n' } }),
  ]
  // A submodule within a submodule, and then a path with a space, so that neither the nesting nor
  // the quoting can be missed.
  await addSubmodule(lib, 'deep', deep)
  const shop = await openShop()
  await addSubmodule(shop, 'our lib', lib)
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  const command = 'cat "our lib/a.md" "our lib/deep/b.md"'
  expect(await shop.inCheckout('menu', `${command}; git -C "our lib" remote get-url origin`)).toBe(
    `Old\nDeep\n${lib.folder}`,
  )
  // As a formatter does that lies there.
  await writeHook(shop, 'pre-commit', `${command} > /dev/null && git add -u`)
  await shop.end('menu')
  await rm(join(shop.folder, '.git/hooks/pre-commit'))
  expect(await shop.git('show', '--format=%s', '--name-only', 'dev')).toBe('menu\n\nmenu.md')
  await runPromoteChecks(shop.folder, { workBranch: 'dev', worktreeSetup: '', checks: { command } })
  expect(promoteChecksOf(shop.folder, command).checks).toMatchObject({ ok: true, output: 'Old\nDeep\n' })

  // The project's own copy is older now than what the work branch wants, and so is that of a card under way.
  await shop.begin('roof', { 'roof.md': 'Red\n' }, { assignee: 'ben' })
  // An empty commit gives the library a new id with the same files, so the ids tell the versions
  // apart while the command's output stays the same.
  await lib.git('commit', '-q', '--allow-empty', '-m', 'New')
  const newest = await lib.git('rev-parse', 'HEAD')
  await shop.git('switch', '-q', 'dev')
  // Mode 160000 is git's for a submodule. The work branch now asks for the newest commit, while
  // the project's own copy stays where it was.
  await shop.git('update-index', '--cacheinfo', `160000,${newest},our lib`)
  await shop.git('commit', '-qm', 'Newer lib')
  await shop.inCheckout('roof', rebaseCommand('dev'))
  await shop.end('roof')
  const setServer = (address: string) => shop.git('-C', 'our lib', 'remote', 'set-url', 'origin', address)
  // The wanted commit is neither in the project's copy nor to be had from the server. That mustn't
  // keep a card from landing, nor set `dev` back to the older commit.
  await setServer('/nowhere')
  await shop.finish('sign', { 'sign.md': 'Open\n' })
  expect((await shop.subjects()).slice(0, 3)).toEqual(['sign', 'roof', 'Newer lib'])
  expect(await shop.git('rev-parse', 'dev:our lib')).toBe(newest)
  await setServer(lib.folder)
  await shop.begin('door')
  expect(await shop.inCheckout('door', `git -C "our lib" rev-parse HEAD; ${command}`)).toBe(
    `${newest}\nOld\nDeep`,
  )
  // The newest commit went to the checkout alone: the project's own copy hasn't been moved to it.
  expect(await shop.git('-C', 'our lib', 'log', '--format=%s')).not.toContain('New')
})

test.each(['has', 'lacks'])(
  'finished work in a copy of the project that %s its branch lands when its card is moved to Done, or says why not',
  async how => {
    const shop = await openShop()
    await shop.finish('menu', { 'menu.md': 'Soup\n' }, BY_PERSON)
    flushSaves()
    shop.office.dispose()
    const folder = join(await temporaryFolder(), 'shop')
    // A clone has the other branches as `origin/...` only, so `dev` is made here and the card's
    // branch is missing. The board is copied by hand to bring the card along.
    await shell(
      shop.folder,
      `git clone -q . ${folder} && cp -r .halvo ${folder} && git -C ${folder} branch dev`,
    )
    if (how === 'has') await shell(folder, 'git branch halvo/menu-menu origin/halvo/menu-menu')
    const other = shopOf(await openOffice({ folder }), shop)
    other.set(ON_BRANCHES)
    other.office.act({ type: 'card_move', id: 'menu', column: 'done' })
    if (how === 'has') {
      await other.columnIs('menu', 'done')
      expect(await shell(folder, 'git show dev:menu.md')).toBe('Soup')
      return
    }
    // The board says that the card has work, but its branch isn't in this copy. The card asks the
    // person instead of passing for merged.
    await vi.waitFor(() => expect(other.cardOf('menu').needsInput?.question).toBe(WORK_ELSEWHERE))
    // Moving it again after the question is taken as the person's decision, and the card is in
    // Done at once.
    other.office.act({ type: 'card_move', id: 'menu', column: 'done' })
    expect(other.cardOf('menu').column).toBe('done')
  },
)

test('a card that was deleted starts as any other once git has brought it back', async () => {
  const shop = await openShop()
  const { office } = shop
  shop.put('sign')
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  office.act({ type: 'card_move', id: 'menu', column: 'todo' })
  office.flushBoard()
  const older = await shop.read('.halvo/board.json')
  office.deleteCard('menu')
  await office.sweepWorktrees()
  // The deletion has to be saved before the older board is put in place, or a late save would
  // remove the card again.
  office.flushBoard()
  await shop.write({ '.halvo/board.json': older })
  office.takeInBoard()
  // The card names its branch again although the sweep has been over its checkout. Starting it
  // must queue it like any other card and not stop at that name.
  expect(shop.cardOf('menu').branch).toBe('halvo/menu-menu')
  office.act({ type: 'card_move', id: 'menu', column: 'doing' })
  expect(shop.taskOf('menu').status).toBe('queued')
  await shop.quiet()
})

test('undo, a deleted card and an idle one keep every file on a branch; what has landed goes, what has not stays', async () => {
  const shop = await openShop()
  const { office } = shop
  // With a hook that fails, the finished work can't be committed and stays as files in the
  // checkouts. The names have a space and an umlaut, which git quotes in its listings by default.
  await writeHook(shop, 'pre-commit', 'exit 1')
  const ids = ['undone', 'deleted', 'idle', 'closed', 'detached', 'landed', 'open']
  for (const id of ids) await shop.finish(id, { [`Übersicht ${id}.md`]: id }, BY_PERSON)
  // The hook passes for a moment so that some cards get a commit: `closed` has one that is not on
  // `dev`, while that of `landed` becomes the tip of `dev`. It fails again before the undo, so
  // setting work aside can't depend on it.
  await writeHook(shop, 'pre-commit', 'true')
  await shop.inCheckout('closed', 'git commit -qm Work')
  await shop.inCheckout('detached', 'git checkout -q --detach')
  await shop.inCheckout('landed', 'git commit -qm Work; git branch -f dev HEAD')
  await writeHook(shop, 'pre-commit', 'exit 1')

  await office.revertCard('undone')
  expect(shop.cardOf('undone')).toMatchObject({ column: 'todo', branch: undefined })
  for (const id of ['deleted', 'detached']) office.deleteCard(id)
  office.moveCard('idle', 'backlog')
  for (const id of ['closed', 'landed']) office.decideReview(id, 'close')
  const told = shop.notesOf('lead').length
  // The untouched card outlasts the sweep at 13 days and goes in the one at 14, which is why its
  // note comes last. The detached checkout can't be removed, so both sweeps report it.
  await office.sweepWorktrees(Date.now() + 13 * DAY)
  await office.sweepWorktrees(Date.now() + 14 * DAY)

  const stays =
    /^Couldn't clean up the leftover checkout halvo\/detached-detach: The checkout is on a detached HEAD/
  expect(shop.notesOf('lead').slice(told)).toEqual([
    expect.stringMatching(stays),
    [
      'Cleaned up 2 leftover checkouts. Nothing was lost:',
      `- halvo/deleted-delete: its card was deleted. Its work is saved on the branch ${await setAside(shop, 'deleted')}.`,
      '- “landed”: already merged, so its checkout and branch are gone.',
    ].join('\n'),
    expect.stringMatching(stays),
    expect.stringContaining(
      '- “idle”: untouched for 14 days. Its work is saved on the branch halvo/idle-idle-undone-',
    ),
  ])
  for (const id of ['undone', 'deleted', 'idle']) {
    expect(await shop.git('show', `${await setAside(shop, id)}:Übersicht ${id}.md`)).toBe(id)
  }
  // `closed` has a commit that hasn't landed, `detached` couldn't be removed and `open` still
  // waits for its review, so their checkouts stay.
  expect([...office.state.worktrees.keys()]).toEqual(['closed', 'detached', 'open'])
})

test('a checkout whose making was cut off goes with its card', async () => {
  const shop = await openShop()
  shop.put('sign')
  await shop.finish('menu', {}, BY_PERSON)
  // Git won't remove a locked checkout with a plain force, so this lock would keep it for good if
  // the sweep didn't deal with it.
  await shop.git('worktree', 'lock', '--reason', 'initializing', shop.checkoutOf('menu').path)
  shop.office.deleteCard('menu')
  await shop.office.sweepWorktrees()
  expect(shop.notesOf('lead').at(-1)).toContain('Cleaned up 1 leftover checkout.')
})

test('that an agent is at work is no reason any more once its card waits for the person', async () => {
  const shop = await openShop()
  await shop.begin('site')
  await shop.office.landCard('site', 'merge')
  expect(shop.checkoutOf('site').refusal).toContain('still working on it')
  // The refusal was kept on the checkout when the merge was turned down. Once the card waits for
  // an answer its reason no longer holds, so it has to go without another try.
  shop.office.parkInput(shop.taskOf('site').id, { reason: 'asked', question: 'Which?' })
  expect(shop.checkoutOf('site').refusal).toBeUndefined()
})

test('Discard stops the run and the preview before the checkout goes, and the next run starts afresh', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ held: false })
  const works = hold()
  model.on(/Do site\./, 'So.', works)
  model.on(/\[Task update\]/, 'Good.')
  shop.start('site')
  // The model's answer is held back from here on, so the agent is surely at work when the merge is
  // tried and when the work is discarded.
  await works.reached
  const { path } = shop.checkoutOf('site')
  await writeFile(join(path, 'index.html'), 'Hello')
  const { url = '' } = await startCardPreview('project', path, shop.office.settings, () => undefined)
  await shop.office.landCard('site', 'merge')
  expect(shop.checkoutOf('site').refusal).toBe("Couldn't merge this card: An agent is still working on it.")
  await shop.office.landCard('site', 'discard')
  await shop.idle()
  expect(shop.notesOf('lead')).toEqual([
    "Couldn't merge “site”: An agent is still working on it.",
    'Threw away the work on “site”.',
  ])
  expect(shop.cardOf('site')).toMatchObject({ column: 'todo', branch: undefined })
  expect(await shop.leftovers()).toEqual([])
  // The preview's server has to be gone as well, or it would go on serving a folder that no longer
  // exists.
  await expect(answerOf(url)).rejects.toThrow()

  shop.office.held = true
  shop.office.delegateCard('site', 'ada')
  await shop.run('site')
  // `index.html` went with the discarded checkout, and a plain `ls` leaves out names that start
  // with a dot.
  expect(await shop.inCheckout('site', 'ls')).toBe('')
})

test('Undo puts back the turns of a card without a branch, and never claims what it did not do', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' }, held: false })
  const { office } = shop
  const done = tool('mcp__workspace__finish_card', { status: 'done' })
  // The outer call only notes what to write. The folder is looked up when the model gets to this
  // step, as the card has its task and checkout by then.
  const write = (id: string, content: string) => () =>
    tool('Write', { file_path: join(office.taskFolder(shop.taskOf(id)), `${id}.md`), content })
  model.on(/Do merged\./, write('merged', 'Merged'), done, 'Written.')
  model.on(/Do sign\./, write('sign', 'Open'), done, 'Written.')
  // The prompt of the second turn also matches the shorter pattern above. That the file ends as
  // `Closed` shows that this script is the one used.
  model.on(
    /Do sign\.[^]*Say closed/,
    () => tool('Read', { file_path: join(shop.folder, 'sign.md') }),
    write('sign', 'Closed'),
    done,
    'Written.',
  )
  model.on(/\[Task update\]/, 'Good.')
  shop.start('merged')
  await shop.columnIs('merged', 'done')
  office.undoCard('merged')
  expect(shop.notesOf('lead').at(-1)).toBe("Couldn't undo “merged”: It has been merged.")
  // The turn's changes were made in a checkout and have been merged, so no file is put back, and
  // the empty list says so.
  expect(office.undoTurn(office.state.turns[0]?.id ?? '')).toEqual([])

  // From here on cards work in the project folder itself, so undoing has no branch to drop and
  // must restore the files.
  shop.set({ isolation: 'shared', workBranch: undefined })
  shop.start('sign')
  await shop.columnIs('sign', 'done')
  office.decideReview('sign', 'send_back', 'Say closed')
  await shop.columnIs('sign', 'done')
  await shop.idle()
  expect(await readFile(join(shop.folder, 'sign.md'), 'utf8')).toBe('Closed')
  await office.revertCard('sign')
  // The file didn't exist before the card's first turn. Undoing both turns therefore removes it
  // and doesn't stop at `Open`, the content between them.
  expect(existsSync(join(shop.folder, 'sign.md'))).toBe(false)
  expect(shop.notesOf('lead').at(-1)).toBe('Undid “sign”: its files are back as they were.')
  await vi.waitFor(() => expect(shop.cardOf('sign').column).toBe('todo'))
})
