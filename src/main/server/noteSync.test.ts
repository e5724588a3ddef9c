/*
 * Plays out races and lost answers between a project's notes and the server, in which words could
 * be lost or a deleted note could come back. Each test gives `NoteSync` a server copy and an
 * office made by hand, with just the members that its course of events needs, and then checks what
 * was sent or taken over. Variables such as `note` are read anew through closures, so changing one
 * between calls stands for somebody writing. Each test also gets a data folder of its own, as what
 * was offered to the server outlives an instance.
 */
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { setUserDataFolder } from '../../shell/folders'
import type { RemoteChange, SyncTarget } from '../office/board/sharing'
import { NoteSync } from './noteSync'
import type { ServerCopy } from './serverCopy'
import { fromNoteRow, type NoteRow } from './syncRows'

it('sends what was written before the sync was live, though the server tells late of an older row', async () => {
  setUserDataFolder(await temporaryFolder())
  let note = fromNoteRow(ROW, 'me')
  const sent: NoteRow[] = []
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    // The same time as the note's, 1000, so the first merge finds nothing to send.
    times: async () => new Map([[ROW.id, Date.parse(ROW.updated_at)]]),
    add: async () => new Set(),
    // `push` gives the new length, so this keeps the row and answers that it was written.
    replace: async (_table, _before, row) => sent.push(row as NoteRow) > 0,
  }
  const target: Partial<SyncTarget> = { notes: () => [note] }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: target as SyncTarget,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  await sync.merge()

  note = { ...note, body: 'Soup and bread', updatedAt: 2000 }
  // This row is from 1000 and the note here from 2000. Taking it over would need `applyRemote`,
  // which this target doesn't have.
  sync.hear(ROW)
  await sync.merge()
  await sync.takeArrived()
  expect(sent).toMatchObject([{ body: 'Soup and bread' }])
})

it('keeps a note deleted though a teammate’s last words in it arrive meanwhile', async () => {
  setUserDataFolder(await temporaryFolder())
  const taken: RemoteChange[] = []
  const later = { ...ROW, body: 'Soup and bread', updated_at: new Date(2000).toISOString() }
  const stored = new Set(['menu'])
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    rowsOf: async () => [],
    remove: async (_, id) => {
      // The teammate's words arrive while the deletion is under way, the moment at which they
      // could bring the note back.
      sync.hear(later)
      return stored.delete(id)
    },
  }
  const target: Partial<SyncTarget> = {
    noteBefore: () => undefined,
    applyRemote: change => void taken.push(change),
  }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: target as SyncTarget,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  sync.hear(ROW)
  await sync.remove('menu')
  // As each change of a private note does.
  await sync.remove('menu')
  sync.hear(later)
  await sync.takeArrived()
  sync.hearDeletion('menu')
  await sync.takeArrived()
  // Neither the row heard before the deletion nor the later one, heard more than once, may show up
  // here as a note.
  expect(taken).toEqual([{ deleteNote: 'menu' }])
})

it('keeps a note deleted that was on its way up, though a teammate has changed it', async () => {
  setUserDataFolder(await temporaryFolder())
  let notes = [fromNoteRow(ROW, 'me')]
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    add: async () => new Set(),
    row: async () => {
      // The person deletes the note while the server's row is being read, so the answer is out of
      // date when it comes.
      notes = []
      sync.hearLocalDeletion('menu')
      return ROW as never
    },
  }
  const target: Partial<SyncTarget> = { notes: () => notes, applyRemote: () => expect.unreachable() }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: target as SyncTarget,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  await sync.send('menu')
  sync.hear(ROW)
  await sync.takeArrived()
})

it('keeps a note that a merge has brought back before its deletion is heard', async () => {
  setUserDataFolder(await temporaryFolder())
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async () => new Map(),
    add: async (_table, rows) => new Set(rows.map(({ id }) => id)),
    // The row is still there when it is looked up, so the news of the deletion is older than what
    // the merge added.
    rowsOf: async () => [ROW] as never,
  }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: { notes: () => [fromNoteRow(ROW, 'me')], applyRemote: () => expect.unreachable() } as never,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  await sync.merge()
  sync.hearDeletion('menu')
  await sync.takeArrived()
})

