/*
 * Puts an open office next to git commands on the same temporary project, and checks that the
 * cards, notes, agents, settings and changelog under `.halvo` outlast what those commands do to
 * the folder. A test usually saves something through the office or writes it straight to disk,
 * lets git or a file operation take it away, and then looks at the office, the folder and the
 * lead's chat. The office works on the folder in the background, so tests poll with `vi.waitFor`
 * for what has to come, and pause 800 ms before they claim that something has not happened.
 * Restarts go through `reopen`, which shows what was stored and not merely held in memory.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import { removeAgent } from '../../../src/main/agents/newAgents'
import { checkoutBranch } from '../../../src/main/git/branches'
import { gitCommit } from '../../../src/main/git/changes'
import { mergeIntoBase } from '../../../src/main/git/mergeIntoBase'
import { gitSync } from '../../../src/main/git/remote'
import { leaveToGit } from '../../../src/main/files/listFile'
import { writeAreaNote } from '../../../src/main/files/project/areaNotes'
import { seedNewProject } from '../../../src/main/files/project/projectSettings'
import { flushSaves, liveFile } from '../../../src/main/files/store'
import type { LiveState } from '../../../src/main/office/state/projectState'
import { card } from '../../kit/card'
import { atEnd } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'

const BOARD = '.halvo/board.json'
const NOTE = '.halvo/notes/menu.md'

test.each([
  ['passes by', false],
  ['tracks', true],
])(
  'while cards change all the time, a person works in a repository that %s the lists',
  async (_, isTracked) => {
    const cards = ['busy', 'a', 'b', 'c'].map(id => card(id))
    // A tracked board is among the files of the first commit, and so reaches the origin and every
    // clone of it.
    const project = await temporaryProject({
      files: {
        'menu.txt': 'Soup\n',
        'prices.txt': '4\n',
        ...(isTracked && { [BOARD]: JSON.stringify({ cards }) }),
      },
    })
    const { folder, git, read, write } = project
    const [origin, theirs] = [await temporaryFolder(), await temporaryFolder()]
    await git('clone', '--quiet', '--bare', '.', origin)
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    await git('branch', '--set-upstream-to', 'origin/main')
    // Without tracking, the board comes only after the clone and is never added, so git sees it as
    // a file of nobody's.
    if (!isTracked) await write({ [BOARD]: JSON.stringify({ cards }) })

    const opened = await openOffice(project)
    const { office } = opened
    let edits = 0
    // About thirty saves a second, so that the git commands below meet a board in motion. The
    // count goes into the title, and the last title tells at the end whether the last save got
    // through.
    const agents = setInterval(() => office.saveCard({ id: 'busy', title: `Edit ${(edits += 1)}` }), 33)
    atEnd(() => clearInterval(agents))
    // Polls because the note may be written back some time after git took it. A read that fails
    // while the file is missing only leads to another try.
    const noteHas = (text: string): Promise<void> =>
      vi.waitFor(async () => expect(await read(NOTE)).toContain(text))
    /** Longer than a folder has to be quiet. */
    const seen = (): Promise<void> => pause(800)

    // What was never committed outlasts a clean, and goes into the first commit without the app's temporary files.
    await write({ '.halvo/agents/kim.md': '---\nname: Kim\nrole: Cook\n---\nCook.\n' })
    office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
    await vi.waitFor(() => expect(office.agents.has('kim')).toBe(true))
    // The clean may come only after the office has had time to take in both files; what it never
    // saw it couldn't put back.
    await seen()
    // These flags remove untracked files and folders but spare the ignored ones.
    await git('clean', '-fdq')
    await noteHas('Soup.')
    await write({ 'menu.txt': 'Leek soup\n' })
    await gitCommit(folder, 'Leek soup')
    const committed = (await git('ls-files', '.halvo')).split('\n')
    expect(committed).toEqual(expect.arrayContaining(['.halvo/agents/kim.md', NOTE]))
    // The pattern catches the board, the claims and temporary files alike. The one match allowed
    // is a board that git already had, so committing from the app must not start to track it.
    expect(committed.filter(path => /board|claims|tmp/.test(path))).toEqual(isTracked ? [BOARD] : [])

    // A stash comes back whole, and what a restore takes of the team's work stays.
    office.saveNote({ id: 'menu', body: 'Soup. Bread.' })
    office.saveCard({ id: 'new', title: 'New' })
    await write({ 'menu.txt': 'Onion soup\n' })
    await seen()
    await git('stash')
    // The stash sets the note back to its committed text. The pause lets the office react to that,
    // so the pop has to cope with whatever was written meanwhile.
    await seen()
    await git('stash', 'pop')
    expect(await read('menu.txt')).toBe('Onion soup\n')
    await noteHas('Bread.')
    await seen()
    // On disk the note falls back to "Soup.", as "Bread." was never committed. The second word can
    // come back only from what the office itself has kept.
    await git('restore', '.')
    await noteHas('Bread.')

    // Others push, also to the board.
    await git('push', '--quiet')
    await git('clone', '--quiet', origin, theirs)
    await writeFile(join(theirs, 'prices.txt'), '5\n')
    if (isTracked) {
      // Reads the board from the commit and not from the folder, where the timer keeps changing
      // it.
      const board: { cards: object[] } = JSON.parse(await git('show', `HEAD:${BOARD}`))
      board.cards.push(card('theirs', { updatedAt: Date.now() }))
      await writeFile(join(theirs, BOARD), JSON.stringify(board))
    }
    // The author is passed along for this one commit, so it doesn't depend on the machine's git
    // settings. `-a` takes in the changed files without an add.
    await git(
      '-C',
      theirs,
      '-c',
      'user.name=Kim',
      '-c',
      'user.email=kim@example.com',
      'commit',
      '-qam',
      'Prices',
    )
    await git('-C', theirs, 'push', '--quiet')
    await gitSync(folder)
    expect(await read('prices.txt')).toBe('5\n')

    // Begins one commit behind main, so that main and dev each have a commit the other lacks, and
    // the promotion has to join two lines instead of just moving main forward.
    await git('branch', 'dev', 'HEAD~1')
    await checkoutBranch(folder, 'dev', 'commit')
    await write({ 'bread.txt': 'Rye\n' })
    await gitCommit(folder, 'Bread')
    const commit = await git('rev-parse', 'HEAD')
    await mergeIntoBase(folder, { work: 'dev', commit, base: 'main', message: 'Promote' })
    await checkoutBranch(folder, 'main', 'commit')
    expect(await read('bread.txt')).toBe('Rye\n')

    // Stops the edits before the last pause, so that the final one can be saved and `edits` no
    // longer moves while it is compared.
    clearInterval(agents)
    await seen()
    const again = (await opened.reopen()).office
    // Sorted, because only the content counts here. With 300 edits, for example, the busy card
    // must read "busy: Edit 300"; a lower number would mean that git brought back an older board.
    expect(again.board.list.map(({ id, title }) => `${id}: ${title}`).toSorted()).toEqual([
      'a: a',
      'b: b',
      `busy: Edit ${edits}`,
      'c: c',
      'new: New',
      ...(isTracked ? ['theirs: theirs'] : []),
    ])
    expect(again.notes).toMatchObject([{ body: 'Soup. Bread.\n' }])
    expect(again.agents.has('kim')).toBe(true)
  },
)

