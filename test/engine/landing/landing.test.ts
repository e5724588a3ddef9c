/** Cards land on the work branch while the person goes on with their own work. */
import { existsSync } from 'node:fs'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { flushSaves } from '../../../src/main/files/store'
import { readBoard } from '../../../src/main/files/project/boardFile'
import { promote } from '../../../src/main/checks/promote'
import { gitStage } from '../../../src/main/git/changes'
import { lockIndex, lockWorktree } from '../../../src/main/git/checkouts/lock'
import { repoState } from '../../../src/main/git/repoState'
import { branchDiff } from '../../../src/main/git/branchDiff'
import { gitFileVersions } from '../../../src/main/git/fileDiff'
import { startCardPreview } from '../../../src/main/office/landing/previews'
import { WORK_ELSEWHERE } from '../../../src/shared/landing/texts'
import { landRetry } from '../../../src/main/office/landing/retries'
import { ON_BRANCHES, openShop, type Shop, shell, shopOf, writeHook } from '../../kit/branches'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { hold, scriptedModel, tool } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { answerOf } from '../../kit/site'

/**
 * The blank lines keep an edit of the first line and one of the last far enough apart for git to
 * merge them without a conflict. Tests that replace 'one' and 'last' rely on that.
 */
const LINES = 'one\n\n\n\n\n\n\n\nlast\n'
/**
 * With a person as reviewer, a card that has ended stays in review until it is approved or dropped
 * on Done, so a test can choose the moment of its landing.
 */
const BY_PERSON = { reviewer: 'person:Robin' }

/** All that the person has in their folder, and what git says of it. */
const folderOf = ({ folder }: Shop): Promise<string> =>
  shell(folder, 'git symbolic-ref HEAD; git ls-files --stage; git status -s -- . :!.halvo; cksum *.md')

test('of two cards that change one file, the second goes back, is resolved and lands', async () => {
  const model = await scriptedModel()
  // With held: false the agents take their turns by themselves, answered by the scripted model. In
  // tests without it, begin, end and finish play the agents' part step by step.
  const shop = await openShop({ files: { 'menu.md': 'Bread\n', 'plan.md': 'Old\n' }, held: false })
  shop.set({ defaults: { permissionMode: 'bypassPermissions' } })
  // Git knows no name here, and can't guess one.
  await shop.git('config', '--remove-section', 'user')
  await shop.git('config', 'user.useConfigOnly', 'true')
  await shop.write({ 'plan.md': 'Staged\n', 'mine.md': 'Untracked\n' })
  await shop.git('add', 'plan.md')
  // Taken with one file staged and one untracked, and compared again at the end: the branch, the
  // index, the status and the checksums must all come through two landings and a conflict
  // unchanged.
  const before = await folderOf(shop)
  const run = (command: string) => tool('Bash', { command })
  const done = tool('mcp__workspace__finish_card', { status: 'done' })
  // Both agents stop here after writing menu.md and before finishing. So both checkouts have begun
  // from "First commit" when the first card lands, and the second is sure to conflict.
  const [adaWorks, benWorks] = [hold(), hold()]
  model.on(/Do soup\./, run('echo Soup > menu.md'), 'So.', adaWorks, done, 'Soup it is.')
  model.on(/Do fish\./, run('echo Fish > menu.md'), 'So.', benWorks, done, 'Fish it is.')
  // Answers the second run of the card: its prompt has the card's own text and, further down, the
  // conflict section with git's CONFLICT line. GIT_EDITOR=true accepts the commit message as it
  // is, since an editor would wait for input that nobody gives.
  model.on(
    /Do fish\.[^]*## Merge conflict \(try 1\)[^]*CONFLICT \(content\): Merge conflict in menu\.md/,
    run(
      'git rebase dev; echo Soup and fish > menu.md; git add menu.md; GIT_EDITOR=true git rebase --continue',
    ),
    done,
    'Both.',
  )
  model.on(/\[Task update\]/, 'Good.')

  shop.start('soup')
  // A line that begins with # can be dropped as a comment when git tidies a commit message. The
  // title has to arrive whole as the subject, which the list of subjects below checks.
  shop.start('fish', { assignee: 'ben', title: '#4 fish' })
  await Promise.all([adaWorks.reached, benWorks.reached])
  adaWorks.release()
  await shop.columnIs('soup', 'done')
  // Its agent is in the middle of a turn.
  expect(await shop.inCheckout('fish', 'git status -s; git log --format=%s')).toBe('M menu.md\nFirst commit')
  benWorks.release()
  await shop.columnIs('fish', 'done')
  await shop.idle()

  expect(await shop.subjects()).toEqual(['#4 fish', 'soup', 'First commit'])
  expect(await shop.git('show', 'dev:menu.md')).toBe('Soup and fish')
  // The two undefined values matter: the branch and the count of tries are cleared by the landing,
  // so a later run of the card wouldn't begin with a try already used.
  expect(shop.cardOf('fish')).toMatchObject({
    doneNote: 'Done · merged into dev',
    branch: undefined,
    landTries: undefined,
  })
  expect(shop.notesOf('lead')).toEqual([
    'Merged “soup” into dev.',
    "“#4 fish” conflicts with dev; it's back with its agent to rebase and resolve.",
    'Merged “#4 fish” into dev.',
  ])
  expect(await folderOf(shop)).toBe(before)
  expect(await shop.leftovers()).toEqual([])
})

// With the same time, the landing makes the very commit that the card's branch has.
const SAME_TIME = { GIT_AUTHOR_DATE: '2026-01-01T08:00:00Z', GIT_COMMITTER_DATE: '2026-01-01T08:00:00Z' }

test.each([{}, SAME_TIME])(
  'what a card changed can be looked at from another branch, while it works and once it has landed: %o',
  async dates => {
    // A commit's hash is made from its tree, parents, names, times and message. With both times
    // fixed, the card's own commit and the landed one can be the same object, which must not
    // confuse the lookups below. The empty case leaves the clock running.
    setEnvironment(dates)
    const shop = await openShop({ files: { 'soup.md': 'Soup\n', 'plan.md': 'Plan\n' } })
    const { office, folder } = shop
    await shop.begin('menu', { 'soup.md': 'Soup\nFish\n', 'menu.md': 'Menu\n', '.env': 'KEY=1\n' })
    const { branch, base } = shop.checkoutOf('menu')
    const added = { path: 'menu.md', status: 'A', insertions: 1, deletions: 0 }
    const changed = { path: 'soup.md', status: 'M', insertions: 1, deletions: 0 }
    // Nothing is committed on the branch yet, so commits is empty while the files are listed all
    // the same. toMatchObject compares the length of arrays too, so the .env that the card also
    // wrote would fail this if it were listed.
    expect(await branchDiff(folder, base, branch)).toMatchObject({ files: [added, changed], commits: [] })
    expect(await gitFileVersions(folder, 'soup.md', { kind: 'branch', base, head: branch })).toMatchObject({
      original: 'Soup\n',
      modified: 'Soup\nFish\n',
    })

    await shop.end('menu')
    expect(shop.queueOf('lead')).toEqual([expect.stringContaining('Card: Merging into dev.')])
    const { column, landedAs = '' } = shop.cardOf('menu')
    expect([column, landedAs]).toEqual(['done', await shop.git('rev-parse', 'dev')])
    // The landed commit is compared with its parent, because the card's own branch is no longer
    // there to be compared. The same two files have to come out as while the card was working.
    expect(await branchDiff(folder, `${landedAs}^`, landedAs)).toMatchObject({
      files: [added, changed],
      commits: [{ subject: 'menu' }],
    })
    // The folder is still on main and has no menu.md. It counts as existing because dev has it,
    // while fish.md is on neither.
    expect(await office.filesExist(['soup.md', 'menu.md', 'fish.md'])).toEqual([true, true, false])
    // The files on dev are compared with HEAD of the folder: soup.md differs, menu.md is new, and
    // plan.md is the same on both, so there is no elsewhere to point to and the answer is
    // undefined.
    const onDev = { branch: 'dev', base: 'HEAD' }
    expect(
      await Promise.all(['soup.md', 'menu.md', 'plan.md'].map(file => office.fileElsewhere(file))),
    ).toEqual([
      { path: 'soup.md', isNew: false, ...onDev },
      { path: 'menu.md', isNew: true, ...onDev },
      undefined,
    ])

    // Another program gets it as it landed, and the folder's own once that has taken it in.
    const opens = async (file: string): Promise<string> => {
      // fileToOpen gives either a path or something to read. A path is made relative and a content
      // is read, so one list shows which of the two came: 'Menu\n' is the landed text, 'menu.md'
      // the folder's own file.
      const found = await office.fileToOpen('menu', file)
      return typeof found === 'string' ? relative(folder, found) : String(await found.read())
    }
    const files = ['soup.md', 'menu.md', 'plan.md']
    expect(await Promise.all(files.map(opens))).toEqual(['Soup\nFish\n', 'Menu\n', 'plan.md'])
    // Once the folder's branch has taken dev in, its own files are as new as the landed ones, and
    // the three lookups turn from contents into paths.
    await shop.git('merge', '-q', 'dev')
    expect(await Promise.all(files.map(opens))).toEqual(files)

    await shop.finish('lookup')
    expect(shop.cardOf('lookup')).toMatchObject({ column: 'done', doneNote: 'Done · changed no files' })
  },
)

