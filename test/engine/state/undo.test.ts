/*
 * Checks that what an agent's turn did to files can be taken back, and that undo refuses or
 * reports where it would lose something. Some tests play the turn themselves: edit keeps the
 * original and then writes, recordTurn closes the turn, and undoTurn restores from the kept
 * copies. The others have a scripted model run real tools through say and idle, so the office
 * itself must find out which files a command is about to touch. A running turn is imitated by
 * setting an agent's turn by hand. The app view and the statfsSync mock outlive a test, so whoever
 * changes them registers a reset with atEnd.
 */
import type * as NodeFs from 'node:fs'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, test, vi } from 'vitest'
import { loadTeam } from '../../../src/main/agents/loadTeam'
import { setAppView } from '../../../src/main/basics/appView'
import { LARGEST_FILE } from '../../../src/main/files/project/checkpoints'
import type { TurnRecord } from '../../../src/main/office/agents/liveAgent'
import { plainTurnError } from '../../../src/shared/chat/turnErrors'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { idle, say } from '../../kit/lead'
import { scriptedModel, tool } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

// The wrapped statfsSync calls the real one until a test gives it another result. The rest of the
// module stays real, because these tests read and write actual files.
vi.mock('node:fs', async original => {
  const fs = await original<typeof NodeFs>()
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) }
})

/**
 * There is no repository here, so whatever comes back must come from the turn's own copies and not
 * from git.
 */
const opened = async (): Promise<OpenedOffice> =>
  openOffice(await temporaryProject({ files: { 'a.ts': 'before', 'b.ts': 'before' }, git: false }))

type Turn = Pick<TurnRecord, 'id' | 'files' | 'startedAt'>

/**
 * Two turns made in the same millisecond would get equal start times, so a test that depends on
 * their order passes its own.
 */
const turnOf = (id: string, startedAt = Date.now()): Turn => ({ id, files: new Map(), startedAt })

/** What a turn does before each of its edits, and then the edit. */
const edit = ({ office }: Pick<OpenedOffice, 'office'>, turn: Turn, file: string): void => {
  // This has to come before the write, or the copy would hold the turn's own text. For a file that
  // doesn't exist yet it records that absence, and undo then deletes the file.
  office.rememberOriginal(turn, join(office.folder, file))
  mkdirSync(dirname(join(office.folder, file)), { recursive: true })
  // The text names its turn, so a test can read from a file whose edit it holds at the moment.
  writeFileSync(join(office.folder, file), `by ${turn.id}`)
}

/**
 * A missing file gives undefined, which keeps it apart from an empty one.
 */
const textOf = ({ office }: OpenedOffice, file: string): string | undefined => {
  const path = join(office.folder, file)
  return existsSync(path) ? readFileSync(path, 'utf8') : undefined
}

test('undo puts back what a turn changed, once, and tells its agent', async () => {
  const project = await opened()
  const { office, events } = project
  const lead = office.mustGet('lead')
  const turn = turnOf('t1')
  // The second edit of a.ts finds “by t1” on disk. Only the copy from the first edit may count, or
  // undo would bring back the turn's own text.
  for (const file of ['a.ts', 'a.ts', 'new/c.ts', 'b.ts']) edit(project, turn, file)
  // A turn without files leaves no record, so the list below holds t1 alone.
  office.recordTurn(lead, turnOf('only looked'))
  office.recordTurn(lead, turn)
  expect(office.state.turns.map(({ id }) => id)).toEqual(['t1'])
  expect(events.slice(-2)).toMatchObject([
    { type: 'message', message: { kind: 'changes', turnId: 't1' } },
    { type: 'work', turns: [{ id: 't1', agentId: 'lead' }] },
  ])

  // After reopening, undo can rely only on what was saved to disk: the record of the turn and its
  // copies.
  const again = await project.reopen()
  again.office.act({ type: 'turn_undo', turnId: 't1' })
  await vi.waitFor(() => expect(again.office.state.turns).toMatchObject([{ undone: true }]))
  expect(['a.ts', 'b.ts', 'new/c.ts'].map(file => textOf(again, file))).toEqual([
    'before',
    'before',
    undefined,
  ])
  // a.ts is named once despite its two edits, and the files stand in the order in which they were
  // first changed.
  expect(again.office.state.inbox.get('lead')).toEqual([
    `The user undid your edits to: a.ts, ${join('new', 'c.ts')}, b.ts. Those files are back to how they were before that turn.`,
  ])
  writeFileSync(join(office.folder, 'a.ts'), 'later')
  // The turn is already marked as undone, so this second call must leave the later text alone.
  again.office.undoTurn('t1')
  expect(textOf(again, 'a.ts')).toBe('later')
})