// `-x` also deletes what git ignores, so the second run takes away files that the first one
// spares.
test.each(['-fdq', '-xfdq'])(
  'what was never committed of notes, settings and the changelog outlasts a “git clean %s” between two starts',
  async flags => {
    const project = await temporaryProject({
      files: { '.halvo/agents/kim.md': '---\nname: Kim\norchestrator: true\n---\n' },
    })
    const { git, read, write } = project
    const opened = await openOffice(project)
    for (const id of ['menu', 'old']) opened.office.saveNote({ id, title: id, body: 'Soup. Crème brûlée.' })
    opened.office.logEntry({ kind: 'note', agentId: 'kim', summary: 'Salted twice.' })
    // Written straight to disk, past the office, which therefore has to notice Ben before it quits
    // in order to know him at the next start.
    await write({ '.halvo/agents/ben.md': '---\nname: Ben\n---\n' })
    await vi.waitFor(() => expect(opened.office.agents.has('ben')).toBe(true))
    // Deleted before the quit, so the restart must tell this note from the one that the clean
    // took: only "menu" may come back.
    opened.office.deleteNote('old')
    opened.office.setSettings({ ...opened.office.settings, workBranch: 'dev' })
    // The office is closed while the files vanish, so nothing can react at that moment and the
    // next start has to find out by itself.
    opened.office.quit()
    await git('clean', flags)

    const again = await opened.reopen()
    await vi.waitFor(() => expect(again.office.notes).toMatchObject([{ id: 'menu', title: 'menu' }]))
    expect(await read(NOTE)).toContain('Crème brûlée.')
    await vi.waitFor(() => expect([...again.office.agents.keys()]).toContain('ben'))
    expect(again.office.settings.workBranch).toBe('dev')
    expect(again.office.changelog).toMatchObject([{ summary: 'Salted twice.' }])
    // Arrays have to match in length too, so this is exactly one message, although the clean took
    // several files.
    expect(again.office.chatOf(again.office.leadId).list).toMatchObject([
      { text: expect.stringContaining('git has it nowhere else') },
    ])

    // What the person deletes from now on stays deleted, also when the app is killed.
    again.office.deleteNote('menu')
    again.office.logEntry({ kind: 'note', agentId: 'kim', summary: 'Not again.' })
    // No quit comes before this one, unlike above, so the deletion and the new entry can't count
    // on being stored by it.
    const { office } = await again.reopen()
    // A note that is wrongly brought back would turn up late, and an immediate check would miss
    // it.
    await pause(800)
    expect(office.notes).toEqual([])
    expect(office.changelog).toMatchObject([{ summary: 'Salted twice.' }, { summary: 'Not again.' }])
  },
)