test('what a card made and git ignores goes to the project’s folder before its checkout goes', async () => {
  const ignored = '*.zip\n*.mov\n*.log\ndist/\nexports/\nnode_modules/\n'
  const shop = await openShop({
    files: { '.gitignore': ignored, 'package.json': '{}' },
    settings: { worktreeSetup: 'echo Sample > "set up.zip"' },
  })
  const film = 'The making of.mov'
  // Three ways for a name to be taken already: the film has other contents than the card's,
  // same.zip has equal contents, and "set up.zip" is what the setup command also writes in a new
  // checkout. Only the film leads to a copy, under a new name.
  await shop.write({ [film]: 'Mine', 'same.zip': 'Same', 'set up.zip': 'Newer' })
  await shop.begin('guide', {
    'guide.md': 'Guide\n',
    'film.zip': 'Film',
    [film]: 'New',
    'same.zip': 'Same',
    'tool.log': 'Noise',
    'exports/2026/Prices.csv': 'Tea,2\n',
    'dist/The guide.pdf': 'PDF',
    'dist/logo.png': 'Built',
    'node_modules/tea/logo.png': 'Installed',
  })
  // A link that leads out of the checkout and is ignored like the other zips. It isn't among the
  // made files below, so what it points to is not copied into the project.
  await shop.inCheckout('guide', 'ln -s /etc/hostname private.zip')
  const task = shop.taskOf('guide')
  shop.office.updateTask(task, { endedDone: true })
  // The closing text names one of the two files in dist. That PDF is carried over, while logo.png
  // beside it, the log and the installed package stay behind.
  await shop.office.finishTask(task.id, { ok: true, text: 'Print “The guide.pdf”, please.' })
  await shop.quiet()
  expect(shop.cardOf('guide').column).toBe('done')

  // Sorted by character code, capitals come before small letters, so the renamed film is first,
  // then dist, exports and film.zip. The list of contents further down depends on this order.
  const made = (shop.taskOf('guide').madeFiles ?? []).toSorted()
  const anew = expect.stringMatching(/^The making of \d.+\.mov$/)
  expect(made).toEqual([anew, 'dist/The guide.pdf', 'exports/2026/Prices.csv', 'film.zip'])
  const read = (file: string) => readFile(join(shop.folder, file), 'utf8')
  // The person's film comes first and still reads "Mine"; the card's "New" is in the renamed copy.
  // Nothing of theirs was overwritten.
  expect(await Promise.all([film, ...made].map(read))).toEqual(['Mine', 'New', 'PDF', 'Tea,2\n', 'Film'])
  expect(await readdir(join(shop.folder, 'dist'))).toEqual(['The guide.pdf'])
  expect(shop.notesOf('lead').join('\n')).toMatch(/^Git ignores .+, which “guide” made/m)
})

// A space and a letter outside ASCII are names that git may put in quotes when it lists paths. The
// messages, the file list and the saving have to work with the real name.
test.for(['my notes.txt', 'Übersicht.md'])(
  "the person's edit of %s holds a card back until it is saved",
  async file => {
    const shop = await openShop({ files: { [file]: LINES, 'other.md': 'Old\n' } })
    await shop.git('switch', '-qc', 'dev')
    // A person may have told git to make a merge commit even where a fast-forward would do. The
    // list of subjects at the end shows that the landing makes none.
    await shop.git('config', 'merge.ff', 'false')
    await shop.begin('notes', { [file]: LINES.replace('one', 'card') })
    // The person edits the last line and the card the first, so the texts would merge; the card
    // waits because the file has unsaved edits. other.md is unsaved too, but the card doesn't
    // touch it, so the message must not name it.
    await shop.write({ [file]: LINES.replace('last', 'mine'), 'other.md': 'Unsaved\n' })
    await shop.end('notes')
    expect(shop.cardOf('notes').landError).toMatchObject({
      reason: "Couldn't add this to your project: you have unsaved edits to a file it changes too.",
      detail: `Commit or stash your own changes to ${file} first.`,
      files: [file],
      tries: 1,
    })

    // This hook refuses the person's commit. The save has to fail with the hook's own words, and
    // must leave nothing staged that wasn't staged before.
    await writeHook(shop, 'pre-commit', 'echo Not today >&2; exit 1')
    await shop.office.saveEditsAndMerge('notes')
    expect(shop.notesOf('lead').at(-1)).toBe("Couldn't save your edits for “notes”: Not today")
    expect(await shop.git('diff', '--cached', '--name-only')).toBe('')

    // The hook lets the person's commit through, and refuses the card's.
    await writeHook(shop, 'pre-commit', 'git diff --cached | grep -q ^+mine')
    await shop.office.saveEditsAndMerge('notes')
    // The edits are committed now, so the error no longer names files. It is the second failed
    // try, and the folder must not yet show the card's line.
    expect(shop.cardOf('notes')).toMatchObject({
      column: 'review',
      landError: { tries: 2, files: undefined },
    })
    expect(await shop.read(file)).toBe(LINES.replace('last', 'mine'))

    await writeHook(shop, 'pre-commit', 'true')
    shop.office.act({ type: 'blocker_retry', cardId: 'notes' })
    await shop.columnIs('notes', 'done')
    expect(await shop.subjects()).toEqual(['notes', 'Your edits before notes', 'First commit'])
    expect(await shop.read(file)).toBe(LINES.replace('one', 'card').replace('last', 'mine'))
    // other.md was never part of this and is still changed but not staged. The leading space is
    // git's empty index column, which shop.git keeps; inCheckout trims it, so the same state reads
    // "M menu.md" there.
    expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe(' M other.md')
  },
)

// The file is untracked in the first row and ignored in the second. Git's status doesn't show an
// ignored file by default, so that case needs advice of its own.
test.for([
  ['new.md', 'Commit or move your own new.md first.'],
  ['my.log', 'Move your own my.log first: git ignores that in your folder, and the card brings its own.'],
] as const)(
  'a card whose file %s the person has as well waits, and says what helps',
  async ([file, detail]) => {
    const shop = await openShop({ files: { '.gitignore': '*.log\n' } })
    await shop.git('switch', '-qc', 'dev')
    await shop.begin('menu', { [file]: 'Card\n' })
    // The -f is needed for the second row: *.log is ignored in the checkout as well, and the file
    // would otherwise not be part of the card's commit.
    await shop.inCheckout('menu', 'git add -f .')
    await shop.write({ [file]: 'Mine\n' })
    await shop.end('menu')
    expect(shop.cardOf('menu').landError?.detail).toBe(detail)
    expect(await shop.read(file)).toBe('Mine\n')
    // The person moves their file out of the way, as the message asked. After that a retry is
    // enough, and the card's text arrives in the folder.
    await rm(join(shop.folder, file))
    shop.office.act({ type: 'blocker_retry', cardId: 'menu' })
    await shop.columnIs('menu', 'done')
    expect(await shop.read(file)).toBe('Card\n')
  },
)

/** Agents and the person commit too. */
const ONLY_LANDING = 'case $PWD in *-land-*) ;; *) exit 0;; esac'

test('files that git has with other line ends than it is told to neither hold a card up nor go along with it', async () => {
  // These files are committed with Windows line ends as they are. The attributes come in a later
  // commit, and from then on git wants to store plain line ends, so both can look changed although
  // nobody has touched them. With the attributes first, git would have converted them at once.
  const windows = { 'build.bat': 'one\r\n\r\n\r\nlast\r\n', 'shop.sln': 'a\r\nb\r\n' }
  const shop = await openShop({ files: { 'menu.md': 'Bread\n', ...windows } })
  await shop.commit('Attributes', { '.gitattributes': '*.bat text eol=crlf\n*.sln text eol=crlf\n' })
  await shop.begin('soup', { 'menu.md': 'Soup\n' })
  await shop.begin('fish', { 'fish.md': 'Fish\n' }, { assignee: 'ben' })
  // This card really adds a line to build.bat, so the file has to land here, and not earlier with
  // soup or fish.
  await shop.begin('build', { 'build.bat': 'one\r\n\r\n\r\nlast\r\nmore\r\n' })
  for (const id of ['soup', 'fish', 'build']) {
    await shop.end(id)
    expect([id, shop.cardOf(id).column]).toEqual([id, 'done'])
  }
  // Git takes the newest three commits and then turns them round, and the empty format leaves just
  // the file names. One name for each commit shows that build.bat came with its own card and
  // shop.sln with none.
  const changed = await shop.git('log', '-3', '--reverse', '--format=', '--name-only', 'dev')
  expect(changed.split('\n')).toEqual(['menu.md', 'fish.md', 'build.bat'])
})

test('work that was merged by hand lands once, also where a new environment file stays in no commit', async () => {
  const shop = await openShop()
  await shop.begin('soup', { 'soup.md': 'Soup\n', '.env.local': 'KEY=1\n' })
  // Two commits on the branch become one squashed commit on dev. A squash records no second
  // parent, so git itself doesn't count the branch as merged; the landing has to find out from the
  // contents that there is nothing left to add.
  await shop.inCheckout(
    'soup',
    'git add soup.md; git commit -qm Soup; echo Hot soup > soup.md; git commit -qam Hot',
  )
  await shop.git('switch', '-q', 'dev')
  await shop.git('merge', '-q', '--squash', shop.checkoutOf('soup').branch)
  await shop.git('commit', '-qm', 'By hand')
  await shop.end('soup')
  expect(shop.cardOf('soup')).toMatchObject({ column: 'done' })
  expect(await shop.subjects()).toContain('By hand')
})