it('knows its own words in a teammate’s version of a note, though no answer said that they got there', async () => {
  setUserDataFolder(await temporaryFolder())
  let note = fromNoteRow(ROW, 'me')
  const theirs = { ...ROW, body: 'Soup\n\nBread\n\nTea', updated_at: new Date(3000).toISOString() }
  const taken: RemoteChange[] = []
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async () => new Map([[ROW.id, Date.parse(ROW.updated_at)]]),
    add: async () => new Set(),
    // Only the answer is lost: `theirs` holds Bread, so the row did get there and a teammate wrote
    // on from it.
    replace: () => Promise.reject(new Error('The answer got lost')),
    row: async () => theirs as never,
  }
  const target: Partial<SyncTarget> = {
    notes: () => [note],
    noteBefore: () => undefined,
    applyRemote: change => void taken.push(change),
  }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: target as SyncTarget,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  await sync.merge()
  note = { ...note, body: 'Soup\n\nBread', updatedAt: 2000 }
  await expect(sync.send('menu')).rejects.toThrow('lost')
  copy.replace = async () => false
  note = { ...note, body: 'Monday\n\nSoup\n\nBread', updatedAt: 2500 }
  await sync.send('menu')
  // With just Soup as the common text, Bread would count as written on both sides. With both
  // paragraphs, what is new is Monday here and Tea there.
  expect(taken[0]?.agreed?.get('menu')?.body).toBe('Soup\n\nBread')
})

it('has its own text again after an older one that the server told late, before the later time that it gave ours', async () => {
  setUserDataFolder(await temporaryFolder())
  const taken: unknown[] = []
  const at = (time: number, body: string): NoteRow => ({
    ...ROW,
    body,
    updated_at: new Date(time).toISOString(),
  })
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async () => new Map(),
    add: async (_table, rows) => new Set(rows.map(({ id }) => id)),
    row: async () => at(2001, 'Soup') as never,
  }
  const target: Partial<SyncTarget> = {
    notes: () => [fromNoteRow(ROW, 'me')],
    noteBefore: () => undefined,
    applyRemote: ({ notes = [] }) => void taken.push(...notes.map(({ body }) => body)),
  }
  const sync = new NoteSync({
    copy: copy as ServerCopy,
    target: target as SyncTarget,
    userId: 'me',
    mergeSoon: () => expect.unreachable(),
  })
  await sync.merge()
  sync.hear(at(2000, 'Bread'))
  await sync.takeArrived()
  await sync.takeEcho('menu', 2001)
  // Bread from 2000 is newer than our 1000, so it is taken first. The echo with 2001 then brings
  // Soup back.
  expect(taken).toEqual(['Bread', 'Soup'])
})

it('brings together a new note from before a restart, whose answer got lost, with what was written on both sides', async () => {
  setUserDataFolder(await temporaryFolder())
  const theirs = { ...ROW, body: 'Soup and bread', updated_at: new Date(3000).toISOString() }
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async () => new Map(),
    add: async (_table, rows) => {
      if (rows.length) throw new Error('The answer got lost')
      return new Set()
    },
  }
  let note = fromNoteRow(ROW, 'me')
  const taken: RemoteChange[] = []
  const target: Partial<SyncTarget> = {
    notes: () => [note],
    noteBefore: () => note,
    applyRemote: change => void taken.push(change),
  }
  // A new instance over the same data folder stands for the app after a restart.
  const start = () =>
    new NoteSync({
      copy: copy as ServerCopy,
      target: target as SyncTarget,
      userId: 'me',
      mergeSoon: () => expect.unreachable(),
    })
  await expect(start().merge()).rejects.toThrow('lost')
  note = { ...note, body: 'Cold soup', updatedAt: 2000 }
  copy.times = async () => new Map([[ROW.id, 3000]])
  copy.rowsSince = async () => [theirs] as never
  copy.replace = async () => true
  await start().merge()
  expect(taken).toMatchObject([{ notes: [{ body: 'Soup and bread' }] }])
  // Not the Cold soup that `noteBefore` would give: Soup was offered in the call that failed, so
  // both sides started from it.
  expect(taken[0]?.agreed?.get('menu')).toMatchObject({ body: 'Soup' })
})

/**
 * Its time of 1000 is older than that of the edits, which are from 2000 on. It can stand last
 * because it is read only once the tests run.
 */
const ROW: NoteRow = {
  project_id: 'project',
  id: 'menu',
  title: 'Menu',
  body: 'Soup',
  card_ids: [],
  updated_at: new Date(1000).toISOString(),
  updated_by: 'ana',
  client_id: 'hers',
}