test('however often the folder is looked at while a note is written back, the person hears of it once', async () => {
  const project = await temporaryProject({
    files: { '.halvo/agents/kim.md': '---\nname: Kim\norchestrator: true\n---\n' },
  })
  const { folder, git, read } = project
  const opened = await openOffice(project)
  opened.office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
  await pause(800)
  opened.office.quit()
  await git('clean', '-fdq')

  const { office } = await opened.reopen()
  // Reports changed notes by hand, so that the test decides when the office looks and how often.
  const look = (): void => office.readChangedFiles(new Set(['notes']))
  // `times` counts all messages since the project began, as the chat keeps the earlier ones: 1
  // after the first clean, 2 after the second. The pause comes after the note is back, to catch a
  // message too many.
  const isBackOnce = async (times: number): Promise<void> => {
    await vi.waitFor(async () => expect(await read(NOTE)).toContain('Soup.'))
    await pause(800)
    const isTold = { text: expect.stringContaining('git has it nowhere else') }
    expect(office.chatOf(office.leadId).list).toMatchObject(Array.from({ length: times }, () => isTold))
  }
  // The opening has begun its own look.
  office.soon(look)
  await isBackOnce(1)

  // It can't be written at first.
  await git('clean', '-fdq')
  // A folder with the name of the note's temporary file blocks the writing. It is made with its
  // parents, because the clean also removed the notes folder, which had nothing tracked in it.
  const inTheWay = join(folder, `${NOTE}.tmp`)
  await mkdir(inTheWay, { recursive: true })
  // Eight looks, 100 ms apart, all find the note missing and can't restore it. They still have to
  // add up to a single message.
  for (let looks = 0; looks < 8; looks += 1) {
    look()
    await pause(100)
  }
  await rm(inTheWay, { recursive: true })
  await isBackOnce(2)
})

test('a note that git took comes back also when the app quits before git has said so, however often', async () => {
  const project = await temporaryProject({
    files: { '.halvo/agents/kim.md': '---\nname: Kim\norchestrator: true\n---\n' },
  })
  const opened = await openOffice(project)
  opened.office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
  await pause(800)
  await project.git('clean', '-fdq')
  // The look and the quit follow each other without an await, so no answer from git can come in
  // between.
  opened.office.readChangedFiles(new Set(['notes']))
  opened.office.quit()

  const { office, reopen } = await opened.reopen()
  // Polls every millisecond, because the path is on this list only until the note is back, and the
  // usual interval could step over that moment. The second quit then comes right in the middle of
  // the work.
  await vi.waitFor(() => expect(office.lostTexts).toMatchObject([{ path: NOTE }]), { interval: 1 })
  office.quit()
  await reopen()
  await vi.waitFor(async () => expect(await project.read(NOTE)).toContain('Soup.'))
})