test('what is staged while a card lands is neither lost nor in its commit', async () => {
  const shop = await openShop({ files: { 'mine.txt': 'Old\n' } })
  const { folder } = shop
  await shop.git('switch', '-qc', 'dev')
  // The file is a handshake between hook and test: the hook creates it when the commit is under
  // way and waits until the test removes it. It lies in .git, so that it shows up in no status.
  const waits = join(folder, '.git/waits')
  /** The landing's commit waits in its hook for as long as that file is there, and then ends so. */
  const endCommit = (code: number): Promise<void> =>
    writeHook(
      shop,
      'pre-commit',
      `${ONLY_LANDING}
touch '${waits}'; while test -e '${waits}'; do sleep 0.1; done; exit ${code}`,
    )
  const isHeld = (): Promise<void> => vi.waitFor(() => expect(existsSync(waits)).toBe(true))
  await shop.write({ 'mine.txt': 'Mine\n' })
  await endCommit(1)
  // Not awaited, since the landing can't end before the test removes the file. The order is: wait
  // until the hook is reached, stage, let the hook go on, and then await the refused landing.
  const refused = shop.finish('menu', { 'menu.md': 'Soup\n' })
  await isHeld()
  await shop.git('add', 'mine.txt')
  await rm(waits)
  await refused
  expect(await shop.read('mine.txt')).toBe('Mine\n')
  // M in the first column means staged. What the person staged in the middle of the landing is
  // still staged after the landing has failed.
  expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('M  mine.txt')

  // Unstaged again, so that the second round also begins with nothing staged and the staging falls
  // into the middle of a landing that succeeds.
  await shop.git('restore', '--staged', 'mine.txt')
  await endCommit(0)
  shop.office.act({ type: 'blocker_retry', cardId: 'menu' })
  await isHeld()
  // This time the file is staged through the app's own lock on the index. The promise is awaited
  // only after the hook has been released, because awaiting it here could block the test if the
  // landing holds that lock.
  const staged = lockIndex(folder, () => gitStage(folder, ['mine.txt']))
  await rm(waits)
  await shop.columnIs('menu', 'done')
  await staged
  // Prints the subject, an empty line and the files. mine.txt, staged while the commit was being
  // made, isn't among them.
  expect(await shop.git('show', '--format=%s', '--name-only', 'dev')).toBe('menu\n\nmenu.md')
})

// Each row has a name, the person's command and the subjects expected on dev, newest first. The
// amending row has no "First commit" left, because that is the one the person rewrote while the
// card was landing.
test.for([
  ['begins a branch', 'git switch -qc topic', ['menu', 'First commit']],
  ['stashes everything', 'git stash -q', ['menu', 'First commit']],
  ['commits everything', 'git add mine.md; git commit -qam Mine', ['menu', 'Mine', 'First commit']],
  ['amends a commit', 'git commit -qa --amend -m Mine', ['menu', 'Mine']],
] as const)(
  "a card lands with its own work alone when the person %s during its commit's hooks",
  async ([, line, subjects]) => {
    const shop = await openShop({ files: { 'plan.md': 'Old\n' } })
    await shop.git('switch', '-qc', 'dev')
    await shop.write({ 'plan.md': 'Mine\n', 'mine.md': 'Mine\n' })
    // mkdir succeeds just once, so the person's command runs in the first landing commit alone. If
    // dev moves and the landing has to commit again, the hook runs again without a second change.
    const once = join(shop.folder, '.git/once')
    // Git hands its hooks variables such as GIT_DIR and GIT_INDEX_FILE. Unless they are unset, the
    // commands would act on the landing's checkout instead of the project's folder, in spite of
    // the cd.
    const inTerminal = `cd '${shop.folder}'; unset $(git rev-parse --local-env-vars); ${line}`
    // Checkouts of one repository share their hooks. ONLY_LANDING ends the hook at once unless its
    // folder has "-land-" in its path, so the person's own commit inside it isn't caught by it
    // again. The final true lets the landing pass whatever the command returned.
    await writeHook(shop, 'pre-commit', `${ONLY_LANDING}\nmkdir '${once}' && (${inTerminal}); true`)
    await shop.finish('menu', { 'menu.md': 'Soup\n' })
    const { column, landedAs = '' } = shop.cardOf('menu')
    expect([column, await shop.subjects()]).toEqual(['done', subjects])
    // Asks for landedAs instead of dev, so it is the recorded commit that must hold menu.md alone,
    // without mine.md or plan.md.
    expect(await shop.git('show', '--format=%s', '--name-only', landedAs)).toBe('menu\n\nmenu.md')
  },
)

test.for([
  ['writes', ''],
  ['commits', '; git add late.md; git commit -qm Late'],
])(
  'what somebody %s in a checkout while its card lands is saved on a branch that is named',
  async ([, more]) => {
    const shop = await openShop()
    await shop.begin('menu', { 'menu.md': 'Soup\n' })
    const { path, branch } = shop.checkoutOf('menu')
    // Runs in the card's checkout, not in the landing's. By the time of the hook the card's work
    // has been gathered, so late.md comes too late for the commit and would go with the checkout
    // if it weren't saved.
    const inTerminal = `cd '${path}'; unset $(git rev-parse --local-env-vars); echo Late >late.md${more}`
    await writeHook(shop, 'pre-commit', `${ONLY_LANDING}\n(${inTerminal})`)
    await shop.end('menu')
    expect(shop.cardOf('menu').column).toBe('done')
    // The branch's name is taken from the note itself. Reading late.md from it shows that what the
    // person was told really leads to the file, whether it had been committed or not.
    const told = shop.notesOf('lead').find(note => note.includes('had changes since')) ?? ''
    const [, savedAs = ''] = /on the branch (\S+)\.$/.exec(told) ?? []
    expect(savedAs).toContain(branch)
    expect(await shop.git('show', `${savedAs}:late.md`)).toBe('Late')
  },
)

test('a landing that fails is told once, waits longer each time, and follows a change in the folder', async () => {
  const shop = await openShop()
  const { office } = shop
  await shop.git('switch', '-qc', 'dev')
  await shop.begin('docs', { 'docs/a.md': 'Card\n' })
  await shop.write({ 'docs/a.md': 'Mine\n' })
  // landRetry is one object for the whole module, so a test copies its values and puts them back
  // at the end. Otherwise the short poll would go on into the tests that follow.
  const usual = { ...landRetry }
  atEnd(() => Object.assign(landRetry, usual))
  landRetry.pollMs = 20
  await shop.end('docs')
  await shop.write({ '.halvo/facts.md': '' }) // What the app writes is no change of the person's.
  // Waiting until facts.md is in landStatus makes sure that the poll has seen it. The check for
  // one try below then proves that the app's own file led to no new landing.
  await vi.waitFor(() => expect(office.landStatus).toContain('facts.md'))
  const tries = (): number | undefined => shop.cardOf('docs').landError?.tries
  // Sets the time of the last failure back, so that a wait of a minute needs no real minute. The
  // other fields of the error stay as they are.
  const failedBefore = (ms: number): void => {
    const { landError } = shop.cardOf('docs')
    office.saveCard({ id: 'docs', landError: landError && { ...landError, at: Date.now() - ms } })
  }
  const pumpAfter = async (ms: number): Promise<number | undefined> => {
    failedBefore(ms)
    office.pumpSprints()
    await shop.quiet()
    return tries()
  }
  // Just failed, so a pump changes nothing. A minute after the first failure the poll tries again
  // by itself, which makes 2. A minute after the second failure is too early, so it stays at 2:
  // the wait has grown.
  expect(await pumpAfter(0)).toBe(1)
  failedBefore(60_000) // Nothing else moves, as in the morning after a night without a network.
  await vi.waitFor(() => expect(tries()).toBe(2))
  expect(await pumpAfter(60_000)).toBe(2)
  expect(shop.notices()).toEqual(["Couldn't merge: docs"])

  // With docs gone, the untracked file in the way is gone as well. The changed folder brings the
  // landing on, and the poll stops once no card waits for it.
  await rm(join(shop.folder, 'docs'), { recursive: true })
  await shop.columnIs('docs', 'done')
  await vi.waitFor(() => expect(office.landPoll).toBe(false))
})

test("what the person has changed for one card's sake is still to be seen after another card has failed", async () => {
  const shop = await openShop({ files: { 'a.md': 'Old\n' } })
  await shop.git('switch', '-qc', 'dev')
  const usual = { ...landRetry }
  atEnd(() => Object.assign(landRetry, usual))
  landRetry.pollMs = 600_000 // The folder isn't looked at before the other card fails.
  // The ! turns grep's result round: the hook refuses a commit that adds a line beginning with
  // "Odd" and lets others through. So the second card fails for a reason that has nothing to do
  // with the folder.
  await writeHook(shop, 'pre-commit', '! git diff --cached | grep -q ^+Odd')
  await shop.write({ 'a.md': 'Mine\n' })
  await shop.finish('fits', { 'a.md': 'Card\n' })
  // The stash clears the way for "fits", but nobody has looked yet. If the failure of "odd"
  // recorded the folder as it is now, that change would be lost from sight; a.md in landStatus
  // shows that the earlier state is kept.
  await shop.git('stash', '-q')
  await shop.finish('odd', { 'odd.md': 'Odd\n' }, { assignee: 'ben' })
  expect(shop.cardOf('odd').landError?.tries).toBe(1)
  expect(shop.office.landStatus).toContain('a.md')
})