test('a photo and a menu that commands name to change them come back, and what a script wrote stays', async () => {
  // The zero byte makes the contents binary. The files are written after the project was set up,
  // so they aren't part of what its repository started with.
  const files = { 'Shop photo.png': 'A\0', 'new.png': 'B\0', 'menu.pdf': 'C\0', 'Prices.xlsx': 'D\0' }
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject())
  const { office } = project
  for (const [file, text] of Object.entries(files)) writeFileSync(join(office.folder, file), text)
  const script = "require('fs').writeFileSync('Prices.xlsx', 'E\\0')"
  // The first command names all four files but changes only two: new.png is copied from and
  // Prices.xlsx is merely read. The last command does change Prices.xlsx, but from inside a
  // script, and its own text names only raise.cjs.
  model.replies(
    tool('Bash', { command: "cp new.png 'Shop photo.png' && rm menu.pdf && cat Prices.xlsx" }),
    tool('Write', { file_path: join(office.folder, 'raise.cjs'), content: script }),
    tool('Bash', { command: 'node raise.cjs' }),
    'Done.',
  )
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'Prices.xlsx')).toBe('E\0')
  const [turn] = office.state.turns
  expect(turn?.files.map(({ path }) => path.slice(office.folder.length + 1)).toSorted()).toEqual([
    'Shop photo.png',
    'menu.pdf',
    'raise.cjs',
  ])
  office.undoTurn(turn?.id ?? '')
  // Prices.xlsx keeps the script's “E”, since no copy of it was made. The other three have their
  // first contents again.
  expect(Object.keys(files).map(file => textOf(project, file))).toEqual(['A\0', 'B\0', 'C\0', 'E\0'])
})

test('a file that a command deletes in the background comes back', async () => {
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files: { 'small.csv': '1' }, git: false }))
  // This answers the notice that the background command has finished. The replies below are used
  // up before that.
  model.on(/<status>completed/, 'Done.')
  // The sleep puts the deletion after the tool call has returned, so the copy has to be made when
  // the command starts and not when its effect shows.
  model.replies(tool('Bash', { command: 'sleep 2; rm small.csv', run_in_background: true }), 'It runs.')
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'small.csv')).toBeUndefined()
  project.office.undoTurn(project.office.state.turns[0]?.id ?? '')
  expect(textOf(project, 'small.csv')).toBe('1')
})

test('a folder that a command deleted comes back with all in it', async () => {
  setAppView('developer')
  // The view is shared by all tests in this process, so it is set back even if this one fails.
  atEnd(() => setAppView('simple'))
  // The names with umlauts and the nested folder check that whole paths are restored, and not just
  // the files directly inside the deleted folder.
  const files = { 'Skripte/Häufigkeit.R': 'x <- 1', 'Skripte/Bilder/Käfer.png': 'A\0', 'Arbeit.docx': 'B\0' }
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files, git: false }))
  model.replies(tool('Bash', { command: 'rm -rf Skripte' }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  expect(existsSync(join(project.office.folder, 'Skripte'))).toBe(false)
  project.office.undoTurn(project.office.state.turns[0]?.id ?? '')
  expect(Object.keys(files).map(file => textOf(project, file))).toEqual(Object.values(files))
})

// The second value is the text of notes.md right after the command: undefined where git deletes
// it, the committed text where git restores it.
test.each([
  ['git rm -q notes.md menu.pdf', undefined],
  ['git rm -qr .', undefined],
  ['git restore notes.md && git checkout -q -- menu.pdf', 'Tea\n'],
])('what “%s” took away or put back comes back with undo', async (command, after) => {
  const project = await openOffice(
    await temporaryProject({ files: { 'notes.md': 'Tea\n', 'menu.pdf': 'A\0' } }),
  )
  const { office } = project
  const model = await scriptedModel()
  // git rm refuses a file with local changes, so only the restoring row gets an edit. There
  // “Cocoa” is overwritten with the committed “Tea”, and undo must bring back “Cocoa”, which git
  // never had.
  const edited = after === undefined ? 'Tea\n' : 'Cocoa\n'
  writeFileSync(join(office.folder, 'notes.md'), edited)
  model.replies(tool('Bash', { command }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'notes.md')).toBe(after)
  office.undoTurn(office.state.turns[0]?.id ?? '')
  expect(['notes.md', 'menu.pdf'].map(file => textOf(project, file))).toEqual([edited, 'A\0'])
})

