/*
 * Checks that no text of a note is lost between the office, its file, other programs, git and
 * teammates. Typically two sides change the same note, and the result must hold both edits, each
 * of them once. To make a write fail, tests put a folder at the note's path plus '.tmp': the note
 * itself can still be read and edited, and removing the folder lets the next try succeed. Further
 * tests cover the reports that move from notes to cards when a project opens, and sprints, which
 * are merged with their file much like notes.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { leaveToGit } from '../../../src/main/files/listFile'
import { boardPath, writeBoard } from '../../../src/main/files/project/boardFile'
import { notesDir, writeNote } from '../../../src/main/files/project/noteFiles'
import { gitInit } from '../../../src/main/git/changes'
import { LiveSync } from '../../../src/main/server/liveSync'
import type { Note } from '../../../src/shared/documents/notes'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { card } from '../../kit/card'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { standInCopy } from '../../kit/standInCopy'

test('a note is written, tied to its cards and shown', async () => {
  const { office, events } = await openOffice(await temporaryProject())
  const [a, b] = [office.saveCard({ id: 'a' }), office.saveCard({ id: 'b' })]
  // The title comes with spaces around it, which must be gone in the note.
  const note = office.saveNote({ title: ' Plan ', body: 'Text', cardIds: [b.id] })
  expect(note).toMatchObject({ title: 'Plan', createdBy: 'me', visibility: 'project' })
  const since = events.length
  // The note moves from b to a, and one event brings both cards, so the window doesn't see the
  // note on neither or on both. The createdAt of 5 is ignored: a note keeps the time when it was
  // made.
  office.saveNote({ id: note.id, cardIds: [a.id], createdAt: 5 }, 'lead')
  expect(events.slice(since)).toMatchObject([
    {
      type: 'cards',
      cards: [
        { id: 'a', noteIds: [note.id] },
        { id: 'b', noteIds: [] },
      ],
    },
    { type: 'notes', notes: [{ title: 'Plan', createdAt: note.createdAt, updatedBy: 'lead' }] },
  ])
  expect(readFileSync(office.docFile(note.id), 'utf8')).toContain('title: Plan')

  // Deleting also takes the note off its card and removes the file, so no card points to nothing.
  office.act({ type: 'note_delete', id: note.id })
  expect([office.notes, office.board.get('a')?.noteIds]).toEqual([[], []])
  expect(existsSync(office.docFile(note.id))).toBe(false)

  office.setSettings({ ...office.settings, docSharing: 'workspace' })
  // A window may send its last words just after the note was deleted. Since the id no longer
  // exists, they must not bring the note back, while a save without an id makes a new one.
  office.act({ type: 'note_save', note: { id: note.id, body: 'typed just before' } })
  expect(office.notes).toEqual([])
  office.act({ type: 'note_save', note: {} })
  expect(office.notes).toMatchObject([{ title: 'Untitled', visibility: 'workspace' }])
})

test('a scratchpad that only the person sees stays out of commits until it is shared', async () => {
  // There is no repository yet, so the first scratchpad is made before git could be told to leave
  // it out. Setting git up later has to catch up on that.
  const project = await temporaryProject({ git: false })
  const { office } = await openOffice(project)
  // The option makes git list each untracked file. Otherwise it might name only the folder, which
  // wouldn't show which note is offered.
  const offered = () => project.git('status', '--short', '--untracked-files=all', '--', '.halvo/notes')
  const early = office.saveNote({ individual: true })
  await gitInit(project.folder)
  expect(await offered()).toBe('')
  office.saveNote({ individual: true })
  const shared = office.saveNote({})
  await expect.poll(offered).toBe(`?? .halvo/notes/${shared.id}.md`)
  office.deleteNote(shared.id)
  // Sharing has to undo what kept the file out, so the same path is offered for a commit from now
  // on.
  office.saveNote({ id: early.id, individual: false })
  await expect.poll(offered).toBe(`?? .halvo/notes/${early.id}.md`)
})

test('what another program writes into a note right before it is saved stays', async () => {
  const { office } = await openOffice(await temporaryProject())
  const { id, updatedAt } = office.saveNote({ title: 'Menu', body: 'Soup.\n\nBread.' })
  const file = office.docFile(id)
  // Changes the file directly and at once, so the office gets no chance to notice before the save
  // that follows.
  const edit = (from: string, to: string): void =>
    writeFileSync(file, readFileSync(file, 'utf8').replace(from, to))

  edit('Soup.', 'Soup. Hot.')
  edit('title: Menu', 'title: Lunch')
  // The body was typed without knowing of 'Hot.', and no title is given. The save has to find both
  // changes in the file, so the result has the new title, 'Hot.' from the file and 'Warm.' from
  // the call.
  const saved = office.saveNote({ id, body: 'Soup.\n\nBread. Warm.' })
  expect(saved).toMatchObject({ title: 'Lunch', body: 'Soup. Hot.\n\nBread. Warm.\n' })

  // The window's text may be older than what came meanwhile.
  const typed = { id, body: 'Soup.\n\nBread. Warm. Today.' }
  // The earlier text tells what was really typed: compared with it, only 'Today.' is new. That
  // word is added to the current text, and 'Hot.', which the window never saw, stays.
  office.act({ type: 'note_save', note: typed, before: 'Soup.\n\nBread. Warm.' })
  expect(office.notes).toMatchObject([{ body: 'Soup. Hot.\n\nBread. Warm. Today.\n' }])
  // Without an earlier text the body is taken as it stands, so 'Today.' is gone again.
  office.act({ type: 'note_save', note: { id, body: 'Soup. Hot.\n\nBread. Warm.' } })

  // A teammate's version takes it in too, and they get what it held besides.
  const push = vi.spyOn(office, 'push')
  edit('Hot.', 'Hot. Salted.')
  const remote = { ...saved, body: 'Leek soup. Hot.\n\nBread. Warm.', updatedAt: updatedAt + 1 }
  office.applyRemote({ notes: [remote] })
  const both = { title: 'Lunch', body: 'Leek soup. Hot. Salted.\n\nBread. Warm.\n' }
  expect(office.notes).toMatchObject([both])
  // Exactly one push, with the merged text, because the teammate's version lacks 'Salted.' and
  // they would never get it otherwise.
  expect(push.mock.calls).toMatchObject([[{ note: both }]])
  expect(readFileSync(file, 'utf8')).toContain(both.body)
})

test('what is written while the project’s folder is away is there once it is back', async () => {
  const { office, reopen } = await openOffice(await temporaryProject())
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup.' })
  renameSync(office.folder, `${office.folder}-away`)
  office.saveNote({ id, body: 'Soup. Bread.' })
  // The second save builds on the first, which was never written, so only the latest text may
  // appear when the folder is back.
  office.saveNote({ id, body: 'Soup. Bread. Tea.' })
  office.saveNote({ title: 'Prices', body: '$4' })
  // An empty project in its place would be taken for the real one.
  expect(() => office.saveProjectFacts('We sell soup.')).toThrow("The project's folder is gone.")
  expect(existsSync(office.folder)).toBe(false)
  renameSync(`${office.folder}-away`, office.folder)
  // Polled without any further save, so the office itself must notice that the folder is back.
  await expect.poll(() => readdirSync(notesDir(office.folder))).toHaveLength(2)
  const { notes } = (await reopen()).office
  expect(notes.map(({ body }) => body.trim()).toSorted()).toEqual(['$4', 'Soup. Bread. Tea.'])
})

test('what can’t be written is kept, and written once that works', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { office } = await openOffice(await temporaryProject())
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup.' })
  const file = office.docFile(id)
  // A folder stands where the text is written first.
  mkdirSync(`${file}.tmp/x`, { recursive: true })
  office.act({ type: 'note_save', note: { id, body: 'Soup. Bread.' }, before: 'Soup.' })
  // What was typed before is itself still unwritten, so the office has to compare with its own
  // memory and not with the file.
  office.act({ type: 'note_save', note: { id, body: 'Soup. Bread. Tea.' }, before: 'Soup. Bread.' })
  expect(office.notes).toMatchObject([{ body: 'Soup. Bread. Tea.' }])
  // Counts the lines in the lead's chat that begin this way, to show that the person hears of the
  // trouble once and not with every new try.
  const told = (): number =>
    office.chatOf(office.leadId).list.filter(line => 'text' in line && line.text.startsWith('Your notes can'))
      .length
  await expect.poll(told).toBe(1)
  // The file can still be changed by others while the office can't write it. The try that succeeds
  // has to take 'Hot' from here and 'Bread. Tea.' from memory.
  writeFileSync(file, readFileSync(file, 'utf8').replace('Soup.', 'Hot soup.'))
  rmSync(`${file}.tmp`, { recursive: true })
  await expect.poll(() => readFileSync(file, 'utf8')).toContain('Hot soup. Bread. Tea.')
  expect(office.notes).toMatchObject([{ body: 'Hot soup. Bread. Tea.\n' }])
  expect(told()).toBe(1)
})

test('what can’t be written outlasts a quit, and says so until it is', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { office, reopen } = await openOffice(await temporaryProject())
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup.' })
  const file = office.docFile(id)
  // With recursive, the '.tmp' folder is made along with x, and a folder can't be opened for
  // writing as a file.
  mkdirSync(`${file}.tmp/x`, { recursive: true })
  office.saveNote({ id, body: 'Soup. Bread.' })
  const unsaved = office.saveNote({ title: 'Prices', body: '$4' })
  // Only the blocked note is listed, as the other one has a file of its own and was written.
  expect(office.snapshot().unsavedNotes).toEqual([id])
  expect(readFileSync(office.docFile(unsaved.id), 'utf8')).toContain('$4')
  office.dispose()
  // The file changes while the office is closed. On opening, the unsaved text is merged into this
  // one and doesn't replace it.
  writeFileSync(file, readFileSync(file, 'utf8').replace('Soup.', 'Hot soup.'))

  const { office: again, events } = await reopen()
  expect(again.notes.find(note => note.id === id)?.body.trim()).toBe('Hot soup. Bread.')
  expect(again.snapshot().unsavedNotes).toEqual([id])
  rmSync(`${file}.tmp`, { recursive: true })
  await expect.poll(() => readFileSync(file, 'utf8')).toContain('Hot soup. Bread.')
  // The list is removed when its last note is written, not left empty, while the window is told
  // with an empty list.
  expect(again.state.unsavedNotes).toBeUndefined()
  expect(events).toContainEqual({ type: 'unsaved_notes', ids: [] })
})

test('what can’t be written yet outlasts what a teammate writes in the note, and that they delete it', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { office } = await openOffice(await temporaryProject())
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup.' })
  const server = standInCopy()
  const sync = new LiveSync(server.copy, office.syncTarget(), 'me')
  onTestFinished(() => sync.stop())
  await sync.start()
  const row = server.row('notes', id)
  // Blocked only after the sync has started, so the server has the first text and the next save
  // exists in this office alone.
  mkdirSync(`${office.docFile(id)}.tmp/x`, { recursive: true })
  office.saveNote({ id, body: 'Soup. Bread.' })
  const text = (): string | undefined => office.notes[0]?.body.trim()

  // A second ahead, so the teammate's version is newer than the save that couldn't be written.
  const at = Date.now() + 1000
  if (row) server.put('notes', { ...row, body: 'Hot soup.', updated_at: new Date(at).toISOString() })
  server.tell('notes', id, at)
  await expect.poll(text).toBe('Hot soup. Bread.')
  server.drop('notes', id)
  // The deletion isn't announced, so the sync is told that it may have missed something and finds
  // out by itself. The note must survive, since its text is nowhere else.
  await sync.catchUp({ mayHaveMissed: true })
  expect(text()).toBe('Hot soup. Bread.')
})

test('what a teammate writes while a sync has the note aside comes once', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { office } = await openOffice(await temporaryProject())
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup.' })
  const server = standInCopy(undefined, 'aside')
  const sync = new LiveSync(server.copy, office.syncTarget(), 'me')
  office.setSync(sync)
  await sync.start()
  const write = async (body: string): Promise<void> => {
    // A row that isn't there fails the test here and not as an empty note later on.
    const [row, at] = [server.row('notes', id) ?? expect.unreachable(), Date.now() + 1000]
    server.put('notes', { ...row, body, updated_at: new Date(at).toISOString() })
    server.tell('notes', id, at)
    // Gives the change time to arrive before the next one is made, so they come one by one.
    await pause(400)
  }
  // While this runs, the note is set aside for git, and two versions arrive in that time. Each
  // word they add has to be in the final text once, not once for each version that held it.
  await leaveToGit(office.folder, async () => {
    await write('Soup. Hot.')
    await write('Soup. Salted. Hot.')
  })
  await write('Soup. Leek. Salted. Hot.')
  await expect.poll(() => office.notes[0]?.body.trim()).toBe('Soup. Leek. Salted. Hot.')
})

test('what teammates heard in a live room before its window left comes back from them once', async () => {
  const { office } = await openOffice(await temporaryProject())
  const agreed = office.saveNote({ title: 'Menu', body: 'Soup.' })
  const { id, updatedAt } = agreed
  const save = (body: string, before: string, isHeard = false): void =>
    office.act({ type: 'note_save', note: { id, body }, before, isHeard })
  // Marked as heard: the teammates have this change from the live room already, so it will be part
  // of the version they send.
  save('Soup. Hot today.', 'Soup.', true)
  save('Soup. Hot today. With leeks.', 'Soup. Hot today.')
  const theirs = { ...agreed, body: 'Soup. Very hot. Hot today. From noon on.', updatedAt: updatedAt + 1 }
  // The last version that both had is still 'Soup.', so seen from there each side has added 'Hot
  // today.'. Because that was heard, it counts as theirs, and only 'With leeks.' is left to be
  // added.
  office.applyRemote({ notes: [theirs], agreedNotes: new Map([[id, agreed]]) })
  expect(office.notes[0]?.body.trim()).toBe('Soup. Very hot. Hot today. From noon on. With leeks.')
})

test('agents leave notes on cards, and rewrite their own', async () => {
  const { office } = await openOffice(await temporaryProject())
  const target = office.saveCard({})
  const { id } = office.saveWorkNote(target, { id: 'n', title: 'First', body: '1' }, 'lead')
  office.saveWorkNote(target, { title: 'Second', body: '2' }, 'writer')
  // The note is rewritten in its place and still belongs to the lead, although the writer's id is
  // given here. A call without an id adds a note instead.
  office.saveWorkNote(target, { id, title: 'First', body: 'new' }, 'writer')
  expect(office.board.get(target.id)?.workNotes).toMatchObject([
    { id: 'n', by: 'lead', body: 'new', updatedAt: expect.any(Number) },
    { by: 'writer', body: '2' },
  ])
  office.deleteCard(target.id)
  // The card object is still at hand, but what counts is whether its id is on the board.
  expect(() => office.saveWorkNote(target, { title: '', body: '' }, 'lead')).toThrow("isn't on the board")
})

describe('when a project opens', () => {
  // By default the lead changed the note last and nobody is named as its maker, so a test has to
  // say createdBy where that matters.
  const note = (id: string, rest: Partial<Note> = {}): Note => ({
    id,
    title: id,
    body: `\n${id}\n`,
    cardIds: [],
    createdAt: 5,
    updatedAt: 6,
    updatedBy: 'lead',
    ...rest,
  })

  test('agents’ reports go to their cards', async () => {
    const project = await temporaryProject()
    // The first card has an empty work note with the report's id already, as if a move had stopped
    // halfway. It must be filled and not joined by a second one.
    writeBoard(project.folder, [
      card('done', {
        column: 'done',
        noteIds: ['report', 'doc'],
        workNotes: [{ id: 'report', title: '', body: '', by: '', at: 1 }],
      }),
      card('todo', { noteIds: ['report'] }),
    ])
    // Only the first of these moves. The second has no card left to go to, the third is a
    // document, the fourth is the person's and the last is a private scratchpad.
    const notes = [
      note('report', { createdBy: 'lead', cardIds: ['done', 'todo'] }),
      note('orphan', { cardIds: ['gone'] }),
      note('doc', { createdBy: 'lead', cardIds: ['done'], kind: 'document' }),
      note('mine', { updatedBy: 'me' }),
      note('scratch', { individual: true }),
    ]
    for (const each of notes) writeNote(project.folder, each)

    const opened = await openOffice(project)
    const { office } = opened
    const kinds = office.notes.map(({ id, ownerId, team }) => [id, ownerId, team])
    expect(kinds.toSorted((a, b) => String(a).localeCompare(String(b)))).toEqual([
      ['doc', 'lead', undefined],
      ['mine', undefined, undefined],
      ['orphan', 'lead', true],
      ['scratch', undefined, undefined],
    ])
    // The text loses the blank lines around it, and the time is the 5 when the report was made,
    // not the 6 of its last change.
    const report = { id: 'report', title: 'report', body: 'report', by: 'lead', at: 5 }
    expect(office.board.list).toMatchObject([
      { id: 'done', noteIds: ['doc'], workNotes: [report] },
      { id: 'todo', noteIds: [], workNotes: [report] },
    ])
    // One entry for one report, even though it went to two cards. It names the first of them.
    expect(office.changelog).toMatchObject([
      {
        kind: 'migrated',
        agentId: 'lead',
        cardId: 'done',
        cardTitle: 'done',
        title: 'report',
        summary: 'report',
      },
    ])
    // As after a kill in this very moment: the cards are on disk already.
    expect(readFileSync(boardPath(project.folder), 'utf8')).toContain('"body": "report"')

    const files = (): readonly string[] =>
      readdirSync(notesDir(project.folder)).map(name =>
        readFileSync(`${notesDir(project.folder)}/${name}`, 'utf8'),
      )
    const before = files()
    // Opening again must find nothing left to move: no second entry, and not one file that
    // differs.
    const again = await opened.reopen()
    expect([again.office.changelog.length, files()]).toEqual([1, before])
  })
})

test('a report stays in the notes while its card can’t be written', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const project = await temporaryProject()
  writeBoard(project.folder, [card('a')])
  const report = { id: 'r', title: 'R', body: 'Text', cardIds: ['a'], createdAt: 5, updatedAt: 6 }
  writeNote(project.folder, { ...report, createdBy: 'lead' })
  // A folder stands where the text is written first.
  await project.write({ '.halvo/board.json.tmp/x': '' })
  const { office } = await openOffice(project)
  // If the note were removed although the board can't be written, the report would be on disk in
  // neither place.
  expect(office.notes).toMatchObject([{ id: 'r' }])
  expect(existsSync(office.docFile('r'))).toBe(true)
})

test('sprints that changed get a new time stamp, and what a pull brought is kept', async () => {
  const project = await temporaryProject()
  const sprint: Sprint = {
    id: 'a',
    goal: 'A',
    status: 'planning',
    createdAt: 1,
    cardIds: [],
    burndown: [],
    updatedAt: 2,
  }
  await project.write({
    '.halvo/sprints.json': JSON.stringify({ sprints: [sprint, { ...sprint, id: 'b' }] }),
  })
  const { office, events } = await openOffice(project)
  const push = vi.spyOn(office, 'push')
  // Nothing has changed, so the stamps stay at 2 and nothing is sent to the teammates.
  office.saveSprints()
  expect(push).not.toHaveBeenCalled()
  expect(events.at(-1)).toMatchObject({ type: 'sprints', sprints: [{ updatedAt: 2 }, { updatedAt: 2 }] })

  office.sprints = office.sprints.map(each => (each.id === 'a' ? { ...each, goal: 'New' } : each))
  // At once before the save, which would otherwise find that the office has noticed the pull already.
  const pulled = { sprints: [sprint, { ...sprint, id: 'b' }, { ...sprint, id: 'pulled' }] }
  writeFileSync(join(project.folder, '.halvo/sprints.json'), JSON.stringify(pulled))
  office.saveSprints()
  // Only the sprint changed here is sent. The one that came with the pull is taken in, but it
  // isn't this office's news.
  expect(push.mock.calls).toMatchObject([[{ sprint: { id: 'a', goal: 'New' } }]])
  expect(office.sprints.map(({ id, goal }) => `${id} ${goal}`)).toEqual(['a New', 'b A', 'pulled A'])
  expect(office.sprints[0]?.updatedAt).toBeGreaterThan(2)
  expect(await project.read('.halvo/sprints.json')).toContain('pulled')
})