test('who goes back to an older version finds deleted what they deleted there, also after the next update', async () => {
  const project = await temporaryProject({
    files: { '.halvo/agents/kim.md': '---\nname: Kim\norchestrator: true\n---\n' },
  })
  const opened = await openOffice(project)
  opened.office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
  // Asks for the copy on each try, until the text is really in the file that holds it.
  await vi.waitFor(async () => {
    opened.office.keepTexts()
    expect(await readFile(opened.office.textsCopy(), 'utf8')).toContain('Soup.')
  })
  opened.office.quit()
  // The live file is edited by hand below, so whatever is still waiting to be saved has to be on
  // disk first.
  flushSaves()

  // It keeps no copy of the texts, and writes the live file with what it knows.
  await rm(join(project.folder, NOTE))
  const live = liveFile(opened.office.stateFile)
  // Takes out just the one field and keeps the rest, so the next start finds a state that says
  // nothing about kept texts.
  const { keepsTexts: _, ...known }: LiveState = JSON.parse(await readFile(live, 'utf8'))
  await writeFile(live, JSON.stringify(known))

  const { office } = await opened.reopen()
  await pause(800)
  // Without that field the missing note counts as deleted, although the copy with its text still
  // exists, and nobody is told of a loss.
  expect(office.notes).toEqual([])
  expect(office.chatOf(office.leadId).list).toEqual([])
})

test.each([
  ['before the deletion', true],
  ['after it', false],
])(
  'who is let go on another computer stays gone when a drive brings the word of it %s',
  async (_, isFirst) => {
    const KIM = '.halvo/agents/kim.md'
    const BEN = '.halvo/agents/ben.md'
    const WORD = '.halvo/deleted.json'
    const kim = '---\nname: Kim\norchestrator: true\n---\n'
    const ben = '---\nname: Ben\n---\n'
    const { folder, write } = await temporaryProject({ files: { [KIM]: kim } })
    const { office } = await openOffice({ folder })
    const isThere = (is: boolean): Promise<void> =>
      vi.waitFor(() => expect(office.agents.has('ben')).toBe(is))
    await write({ [BEN]: ben })
    await isThere(true)

    // Stands for the other computer: a folder of its own with the same two agents. Letting Ben go
    // there writes the word of it, which is then carried over as a file, as a drive would do.
    const other = await temporaryProject({ files: { [KIM]: kim, [BEN]: ben }, git: false })
    removeAgent(other.folder, 'ben')
    const bringWord = async (): Promise<void> => write({ [WORD]: await other.read(WORD) })
    if (isFirst) await bringWord()
    await rm(join(folder, BEN))
    // In this order the missing file alone is no proof that somebody was let go, so Ben is first
    // put back, and the word that comes after has to remove him again.
    if (!isFirst) {
      // It looks as after a "git clean".
      await vi.waitFor(() => expect(existsSync(join(folder, BEN))).toBe(true))
      await bringWord()
    }
    await isThere(false)
    // Shows that the removal lasts, and that no later look writes the file back.
    await pause(800)
    expect(existsSync(join(folder, BEN))).toBe(false)
  },
)

test('a merge that ends with one side of a note, or not at all, leaves nothing of its conflict', async () => {
  const project = await temporaryProject()
  const { folder, git, read } = project
  const { office } = await openOffice(project)
  // The add follows without a wait, so the note has to be on disk by the time `saveNote` returns.
  const writeDown = async (body: string): Promise<void> => {
    office.saveNote({ id: 'menu', title: 'Menu', body })
    await git('add', NOTE)
    await git('commit', '--quiet', '--message', body)
  }
  await writeDown('Soup.')
  await git('switch', '--quiet', '--create', 'theirs')
  await writeDown('Leek soup.')
  await git('switch', '--quiet', 'main')
  // The switch changed the file behind the office's back. Saving before it has read "Soup." would
  // build on the text of the other branch.
  await vi.waitFor(() => expect(office.notes).toMatchObject([{ body: 'Soup.\n' }]))
  await writeDown('Onion soup.')
  const mine = await read(NOTE)
  // Both branches changed the same line, so git must stop. The markers still have to be there
  // after the pause: while the merge is open, the office leaves the file as git wrote it.
  const merge = async (): Promise<void> => {
    await expect(git('merge', 'theirs')).rejects.toThrow()
    await pause(800)
    expect(await read(NOTE)).toContain('<<<<<<<')
  }

  // The first command ends the merge, the second only puts our side into the file and leaves the
  // merge open. Either way the note has to be byte for byte what it was.
  for (const end of [
    ['merge', '--abort'],
    ['checkout', '--ours', '.'],
  ]) {
    await merge()
    await git(...end)
    await pause(800)
    expect(await read(NOTE)).toBe(mine)
  }
  // After `checkout --ours` the merge is still going on, and git wouldn't begin another one before
  // it has ended.
  await git('add', '.')
  await git('merge', '--abort')

  // What somebody writes meanwhile ends it too.
  await merge()
  office.saveNote({ id: 'menu', body: 'Fish soup.' })
  // `[^<]*` allows no conflict marker between the title and the text, and the end of the pattern
  // allows nothing after "Fish soup.", so neither side of the conflict may linger.
  expect(await read(NOTE)).toMatch(/^---\ntitle: Menu\n[^<]*\nFish soup\.\n$/)
  // The folder must hold the note alone, without a copy or a temporary file left from the
  // conflict.
  expect(await readdir(join(folder, '.halvo/notes'))).toEqual(['menu.md'])
  expect(office.chatOf(office.leadId).list).toEqual([])
})