test.each(['simple', 'developer'] as const)(
  'in the %s view, nothing that no copy can be kept of is deleted without asking',
  async view => {
    setAppView(view)
    atEnd(() => setAppView('simple'))
    const model = await scriptedModel()
    const project = await openOffice(await temporaryProject({ git: false }))
    const { office } = project
    const film = join(office.folder, 'Field film.mp4')
    // One byte above the limit is enough for no copy to be kept.
    writeFileSync(film, Buffer.alloc(LARGEST_FILE + 1))
    // Removing the link leaves the film in place, so the first command must run without a question
    // even though the link leads to a file that is too large.
    symlinkSync(film, join(office.folder, 'link'))
    model.replies(
      tool('Bash', { command: 'rm link' }),
      tool('Bash', { command: "rm 'Field film.mp4'" }),
      'Done.',
    )
    say(project, 'Make room')
    // The single open request belongs to the second command, which is held until the answer, so
    // the film must still exist at this point.
    await vi.waitFor(() => expect(office.permissions.size).toBe(1))
    expect(existsSync(film)).toBe(true)
    expect([...office.permissions.values()][0]?.request).toMatchObject({ losesFiles: ['Field film.mp4'] })
    for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow: true })
    await idle(project)
    expect(existsSync(film)).toBe(false)
  },
)

test('while there is no room for copies, no file is deleted without asking', async () => {
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files: { 'small.csv': '1' }, git: false }))
  const { office } = project
  // The inner call runs first and supplies the real figures, of which only the number of free
  // blocks is replaced by 1. Later calls then report a disk that is almost full.
  vi.mocked(statfsSync).mockReturnValue(Object.assign(statfsSync(office.folder), { bavail: 1 }))
  atEnd(() => vi.mocked(statfsSync).mockReset())
  model.replies(tool('Bash', { command: 'rm small.csv' }), 'Done.')
  say(project, 'Make room')
  await vi.waitFor(() => expect(office.permissions.size).toBe(1))
  expect([...office.permissions.values()][0]?.request).toMatchObject({ losesFiles: ['small.csv'] })
  // Refusing must leave the file where it is. It is tiny, so the lack of room is the only reason
  // for the question.
  for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow: false })
  await idle(project)
  expect(textOf(project, 'small.csv')).toBe('1')
})

test('what a command changed elsewhere in the home folder is listed, shown and undone as well', async () => {
  const home = await temporaryFolder()
  // Node takes the home folder from HOME on Unix and from USERPROFILE on Windows, so both point to
  // the temporary one.
  setEnvironment({ HOME: home, USERPROFILE: home })
  const [script, thesis, hidden] = [join(home, 'count.R'), join(home, 'Thesis.docx'), join(home, '.settings')]
  for (const file of [script, thesis, hidden]) writeFileSync(file, 'old')
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ git: false }))
  const { office } = project
  const command = `echo new > '${script}' && echo new > '${hidden}' && rm '${thesis}'`
  model.replies(tool('Bash', { command }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  const id = office.state.turns[0]?.id ?? ''
  // The command changes three files, but the one whose name starts with a dot isn't listed. Files
  // outside the project appear with their full path, and the sets leave their order open.
  expect(new Set(office.turnFiles(id).map(({ path }) => path))).toEqual(new Set([script, thesis]))
  expect(await office.turnVersions(id, script)).toMatchObject({ original: 'old', modified: 'new\n' })
  office.undoTurn(id)
  expect([script, thesis].map(file => readFileSync(file, 'utf8'))).toEqual(['old', 'old'])
})

test('what a turn changed is told apart from all else in its files, which git may never have seen', async () => {
  const project = await openOffice(await temporaryProject())
  const { office } = project
  const [list, menu] = ['Price list.csv', 'menu.md'].map(file => join(office.folder, file))
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.60\nSencha,3.90\nRooibos,3.40\n')
  const turn = turnOf('t1')
  for (const path of [list, menu]) office.rememberOriginal(turn, path ?? '')
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.80\n')
  writeFileSync(menu ?? '', 'Earl Grey\n')
  office.recordTurn(office.mustGet('lead'), turn)
  // This line comes after the turn was recorded. Matcha must show up neither in the counts nor in
  // the modified version, so both have to rest on the text as the turn left it.
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.80\nMatcha,5.50\n')

  // The new Earl Grey line is the one insertion. The old Earl Grey line, Sencha and Rooibos are
  // the three deletions. menu.md didn't exist when it was remembered, hence its status A.
  expect(office.turnFiles('t1')).toEqual([
    { path: 'Price list.csv', status: 'M', insertions: 1, deletions: 3 },
    { path: 'menu.md', status: 'A', insertions: 1, deletions: 0 },
  ])
  expect(await office.turnVersions('t1', 'Price list.csv')).toEqual({
    original: 'Tea,Cup\nEarl Grey,3.60\nSencha,3.90\nRooibos,3.40\n',
    modified: 'Tea,Cup\nEarl Grey,3.80\n',
    binary: false,
  })
})