test('a card that waits for the end of a bisect lands when that has come', async () => {
  const shop = await openShop({ files: { 'a.md': 'Old\n' } })
  await shop.git('switch', '-qc', 'dev')
  for (const subject of ['Second', 'Third']) await shop.git('commit', '-q', '--allow-empty', '-m', subject)
  const usual = { ...landRetry }
  atEnd(() => Object.assign(landRetry, usual))
  // With a base wait of ten minutes, no retry comes from time alone during the test. The landing
  // at the end can only have come from the poll seeing that the bisect is over. The two tests with
  // this line depend on it.
  Object.assign(landRetry, { pollMs: 20, baseMs: 600_000 })
  // HEAD is named as bad and HEAD~2 as good, so git checks out the commit between them on a
  // detached HEAD. The two empty commits above are there to give it that one to try.
  await shop.git('bisect', 'start', 'HEAD', 'HEAD~2')
  await shop.finish('soup', { 'soup.md': 'Soup\n' })
  expect(shop.cardOf('soup').landError?.detail).toContain('Finish the rebase or bisect')
  await shop.git('bisect', 'reset')
  await shop.columnIs('soup', 'done')
})

test('patches that git am or cherry-pick are bringing in can still be taken back after a card has ended', async () => {
  const shop = await openShop({ files: { 'a.md': 'Old\n' } })
  // The first patch adds b.md and applies cleanly; the second changes a.md, which dev changes as
  // well. So git am and cherry-pick both stop after one patch is already in, with a commit on dev
  // that --abort has to take back.
  await shop.git('switch', '-qc', 'series')
  await shop.commit('First patch', { 'b.md': 'New\n' })
  await shop.commit('Second patch', { 'a.md': 'Theirs\n' })
  await shop.git('switch', '-qc', 'dev', 'main')
  await shop.commit('Mine', { 'a.md': 'Mine\n' })
  const usual = { ...landRetry }
  atEnd(() => Object.assign(landRetry, usual))
  Object.assign(landRetry, { pollMs: 20, baseMs: 600_000 })
  const stopped = {
    'git am': 'git format-patch -q --stdout main..series | git am -q',
    // Its one conflict is resolved in favour of what is there, so that nothing is staged.
    'cherry-pick': 'git cherry-pick main..series || git checkout -q HEAD -- a.md',
  }
  for (const [name, line] of Object.entries(stopped)) {
    const id = name.replace(' ', '-')
    await shell(shop.folder, `{ ${line}; } >/dev/null 2>&1 || true`)
    // The card must wait although its own file is in nobody's way. Git doesn't rewind on --abort
    // when HEAD has moved since the stop, so a landing on dev at this point would leave the first
    // patch there for good.
    await shop.finish(id, { [`${id}.md`]: 'Soup\n' })
    expect(shop.cardOf(id).landError?.detail).toBe(
      `Finish the ${name} in the project's folder first, or abort it.`,
    )
    // "git am" becomes am --abort, and "cherry-pick" stays as it is. The missing "First patch" in
    // the subjects at the end proves that both were taken back completely.
    await shop.git(...name.replace('git ', '').split(' '), '--abort')
    await shop.columnIs(id, 'done')
  }
  expect(await shop.subjects()).toEqual(['cherry-pick', 'git-am', 'Mine', 'First commit'])
})

test('a hook that refuses a landing again is no news, however long it took', async () => {
  const shop = await openShop()
  // $$ is the process id of the hook's shell, so the message has another number at each try. It
  // still has to count as the same failure: the tries go up to 2, but there is one notice.
  await writeHook(shop, 'pre-commit', 'echo "Failed in $$ ms"; exit 1')
  await shop.finish('menu', { 'menu.md': 'Soup\n' })
  await shop.office.land('menu')
  expect(shop.cardOf('menu').landError?.tries).toBe(2)
  expect(shop.notices()).toEqual(["Couldn't merge: menu"])
})

test("a held lock or an ignored file in the way is no conflict, and the file stays the person's", async () => {
  const shop = await openShop({ files: { '.gitignore': '*.local\n' } })
  await shop.git('switch', '-qc', 'dev')
  // The card empties .gitignore and brings app.local as a normal file. In the person's folder the
  // old rules still hold, so their app.local is ignored there.
  await shop.begin('conf', { '.gitignore': '', 'app.local': 'Card\n' })
  // Git takes this file as the sign that another git process is writing the index, and refuses to
  // do so itself. That passes by itself in daily use, so it must not be taken for a conflict.
  await shop.write({ '.git/index.lock': '' })
  await shop.end('conf')
  expect(shop.cardOf('conf').landError?.detail).toContain('index.lock')
  await rm(join(shop.folder, '.git/index.lock'))
  // By default a git merge treats ignored files as expendable and would write the card's text over
  // this one. The landing has to notice the file before that and name it.
  await shop.write({ 'app.local': 'Mine\n' })
  await shop.office.land('conf')
  expect(shop.cardOf('conf')).toMatchObject({
    column: 'review',
    landError: { detail: expect.stringContaining('app.local') },
  })
  expect(await shop.read('app.local')).toBe('Mine\n')
})

test('a landing that runs out of room leaves the folder as it was', async () => {
  const shop = await openShop({ files: { 'a.md': 'Bread\n', 'b.md': 'Rolls\n' } })
  await shop.git('switch', '-qc', 'dev')
  await shop.write({ 'mine.md': 'Mine\n' })
  const before = await folderOf(shop)
  // b.md has 50,000 lines of 5 bytes, 250,000 in all, which is well over the limit set below. It
  // stands between two small files by name, so that the update of the folder breaks off halfway.
  await shop.begin('menu', { 'a.md': 'Soup\n', 'b.md': 'Soup\n'.repeat(50_000), 'c.md': 'Soup\n' })
  const bin = await temporaryFolder()
  // Only the command with --ff-only, which brings the folder up to date, gets the limit of 100
  // blocks. Ignoring the XFSZ signal makes the write fail with an error that git can report;
  // otherwise the signal would end git on the spot.
  const limit = `case "$*" in *--ff-only*) trap '' XFSZ; ulimit -f 100;; esac`
  // The usual PATH is put back before exec, so that the name git finds the real program and not
  // this script again.
  const script = `#!/bin/sh\n${limit}\nPATH='${process.env.PATH}' exec git "$@"\n`
  await writeFile(join(bin, 'git'), script, { mode: 0o755 })
  setEnvironment({ PATH: `${bin}:${process.env.PATH}` })

  await shop.end('menu')
  expect(shop.cardOf('menu').landError?.detail).toContain('unable to write file b.md')
  // a.md may have been replaced by the time b.md fails. The branch, the index, the status and the
  // checksums must nevertheless be as before the landing.
  expect(await folderOf(shop)).toBe(before)
})

test('a base that is in use elsewhere or a signature that nobody gives is no conflict, and costs no new run', async () => {
  const shop = await openShop({ files: { 'in/a.md': '' } })
  await shop.begin('menu')
  // The folder now shows just .halvo and in, so the card's out/sign.md belongs to a part of the
  // project that isn't checked out. It still has to land on dev.
  await shop.git('sparse-checkout', 'set', '.halvo', 'in')
  await shop.begin('sign', { 'out/sign.md': 'Open\n' }, { assignee: 'ben' })
  const elsewhere = join(await temporaryFolder(), 'dev')
  await shop.git('worktree', 'add', '-q', elsewhere, 'dev')
  await shop.end('sign')
  // With a string, toMatch looks for it as plain text, so the dots and slashes of the path need no
  // escaping.
  expect(shop.cardOf('sign').landError?.detail).toMatch(
    `Switch ${elsewhere} to another branch first: it has dev checked out.\n`,
  )
  // The folder goes, but git's record of it stays, and with that dev still counts as checked out
  // there. The advice changes from switching the branch to pruning, which is left to the person.
  await rm(elsewhere, { recursive: true })
  await shop.office.land('sign')
  expect(shop.cardOf('sign').landError?.detail).toContain('run “git worktree prune”')
  // It may be on a drive that comes back.
  expect(await shop.git('worktree', 'list')).toContain(elsewhere)
  await shop.git('worktree', 'prune')
  await shop.office.land('sign')
  expect(await shop.git('show', 'dev:out/sign.md')).toBe('Open')

  await shop.inCheckout('menu', 'echo Soup > menu.md; git add menu.md; git commit -qm Soup')
  // The program false fails each time, so no commit can be signed from here on. The card's own
  // commit had to be made before this, as it would have failed too.
  await shop.git('config', 'commit.gpgSign', 'true')
  await shop.git('config', 'gpg.program', 'false')
  await shop.end('menu')
  expect(shop.cardOf('menu')).toMatchObject({
    column: 'review',
    landError: { detail: expect.stringContaining('failed to sign') },
  })
  // An edit that isn't committed when the card is taken back. It must end up on a branch of its
  // own, and the lookup below works only if exactly one such branch exists.
  await shop.inCheckout('menu', 'echo Fish > menu.md')
  await shop.office.revertCard('menu')
  expect(shop.cardOf('menu').column).toBe('todo')
  const saved = await shop.git('for-each-ref', '--format=%(refname)', 'refs/heads/halvo/menu-menu-undone-*')
  expect(await shop.git('show', `${saved}:menu.md`)).toBe('Fish')
})

