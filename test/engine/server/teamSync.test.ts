/*
 * Checks how an office trades cards, notes and sprints with its team, without a server. A
 * recording sync set with `setSync` takes what would go up, and `applyRemote` hands in what would
 * come down. The tests compare the office, its events and the list of sent changes: local edits
 * must go up, and what came from the team must not be sent back. The last two tests put older
 * files back with git, which must not undo what the team has done.
 */
import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { flushSaves } from '../../../src/main/files/store'
import type { LocalChange, TeamSync } from '../../../src/main/office/board/sharing'
import type { Office } from '../../../src/main/office/office'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Note } from '../../../src/shared/documents/notes'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/** A sync that remembers what it was given to send. */
const recordingSync = (): { readonly sync: TeamSync; readonly sent: LocalChange[] } => {
  const sent: LocalChange[] = []
  const push = async (change: LocalChange): Promise<void> => void sent.push(change)
  return { sent, sync: { userId: 'me', stop: vi.fn<() => void>(), push } }
}

/** A card as it comes from the server: only what travels. */
const fromServer = (
  { id, title, description, column, order }: BoardCard,
  rest: Partial<BoardCard>,
): BoardCard => ({
  id,
  title,
  description,
  column,
  order,
  noteIds: [],
  createdAt: 1,
  updatedAt: 9_999_999_999_999,
  ...rest,
})

test('changed cards go up once: single saves at once, the rest together', async () => {
  const { office } = await openOffice(await temporaryProject())
  for (const id of ['a', 'b', 'c']) office.saveCard({ id })
  const { sync, sent } = recordingSync()
  office.setSync(sync)
  // Forgets the push that is already planned for the three new cards, so that only the changes
  // below are sent.
  office.pushCards.clear()

  for (const id of ['a', 'b']) {
    const card = office.board.get(id)
    if (card) office.board.put({ ...card, title: 'Changed' })
    office.saveBoard()
  }
  // A new startedAt alone sends nothing: card 'c' is in neither push.
  const started = office.board.get('c')
  if (started) office.board.put({ ...started, startedAt: 5 })
  office.saveBoard()
  // Saving a single card sends it at once and takes it out of the waiting batch. So 'b' goes up
  // first as 'B', and the later push holds only 'a'.
  office.saveCard({ id: 'b', title: 'B' })
  expect(sent.map(({ card }) => card?.title)).toEqual(['B'])
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(sent[1]?.cards?.map(({ id }) => id)).toEqual(['a'])

  office.setSync(undefined)
  expect(sync.stop).toHaveBeenCalledOnce()
  // Saved while there is no sync, the card waits for the next one, which gets this card and no
  // other.
  office.saveCard({ id: 'c', title: 'Signed out' })
  const next = recordingSync()
  office.setSync(next.sync)
  await vi.waitFor(() => expect(next.sent).toMatchObject([{ cards: [{ title: 'Signed out' }] }]))
})

test('a teammate’s change of a card leaves what never travels', async () => {
  const { office, events } = await openOffice(await temporaryProject())
  const { sync, sent } = recordingSync()
  office.setSync(sync)
  const needsInput = { reason: 'asked', question: 'Which?', since: 1 } as const
  const description = '## Problem\n\nOld\n\n## Solution\n\nNew'
  // The text under the Problem heading becomes the card's `problem`, here 'Old'.
  const { id } = office.saveCard({ title: 'Tpyo', description, branch: 'card/1', sensitive: true })
  const card = office.saveCard({
    id,
    needsInput,
    workNotes: [{ id: 'n', title: '', body: '', by: 'lead', at: 1 }],
  })
  // Drops what the two local saves sent, so that the check at the end sees only what the remote
  // changes cause.
  sent.length = 0

  // `fromServer` sets a time far in the future, which makes these cards newer than the local ones.
  // The batch holds a card that is known here and one that is new.
  office.applyRemote({
    cards: [fromServer(card, { title: 'Typo', doneWhen: 'x' }), fromServer(card, { id: 'new' })],
  })
  expect(events.at(-1)).toMatchObject({
    type: 'cards',
    cards: [{ id }, { id: 'new', problem: 'Old' }],
    ids: [id, 'new'],
  })
  // The mark `sensitive`, the open question and the work notes stay, though the server's card has
  // none of them. The branch isn't among what stays: it is expected to be undefined.
  expect(office.board.get(id)).toMatchObject({
    title: 'Typo',
    doneWhen: 'x',
    problem: 'Old',
    sensitive: true,
    needsInput,
    branch: undefined,
    workNotes: [{ id: 'n' }],
    updatedAt: 9_999_999_999_999,
  })
  office.applyRemote({
    cards: [fromServer(card, { description: '## Problem\n\nTheirs\n\n## Solution\n\nNew' })],
  })
  expect(office.board.get(id)?.problem).toBe('Theirs')
  // A description without headings leaves no problem, so the old one must go and not linger from
  // the text before.
  office.applyRemote({ cards: [fromServer(card, { description: 'Plain', doneWhen: 'y' })] })
  expect(office.board.get(id)).toMatchObject({ problem: undefined, doneWhen: 'y' })
  office.applyRemote({ deleteCard: 'new' })
  expect(office.board.size).toBe(1)

  // Pushes of cards are delayed, so an empty list right after the change would prove nothing.
  await new Promise(resolve => setTimeout(resolve, 400))
  expect(sent).toEqual([])
})

