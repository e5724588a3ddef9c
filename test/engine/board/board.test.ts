/*
 * Opens an office on a real project folder and checks that the cards in memory and those in the
 * board file come to agree, whatever gets in between: other programs, git commands, a full disk, a
 * folder that is gone. A test usually writes a board, opens the office, changes one side and then
 * polls the other, because a save reaches the disk later than the call that asks for it. Where a
 * write has to be done before the next step, flushSaves forces it. Closing and reopening shows
 * what outlasts a session. The flag for the full disk is shared by the whole file, so whoever sets
 * it has to reset it.
 */
import { spawnSync } from 'node:child_process'
import {
  closeSync,
  existsSync,
  futimesSync,
  openSync,
  readdirSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { boardPath } from '../../../src/main/files/project/boardFile'
import { flushSaves } from '../../../src/main/files/store'
import { isLost } from '../../../src/main/office/board/board'
import { switchBranch } from '../../../src/main/git/branches'
import type { BoardCard } from '../../../src/shared/board/board'
import type { OfficeEvent } from '../../../src/shared/channels/officeEvents'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { card } from '../../kit/card'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'
import { task } from '../../kit/task'

/** While it is full, it has no room for a board that is written in the background. */
const disk = vi.hoisted(() => ({ isFull: false, refused: 0 }))

// Vitest moves this call above the imports, so the factory can only rely on values made with
// vi.hoisted, as disk is. Everything but writeFile stays real.
vi.mock('node:fs/promises', async original => {
  const fs = await original<{ readonly writeFile: typeof writeFile }>()
  const write: typeof writeFile = (file, ...rest) => {
    // Only paths inside .halvo are refused. The synchronous writes of node:fs don't pass here at
    // all, so they work even while the disk counts as full.
    if (!disk.isFull || typeof file !== 'string' || !file.includes('.halvo'))
      return fs.writeFile(file, ...rest)
    // The count lets a test see that saving was tried again.
    disk.refused += 1
    return Promise.reject(Object.assign(new Error('No space left'), { code: 'ENOSPC' }))
  }
  return { ...fs, writeFile: write }
})

const BOARD = '.halvo/board.json'

/**
 * The indent puts each field on its own line, which gives git something to merge line by line. A
 * backup is also compared with exactly this text further down.
 */
const boardOf = (...cards: readonly BoardCard[]): string => `${JSON.stringify({ cards }, null, 2)}\n`
/**
 * The order is the index, so the cards are listed as c0, c1, c2 and so on.
 */
const someCards = (count: number): readonly BoardCard[] =>
  Array.from({ length: count }, (_, at) => card(`c${at}`, { order: at }))

let project: TemporaryProject

beforeEach(async () => {
  project = await temporaryProject()
})

/**
 * The file is there before the office opens, so these cards are its starting point and not a
 * change from outside.
 */
const openWith = async (...cards: readonly BoardCard[]): Promise<OpenedOffice> => {
  await project.write({ [BOARD]: boardOf(...cards) })
  return openOffice(project)
}

/**
 * Reads the file and not the office. Parsing throws while the file is absent or half written, and
 * a vi.waitFor around the call then simply tries again.
 */
const onDisk = async (): Promise<readonly string[]> => {
  const { cards }: { cards: readonly BoardCard[] } = JSON.parse(await project.read(BOARD))
  return cards.map(({ id, title }) => `${id}: ${title}`)
}

const leadNotes = ({ office }: OpenedOffice): readonly string[] =>
  office.chatOf('lead').list.flatMap(message => (message.kind === 'note' ? message.text : []))

/**
 * An event with cards becomes its type followed by their ids, such as ['cards', 'b'], and any
 * other event just its type. With since, what happened before that index is left out.
 */
const eventsOf = ({ events }: OpenedOffice, since = 0): readonly unknown[] =>
  events
    .slice(since)
    .map((event: OfficeEvent) =>
      'cards' in event ? [event.type, ...event.cards.map(({ id }) => id)] : event.type,
    )

test('the window hears of what changed and nothing more, and a burst is one write', async () => {
  const opened = await openWith(card('a'), card('b'), card('c'))
  const { office, events } = opened
  const opening = events.length
  // Two saves with nothing to save: neither may send an event, so the first one expected below is
  // about b.
  office.saveBoard()
  office.saveBoard()
  office.saveCard({ id: 'b', title: 'B' })
  // The card is put in with the time stamp 1 that it had before. Since its title differs, it must
  // have a later one after the save.
  office.board.put({ ...card('c'), title: 'C' })
  office.saveBoard()
  office.saveCard({ id: 'new' })
  expect(eventsOf(opened, opening)).toEqual([
    ['cards', 'b'],
    ['cards', 'c'],
    ['cards', 'new'],
  ])
  // An event brings only the cards that changed, but the ids of the whole board in their order, so
  // the window can tell what is gone and where a new card belongs.
  expect(events.at(-1)).toMatchObject({ ids: ['a', 'b', 'c', 'new'] })
  expect(office.board.get('c')?.updatedAt).toBeGreaterThan(1)
  expect(office.board.get('a')?.updatedAt).toBe(1)
  // Somebody whose clock is ahead has changed it: a save that changes nothing makes it no older.
  const ahead = Date.now() + 300_000
  office.board.put({ ...card('c'), title: 'C', updatedAt: ahead })
  office.saveBoard()
  office.saveCard({ id: 'c', title: 'C' })
  expect(office.board.get('c')?.updatedAt).toBe(ahead)
  // Directly after the calls the file still holds the opening state, so none of them has written
  // on the spot.
  expect(await onDisk()).toEqual(['a: a', 'b: b', 'c: c'])
  await vi.waitFor(async () => expect(await onDisk()).toEqual(['a: a', 'b: B', 'c: C', 'new: Untitled']))
})

describe('what others change in the file', () => {
  test('meets a save that waits, and both are kept', async () => {
    const opened = await openWith(card('a'), card('b'), card('gone'))
    opened.office.saveCard({ id: 'a', title: 'Mine' })
    // This lands before the save of 'Mine' is written, and differs in three ways: b has a new
    // title, 'gone' is left out and 'pulled' is added. The result takes all three and keeps the
    // title of a.
    await project.write({ [BOARD]: boardOf(card('a'), card('b', { title: 'Theirs' }), card('pulled')) })
    await vi.waitFor(async () => expect(await onDisk()).toEqual(['a: Mine', 'b: Theirs', 'pulled: pulled']))
    expect(opened.office.board.list.map(({ id }) => id)).toEqual(['a', 'b', 'pulled'])
    // Card a was announced when it was saved, so it isn't named again. That 'gone' went shows only
    // in the ids, where it is absent.
    expect(eventsOf(opened).at(-1)).toEqual(['cards', 'b', 'pulled'])
    expect(opened.events.at(-1)).toMatchObject({ ids: ['a', 'b', 'pulled'] })
  })

  test('while the board is being written, is kept too', async () => {
    const { office } = await openWith(card('a'))
    // Taken before the spy replaces it, and bound to the office, so that the mock can still call
    // the real method.
    const boardText = office.boardText.bind(office)
    // Right after its text is made: the write has begun, and can't have ended.
    vi.spyOn(office, 'boardText').mockImplementationOnce(() => {
      // A microtask runs when the current synchronous code has ended, but before Node turns to
      // finished file operations. The other program's text therefore lands between the start and
      // the end of the office's own write.
      queueMicrotask(() => writeFileSync(boardPath(project.folder), boardOf(card('a'), card('pulled'))))
      return boardText()
    })
    office.saveCard({ id: 'a', title: 'Mine' })
    await vi.waitFor(async () => expect(await onDisk()).toEqual(['a: Mine', 'pulled: pulled']))
  })

  test('is waited for while somebody is still writing it', async () => {
    const { office } = await openWith(...someCards(20))
    const text = boardOf(...someCards(20), card('pulled'))
    // At one go, so that nobody looks before the file says that it changed a moment ago, however long this computer takes.
    const file = openSync(boardPath(project.folder), 'w')
    // The first 500 characters end in the middle of the list, so the file can't be parsed until
    // the rest follows.
    writeSync(file, text.slice(0, 500))
    futimesSync(file, new Date(), new Date(Date.now() + 60_000))
    office.saveCard({ id: 'c0', title: 'Mine' })
    await setTimeout(200) // Longer than a save waits.
    // The descriptor is still open and goes on at its own position, right behind the first part.
    // Had the office replaced the text meanwhile, the two would now be mixed. The write also sets
    // the modification time back to the present.
    writeSync(file, text.slice(500))
    closeSync(file)
    await vi.waitFor(async () => {
      const cards = await onDisk()
      expect([cards[0], cards.length, cards.at(-1)]).toEqual(['c0: Mine', 21, 'pulled: pulled'])
    })
    // A file that is merely unfinished must not be put aside as a damaged one.
    expect(readdirSync(join(project.folder, '.halvo')).join()).not.toContain('damaged')
  })

  test('a pull keeps its own time stamps, an edit by hand gets one', async () => {
    const { office } = await openWith(card('pulled'), card('edited'), card('same'))
    // All three cards had the stamp 1. 'pulled' comes with a 7 of its own, which stays. 'edited'
    // has a new title but still the 1, as when somebody types in the file, so the office gives it
    // the current time. 'same' is untouched and keeps its 1.
    await project.write({
      [BOARD]: boardOf(
        card('pulled', { title: 'P', updatedAt: 7 }),
        card('edited', { title: 'E' }),
        card('same'),
      ),
    })
    await vi.waitFor(() => expect(office.board.get('edited')?.title).toBe('E'))
    expect(office.board.get('pulled')?.updatedAt).toBe(7)
    expect(office.board.get('edited')?.updatedAt).toBeGreaterThan(7)
    expect(office.board.get('same')?.updatedAt).toBe(1)
  })
})

// With diff3, git also writes the common ancestor's lines between the two sides, so reading the
// conflict has to tell three parts apart and not two.
test.each([
  ['is open', 'merge'],
  ['is open', 'diff3'],
  ['is closed', 'merge'],
])('a merge conflict while the project %s keeps the cards of both sides (%s)', async (state, style) => {
  // spawnSync doesn't throw when git fails but returns the exit status, which the merge below
  // needs. It also blocks this process, so the office can't act halfway through a command.
  const git = (...args: string[]) => spawnSync('git', args, { cwd: project.folder })
  const commit = async (...cards: readonly BoardCard[]): Promise<void> => {
    await project.write({ [BOARD]: boardOf(...cards) })
    git('add', BOARD)
    git('commit', '-m', 'Cards')
  }
  await commit(card('a'), card('b'))
  git('checkout', '-b', 'theirs')
  // Both branches change card a and add another card at the same place, which makes a conflict
  // certain. The stamp 9 here beats the 5 of the other side, so 'Newer' must win although it isn't
  // on the current branch.
  await commit(card('a', { title: 'Newer', updatedAt: 9 }), card('b'), card('theirs', { order: 2 }))
  git('checkout', '-')
  await commit(card('a', { title: 'Older', updatedAt: 5 }), card('b'), card('ours', { order: 2 }))
  let opened = await openOffice(project)
  // Closed before the merge, the office meets the conflict only as it opens again.
  if (state === 'is closed') opened.office.dispose()
  // Git ends a merge with status 1 when it leaves conflicts, so this makes sure that there is one
  // to resolve.
  expect(git('-c', `merge.conflictStyle=${style}`, 'merge', 'theirs').status).toBe(1)
  if (state === 'is closed') opened = await opened.reopen()

  await vi.waitFor(
    () => expect(leadNotes(opened)).toEqual([expect.stringContaining('had a merge conflict')]),
    5000,
  )
  expect(await onDisk()).toEqual(['a: Newer', 'b: b', 'ours: ours', 'theirs: theirs'])
  // The four are a, b, ours and theirs: a card that both sides have counts once.
  expect(opened.office.board.size).toBe(4)
  const copies = readdirSync(opened.office.dataDir).filter(name => /backup|damaged/.test(name))
  // The text with the conflict is kept aside exactly once, not again with each look at the file.
  expect(copies).toHaveLength(1)
})

// The number is the time stamp of the cards on the current branch. With 1 they equal those of the
// other branch and git merges without a conflict; with 2 they differ and it can't.
test.each([1, 2])(
  'a merge that leaves a card in the file twice counts as no damage (%s)',
  async updatedAt => {
    const git = (...args: string[]) => spawnSync('git', args, { cwd: project.folder })
    const commit = async (...cards: readonly BoardCard[]): Promise<void> => {
      await project.write({ [BOARD]: boardOf(...cards) })
      git('add', BOARD)
      git('commit', '-m', 'Cards')
    }
    // Both sides have a card again that their last common commit lacked.
    await commit(card('a'))
    git('checkout', '-b', 'theirs')
    await commit(card('a'), card('b'))
    git('checkout', '-')
    // Here b stands before a, on the other branch after it, so git takes the two for separate
    // additions and keeps both.
    await commit(card('b', { updatedAt }), card('a', { updatedAt }))
    // A stamp of 1 gives status 0, a merge that went through, and 2 gives status 1, a conflict.
    expect(git('merge', 'theirs').status).toBe(updatedAt - 1)
    // Without this check the test could pass on a file that has no card twice.
    expect((await project.read(BOARD)).match(/"id": "b"/g)).toHaveLength(2)
    const report = vi.spyOn(console, 'error').mockReturnValue()
    const { office } = await openOffice(project)
    expect(office.board.size).toBe(2)
    expect(report).not.toHaveBeenCalled()
    expect(readdirSync(office.dataDir).filter(name => name.includes('damaged'))).toEqual([])
  },
)

test('what can’t be saved is told once, and is saved when that works again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const opened = await openWith(card('a'))
  disk.isFull = true
  // Runs even when the test fails, so a full disk can't spoil the tests that follow.
  onTestFinished(() => void (disk.isFull = false))
  opened.office.saveCard({ id: 'new' })
  await vi.waitFor(() => expect(leadNotes(opened)).toHaveLength(1))
  // The count at the moment the person was told. Once it has grown, another try was refused too,
  // and the last line shows that this brought no second note.
  const { refused } = disk
  await vi.waitFor(() => expect(disk.refused).toBeGreaterThan(refused))
  disk.isFull = false
  await vi.waitFor(async () => expect(await onDisk()).toEqual(['a: a', 'new: Untitled']))
  // The code in the brackets comes from the error that the mocked writeFile rejects with.
  expect(leadNotes(opened)).toEqual([expect.stringContaining("The board can't be saved (ENOSPC)")])
})

