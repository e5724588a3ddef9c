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
    times: async () => new Map([[ROW.id, Date.parse(ROW.updated_at)]]),
    add: async () => new Set(),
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
  sync.hear(ROW)
  await sync.merge()
  sync.takeArrived()
  expect(sent).toMatchObject([{ body: 'Soup and bread' }])
})

it('keeps a note deleted though a teammate’s last words in it arrive meanwhile', async () => {
  setUserDataFolder(await temporaryFolder())
  const taken: RemoteChange[] = []
  const later = { ...ROW, body: 'Soup and bread', updated_at: new Date(2000).toISOString() }
  const stored = new Set(['menu'])
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    remove: async (_, id) => {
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
  sync.takeArrived()
  sync.hearDeletion('menu')
  sync.takeArrived()
  expect(taken).toEqual([{ deleteNote: 'menu' }])
})

it('keeps a note deleted that was on its way up, though a teammate has changed it', async () => {
  setUserDataFolder(await temporaryFolder())
  let notes = [fromNoteRow(ROW, 'me')]
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    add: async () => new Set(),
    row: async () => {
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
  sync.takeArrived()
})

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