/** A project with a note that git has. */
const withMenu = async () => {
  const project = await temporaryProject()
  const { office } = await openOffice(project)
  office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
  await project.git('add', NOTE)
  await project.git('commit', '--quiet', '--message', 'Menu')
  return { ...project, office }
}

test('a sync brings what a teammate committed of a note that has changed here too', async () => {
  const { office, folder, git, read, write } = await withMenu()
  const origin = await temporaryFolder()
  await git('clone', '--quiet', '--bare', '.', origin)
  await git('remote', 'add', 'origin', origin)
  const saved = await read(NOTE)
  await write({ [NOTE]: saved.replace('Soup.', 'Soup. Bread.') })
  await git('commit', '--quiet', '--all', '--message', 'Bread')
  await git('push', '--quiet', '--set-upstream', 'origin', 'main')
  // The commit was made here and pushed, and is now dropped locally. That leaves the origin one
  // commit ahead, just as if a teammate had pushed it.
  await git('reset', '--quiet', '--hard', 'HEAD~1')
  await vi.waitFor(() => expect(office.notes).toMatchObject([{ body: 'Soup.\n' }]))

  office.saveNote({ id: 'menu', body: 'Leek. Soup.' })
  await gitSync(folder)
  // The teammate's commit is still the newest one, so the sync made no commit for the local
  // change.
  expect(await git('log', '-1', '--format=%s')).toBe('Bread')
  // Both sides changed the same line. From the base "Soup.", here it became "Leek. Soup." and
  // there "Soup. Bread.", so the merge has to work within the line to arrive at "Leek. Soup.
  // Bread.".
  await vi.waitFor(() => expect(office.notes).toMatchObject([{ body: 'Leek. Soup. Bread.\n' }]))
  await pause(800)
  expect(await read(NOTE)).toContain('\nLeek. Soup. Bread.\n')
  expect(office.chatOf(office.leadId).list).toEqual([])
})

test('a note that a sync has aside for a moment is no loss', async () => {
  const { office, folder, git, read, write } = await withMenu()
  office.saveNote({ id: 'menu', body: 'Leek soup.' })
  const own = await read(NOTE)
  await pause(800)
  const emit = vi.spyOn(office, 'emit')
  // Plays a sync by hand: git puts the committed text in place, somebody saves meanwhile, and then
  // the earlier text returns with a line that came from outside.
  await leaveToGit(folder, async () => {
    await git('restore', NOTE)
    office.saveNote({ id: 'menu', body: 'Leek soup. Bread.' })
    await pause(800)
    // `own` is from before the save in between and lacks "Bread.", so taking the file as it stands
    // would lose that word, and keeping only the office's text would lose "Pie.".
    await write({ [NOTE]: `${own}\nPie.\n` })
  })
  await pause(800)
  const whole = expect.stringMatching(/Leek soup\. Bread\.\n+Pie\.\n*$/)
  expect(await read(NOTE)).toEqual(whole)
  // The last notes sent out have to agree with the file, or a window would go on showing an older
  // text.
  expect(emit.mock.calls.findLast(([{ type }]) => type === 'notes')).toMatchObject([
    { notes: [{ body: whole }] },
  ])
  expect(emit).not.toHaveBeenCalledWith({ type: 'unsaved_notes', ids: ['menu'] })
  expect(office.chatOf(office.leadId).list).toEqual([])
})