/**
 * Without an updatedAt, and with the id as its goal, so a sprint can be recognised by either.
 */
const sprint = (id: string): Sprint => ({
  id,
  goal: id,
  status: 'planning',
  createdAt: 1,
  cardIds: [],
  burndown: [],
})

test('sprints are not written over a file that somebody is still writing', async () => {
  const { office } = await openWith()
  const text = JSON.stringify({ sprints: [sprint('pulled')] })
  const file = openSync(join(office.dataDir, 'sprints.json'), 'w')
  // Twenty characters are no complete JSON. Nothing is awaited until the rest is written, so the
  // office sees the half file only in what saveSprints does at once.
  writeSync(file, text.slice(0, 20))
  office.sprints = [sprint('mine')]
  office.saveSprints()
  writeSync(file, text.slice(20))
  closeSync(file)
  await vi.waitFor(async () => {
    const saved: unknown = JSON.parse(await project.read('.halvo/sprints.json'))
    // The waiting save takes in the sprint it found in the file and adds its own behind it.
    expect(saved).toMatchObject({ sprints: [{ id: 'pulled' }, { id: 'mine' }] })
  })
  expect(office.sprints).toHaveLength(2)
})

test("a look at a branch without the team's files holds up no way back, and takes nothing along", async () => {
  const opened = await openWith(...someCards(6))
  opened.office.sprints = [sprint('mine')]
  opened.office.saveSprints()
  // The commit below has to contain the sprints, so they can't be left waiting.
  flushSaves()
  // What the app makes anew isn't committed, and git doesn't expect new files during a switch.
  const claims = join(project.folder, '.halvo/claims.json')
  opened.office.saveBoard()
  await vi.waitFor(() => expect(existsSync(claims)).toBe(true))
  // The branch is made before the team's files are committed, so they don't exist on it.
  await project.git('branch', 'old')
  // The force option adds the folder even where an ignore rule covers it, and the two paths that
  // begin with ':!' are left out of the commit.
  await project.git('add', '--force', '.halvo', ':!.halvo/claims.json', ':!.halvo/codemap*')
  await project.git('commit', '--quiet', '--message', 'The team')

  await project.git('switch', '--quiet', 'old')
  // Called directly, so the test needn't wait until the office notices the switch by itself.
  opened.office.readChangedFiles(new Set())
  // Nothing has changed, so this must leave no board on the old branch. Git refuses a switch that
  // would overwrite an untracked file, and the way back would fail.
  opened.office.saveBoard()
  flushSaves()
  await project.git('switch', '--quiet', 'main')
  opened.office.readChangedFiles(new Set())
  // The files went and came back with the branch, which is no loss that the person has to hear
  // about.
  expect(leadNotes(opened)).toEqual([])

  // What is done there is written there, and comes along when the app goes back.
  await project.git('switch', '--quiet', 'old')
  opened.office.readChangedFiles(new Set())
  opened.office.saveCard({ id: 'c0', title: 'Done on old' })
  // Reopened while still on the old branch, where no commit holds the sprints, the office must
  // have them from what it kept itself.
  const { office } = await opened.reopen()
  expect(office.sprints).toMatchObject([{ id: 'mine' }])
  office.board.put(card('new'))
  office.saveBoard()
  office.logEntry({ kind: 'note', agentId: 'lead', summary: 'Done on old' })
  flushSaves()
  // A plain git switch would refuse here, because the board written on the old branch is untracked
  // there and main has a file at the same path. switchBranch has to get past that and bring the
  // newer cards along.
  await switchBranch(project.folder, 'main')
  await vi.waitFor(async () =>
    expect(await onDisk()).toEqual([
      'c0: Done on old',
      ...someCards(6)
        .slice(1)
        .map(({ id }) => `${id}: ${id}`),
      'new: new',
    ]),
  )
  expect(await project.read('.halvo/changelog.jsonl')).toContain('Done on old')
})

