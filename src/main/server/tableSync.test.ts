import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { standInCopy } from '../../../test/kit/standInCopy'
import { setUserDataFolder } from '../../shell/folders'
import type { Note } from '../../shared/documents/notes'
import type { RemoteChange, SyncTarget } from '../office/board/sharing'
import { Agreed } from './agreed'
import { noteRecords } from './records'
import { fromNoteRow, type NoteRow } from './syncRows'
import { TableSync } from './tableSync'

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

const rowAt = (time: number, body: string): NoteRow => ({
  ...ROW,
  body,
  updated_at: new Date(time).toISOString(),
})

/** Notes that both the server and this computer have, and what this one takes over. */
const startHere = async () => {
  // Has to come before start(), as Agreed keeps its versions under this folder.
  setUserDataFolder(await temporaryFolder())
  const server = standInCopy()
  server.put('notes', ROW)
  const here = {
    notes: [fromNoteRow(ROW, 'me')] as readonly Note[],
    deleted: [] as readonly string[],
    taken: [] as RemoteChange[],
  }
  // Has just the members that these tests reach, hence the cast below.
  const target: Partial<SyncTarget> = {
    notes: () => here.notes,
    deletedNotes: () => here.deleted,
    applyRemote: change => {
      here.taken.push(change)
      const { notes = [], deleteNote } = change
      // Replaces whole notes and brings no texts together. So tests of changes on both sides look
      // at the agreedNotes in `taken`, not at the resulting body.
      const stays = ({ id }: Note): boolean => id !== deleteNote && notes.every(note => note.id !== id)
      here.notes = [...here.notes.filter(stays), ...notes]
    },
  }
  // A second call builds Agreed and TableSync anew over the same folder, server and notes, as a
  // restart would.
  const start = () => {
    const agreed = new Agreed<Note>('notes', 'project')
    const sides = { copy: server.copy, target: target as SyncTarget, userId: 'me' }
    // The push callback uses `sync` before it is assigned, so it may only run once the constructor
    // is done.
    const sync: TableSync<'notes', Note> = new TableSync(
      server.copy,
      noteRecords({ ...sides, push: ({ note }) => void sync.send([note?.id ?? '']) }, agreed),
      agreed,
    )
    const merge = async (): Promise<void> => (await sync.beginMerge()).merge()
    return { sync, merge }
  }
  const { sync, merge } = start()
  // Both sides have the row at 1000, so nothing is sent or taken: this merge only records it as
  // agreed on.
  await merge()
  const write = (body: string, updatedAt: number): void => {
    here.notes = [{ ...fromNoteRow(ROW, 'me'), body, updatedAt }]
  }
  return { sync, merge, startAgain: start, here, server, write }
}

it('sends what was written before the sync was live, though the server tells late of an older row', async () => {
  const { sync, merge, server, write } = await startHere()
  write('Soup and bread', 2000)
  // By the time this is taken up, the merge has agreed on 2000, and 1000 is older than that.
  sync.hear('menu', 1000)
  await merge()
  await sync.takeTold()
  expect(server.row('notes', 'menu')).toMatchObject({ body: 'Soup and bread' })
})

it('has a deletion hold, unless a teammate has written in the note and nobody here saw that', async () => {
  const { sync, here, server } = await startHere()
  const remove = async (): Promise<void> => {
    here.notes = []
    here.deleted = ['menu']
    await sync.remove('menu')
  }
  server.put('notes', rowAt(2000, 'Soup and bread'))
  // The removal is made from 1000 but the row is at 2000, so the teammate's text comes back and
  // becomes the agreed version.
  await remove()
  expect(here.notes).toMatchObject([{ body: 'Soup and bread' }])
  // Now the agreed version is the server's own, and the deletion goes through.
  await remove()
  expect([here.notes, server.row('notes', 'menu')]).toEqual([[], undefined])
})