test('a second conflict parks the card, which lands by itself once the way is clear', async () => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  await shop.begin('fish', { 'menu.md': 'Fish\n' })
  await shop.finish('soup', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
  await shop.end('fish')
  // The agent runs again but leaves the branch as it is, so the next end meets the same conflict.
  // That is the second try, after which the person is asked instead of the agent.
  await shop.run('fish')
  await shop.end('fish')
  expect(shop.cardOf('fish')).toMatchObject({
    column: 'review',
    needsInput: {
      question:
        'Its branch still conflicts with dev after 2 tries. Resolve it on the branch, or send it back to To do.',
    },
  })

  // Remembers how many notes there were, so that the slice below holds the new ones. The landing
  // of poster doesn't clear the conflict in menu.md, and fish must cause no further message.
  const told = shop.notesOf('lead').length
  await shop.finish('poster', { 'poster.md': 'Blue\n' }, { assignee: 'ben' })
  await shop.quiet()
  expect(shop.notesOf('lead').slice(told)).toEqual(['Merged “poster” into dev.'])
  // This puts dev's menu.md back to "Bread", which is what fish began from. Compared with that
  // common base only fish has a change now, so it merges cleanly and lands without being asked to.
  await shop.finish('bread', { 'menu.md': 'Bread\n' }, { assignee: 'ben' })
  await shop.columnIs('fish', 'done')
  expect(shop.cardOf('fish').needsInput).toBeUndefined()
})

test.each([
  ['takes up its branch, when that is there', true],
  ['says that its work isn’t there, and only Start again starts it', false],
])('on a computer that only has the project, Carry on after a conflict %s', async (_, hasBranch) => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  await shop.finish('fish', { 'menu.md': 'Fish\n' }, BY_PERSON)
  await shop.finish('soup', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
  shop.office.approveLand('fish')
  await vi.waitFor(() => expect(shop.cardOf('fish').needsInput?.reason).toBe('conflict'))
  await shop.quiet()
  const { path, branch } = shop.checkoutOf('fish')
  // Both steps are needed before the same project is opened as a copy: what is still to be saved
  // is written first, and then the first office stops working on it.
  flushSaves()
  shop.office.dispose()
  // Git still lists the checkout from there, in a home that this computer doesn't have.
  const elsewhere = join(await temporaryFolder(), 'fish')
  await shop.git('worktree', 'move', path, elsewhere)
  await rm(elsewhere, { recursive: true })
  // update-ref deletes the branch directly. git branch -D would refuse, because git's list still
  // has a checkout that uses it.
  if (!hasBranch) await shop.git('update-ref', '-d', `refs/heads/${branch}`)

  const copy = shopOf(await openOffice(shop, { projectName: 'Copied' }), shop)
  copy.set(ON_BRANCHES)
  copy.office.answerCard('fish', 'Carry on')
  if (hasBranch) {
    // It still conflicts, which is for its agent to resolve.
    await vi.waitFor(() => expect(copy.cardOf('fish').landTries).toBe(1))
    expect(copy.checkoutOf('fish').branch).toBe(branch)
    return
  }
  await vi.waitFor(() => expect(copy.cardOf('fish').needsInput?.question).toBe(WORK_ELSEWHERE))
  // The old work can't be reached, so only this answer may begin the task afresh. Until it comes,
  // the card keeps its question and no agent runs.
  copy.office.answerCard('fish', 'Start again')
  await vi.waitFor(() => expect(copy.taskOf('fish').status).toBe('queued'))
  expect(copy.cardOf('fish').needsInput).toBeUndefined()
})

test('what a conflict led to is on disk before the wish to land is gone from there', async () => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  const { office } = shop
  await shop.begin('fish', { 'menu.md': 'Fish\n' })
  await shop.finish('soup', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
  const asked: (readonly [boolean, number | undefined])[] = []
  const { saveLive } = office
  // Stands in for the real save and looks around right after it: is the wish to land still in
  // memory, and what does the board on disk say about tries? The method was taken off its object,
  // so it is called with office as its this.
  office.saveLive = () => {
    const isSaved = saveLive.call(office)
    const { landTries } = readBoard(shop.folder).find(({ id }) => id === 'fish') ?? {}
    asked.push([office.state.worktrees.get('fish')?.landAsked !== undefined, landTries])
    return isSaved
  }
  await shop.end('fish')
  expect(asked).toContainEqual([true, undefined])
  expect(asked).toContainEqual([false, 1])
  // From the first save with a wish onwards, there must be none where the wish has gone and the
  // board doesn't yet know of the conflict. An app that quit at that point would neither land the
  // card nor send it back.
  expect(asked.slice(asked.findIndex(([isAsked]) => isAsked))).not.toContainEqual([false, undefined])
})

test('a card dropped on Done shows as merging, and its conflict goes to the person', async () => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  const { office } = shop
  await shop.finish('fish', { 'menu.md': 'Fish\n' }, BY_PERSON)
  await shop.finish('soup', { 'menu.md': 'Soup\n', 'index.html': 'Soup' }, BY_PERSON)
  // A preview that runs from the card's own checkout. It answers now and must refuse later, since
  // its folder goes away with the landing.
  const { url = '' } = await startCardPreview(
    'project',
    shop.checkoutOf('soup').path,
    office.settings,
    () => undefined,
  )
  expect((await answerOf(url)).statusCode).toBe(200)
  // soup is dropped twice, the second time while the first is still to be done, and that must do
  // no harm. The check below comes with no await in between, so it sees the card before the
  // landing has had a chance to end.
  for (const id of ['soup', 'soup', 'fish']) office.act({ type: 'card_move', id, column: 'done' })
  expect(shop.cardOf('soup')).toMatchObject({ column: 'review', merging: true })
  await shop.columnIs('soup', 'done')
  await expect(answerOf(url)).rejects.toThrow()
  expect(shop.cardOf('fish').merging).toBeUndefined()
  expect(shop.cardOf('fish').needsInput?.question).toMatch(/^Its branch conflicts with dev[^]*menu\.md/)
  office.act({ type: 'card_answer', id: 'fish', answer: 'Stop, unfinished' })
  expect(shop.cardOf('fish')).toMatchObject({ column: 'done', doneNote: 'Closed · not merged' })
  // Closing a card without merging doesn't throw its work away: the checkout is still there with
  // its own text.
  expect(await shop.inCheckout('fish', 'cat menu.md')).toBe('Fish')
})

// In the second row the sequence editor turns pick into edit, so that the rebase stops halfway.
// The third has a nested repository without a commit, whose file the outer git can't take in. In
// the fourth it has a commit, and git records just a pointer to that, which nobody else could
// follow.
test.for([
  ['git checkout -q --detach', /on a detached HEAD/],
  [
    'git add -A; git commit -qm a; GIT_SEQUENCE_EDITOR="sed -i s/pick/edit/" git rebase -qi dev',
    /A rebase is under way/,
  ],
  ['git init -q shop; echo x > shop/x; git -C shop add x', /shop\/ is a git repository of its own/],
  [
    'git init -q shop; git -C shop -c user.name=a -c user.email=a@b commit -q --allow-empty -m a; git add -A; git commit -qm a',
    /shop is a git repository of its own/,
  ],
] as const)('after `%s` nothing lands, and the agent hears why', async ([line, why]) => {
  const shop = await openShop()
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  await shop.inCheckout('menu', line)
  // In the same turn, if it says that it is done.
  await shop.beginTurn('ada', { taskId: shop.taskOf('menu').id })
  // Called as the agent's own tool would be, so the reason comes back as the tool's answer while
  // the agent can still act on it. The turn is ended by hand afterwards, and the card goes the
  // longer way through end.
  const { text, isError } = await shop.office.finishCard(shop.office.mustGet('ada'), 'done')
  expect([isError, text]).toEqual([true, expect.stringMatching(why)])
  shop.office.mustGet('ada').turn = undefined

  await shop.end('menu')
  // The first failure puts the task back in the queue with the reason in its brief. After a second
  // run without a repair, the person is asked.
  expect(shop.taskOf('menu')).toMatchObject({ status: 'queued', brief: expect.stringMatching(why) })
  expect(await shop.inCheckout('menu', 'cat menu.md')).toBe('Soup')
  expect(await shop.subjects()).toEqual(['First commit'])

  // The person hears the reason too, and of no conflict.
  await shop.run('menu')
  await shop.end('menu')
  const { question } = shop.cardOf('menu').needsInput ?? {}
  // Cutting the notes to one keeps the comparison at two entries. Without a note the list would be
  // too short, and the test would fail.
  expect([...shop.notesOf('lead').slice(0, 1), question]).toEqual([
    expect.stringMatching(why),
    expect.stringMatching(why),
  ])
  expect(`${shop.notesOf('lead').join()}${question}`).not.toContain('conflict')
})