describe('a board that its folder lost', () => {
  // The first number is what the office has, the second what it finds, where undefined means no
  // board at all. From 10 to 4 is a loss, since more than half is gone, while from 4 to 2 is
  // exactly half and isn't. A board of 2 may become empty, but it may not vanish. Where there were
  // no cards, there is nothing to lose.
  test.each([
    [10, 4, true],
    [5, 3, false],
    [4, 1, true],
    [4, 2, false],
    [2, 0, false],
    [1, undefined, true],
    [0, undefined, false],
  ])('of %s cards with %s left: %s', (kept, found, expected) => {
    expect(isLost(kept, found)).toBe(expected)
  })

  test('comes back while the project is open, and the person is told', async () => {
    const opened = await openWith(...someCards(10))
    await project.write({ [BOARD]: boardOf(...someCards(4)) })
    await vi.waitFor(() => expect(leadNotes(opened)).toHaveLength(1))
    expect(await onDisk()).toHaveLength(10)
    // Part of the backup's name varies, so it is looked up by its beginning. If there is none, the
    // empty name makes the read below fail.
    const backup =
      readdirSync(join(project.folder, '.halvo')).find(name => name.startsWith('board.backup-')) ?? ''
    // The backup holds the text just as it was found, so the person can still get at what the
    // office turned down.
    expect(await project.read(`.halvo/${backup}`)).toBe(boardOf(...someCards(4)))
    expect(leadNotes(opened)).toEqual([
      `The board file dropped from 10 cards to 4, likely from a git stash, checkout or sync. I kept the 10 cards I had and wrote them back; what was on disk is saved in .halvo/${backup}.`,
    ])
    expect(opened.events.find(({ type }) => type === 'attention')).toMatchObject({
      reason: 'needs_you',
      text: 'The board was restored',
    })

    // A file that is gone leaves nothing to back up, so the second note names no copy.
    await rm(boardPath(project.folder))
    await vi.waitFor(() => expect(leadNotes(opened)).toHaveLength(2))
    expect(leadNotes(opened)[1]).toBe(
      'The board file disappeared, likely from a git stash, checkout or sync. I kept the 10 cards I had and wrote them back.',
    )
  })

  test.each([
    ['missing', undefined],
    ['empty', ''],
    ['in the middle of a merge', '<<<<<<< HEAD\n{"cards": []}\n=======\n'],
    ['cut short', '{"cards": [{"id": "c0"'],
  ])('comes back when the project opens with the file %s', async (_case, content) => {
    vi.spyOn(console, 'error').mockReturnValue()
    // By the table above, a proper list that went from 2 cards to none would be no loss. The
    // contents tried here aren't a readable list, so the cards have to come back even on a board
    // this small.
    const opened = await openWith(...someCards(2))
    opened.office.saveCard({ id: 'c0', title: 'Saved' })
    flushSaves()
    opened.office.dispose()
    if (content === undefined) await rm(boardPath(project.folder))
    else await project.write({ [BOARD]: content })

    const again = await opened.reopen()
    expect(again.office.board.list.map(({ title }) => title)).toEqual(['Saved', 'c1'])
    // Read without waiting: the file is whole again by the time the project is open.
    expect(await onDisk()).toEqual(['c0: Saved', 'c1: c1'])
    expect(leadNotes(again)).toHaveLength(1)
  })

  test('also in a save that was due just then', async () => {
    const opened = await openWith(...someCards(10))
    opened.office.saveCard({ id: 'c0', title: 'Mine' })
    // An empty but proper list, written while the save of c0 still waits. That save must neither
    // take over the emptiness nor lose its own title.
    await project.write({ [BOARD]: boardOf() })
    await vi.waitFor(async () => expect(await onDisk()).toHaveLength(10))
    expect((await onDisk())[0]).toBe('c0: Mine')
  })
})