test('a tracked board keeps neither stashes from coming back nor a rebase from going on while cards change', async () => {
  const project = await temporaryProject({
    files: { 'menu.txt': 'Soup\n', [BOARD]: JSON.stringify({ cards: [card('busy')] }) },
  })
  const { commit, git, read, write } = project
  await git('switch', '--quiet', '--create', 'theirs')
  // Changes the same line that main changes later, so that the rebase below is sure to stop at
  // `menu.txt`.
  await commit('Their menu', { 'menu.txt': 'Leek soup\n' })
  await git('switch', '--quiet', 'main')

  const { office } = await openOffice(project)
  let edits = 0
  const agents = setInterval(() => office.saveCard({ id: 'busy', title: `Edit ${(edits += 1)}` }), 33)
  atEnd(() => clearInterval(agents))
  /** Long enough for some edits to be saved. */
  const goOn = (): Promise<void> => pause(800)

  await goOn()
  await write({ 'menu.txt': 'Onion soup\n' })
  await git('stash')
  await goOn()
  await write({ 'bread.txt': 'Rye\n' })
  // A plain stash passes by untracked files, so the new one has to be staged to be taken along.
  await git('add', 'bread.txt')
  await git('stash')
  // Stashes come back last in, first out: bread first, then the menu. Each is committed with
  // `--all`, which takes in the tracked board as well.
  for (const file of ['bread.txt', 'menu.txt']) {
    await goOn()
    await git('stash', 'pop')
    await git('commit', '--quiet', '--all', '--message', file)
  }

  await goOn()
  // A rebase refuses to begin with uncommitted changes, and the board always has some, hence the
  // autostash. The error must name the menu, so that it stops for that conflict and not for the
  // board.
  await expect(git('rebase', '--autostash', 'theirs')).rejects.toThrow('menu.txt')
  await goOn()
  await write({ 'menu.txt': 'Leek and onion soup\n' })
  await git('add', 'menu.txt')
  // Going on opens an editor for the commit message. The command `true` ends at once with success,
  // so the message stays as it is.
  await git('-c', 'core.editor=true', 'rebase', '--continue')
  expect(await read('bread.txt')).toBe('Rye\n')
  clearInterval(agents)
  await vi.waitFor(async () => expect(await read(BOARD)).toContain(`Edit ${edits}`))
})

test('a stash that takes the untracked board away comes back whole, with the cards of the time between', async () => {
  const project = await temporaryProject({ files: { 'menu.txt': 'Soup\n' } })
  const { git, read, write } = project
  const { office } = await openOffice(project)
  for (const id of ['a', 'b', 'c']) office.saveCard({ id, title: id })
  await vi.waitFor(async () => expect(await read(BOARD)).toContain('"c"'))
  await write({ 'menu.txt': 'Onion soup\n' })
  // `--all` takes untracked and ignored files too, and so removes the board under the open office.
  await git('stash', '--all')
  await pause(800)
  office.saveCard({ id: 'late', title: 'Late' })
  await pause(800)
  // Three cards from before and the late one: the office must not take the missing file for an
  // empty board.
  expect(office.board.size).toBe(4)

  await git('stash', 'pop')
  // Git won't put an untracked file back over one that exists, and then keeps the stash. The empty
  // list shows that no board was in its way.
  expect([await read('menu.txt'), await git('stash', 'list')]).toEqual(['Onion soup\n', ''])
  await vi.waitFor(async () => expect(await read(BOARD)).toContain('Late'))
  expect(office.board.list.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'late'])
})