test('undo finds a turn’s files in the folder that the project’s was renamed to', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['a.ts', 'new.ts']) edit(project, turn, file)
  office.recordTurn(office.mustGet('lead'), turn)
  const folder = `${office.folder}-renamed`
  atEnd(() => rmSync(folder, { recursive: true, force: true }))
  renameSync(office.folder, folder)
  // The record was made under the old path, so the turn's files have to be looked up relative to
  // the folder that is open now.
  const again = await project.reopen({ folder, loadRoster: how => loadTeam(folder, 'Project', how).agents })
  again.office.undoTurn('t1')
  expect(['a.ts', 'new.ts'].map(file => textOf(again, file))).toEqual(['before', undefined])
  // An undo that still wrote to the old place would have made this folder again.
  expect(existsSync(office.folder)).toBe(false)
})

const lastNote = ({ office }: OpenedOffice): unknown => office.chatOf('lead').list.at(-1)

test('of two turns on a file, the one that began last is undone first, whichever ended last', async () => {
  const project = await opened()
  const { office } = project
  const { id } = office.saveNote({ title: 'Prices', body: 'Soup 4' })
  // edit joins its path to the project folder, so the full path of the document is made relative
  // first.
  const file = relative(office.folder, office.docFile(id))
  const before = textOf(project, file)
  // Fixed start times make “long” the earlier turn. It edits first, so the copy kept for “short”
  // contains “by long”.
  const [long, short] = [turnOf('long', 1), turnOf('short', 2)]
  for (const turn of [long, short]) edit(project, turn, file)
  const [lead, other] = [...office.agents.values()]
  if (!lead || !other) expect.fail('A team of one')
  // While “short” is recorded, “long” still counts as running. It is recorded afterwards, so the
  // order of ending is the reverse of the order of beginning.
  Object.assign(other, { turn: long })
  office.recordTurn(lead, short)
  other.turn = undefined
  office.recordTurn(lead, long)
  writeFileSync(office.docFile(id), 'by hand')

  // Undoing “long” now would also wipe out what “short” did later, so nothing is restored and the
  // list of files is empty. The text written by hand stays too.
  expect(office.undoTurn('long')).toEqual([])
  const text = `Nothing was undone: ${lead.info.name} changed “Prices” after it, and would lose that. Undo that first.`
  expect(lastNote(project)).toMatchObject({ text })
  expect(plainTurnError(text)).toBeUndefined()
  expect(textOf(project, file)).toBe('by hand')
  const said = office.chatOf('lead').list
  // Whoever waits for it presses again.
  await Promise.all([office.undoByHand('short'), office.undoByHand('short')])
  expect(textOf(project, file)).toBe('by long')
  expect(office.chatOf('lead').list).toEqual(said)
  // With the later turn out of the way, the same call that was refused above goes through.
  office.undoTurn('long')
  expect(textOf(project, file)).toBe(before)
})

test('a document whose file an agent wrote anew is a document again once that is undone', async () => {
  const project = await opened()
  const { office } = project
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup', kind: 'document' })
  const turn = turnOf('t1')
  edit(project, turn, relative(office.folder, office.docFile(id)))
  office.recordTurn(office.mustGet('lead'), turn)
  // The notes are read from disk while the file holds only “by t1”. After the undo they are read
  // again, and the kind must come back from the restored file.
  office.takeInNotes()
  office.undoTurn('t1')
  office.takeInNotes()
  expect(office.notes).toMatchObject([{ title: 'Menu', kind: 'document' }])
})

test('nothing is undone in a file that a running turn has changed', async () => {
  const project = await opened()
  const { office } = project
  const [lead, other] = [...office.agents.values()]
  if (!lead || !other) expect.fail('A team of one')
  const [first, running] = [turnOf('first'), turnOf('running')]
  // The first turn changes two files and the running one only a.ts. The refusal covers the whole
  // turn, so b.ts keeps “by first” although nobody else is working on it.
  edit(project, first, 'a.ts')
  edit(project, first, 'b.ts')
  office.recordTurn(lead, first)
  // Undo learns of running turns through their agents, so this one is attached to its agent
  // without being recorded.
  Object.assign(other, { turn: running })
  edit(project, running, 'a.ts')
  expect(office.undoTurn('first')).toEqual([])
  expect(lastNote(project)).toMatchObject({
    text: `Nothing was undone: ${other.info.name} is changing the same files. Try again once that is done.`,
  })
  expect(['a.ts', 'b.ts'].map(file => textOf(project, file))).toEqual(['by running', 'by first'])
})