test('in a project whose folder is gone nothing is written, and its board is back with the folder', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { office } = await openWith(card('a'), card('b'))
  const away = `${project.folder}-away`
  await rename(project.folder, away)
  office.saveCard({ id: 'a', title: 'Meanwhile' })
  // The log shows that a write was tried and failed. Only then does it mean anything that the
  // folder hasn't been made anew.
  await vi.waitFor(() => expect(log).toHaveBeenCalled())
  expect(existsSync(project.folder)).toBe(false)

  await rename(away, project.folder)
  // Only b is saved now, yet the file must also get the title that a was given while the folder
  // was away.
  office.saveCard({ id: 'b', title: 'Back' })
  await vi.waitFor(async () => expect(await onDisk()).toEqual(['a: Meanwhile', 'b: Back']))
})

test('a card that wasn’t written yet when the project closed is there when it opens again', async () => {
  const opened = await openWith(card('a'))
  opened.office.saveCard({ id: 'a', title: 'Last words' })
  opened.office.dispose()
  // A closed office still takes the call, but the title must reach neither the file nor the copy
  // that the next start reads.
  opened.office.saveCard({ id: 'a', title: 'Too late' })
  const copy = await readFile(join(opened.userData, 'state.board.json'), 'utf8')
  // The copy outside the project is the same text as the board file, so the next start finds the
  // two in agreement.
  expect(copy).toBe(await project.read(BOARD))
  expect((await opened.reopen()).office.board.list.map(({ title }) => title)).toEqual(['Last words'])
})