test.for(['', ' while somebody was hired here'])(
  'a pull brings the team’s files in the place of those that the app made and nobody changed%s',
  async hired => {
    // What `git status` may still show at the end: nothing, or the one file of a person hired
    // here.
    let left = ''
    const project = await temporaryProject({ files: { 'menu.txt': 'Soup\n' } })
    const { folder, git, read } = project
    const [origin, theirs] = [await temporaryFolder(), await temporaryFolder()]
    await git('clone', '--quiet', '--bare', '.', origin)
    await git('clone', '--quiet', origin, theirs)
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    await git('branch', '--set-upstream-to', 'origin/main')
    // Both clones get the files that the app makes for a new project. They are untracked here and
    // get committed there, which is where a pull would normally refuse to overwrite them.
    for (const clone of [folder, theirs]) seedNewProject(clone, 'separate-businesses')
    const { office } = await openOffice(project)
    const teammate = await openOffice({ folder: theirs })
    const kim = teammate.office.writeHire({ name: 'Kim', role: 'Cook', instructions: 'Cook well.' })
    writeAreaNote(office.dataDir, kim, 'Pots.', { draft: true })
    teammate.office.setSettings({ ...teammate.office.getSettings(), instructions: 'Be quick.' })
    writeAreaNote(teammate.office.dataDir, kim, 'Pans.')
    const theirGit = (...args: readonly string[]) =>
      git('-C', theirs, '-c', 'user.name=Kim', '-c', 'user.email=kim@example.com', ...args)
    // Lists single files instead of whole folders, so that each expected path can be found. The
    // pattern below relies on git's alphabetical order.
    const theirNews = (): Promise<string> => theirGit('status', '--short', '--untracked-files=all')
    await vi.waitFor(async () =>
      expect(await theirNews()).toMatch(/agents\/kim[^]*agents\/lead[^]*area-notes\/kim[^]*settings/),
    )
    await theirGit('add', '.')
    await theirGit('commit', '--quiet', '--message', 'Our team')
    await theirGit('push', '--quiet')
    expect(await git('ls-tree', '-r', '--name-only', 'HEAD')).toBe('menu.txt')
    if (hired) {
      // The team's commit is already fetched when Ben is hired, so his file is written while the
      // pull is pending.
      await git('fetch', '--quiet')
      left = `?? .halvo/agents/${office.writeHire({ name: 'Ben', role: 'Baker', instructions: 'Bake well.' })}.md`
      await pause(800)
    }

    await git('pull', '--quiet')
    await vi.waitFor(() => {
      expect(office.agents.has(kim)).toBe(true)
      expect(office.settings.instructions).toBe('Be quick.')
    })
    // The draft "Pots." made here has given way to the text that the teammate wrote.
    expect(await read(`.halvo/area-notes/${kim}.md`)).toBe('Pans.\n')
    await vi.waitFor(async () => expect(await git('status', '--short')).toBe(left))
    expect(office.chatOf(office.leadId).list).toEqual([])
  },
)