it('deletes what a teammate deleted, but not what was written in it here and they never saw', async () => {
  const { sync, here, server, write } = await startHere()
  server.drop('notes', 'menu')
  write('Soup and bread', 2000)
  // Without a time this tells of a deletion. The note here is at 2000, past the agreed 1000, so it
  // goes up again.
  sync.hear('menu')
  await sync.takeTold()
  expect(server.row('notes', 'menu')).toMatchObject({ body: 'Soup and bread' })

  // The version at 2000 is agreed on by now and nothing was written since, so this time the note
  // goes here too.
  server.drop('notes', 'menu')
  sync.hear('menu')
  await sync.takeTold()
  expect(here.taken).toEqual([{ deleteNote: 'menu' }])
})

it('takes over a note that somebody brought back before its deletion was heard', async () => {
  const { sync, merge, here, server } = await startHere()
  server.put('notes', rowAt(3000, 'Bread'))
  sync.hear('menu')
  await merge()
  expect(here.notes).toMatchObject([{ body: 'Bread' }])
})

it('knows its own words in a teammate’s version of a note, though no answer said that they got there', async () => {
  const { sync, here, server, write } = await startHere()
  write('Soup\n\nBread', 2000)
  // The row reaches the server, but the send fails, so 2000 stays in doubt beside the agreed 1000.
  server.loseAnswer('writeEach')
  await expect(sync.send(['menu'])).rejects.toThrow('lost')
  server.put('notes', rowAt(3000, 'Soup\n\nBread\n\nTea'))
  write('Monday\n\nSoup\n\nBread', 2500)
  await sync.send(['menu'])
  // The base is what was sent, not the agreed "Soup". Otherwise "Bread" would count as new on both
  // sides.
  expect(here.taken[0]?.agreedNotes?.get('menu')?.body).toBe('Soup\n\nBread')
})

it('counts as a change what was taken out of a note again, though no answer said that it had got there', async () => {
  const { sync, here, server, write } = await startHere()
  write('Soup and bread', 2000)
  server.loseAnswer('writeEach')
  await expect(sync.send(['menu'])).rejects.toThrow('lost')
  // The same text as the agreed version at 1000. Measured against that, nothing would have changed
  // here and the bread would return.
  write('Soup', 2500)
  await sync.send(['menu'])
  expect(here.taken[0]?.agreedNotes?.get('menu')?.body).toBe('Soup and bread')
})

it('brings together a new note from before a restart, whose answer got lost, with what was written on both sides', async () => {
  const { sync, startAgain, here, server } = await startHere()
  const tea = { ...fromNoteRow(ROW, 'me'), id: 'tea' }
  here.notes = [tea]
  server.loseAnswer('writeEach')
  await expect(sync.send(['tea'])).rejects.toThrow('lost')
  server.put('notes', { ...rowAt(3000, 'Soup and bread'), id: 'tea' })
  here.notes = [{ ...tea, body: 'Cold soup', updatedAt: 2000 }]
  await startAgain().merge()
  // The text first offered at 1000, which neither side has any more.
  expect(here.taken[0]?.agreedNotes?.get('tea')).toMatchObject({ body: 'Soup' })
})

it('tells what is a document, also of one that the server has from before it knew', async () => {
  const { merge, here, server } = await startHere()
  const made = { kind: 'document', ownerId: 'ada' } as const
  // The time stays at 1000, as on the server, so comparing times alone shows nothing to send.
  here.notes = [{ ...fromNoteRow(ROW, 'me'), ...made }]
  await merge()
  expect(server.row('notes', 'menu')).toMatchObject({ body: 'Soup', extra: made })
})

it('knows still what an earlier version had agreed on, also where a change had no answer yet', async () => {
  const folder = await temporaryFolder()
  setUserDataFolder(folder)
  const place = join(folder, 'team-notes', 'project', 'ab')
  mkdirSync(place, { recursive: true })
  // The agreed row lies at the top level, and the unanswered one under `sent` must not pass for
  // it.
  writeFileSync(join(place, 'abc.json'), JSON.stringify({ ...ROW, sent: rowAt(2000, 'Hot soup') }))
  expect(new Agreed<Note>('notes', 'project').get('menu')).toMatchObject({ body: 'Soup', updatedAt: 1000 })
})