test('a card that was deleted on another computer right after it was made goes here too, and stays away', async () => {
  // The stamps rise with the number, so c3 is the newest card and the first one to be deleted.
  const cards = [1, 2, 3].map(at => card(`c${at}`, { order: at, updatedAt: at }))
  const opened = await openWith(...cards)
  const left = cards.slice(0, 2)
  await project.write({ [BOARD]: boardOf(...left) })
  const ids = ({ office }: OpenedOffice) => office.board.list.map(({ id }) => id)
  await vi.waitFor(() => expect(ids(opened)).toEqual(['c1', 'c2']))
  flushSaves()
  opened.office.dispose()
  // Now c2 goes while the office is closed. It is the newest card the office still knows, and that
  // alone must not bring it back.
  await project.write({ [BOARD]: boardOf(...left.slice(0, 1)) })
  expect(ids(await opened.reopen())).toEqual(['c1'])
})

test('a card stays that is newer than the list which another computer sends late', async () => {
  const opened = await openWith(card('a'), card('b'))
  const sendLate = async (): Promise<void> => {
    await project.write({ [BOARD]: boardOf(card('a')) })
    // utimesSync takes seconds, hence the division, and 3600 of them make the hour. The list is
    // then older than the card 'new', so it can't have known of it, while b with its stamp of 1
    // was really taken out.
    const anHourAgo = Date.now() / 1000 - 3600
    utimesSync(boardPath(project.folder), anHourAgo, anHourAgo)
  }
  const ids = ({ office }: OpenedOffice) => office.board.list.map(({ id }) => id)
  opened.office.saveCard({ id: 'new' })
  flushSaves()
  await sendLate()
  await vi.waitFor(() => expect(ids(opened)).toEqual(['a', 'new']))
  // The other computer gets it, too.
  await vi.waitFor(async () => expect(await onDisk()).toHaveLength(2))
  // The same again with the office closed, as the comparison at the start has to come to the same
  // result.
  opened.office.dispose()
  await sendLate()
  expect(ids(await opened.reopen())).toEqual(['a', 'new'])
})