describe("a start that finds none of the team's files", () => {
  const KIM = '---\nname: Kim\nrole: Cook\n---\nCook well.\n'

  // Each row has one function that makes the team's files vanish while the app is closed, and one
  // that brings them back the same way. Where the second does nothing, the app itself has to write
  // them again.
  test.each<
    readonly [string, (project: TemporaryProject) => Promise<unknown>, (project: TemporaryProject) => unknown]
  >([
    ['that a stash holds', ({ git }) => git('stash', '--all'), ({ git }) => git('stash', 'pop')],
    [
      'on a branch from before',
      async ({ git }) => {
        // The branch is made before the commit, so switching to it removes the files that only the
        // newer commit has.
        await git('branch', 'old')
        await git('add', '--force', '.halvo')
        await git('commit', '--quiet', '--message', 'The team')
        await git('switch', '--quiet', 'old')
      },
      ({ git }) => git('switch', '--quiet', 'main'),
    ],
    [
      'on a branch from before, but for the helper that git passes by',
      async ({ git }) => {
        await git('switch', '--quiet', '--create', 'mine')
        await git('add', '--all')
        await git('commit', '--quiet', '--message', 'Mine')
        // Without `--force` the add skips ignored files, so only Kim is committed. On main the
        // helper's file then stays behind, and the agents folder isn't empty although the team is
        // gone.
        expect(await git('ls-files', '.halvo/agents')).toBe('.halvo/agents/kim.md')
        await git('switch', '--quiet', 'main')
      },
      ({ git }) => git('switch', '--quiet', 'mine'),
    ],
    [
      'that a drive brings late',
      async ({ folder }) => {
        await rm(join(folder, '.git'), { recursive: true })
        await rename(join(folder, '.halvo'), `${folder}-late`)
      },
      async ({ folder }) => {
        // A folder can't be renamed onto one that has something in it, so whatever the app has
        // written meanwhile must go first.
        await rm(join(folder, '.halvo'), { recursive: true })
        await rename(`${folder}-late`, join(folder, '.halvo'))
      },
    ],
    // Nobody else has them any more.
    ['after a clean', ({ git }) => git('clean', '--quiet', '-xfd'), () => undefined],
    [
      'beside its settings',
      ({ folder }) => rm(join(folder, '.halvo/agents'), { recursive: true }),
      () => undefined,
    ],
    [
      'deleted by hand, and not in git',
      async ({ git, folder }) => {
        await git('add', '--force', '.halvo')
        await git('commit', '--quiet', '--message', 'The team')
        await rm(join(folder, '.halvo/agents'), { recursive: true })
      },
      () => undefined,
    ],
    [
      'since a teammate has git ignore them',
      async ({ git, commit, write }) => {
        await git('add', '--force', '.halvo')
        await git('commit', '--quiet', '--message', 'The team')
        // The team stays reachable on this branch after the current one has dropped it, and the
        // app still has to write its files again.
        await git('branch', 'old')
        await write({ 'README.md': 'Half a thought' })
        await git('stash')
        await git('rm', '-r', '--quiet', '.halvo')
        await commit('Ignore it', { '.gitignore': '.halvo\n' })
      },
      () => undefined,
    ],
  ])('%s goes on with the team, and leaves the way back free', async (_, take, giveBack) => {
    const project = await temporaryProject()
    await project.write({
      '.halvo/agents/kim.md': KIM,
      '.halvo/settings.json': JSON.stringify({ denyRules: ['Bash(rm *)'] }),
      [NOTE]: 'Soup.\n',
    })
    const opened = await openOffice(project)
    for (const id of ['a', 'b', 'c']) opened.office.saveCard({ id, title: id })
    await pause(800)
    const news = (): Promise<string> => project.git('status', '--short', '--untracked-files=all')
    // Waits until git passes by the helper's file, as the rows differ in what an add without
    // `--force` takes along.
    await vi.waitFor(async () => expect(await news()).not.toContain('agents/it.md'))
    opened.office.dispose()
    flushSaves()
    await take(project)

    const { office } = await opened.reopen()
    const isWhole = (): void => {
      expect([...office.agents.keys()]).toEqual(['kim', 'it'])
      expect(office.agents.get('kim')?.config.prompt).toContain('Cook well.')
      expect(office.settings).toMatchObject({ denyRules: ['Bash(rm *)'] })
      expect(office.board.list.map(({ id }) => id)).toEqual(['a', 'b', 'c'])
    }
    // Checked without waiting, while the files are still away: the team has to be complete as soon
    // as the office is open.
    isWhole()
    await pause(800)
    // A switch or a stash pop fails when untracked files lie in its way, so this also shows that
    // the app wrote none there during the pause.
    await giveBack(project)
    await vi.waitFor(async () => expect(await project.read('.halvo/agents/kim.md')).toBe(KIM))
    await vi.waitFor(async () => expect(await project.read(BOARD)).toContain('"c"'))
    await pause(800)
    isWhole()
  })

  test('on a drive that is away leaves them to it, and waits for them once it is there', async () => {
    const project = await temporaryProject({ git: false })
    await project.write({ '.halvo/agents/kim.md': KIM })
    const opened = await openOffice(project)
    await pause(800)
    opened.office.dispose()
    flushSaves()
    await rename(project.folder, `${project.folder}-away`)
    const { office } = await opened.reopen()
    const waits = vi.spyOn(office, 'setTimer')
    /** The time is over after which it looks again. */
    const lookAgain = async (): Promise<void> => {
      const isIts = ([name]: readonly unknown[]): boolean => name === 'team files'
      const [, , look] = await vi.waitUntil(() => waits.mock.calls.find(isIts))
      waits.mockClear()
      look()
    }
    await office.findTeam()
    await lookAgain()
    await lookAgain()
    // Two looks have passed, and neither may have created the folder, which would take the place
    // of the drive.
    expect(existsSync(project.folder)).toBe(false)

    await rm(join(`${project.folder}-away`, '.halvo/agents'), { recursive: true })
    await rename(`${project.folder}-away`, project.folder)
    // The drive is back but without its agents, and the file is expected only after two more
    // looks.
    await lookAgain()
    await lookAgain()
    await vi.waitFor(async () => expect(await project.read('.halvo/agents/kim.md')).toBe(KIM))
  })

  test('keeps the settings that the person chose before the rest is written back', async () => {
    const project = await temporaryProject({ git: false })
    await project.write({
      '.halvo/agents/kim.md': KIM,
      '.halvo/settings.json': '{"denyRules":["Bash(rm *)"]}',
    })
    const opened = await openOffice(project)
    await pause(800)
    opened.office.dispose()
    await rm(join(project.folder, '.halvo'), { recursive: true })

    const { office } = await opened.reopen()
    office.setSettings({ ...office.getSettings(), denyRules: ['Bash(mv *)'] })
    // Called directly after the choice, and read without waiting: the agent comes back from what
    // was kept, while the settings chosen a moment ago must not be replaced by the older ones.
    office.bringTeamBack()
    expect(await project.read('.halvo/agents/kim.md')).toBe(KIM)
    expect(await project.read('.halvo/settings.json')).toContain('Bash(mv *)')
  })
})