test('a card that waits for a teammate’s goes on when that one is done', async () => {
  const { office } = await openOffice(await temporaryProject())
  const theirs = office.saveCard({ column: 'doing' })
  const resume = vi.spyOn(office, 'resumeWaiting')
  // Lets the work that the save itself set off run first, so that clearing the mock leaves no call
  // of its own to be counted.
  await Promise.resolve()
  resume.mockClear()
  office.applyRemote({ cards: [fromServer(theirs, { title: 'Still at it' })] })
  // Of these three changes only this one moves the card to done. The first leaves it in doing, and
  // the third changes a card that is done already.
  office.applyRemote({ cards: [fromServer(theirs, { column: 'done' })] })
  office.applyRemote({ cards: [fromServer(theirs, { column: 'done', title: 'Done' })] })
  await vi.waitFor(() => expect(resume).toHaveBeenCalledOnce())
})

test('notes and sprints come in, and a private scratchpad stays private', async () => {
  const { office, events } = await openOffice(await temporaryProject())
  const remote = (id: string): Note => ({
    id,
    title: 'Theirs',
    body: 'Theirs',
    cardIds: [],
    createdAt: 9,
    updatedAt: 9,
    updatedBy: 'teammate:u',
    visibility: 'project',
  })
  const doc = office.saveNote({ kind: 'document', ownerId: 'lead', visibility: 'workspace' }, 'lead')
  const shared = office.saveNote({ title: 'Mine' })
  const { sync, sent } = recordingSync()
  office.setSync(sync)
  // Making a note private removes it from the server, which says so to everyone, this computer included.
  const mine = office.saveNote({ id: shared.id, individual: true })
  expect(sent).toEqual([{ note: mine }])
  // This is the echo of the note's own removal, and it must not delete the private note here.
  office.applyRemote({ deleteNote: mine.id })
  office.applyRemote({ notes: [remote(doc.id), remote(mine.id), remote('new')] })
  // The team's copy of the private note doesn't replace it. The private one is sent again instead,
  // so that the copy is removed. Splicing from 1 also leaves a single entry in the list, which the
  // last check counts on.
  expect(sent.splice(1)).toEqual([{ note: mine }])
  // The document takes the title and the editor from the server but keeps its kind, owner,
  // creator, creation time and visibility: 'workspace' stays, although 'project' came in.
  expect(office.notes).toMatchObject([
    { id: 'new', title: 'Theirs' },
    { id: mine.id, title: 'Mine', individual: true },
    {
      id: doc.id,
      title: 'Theirs',
      createdAt: doc.createdAt,
      createdBy: 'lead',
      kind: 'document',
      ownerId: 'lead',
      visibility: 'workspace',
      updatedBy: 'teammate:u',
    },
  ])
  office.applyRemote({ deleteNote: 'new' })
  expect(existsSync(office.docFile('new'))).toBe(false)

  const sprint = { goal: 'A', status: 'active', createdAt: 1, cardIds: [], burndown: [] } as const
  office.applyRemote({ sprints: [{ ...sprint, id: 's' }] })
  // Sprints are matched by id: 's' gets its new goal and 't' is added.
  office.applyRemote({
    sprints: [
      { ...sprint, id: 's', goal: 'B' },
      { ...sprint, id: 't' },
    ],
  })
  expect(events.at(-1)).toMatchObject({ type: 'sprints', sprints: [{ id: 's', goal: 'B' }, { id: 't' }] })
  // Saving sprints that are just as the team sent them sends nothing.
  office.saveSprints()
  expect(sent).toHaveLength(1)
})