test('a job that waits for approval stays when the list comes from a computer that never had it', async () => {
  // The incoming list lacks both b and this card, and both have the same old stamp. What sets this
  // one apart is its finished task, so it stays while b goes.
  const done = card('done', { column: 'review', taskId: 't' })
  const opened = await openWith(card('a'), card('b'), done)
  opened.office.state.tasks.put(task('t', 'done'))
  opened.office.saveTasks()
  const ids = ({ office }: OpenedOffice) => office.board.list.map(({ id }) => id)
  await project.write({ [BOARD]: boardOf(card('a')) })
  await vi.waitFor(() => expect(ids(opened)).toEqual(['a', 'done']))
  flushSaves()
  opened.office.dispose()
  // The new title makes sure that the file really differs from what the office wrote last.
  await project.write({ [BOARD]: boardOf(card('a', { title: 'Changed' })) })
  expect(ids(await opened.reopen())).toEqual(['a', 'done'])
})

describe('in a repository that tracks the lists', () => {
  /** A project of seven cards that was committed whole, and has gone on since. */
  const goneOn = async (): Promise<OpenedOffice> => {
    const opened = await openWith(...someCards(7))
    opened.office.saveNote({ id: 'menu', title: 'Menu', body: 'Soup.' })
    flushSaves()
    await project.git('add', '--force', '.halvo')
    await project.git('commit', '--quiet', '--message', 'The project')
    await setTimeout(500) // Longer than the folder has to be quiet.
    // Five more make twelve cards. If git puts the seven committed ones back, more than half are
    // still there, so the number alone doesn't show a loss, just as 5 to 3 doesn't in the table
    // above.
    for (const id of ['n1', 'n2', 'n3', 'n4', 'n5'])
      opened.office.board.put(card(id, { updatedAt: Date.now() }))
    opened.office.saveCard({ id: 'c0', title: 'A new brief' })
    opened.office.saveNote({ id: 'menu', body: 'Soup. Bread.' })
    flushSaves()
    // Lets the folder come to rest again before a test runs git on it.
    await setTimeout(500)
    return opened
  }
  const CARDS = [
    'c0: A new brief',
    'c1: c1',
    'c2: c2',
    'c3: c3',
    'c4: c4',
    'c5: c5',
    'c6: c6',
    'n1: n1',
    'n2: n2',
    'n3: n3',
    'n4: n4',
    'n5: n5',
  ]
  // The cards in memory, in the same form as onDisk gives them, so one list can be compared with
  // both.
  const cardsOf = ({ office }: OpenedOffice): readonly string[] =>
    office.board.list.map(({ id, title }) => `${id}: ${title}`)

  // Each of these puts the tracked files back to their last commit, here seven cards and the first
  // text of the note.
  test.each([
    ['restore', '.'],
    ['checkout', '.'],
    ['reset', '--hard'],
  ])('git %s %s takes no card and no note away', async (...discard) => {
    const opened = await goneOn()
    await project.git(...discard)
    // Git has just put the old text back, so the newer one can only be there because the office
    // wrote it again.
    await vi.waitFor(async () => expect(await project.read('.halvo/notes/menu.md')).toContain('Soup. Bread.'))
    // A wait that ends at the first good moment would miss cards that are taken away a little
    // later.
    await setTimeout(500)
    expect(cardsOf(opened)).toEqual(CARDS)
    const again = await opened.reopen()
    expect(cardsOf(again)).toEqual(CARDS)
    expect(again.office.notes).toMatchObject([{ body: 'Soup. Bread.\n' }])
    flushSaves()
    expect(await onDisk()).toEqual(CARDS)
  })

  describe('a card that a teammate deleted, the newest of all,', () => {
    const NEWEST = ['c0: c0', 'c1: c1', 'c2: c2', 'new: new']
    const LEFT = NEWEST.slice(0, 3)

    /** A project whose board is committed, and a clone of it in which the newest card is deleted since. */
    const deletedThere = async (): Promise<{ readonly opened: OpenedOffice; readonly theirs: string }> => {
      // The first commit has the board without the newest card. The second adds that card together
      // with another file, which lets a test take back both at once.
      await project.commit('The board', { [BOARD]: boardOf(...someCards(3)) })
      const newest = card('new', { updatedAt: Date.now() })
      await project.commit('Soup', { 'menu.txt': 'Soup', [BOARD]: boardOf(...someCards(3), newest) })
      const opened = await openOffice(project)
      const theirs = await temporaryFolder()
      await project.git('clone', '--quiet', '.', theirs)
      await writeFile(join(theirs, BOARD), boardOf(...someCards(3)))
      await project.git('-C', theirs, ...KIM, 'commit', '--quiet', '--all', '--message', 'Not needed')
      return { opened, theirs }
    }
    // A clone doesn't inherit the settings of the repository it was made from, so the commit there
    // gets its author this way. Git wants these options before the name of the command.
    const KIM = ['-c', 'user.name=Kim', '-c', 'user.email=kim@example.com']

    test.each([
      ['a pull', ['--ff-only'], {}],
      ['a merge with own work', ['--no-rebase', '--no-edit'], { 'bread.txt': 'Rye' }],
      ['a rebase of own work', ['--rebase'], { 'bread.txt': 'Rye' }],
    ])('goes with %s', async (_, how, own) => {
      const { opened, theirs } = await deletedThere()
      // Without own work nothing is committed, and the pull can just move forward. With it the two
      // histories part, which the merge and the rebase need.
      if (Object.keys(own).length) await project.commit('Own work', own)
      await project.git('pull', '--quiet', ...how, theirs, 'main')
      await vi.waitFor(() => expect(cardsOf(opened)).toEqual(LEFT))
      // A later save must write the board without the deleted card and not bring it back from
      // memory.
      opened.office.saveCard({ id: 'c0', title: 'Mine' })
      flushSaves()
      expect(await onDisk()).toEqual(['c0: Mine', ...LEFT.slice(1)])
    })

    test('goes at the next start', async () => {
      const { opened, theirs } = await deletedThere()
      opened.office.dispose()
      await project.git('pull', '--quiet', theirs, 'main')
      const again = await opened.reopen()
      await vi.waitFor(() => expect(cardsOf(again)).toEqual(LEFT))
      flushSaves()
      await vi.waitFor(async () => expect(await onDisk()).toEqual(LEFT))
      // The board file equals the commit, so opening the project leaves nobody with a change they
      // didn't make.
      expect(await project.git('status', '--short', BOARD)).toBe('')
    })

    test('goes with a conflict about other cards', async () => {
      const { opened, theirs } = await deletedThere()
      // c2 stands right before the deleted card, so the two changes meet in one place and git
      // can't merge them.
      opened.office.saveCard({ id: 'c2', title: 'Mine' })
      flushSaves()
      await project.git('commit', '--quiet', '--all', '--message', 'Own work')
      // The pull stops with an error and leaves the conflict in the file. The result below still
      // has to hold both: the own title for c2 and the deletion of the other card.
      await expect(project.git('pull', '--quiet', '--no-rebase', theirs, 'main')).rejects.toThrow()
      const left = ['c0: c0', 'c1: c1', 'c2: Mine']
      await vi.waitFor(() => expect(cardsOf(opened)).toEqual(left))
      await vi.waitFor(async () => expect(await onDisk()).toEqual(left))
    })

    test('stays when only the work is taken back that was committed with it', async () => {
      const { opened } = await deletedThere()
      // The last commit brought the menu and the card together, so taking it back removes the card
      // from the file although nobody deleted it.
      await project.git('revert', '--no-edit', 'HEAD')
      expect(await onDisk()).toEqual(LEFT)
      // The cards should stay as they are, so there is no change to wait for, only time for one to
      // show up.
      await setTimeout(800)
      expect(cardsOf(opened)).toEqual(NEWEST)
    })
  })

  test('a new card stays when a commit’s hooks format the committed board', async () => {
    await project.commit('The board', { [BOARD]: boardOf(...someCards(3)) })
    const opened = await openOffice(project)
    opened.office.saveCard({ id: 'new' })
    flushSaves()
    // The committed board comes back without the new card, and the next line writes the same three
    // cards on a single line. To the office that is a changed file that lacks a card, but no
    // deletion.
    await project.git('restore', '.')
    await project.write({ [BOARD]: JSON.stringify({ cards: someCards(3) }) })
    await setTimeout(800)
    expect(cardsOf(opened)).toEqual(['c0: c0', 'c1: c1', 'c2: c2', 'new: Untitled'])
  })

  test('what changed just as a stash was taken back is written', async () => {
    const { office } = await goneOn()
    await project.write({ 'README.md': 'Half a thought' })
    await project.git('stash', 'push', '--quiet', 'README.md')
    // This change is still waiting when the stash goes, and it isn't saved a second time, so it
    // has to be written along with the next save.
    office.saveCard({ id: 'c0', title: 'Last words' })
    // Removing the reference leaves the repository without a stash, as when the last one is taken
    // back.
    await rm(join(project.folder, '.git', 'refs', 'stash'))
    office.saveSprints()
    await vi.waitFor(async () => expect(await onDisk()).toContain('c0: Last words'))
  })

  test('a switch in a terminal to a branch that still tracks them takes none, and neither does the way back', async () => {
    const opened = await goneOn()
    await project.git('branch', 'old')
    // With --cached the file stays in the folder and only leaves the index, so main no longer
    // tracks the board while 'old' still does.
    await project.git('rm', '--quiet', '--cached', BOARD)
    await project.git('commit', '--quiet', '--message', 'Leave the board out')
    const held = cardsOf(opened)
    for (const branch of ['old', 'main']) {
      // On the way to 'old' the committed board takes the place of the current one. On the way
      // back git removes the file, since main doesn't have it. Neither may reach the cards.
      await project.git('switch', '--quiet', branch)
      await setTimeout(800)
      expect(cardsOf(opened)).toEqual(held)
    }
    expect(cardsOf(await opened.reopen())).toEqual(held)
  })
})