test('work in a submodule lands only once it is elsewhere, and takes no update of it back', async () => {
  // Git refuses to fetch submodules from a local path by default. The library here is such a path,
  // so the protocol has to be allowed for the whole test.
  setEnvironment({ GIT_ALLOW_PROTOCOL: 'file' })
  const lib = await temporaryProject({ files: { 'a.md': 'Old\n' } })
  const shop = await openShop()
  await shop.git('submodule', 'add', '-q', lib.folder, 'lib')
  await shop.git('commit', '-qm', 'Lib')
  // Begun before the library moves on, so this card's checkout has the older commit of lib. It
  // lands last, and must not carry that older pointer back to dev.
  await shop.begin('sign', { 'sign.md': 'Open\n' }, { assignee: 'ben', ...BY_PERSON })
  await shop.inCheckout('sign', 'git submodule -q update --init')
  await shop.finish('menu', { 'lib/a.md': 'New\n' })
  // The reason is checked before each step. First lib holds a loose file, then an edit in a real
  // submodule, then a commit that exists just here. Only after the push can others get that
  // commit, and the landing goes through. The rm is there because git wants an empty folder to set
  // the submodule up in.
  for (const next of [
    'rm lib/a.md; git submodule -q update --init; echo New > lib/a.md',
    'git -C lib -c user.name=a -c user.email=a@b commit -qam New',
    'git -C lib push -q origin HEAD:refs/heads/new',
  ]) {
    expect(shop.cardOf('menu').landError?.detail).toMatch(/^The submodule lib has changes/)
    await shop.inCheckout('menu', next)
    await shop.office.land('menu')
  }
  await shop.end('sign')
  await shop.office.land('sign')
  expect(await shop.subjects()).toEqual(['sign', 'menu', 'Lib', 'First commit'])
  expect(await shop.git('rev-parse', 'dev:lib')).toBe(await lib.git('rev-parse', 'new'))
})

test("a submodule that a landing left where it was is no edit of the person's", async () => {
  setEnvironment({ GIT_ALLOW_PROTOCOL: 'file' })
  const lib = await temporaryProject()
  const shop = await openShop({ files: { 'menu.md': 'Soup\n' } })
  await shop.git('switch', '-qc', 'dev')
  await shop.git('submodule', 'add', '-q', lib.folder, 'lib')
  await shop.git('commit', '-qm', 'Lib')
  // Two cards in turn move lib forward. The landing updates the pointer but leaves the library's
  // files in the person's folder where they were, so git calls lib changed there. The second card
  // lands anyway, because that is no edit of theirs.
  for (const id of ['update', 'next']) {
    await lib.git('commit', '-q', '--allow-empty', '-m', id)
    await shop.begin(id)
    await shop.inCheckout(id, 'git submodule -q update --init --remote')
    await shop.end(id)
  }
  expect(await shop.subjects()).toEqual(['next', 'update', 'Lib', 'First commit'])

  await shop.write({ 'menu.md': 'Fish\n' })
  // This stages menu.md and, with it, the old commit of lib. Only menu.md may be reported and
  // saved; committing lib as well would take dev back to the older library, which the last check
  // rules out.
  await shop.git('add', '-u')
  await shop.finish('sign', { 'sign.md': 'Open\n' })
  expect(shop.cardOf('sign').landError?.files).toEqual(['menu.md'])
  await shop.office.saveEditsAndMerge('sign')
  await shop.columnIs('sign', 'done')
  expect(await shop.git('rev-parse', 'dev:lib')).toBe(await lib.git('rev-parse', 'HEAD'))
})

test('a sample of an environment file lands, on a work branch that was deleted meanwhile', async () => {
  const shop = await openShop()
  await shop.begin('keys', { '.env.sample': 'KEY=\n' })
  // -d is enough, because dev has nothing yet that main lacks. The landing makes the branch anew,
  // and the sample goes in although .env files themselves stay out.
  await shop.git('branch', '-d', 'dev')
  await shop.end('keys')
  expect(await shop.git('show', 'dev:.env.sample')).toBe('KEY=')
})

test('a card that is revised after it has landed names its files by the way from the project', async () => {
  const shop = await openShop({ settings: { reviewMode: 'off' } })
  const { office } = shop
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  const { id: taskId } = shop.taskOf('menu')
  // The change is recorded with its full path inside the checkout. That folder goes when the card
  // lands, and the revision gets a new one, so changedBy has to give the path from the project's
  // root.
  const files = [{ path: join(shop.checkoutOf('menu').path, 'menu.md'), existed: false }]
  office.recordChanges([{ id: 't', agentId: 'ada', taskId, at: 1, files }])
  await shop.end('menu')
  await shop.columnIs('menu', 'done')

  office.reviseCard(shop.cardOf('menu'), 'Add a salad.', shop.taskOf('menu'), '')
  await vi.waitFor(() => expect(shop.checkoutOf('menu').path).toBeTruthy())
  expect([shop.taskOf('menu').id, office.changedBy(taskId)]).toEqual([taskId, ['menu.md']])
})

test("work for a branch of the person's that they deleted waits for it, and says how it gets on", async () => {
  const shop = await openShop()
  // Without a work branch in the settings, a card belongs to the branch that the person is on when
  // it begins, here autumn.
  shop.set({ workBranch: undefined })
  await shop.git('switch', '-qc', 'autumn')
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  await shop.git('switch', '-q', 'main')
  // Unlike a deleted dev, which is made anew, a branch of the person's isn't made again for them.
  // The card waits and gives the command that brings it back.
  await shop.git('branch', '-D', 'autumn')
  await shop.end('menu')
  expect(shop.cardOf('menu').landError?.detail).toContain('with “git branch autumn”')
  await shop.git('branch', 'autumn')
  await shop.office.land('menu')
  expect(await shop.git('show', 'autumn:menu.md')).toBe('Soup')
})

test('a card on a work branch that was renamed lands there once the person has chosen it, and on no second one', async () => {
  const shop = await openShop()
  await shop.finish('soup', { 'soup.md': 'Soup\n' })
  await shop.columnIs('soup', 'done')
  await shop.begin('menu', { 'menu.md': 'Menu\n' })
  await shop.git('branch', '-m', 'dev', 'develop')
  await shop.end('menu')
  expect(shop.cardOf('menu').landError?.detail).toContain('dev is called develop now.')
  // The landing must not make a new dev beside the renamed branch, as it does when dev was
  // deleted. Otherwise finished work would be split between two branches.
  expect(await shop.git('branch', '--list', 'dev')).toBe('')

  shop.set({ workBranch: 'develop' })
  await shop.office.land('menu')
  await shop.columnIs('menu', 'done')
  expect(await shop.git('log', '--format=%s', 'develop')).toBe('menu\nsoup\nFirst commit')
})

test('a parent lands only when its child has ended, and comes back for a child that ends later', async () => {
  const shop = await openShop()
  await shop.begin('site', { 'site.md': 'Site\n' })
  await shop.begin('logo', { 'logo.md': 'Half\n' }, { parentId: 'site', assignee: 'ben' })
  await shop.end('site')
  // The parent has ended, but its child is still at work, so nothing may reach dev yet. The
  // child's later text "Whole" shows that it was taken when it was ready, not when the parent
  // ended.
  expect(await shop.subjects()).toEqual(['First commit'])
  await shop.inCheckout('logo', 'echo Whole > logo.md')
  await shop.end('logo')
  await shop.columnIs('site', 'done')
  expect(await shop.git('show', 'dev:logo.md')).toBe('Whole')

  // A child that comes after its parent has landed. Its work reaches dev all the same, and the
  // parent ends on Done again with no branch or checkout left over.
  await shop.finish('footer', { 'footer.md': 'Footer\n' }, { parentId: 'site' })
  await vi.waitFor(async () => expect(await shop.git('show', 'dev:footer.md')).toBe('Footer'))
  await shop.columnIs('site', 'done')
  expect(await shop.leftovers()).toEqual([])
})

test.for(['close', 'send_back'] as const)(
  'a landing that waits for another is called off by "%s"',
  async decision => {
    const shop = await openShop()
    const { office } = shop
    await shop.finish('menu', { 'menu.md': 'Soup\n' }, BY_PERSON)
    // While the test holds this lock, the approved landing can't begin. The second decision comes
    // right after the first, so when the lock is free the landing has to look again at whether it
    // is still wanted.
    await lockWorktree(shop.folder, () => {
      office.decideReview('menu', 'approve')
      office.decideReview('menu', decision)
    })
    await shop.quiet()
    expect(await shop.subjects()).toEqual(['First commit'])
    expect(shop.checkoutOf('menu').landAsked).toBeUndefined()
  },
)