test('git sets nothing back that a team shares, and a computer whose clock is ahead holds up no edit', async () => {
  const project = await temporaryProject()
  const { office } = await openOffice(project, { isShared: () => true })
  const card = office.saveCard({ title: 'Old' })
  const note = office.saveNote({ title: 'Recipe', body: 'Old' })
  office.sprints = [{ id: 's', goal: 'Old', status: 'active', createdAt: 1, cardIds: [], burndown: [] }]
  office.saveSprints()
  // Saves are delayed, so they are written out before git takes the files. The commit then holds
  // the old card, note and sprint.
  flushSaves()
  await project.git('add', '--all')
  await project.git('commit', '--quiet', '--message', 'Board')

  const { sync, sent } = recordingSync()
  office.setSync(sync)
  // A billion milliseconds, about eleven and a half days ahead of this computer's clock.
  const ahead = Date.now() + 1e9
  office.applyRemote({
    cards: [fromServer(card, { title: 'Theirs', updatedAt: ahead })],
    notes: [{ ...note, body: 'Theirs', updatedAt: ahead }],
    sprints: office.sprints.map(sprint => ({ ...sprint, goal: 'Theirs', updatedAt: ahead })),
  })
  const added = office.saveCard({ title: 'New' })
  flushSaves()
  sent.length = 0
  // The stash sets the files back to the commit, so the disk says 'Old' again while the office has
  // the team's version.
  await project.git('stash')
  office.readChangedFiles(new Set(['notes']))
  const seen = (): unknown => [
    office.board.list.map(({ title }) => title),
    office.notes.map(({ body }) => body.trim()),
    office.sprints.map(({ goal }) => goal),
  ]
  expect(seen()).toEqual([['Theirs', 'New'], ['Theirs'], ['Theirs']])
  await new Promise(resolve => setTimeout(resolve, 400))
  expect(sent).toEqual([])

  // An edit gets a later time than the version it replaces, even when this computer's clock is
  // days behind that version. With the plain time of the clock it would look older than what it
  // changes.
  expect(office.saveCard({ id: card.id, title: 'Mine' }).updatedAt).toBeGreaterThan(ahead)
  expect(office.saveNote({ id: note.id, body: 'Mine' }).updatedAt).toBeGreaterThan(ahead)
  expect(office.board.get(added.id)).toBeDefined()

  // An editor that knows nothing of its time writes a note.
  sent.length = 0
  const file = `.halvo/notes/${note.id}.md`
  // Only the body is replaced, so the rest of the file says nothing of a change. The edit must go
  // up all the same.
  await project.write({ [file]: (await project.read(file)).replace('Mine', 'By hand') })
  office.readChangedFiles(new Set(['notes']))
  await expect
    .poll(() => sent)
    .toMatchObject([{ note: { id: note.id, body: expect.stringContaining('By hand') } }])
})

test('a card that the team has deleted doesn’t come back from an older branch, also at a start', async () => {
  const project = await temporaryProject()
  const { office, reopen } = await openOffice(project, { isShared: () => true })
  const card = office.saveCard({ id: 'kept' })
  for (const id of ['mine', 'theirs', 'changed']) office.saveCard({ id })
  flushSaves()
  await project.git('add', '--all')
  await project.git('commit', '--quiet', '--message', 'Board')

  // Two cards are deleted here and one by the team, while the commit still holds all four.
  for (const id of ['mine', 'changed']) office.deleteCard(id)
  office.applyRemote({ deleteCard: 'theirs' })
  // A teammate had changed it by then.
  office.applyRemote({ cards: [fromServer(card, { id: 'changed' })] })
  // 'changed' is off the list, since it came in again after its deletion. The other two stay on
  // it, whoever deleted them.
  expect(office.syncTarget().deletedCards()).toEqual(['mine', 'theirs'])
  flushSaves()
  await project.git('stash')
  office.readChangedFiles(new Set())
  const ids = ({ board }: Office): readonly string[] => board.list.map(({ id }) => id)
  expect(ids(office)).toEqual(['kept', 'changed'])
  flushSaves()
  // Brings the committed files back once more, this time before a start. The record of deleted
  // cards must outlast both the checkout and the restart.
  await project.git('checkout', '--', '.')
  expect(ids((await reopen()).office)).toEqual(['kept', 'changed'])
})