test('what the person writes in a file while an agent waits to change it stays theirs', async () => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files: { 'recipe.md': 'Flour\n' }, git: false }))
  const { office } = project
  // In this mode the edit waits for permission, which opens the gap in which the person writes.
  office.act({ type: 'set_permission_mode', agentId: 'lead', mode: 'default' })
  const recipe = join(office.folder, 'recipe.md')
  model.replies(
    tool('Read', { file_path: recipe }),
    tool('Edit', { file_path: recipe, old_string: 'Flour', new_string: 'Spelt' }),
    'Done.',
  )
  say(project, 'Improve the recipe')
  await vi.waitFor(() => expect(office.permissions.size).toBe(1))
  // The question is already open, so a copy made when it was asked would lack the butter line. The
  // copy has to be taken after the answer, just before the edit, or undo would delete what the
  // person wrote.
  writeFileSync(recipe, 'Flour\nButter, mine\n')
  for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow: true })
  await idle(project)
  expect(textOf(project, 'recipe.md')).toBe('Spelt\nButter, mine\n')
  office.undoTurn(office.state.turns[0]?.id ?? '')
  expect(textOf(project, 'recipe.md')).toBe('Flour\nButter, mine\n')
})

test('a turn that still runs keeps its copies when another one ends', async () => {
  const project = await opened()
  const { office } = project
  const lead = office.mustGet('lead')
  const running = turnOf('running')
  const reviewer = [...office.agents.values()].find(agent => agent !== lead) ?? expect.fail('A team of one')
  Object.assign(reviewer, { turn: running })
  edit(project, running, 'a.ts')
  // The turns run from t0 to t100, one more than the office keeps, so the oldest has to go.
  for (let at = 0; at < 101; at++) {
    const turn = turnOf(`t${at}`)
    edit(project, turn, 'b.ts')
    office.recordTurn(lead, turn)
  }
  expect(office.state.turns).toHaveLength(100)
  // The 100 recorded turns have their copies, and the running one makes 101. It is in no record
  // yet, so clearing out by the list of records alone would delete its copies.
  expect(readdirSync(office.checkpointDir)).toHaveLength(101)
  expect(existsSync(join(office.checkpointDir, 't0'))).toBe(false)
  // The turn ends only now, and its copy of a.ts must have outlived all the clearing above.
  reviewer.turn = undefined
  office.recordTurn(reviewer, running)
  office.undoTurn('running')
  expect(textOf(project, 'a.ts')).toBe('before')
})

test('an undo that can put nothing back says so, and can be tried again', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  edit(project, turn, 'a.ts')
  office.recordTurn(office.mustGet('lead'), turn)
  vi.spyOn(console, 'error').mockReturnValue()
  // Without the copies there is nothing to restore from, so the undo fails for the turn's only
  // file.
  rmSync(office.checkpointDir, { recursive: true })
  office.undoTurn('t1')
  // The turn isn't marked as undone, which leaves it open to another try, and the agent isn't told
  // of an undo that never happened.
  expect(office.state.turns[0]?.undone).toBeUndefined()
  expect(office.state.inbox.get('lead')).toBeUndefined()
  expect(office.chatOf('lead').list.at(-1)).toMatchObject({ kind: 'note', tone: 'error' })
})

test('a file that something is in the way of can be put back later', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['a.ts', 'b.ts']) edit(project, turn, file)
  office.recordTurn(office.mustGet('lead'), turn)
  vi.spyOn(console, 'error').mockReturnValue()
  const blocked = join(office.folder, 'b.ts')
  rmSync(blocked)
  // A folder with something in it now has the file's name, so b.ts can't be written there.
  mkdirSync(join(blocked, 'in the way'), { recursive: true })
  office.undoTurn('t1')
  expect(textOf(project, 'a.ts')).toBe('before')
  // One file is back and one isn't. The turn counts as undone only when nothing is left over, so
  // here it stays open.
  expect(office.state.turns).toEqual([expect.not.objectContaining({ undone: true })])
  expect(office.chatOf('lead').list.at(-1)).toMatchObject({
    text: expect.stringContaining("“b.ts” couldn't be put back."),
  })
  rmSync(blocked, { recursive: true })
  // The second try restores the missing file and only then marks the turn as undone.
  office.undoTurn('t1')
  expect(textOf(project, 'b.ts')).toBe('before')
  expect(office.state.turns).toMatchObject([{ undone: true }])
})