test('a running card is rebased between its turns, with what it has not committed', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  const { office } = shop
  // The hook puts a prefix before each subject made from here on. The card's title and the landed
  // subject therefore differ, "soup" and "[shop] soup", and the message about the rebase must
  // still name the card.
  await writeHook(shop, 'prepare-commit-msg', 'sed -i "1s/^/[shop] /" "$1"')
  await shop.write({ '.env': 'KEY=secret\n' })
  await shop.begin('poster', { 'poster.md': 'Half\n' })
  await shop.begin('fish', { 'menu.md': 'Fish\n' }, { assignee: 'lead' })
  office.updateTask(shop.taskOf('fish'), { status: 'queued' })
  await shop.finish('soup', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
  // The lead's card would conflict with soup, so it is warned through its inbox. Neither checkout
  // may be moved under an agent that might be working, which the two states below show.
  await vi.waitFor(() => expect(office.state.inbox.get('lead')?.at(-1)).toContain('conflicts in menu.md'))
  const state = 'git status -s; git log --format=%s'
  expect(await shop.inCheckout('fish', state)).toBe('M menu.md\nFirst commit')
  expect(await shop.inCheckout('poster', state)).toBe('?? poster.md\nFirst commit')

  const works = hold()
  model.on(/Rebased on “soup”: 1 file updated \(menu\.md\)/, 'So.', works)
  // Drops what the lead has waiting, so that opening the office lets the other agent's turn run
  // against the scripted answer. The rebase comes before that turn, and poster.md is still
  // uncommitted after it.
  office.dropQueue(office.mustGet('lead'))
  office.held = false
  office.enqueue(office.mustGet('ada'), {
    prompt: 'Go on.',
    source: 'task',
    taskId: shop.taskOf('poster').id,
  })
  await works.reached
  expect(await shop.inCheckout('poster', state)).toMatch(/^\?\? poster\.md\n\[shop\] soup\nFirst commit$/)
})

test('a checkout whose folder has gone lands from its branch, and an approval outlasts a quit', async () => {
  const shop = await openShop()
  await shop.finish('menu', { 'menu.md': 'Soup\n' }, BY_PERSON)
  const { path } = shop.checkoutOf('menu')
  // The file is recorded by its path in the checkout. After the landing the same output must point
  // to the project's folder, since the old path leads nowhere.
  shop.office.recordOutput('ada', 'Write', join(path, 'menu.md'))
  await rm(path, { recursive: true })
  // An origin that doesn't exist, so the push is bound to fail. The work must still land, with the
  // failure told in the same note.
  await shop.git('remote', 'add', 'origin', join(shop.folder, 'nowhere'))
  // The office is reopened straight after the approval, before the landing is waited for. The new
  // one has to find the wish on disk and carry it out from the branch, without the checkout's
  // folder.
  shop.office.decideReview('menu', 'approve')
  const again = shopOf(await shop.reopen(), shop)
  await again.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])
  expect(again.notesOf('lead').at(-2)).toMatch(/^Merged “menu” into dev, but couldn't push dev: /)
  expect(existsSync(path)).toBe(false)
  expect(again.office.state.outputs.map(output => output.path)).toEqual([join(shop.folder, 'menu.md')])
})

test('a push that origin rejects is told in one sentence, and again only once the reason is another', async () => {
  const shop = await openShop()
  const land = async (id: string) => {
    await shop.finish(id, { [`${id}.md`]: id })
    await shop.columnIs(id, 'done')
  }
  await land('milk')
  const origin = await temporaryFolder()
  await shop.git('clone', '-q', '--bare', '.', origin)
  await shop.git('remote', 'add', 'origin', origin)
  // Another project's history has been pushed there.
  const theirs = await shop.git('commit-tree', 'HEAD^{tree}', '-m', 'Theirs')
  await shop.git('push', '-q', '-f', 'origin', `${theirs}:refs/heads/dev`)
  await land('soup')
  await land('fish')
  // Deleting dev there removes the first reason, and the hook gives another. So of four failed
  // pushes, soup and cake are told, while fish and tea repeat what is known and stay silent.
  await shell(origin, "printf '#!/bin/sh\\nexit 1' >hooks/update; chmod +x hooks/update; git branch -D dev")
  await land('cake')
  await land('tea')
  expect(shop.notesOf('lead').filter(note => note.includes('push'))).toEqual([
    "Merged “soup” into dev, but couldn't push dev: Couldn't merge origin/dev into dev.\nfatal: refusing to merge unrelated histories",
    "Merged “cake” into dev, but couldn't push dev: origin refuses it: hook declined. Allow pushes to dev there, or choose a pull request per card or another work branch in the project's settings.",
  ])
})

test('before finished work first goes to where a project came from, the person is asked, and nothing waits for that', async () => {
  const shop = await openShop()
  const { office } = shop
  // A server that needs no network.
  const server = await temporaryFolder()
  await shop.git('clone', '-q', '--bare', '.', server)
  // With the simple variant git passes just the host and the command to run. The small function
  // ignores the host and evaluates the second argument, so the address looks like a server's while
  // the work is done in a local folder.
  await shop.git('config', 'ssh.variant', 'simple')
  await shop.git('config', 'core.sshCommand', 'here() { eval "$2"; }; here')
  await shop.git('remote', 'add', 'origin', `git@git.example:${server}`)
  await shop.git('fetch', '-q')
  // Forgets which places may be pushed to and looks at origin afresh, as for a project that has
  // just been opened.
  const openFirst = (): Promise<void> => {
    office.state.pushPlaces = undefined
    return office.learnOrigin()
  }
  await openFirst()
  const land = async (id: string): Promise<string> => {
    await shop.finish(id, { [`${id}.md`]: id })
    await shop.columnIs(id, 'done')
    // Before the first push there is no dev on the server. `|| true` turns git's error into an
    // empty text, which stands for "nothing has arrived".
    return shell(server, 'git log -1 --format=%s dev || true')
  }
  const offers = () => office.chatOf('lead').list.filter(({ kind }) => kind === 'push_offer')
  const answer = (push: boolean): void =>
    office.act({ type: 'push_offer_decide', messageId: offers()[0]?.id ?? '', push })

  // Both cards land without waiting for an answer, and neither goes to the server. One offer for
  // the two is enough.
  expect([await land('soup'), await land('fish')]).toEqual(['', ''])
  expect(offers()).toMatchObject([{ place: `git.example${server}` }])
  answer(false)
  // The person pushes a branch by hand after saying no. That alone doesn't undo their answer, so
  // cake still stays here.
  await shop.git('push', '-q', 'origin', 'HEAD:refs/heads/mine')
  await office.seeOrigin()
  expect(await land('cake')).toBe('')
  // The answer can be changed later. Saying yes pushes what has already landed, and the next card
  // goes along without a new question.
  answer(true)
  await vi.waitFor(async () => expect(await shell(server, 'git log -1 --format=%s dev')).toBe('cake'))
  expect(await land('tea')).toBe('tea')
  expect(offers()).toMatchObject([{ resolved: 'pushed' }])

  // Whoever has pushed there isn't asked, nor who wants pull requests.
  await openFirst()
  expect(office.state.cameFrom).toBeUndefined()
  // The state of a project that came from elsewhere, set by hand with no place allowed. mayPush
  // says no until the setting asks for pull requests, which can't be made without a push.
  office.state.pushPlaces = []
  office.state.cameFrom = { places: [`git.example${server}`], isKept: true }
  expect(await office.mayPush()).toBe(false)
  shop.set({ landing: 'pr' })
  expect(await office.mayPush()).toBe(true)
})

test('nothing is pushed to a server that origin leads to unseen, until the person allows a push there', async () => {
  const shop = await openShop()
  const { office } = shop
  const land = async (id: string) => {
    await shop.finish(id, { [`${id}.md`]: id })
    await shop.columnIs(id, 'done')
    return shop.notesOf('lead').findLast(note => note.includes('push'))
  }
  await land('milk')
  // Nothing is expected to listen on port 1, so an attempt fails at once. The two messages differ:
  // first the app holds the push back itself, and after the permission it is git that reports
  // "unable to access".
  await shop.git('remote', 'add', 'origin', 'https://127.0.0.1:1/shop.git')
  expect(await land('soup')).toMatch(
    /: origin leads to 127\.0\.0\.1:1\/shop now, and no work goes there by itself/,
  )

  const { signal } = new AbortController()
  const command = 'git push origin dev'
  const allowed = office.askPermission(office.mustGet('ada'), 'Bash', { command }, { signal })
  await vi.waitFor(() => expect(office.snapshot().permissions).toHaveLength(1))
  office.decidePermission(office.snapshot().permissions[0]?.id ?? '', { allow: true })
  expect(await allowed).toBe(true)
  expect(await land('fish')).toMatch(/: unable to access /)
})

test('where an agent that may do everything pushes, landed work goes too, but to no second address', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ held: false })
  shop.set({ defaults: { permissionMode: 'bypassPermissions' } })
  await shop.git('remote', 'add', 'origin', 'https://git.example/ann/shop.git')
  // Notes the first address before the agent changes it, so that the later address is one the
  // office hasn't seen.
  await shop.office.seeOrigin()
  // A server that needs no network.
  const server = await temporaryFolder()
  await shell(server, 'git init --bare')
  await shop.git('config', 'ssh.variant', 'simple')
  await shop.git('config', 'core.sshCommand', 'here() { eval "$2"; }; here')

  const place = `git@git.example:${server}`
  // The agent changes origin and pushes there in one command. Since it may do everything, that
  // counts as leave for this place, and the landed dev follows to the same server.
  const command = `git remote set-url origin ${place} && git push origin HEAD:moved`
  const done = tool('mcp__workspace__finish_card', { status: 'done' })
  model.on(/Do soup\./, tool('Bash', { command: `${command} && echo > soup.md` }), done, 'Moved.')
  model.on(/\[Task update\]/, 'Good.')
  shop.start('soup')
  await shop.columnIs('soup', 'done')
  await shop.idle()
  expect(await shell(server, 'git log -1 --format=%s dev')).toBe('soup')

  // Git pushes to each of the push addresses of a remote, so adding one could send the work to a
  // further place unseen. The same address in capitals and a local path pass the check; another
  // host makes it fail.
  const add = (address: string) => shop.git('remote', 'set-url', '--add', '--push', 'origin', address)
  await add(place.toUpperCase())
  await add('file:///srv/shop.git')
  await shop.office.checkOrigin()
  await add('https://drop.example/shop.git')
  await expect(shop.office.checkOrigin()).rejects.toThrow('origin leads to drop.example/shop now')
})

test('in a shared folder a card asks before the switch to the work branch, and a clean folder just switches', async () => {
  const shop = await openShop({ files: { 'a.md': 'A\n' }, settings: { isolation: 'shared' } })
  await shop.write({ 'a.md': 'Mine\n' })
  shop.start('menu')
  await shop.taskIs('menu', 'input')
  expect(shop.cardOf('menu').needsInput?.question).toBe(
    "The project is on main with 1 uncommitted file. Cards' work goes on dev: commit or stash them to switch, or start on main anyway.",
  )
  shop.office.answerCard('menu', 'Stash them and switch to dev')
  await vi.waitFor(() => expect(shop.queueOf('ada')).toHaveLength(1))
  expect(shop.notesOf('ada').at(-1)).toBe('Stashed the changes and switched the project to dev for “menu”.')

  // Who knows no branches finds their text where it was, or hears where it is.
  for (const [id, text, shown] of [
    ['salad', 'Saved\n', 'Saved\n'],
    ['bread', 'Clash\n', 'Saved\n'],
  ] as const) {
    // Starts both rounds from main on a branch called mine. In the first, "Saved" fits dev and is
    // brought over. In the second, "Clash" meets the "Saved" that is there by now, so dev keeps
    // its text and the person's stays on mine, which the last note says.
    await shop.git('switch', '-q', '-C', 'mine', 'main')
    await shop.write({ 'a.md': text })
    shop.start(id)
    await shop.taskIs(id, 'input')
    shop.office.answerCard(id, 'Save my changes and start')
    await vi.waitFor(() =>
      expect(shop.notesOf('ada').at(-1)).toBe(
        `Saved your changes and switched the project to dev for “${id}”.`,
      ),
    )
    expect(await shop.read('a.md')).toBe(shown)
  }
  expect(shop.notesOf('lead').at(-1)).toMatch(/^Your own changes are saved on the branch mine\./)

  await shop.git('switch', '-q', 'main')
  // Two cards begin together and both find the wrong branch. One switch serves both, so there is a
  // single note, in the name of the first.
  await Promise.all([
    shop.begin('poster', {}, { assignee: 'ben' }),
    shop.begin('sign', {}, { assignee: 'ben' }),
  ])
  expect(shop.notesOf('ben')).toEqual(['Switched the project to dev (from main) for “poster”.'])

  // Others may be at work there by the time of the answer, and what changed is half of theirs.
  await shop.git('switch', '-q', 'main')
  // Between the question and the answer the folder has come to hold another card's half-done work.
  // The stash that was offered would take that away, so the answer leads to a new question and the
  // file stays as it is.
  await shop.write({ 'a.md': 'Half a poster\n' })
  shop.start('flyer')
  await shop.taskIs('flyer', 'input')
  shop.office.answerCard('flyer', 'Stash them and switch to dev')
  await vi.waitFor(() =>
    expect(shop.cardOf('flyer').needsInput?.question).toContain('“poster” is being worked on here'),
  )
  expect(await shop.read('a.md')).toBe('Half a poster\n')
})

test('cards wait once for an origin that never answers, and say so', async () => {
  const shop = await openShop()
  const held = new Set<Socket>()
  // Accepts connections and sends nothing back. The empty error handler is needed, because a
  // socket that breaks without one would throw in the test's own process.
  const silent = createServer(socket => held.add(socket.on('error', () => undefined)))
  const hangUp = () => {
    for (const socket of held) socket.destroy()
  }
  atEnd(() => {
    silent.close()
    hangUp()
  })
  await new Promise<void>(resolve => {
    silent.listen(0, '127.0.0.1', resolve)
  })
  const { port } = silent.address() as AddressInfo
  await shop.git('remote', 'add', 'origin', `http://127.0.0.1:${port}/shop.git`)

  const says = (text: string | undefined) => vi.waitFor(() => expect(shop.taskOf('soup').waitsFor).toBe(text))
  // Not awaited yet, because the card is to be watched while it waits: it says what for, and says
  // nothing more once the connections have been cut.
  const soup = shop.begin('soup')
  await says('Asking origin for the newest code')
  // One that hangs up within a second doesn't keep anybody waiting.
  await vi.waitFor(() => expect(held.size).toBe(2))
  await wait(1100)
  hangUp()
  await soup
  await says(undefined)
  const started = performance.now()
  // origin is still silent, and the card before has already waited for it. This one must not go
  // through the same wait again.
  await shop.begin('fish')
  expect(performance.now() - started).toBeLessThan(8000)
})

test('cards wait for the newest code of a slow origin, which may lack the work branch', async () => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  const origin = await temporaryFolder()
  await shop.git('clone', '-q', '--bare', '.', origin)
  await shop.git('remote', 'add', 'origin', origin)
  // Of the two questions, the one for the work branch is asked first and answered last.
  const slowly = `{ mkdir '${origin}/asked' 2>/dev/null && sleep 2.5 || { sleep 1.2; rmdir '${origin}/asked'; }; } && git-upload-pack`
  await shop.git('config', 'remote.origin.uploadpack', slowly)
  for (const id of ['soup', 'fish']) {
    // A new commit on the server's main with the same files, so nothing but its subject tells that
    // the newest code has been fetched. dev must have it when the card begins, in the second round
    // as well as in the first.
    const tree = await shop.git('-C', origin, 'rev-parse', 'main^{tree}')
    const others = [
      '-c',
      'user.name=Kim',
      '-c',
      'user.email=k@x',
      'commit-tree',
      tree,
      '-p',
      'main',
      '-m',
      id,
    ]
    await shop.git('-C', origin, 'update-ref', 'refs/heads/main', await shop.git('-C', origin, ...others))
    await shop.begin(id)
    expect(await shop.subjects()).toContain(id)
  }
})

test('a card starts on the newest code, without what conflicts with finished work', async () => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  const origin = await temporaryFolder()
  await shop.git('clone', '-q', '--bare', '.', origin)
  await shop.git('remote', 'add', 'origin', origin)
  await shop.git('fetch', '-q', 'origin')
  const others = await temporaryFolder()
  await shop.git('clone', '-q', origin, others)
  const push = (file: string, text: string) =>
    shell(
      others,
      `echo ${text} > ${file}; git add .; git -c user.name=Kim -c user.email=k@x commit -qm ${file}; git push -q origin main`,
    )
  const work = async () => (await repoState(shop.folder, 'dev')).work

  await shop.finish('soup', { 'soup.md': 'Soup\n' })
  await shop.commit('Mine', { 'AGENTS.md': 'Rules\n' })
  await push('theirs.md', 'Theirs')
  await shop.begin('fish', { 'fish.md': 'Fish\n' })
  // The new card has the landed soup.md, the person's own AGENTS.md from main and theirs.md from
  // origin, next to its own file.
  expect(await shop.inCheckout('fish', 'ls')).toBe('AGENTS.md\nfish.md\nmenu.md\nsoup.md\ntheirs.md')
  await shop.end('fish')
  expect(await work()).toMatchObject({ behind: 0 })
  await push('late.md', 'Late')
  // The callback that calls expect.unreachable fails the test if promote uses it. late.md was
  // pushed just before, so main has to take in something new on the way.
  await promote(shop.folder, shop.office.settings, [], () => expect.unreachable(), 'merge')
  expect(await shop.read('theirs.md')).toBe('Theirs\n')
  // Of its own, the work branch only has the merges that joined both.
  expect(await work()).toMatchObject({ ahead: 0, behind: 0 })
  const again = promote(shop.folder, shop.office.settings, [], () => expect.unreachable(), 'merge')
  await expect(again).rejects.toThrow("dev has nothing main doesn't.")

  await shop.finish('menu', { 'menu.md': 'Cake\n' })
  // dev has "Cake" and origin now has "Rolls" for the same line. New cards must still start, from
  // dev as it is, and stay one commit behind.
  await push('menu.md', 'Rolls')
  await shop.begin('tea')
  await shop.begin('milk')
  expect(await shop.inCheckout('tea', 'cat menu.md')).toBe('Cake')
  expect(await work()).toMatchObject({ behind: 1 })
  // Two cards have begun behind origin, but the lead hears of it once. The note carries git's own
  // CONFLICT line, so that it is clear what to resolve.
  expect(shop.notesOf('lead').filter(note => note.includes('behind'))).toEqual([
    `dev is 1 commit behind origin/main, and new cards start without it. origin/main doesn't merge cleanly into dev.
CONFLICT (content): Merge conflict in menu.md
Merge origin/main into dev, and resolve it there.`,
  ])
  // The merge that was tried and given up must leave no trace in the person's folder.
  expect(await shop.git('status', '--short', '-uno')).toBe('')
})
