/*
 * Runs one or two offices against a team server and checks that cards, notes and sprints agree,
 * live and after time apart. The server starts once for the file; every test then makes its own
 * people, team and project, opens boards in temporary projects and attaches syncs through
 * computerOf. Changes go out in the background, so tests poll the other office or the server's
 * tables, while what a sync merges at its start is expected at once. Setting a sync to undefined
 * and starting it again stands for a time offline.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { beforeAll, expect, it, vi } from 'vitest'
import type { Office } from '../../../src/main/office/office'
import type { BoardCard } from '../../../src/shared/board/board'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { openOffice } from '../../kit/office'
import { takeOwnComputer } from '../../kit/ownComputer'
import { temporaryProject } from '../../kit/project'
import { done, newPerson, newTeam, type Person, type TeamServer, teamServer } from '../../kit/teamServer'

let server: TeamServer

beforeAll(async () => {
  if (!hasKeyring) return
  server = await teamServer()
  setEnvironment({ ...server.env, ...(await startKeyring()) })
})

/** Starts syncs on a computer of its own, where someone is signed in. */
const computerOf = async (person: Person) => {
  // Has to come before the imports below. They are dynamic so that client, sync and names are
  // asked for once the computer is this person's; imported at the top, they would load before
  // there is a person.
  await takeOwnComputer(person)
  const { db } = await import('../../../src/main/server/client')
  const { startSync } = await import('../../../src/main/server/liveSync')
  const { nameAsTeam } = await import('../../../src/main/server/names')
  atEnd(async () => (await db()).removeAllChannels())
  return async (office: Office, remoteId: string, team = ''): Promise<void> => {
    // The team is named first, so it is in place when startSync brings the first rows. The office
    // gets its sync once startSync resolves, and by then the first merge is done: several tests
    // compare boards right afterwards without polling.
    nameAsTeam(remoteId, team)
    office.setSync(await startSync(remoteId, office.syncTarget()))
  }
}

/** Has a person's computer keep a board with the shared project. */
const shareBoard = async (person: Person, office: Office, remoteId: string): Promise<void> => {
  const share = await computerOf(person)
  await share(office, remoteId)
}

/** Ana and Ben, whose team shares a project. */
const people = async (...names: readonly string[]) => {
  // ?? falls back on a missing name but lets an empty one through, which the test of people
  // without a name needs.
  const [ana, ben] = [await newPerson(names[0] ?? 'Ana'), await newPerson(names[1] ?? 'Ben')]
  const team = await newTeam(ana, ben)
  const row = { team_id: team, name: 'Bakery' }
  const { id: remoteId }: { id: string } = done(await ana.db.from('projects').insert(row).select().single())
  return { ana, ben, team, remoteId }
}

const openBoard = async (...titles: readonly string[]): Promise<Office> => {
  const { office } = await openOffice(await temporaryProject())
  for (const title of titles) office.saveCard({ id: title, title })
  return office
}

const titlesOn = ({ board }: Office): readonly string[] => board.list.map(({ title }) => title).toSorted()

it.runIf(hasKeyring).each([
  ['two of one name', 'Sam', 'Sam'],
  ['two without a name', '', ''],
])('knows whose a card is: %s', async (_, ...names) => {
  const { ana, ben, team, remoteId } = await people(...names)
  const [hers, his] = [await openBoard('Bread', 'Cake'), await openBoard()]
  hers.saveCard({ id: 'Bread', owner: 'me' })
  const called = names[0] || 'Teammate'
  // A name that two people share doesn't tell them apart, so the address in brackets does. With
  // Sam and Sam the owner is “person:Sam” followed by Ben's address, and his board has to show
  // that as “me”.
  hers.saveCard({ id: 'Cake', owner: `person:${called} (${ben.email})` })
  const join = await computerOf(ana)
  await join(hers, remoteId, team)
  const follow = await computerOf(ben)
  await follow(his, remoteId, team)
  const owners = ({ board }: Office) => ['Bread', 'Cake'].map(id => board.get(id)?.owner)
  expect(owners(his)).toEqual([`person:${called}`, 'me'])
  // The whole card travels back.
  for (const id of ['Bread', 'Cake']) his.saveCard({ id, description: 'Rye' })
  await expect.poll(() => hers.board.get('Cake')?.description).toBe('Rye')
  expect(owners(hers)).toEqual(['me', `person:${called} (${ben.email})`])
})

it.runIf(hasKeyring)('keeps the boards and notes of two computers the same', async () => {
  const { ana, ben, remoteId } = await people()
  const [hers, his] = [await openBoard('Bread'), await openBoard('Cake')]
  const fields: Partial<BoardCard> = { estimate: { usd: 1 }, doneWhen: 'It is baked', assignee: 'ada' }
  hers.saveCard({ id: 'Bread', ...fields })
  hers.saveNote({ title: 'Private', individual: true })
  // PostgreSQL text can't hold a NUL, and half a surrogate pair has no UTF-8 form. The first is
  // dropped and the second turns into U+FFFD, as the body expected on his side shows.
  const { id: recipe } = hers.saveNote({ title: 'Recipe', body: 'Flour\0 and \ud83c' })

  await shareBoard(ana, hers, remoteId)
  await shareBoard(ben, his, remoteId)
  // No polling here, since his start has already merged her rows. She hears of his Cake later,
  // through her running sync, hence the poll further down.
  expect(his.board.get('Bread')).toMatchObject(fields)
  // An array in toMatchObject has to match in length too, so one entry also proves that the note
  // marked individual stayed with her.
  expect(his.notes).toMatchObject([{ body: 'Flour and \uFFFD', updatedBy: `teammate:${ana.id}` }])
  await expect.poll(() => titlesOn(hers)).toEqual(['Bread', 'Cake'])

  his.saveCard({ id: 'Bread', title: 'Rye bread' })
  await expect.poll(() => titlesOn(hers)).toEqual(['Cake', 'Rye bread'])

  // "Me" is someone else on each of them.
  const peopleOn = ({ board }: Office) => board.list.map(({ id, owner, createdBy }) => [id, owner, createdBy])
  hers.saveCard({ id: 'Bread', owner: 'me' })
  his.saveCard({ id: 'Cake', owner: 'person:Ana' })
  // Takes how Ana and Ben are called on the board looked at; the parameters hide the two people.
  // His board is seenBy('person:Ana', 'me'): Bread is owned and made by Ana, Cake is owned by Ana
  // but made by “me”.
  const seenBy = (ana: string, ben: string) =>
    expect.arrayContaining([
      ['Bread', ana, ana],
      ['Cake', ana, ben],
    ])
  await expect.poll(() => peopleOn(his)).toEqual(seenBy('person:Ana', 'me'))
  await expect.poll(() => peopleOn(hers)).toEqual(seenBy('me', 'person:Ben'))
  his.saveCard({ id: 'Bread', estimate: { usd: 2 } })
  await expect.poll(() => hers.board.get('Bread')?.estimate).toEqual({ usd: 2 })
  expect(peopleOn(hers)).toEqual(seenBy('me', 'person:Ben'))

  hers.deleteCard('Bread')
  await expect.poll(() => titlesOn(his)).toEqual(['Cake'])
  hers.saveNote({ id: recipe, individual: true })
  await expect.poll(() => his.notes).toEqual([])
  expect(hers.notes).toHaveLength(2)
  // Three saves without a wait between them end on false, so the note is shared in the end, and
  // the step to true between them must not keep it from him.
  for (const individual of [false, true, false]) hers.saveNote({ id: recipe, individual })
  await expect.poll(() => his.notes).toMatchObject([{ title: 'Recipe' }])
  expect(hers.notes).toHaveLength(2)

  // Of two who write at the same moment, both see the one whom the server heard last.
  for (let round = 0; round < 5; round++) {
    hers.saveCard({ id: 'Cake', title: `Hers ${round}` })
    his.saveCard({ id: 'Cake', title: `His ${round}` })
  }
  // Cake is the one card left on both boards, so the set mixes the server's title with one from
  // each side. Size 1 means that all three agree.
  const stored = async () => {
    const [card] = await server.sql('select title from cards where project_id = $1', remoteId)
    return new Set([card?.title, ...titlesOn(hers), ...titlesOn(his)])
  }
  await expect.poll(async () => (await stored()).size).toBe(1)
  // Rounds run from 0 to 4. Either “Hers 4” or “His 4” may win, but a title from an earlier round
  // may not come back.
  expect([...(await stored())][0]).toMatch(/ 4$/)
})

it.runIf(hasKeyring)('knows whose manager planned a goal and its cards', async () => {
  const { ana, ben, remoteId } = await people()
  const [hers, his] = [await openBoard(), await openBoard()]
  await shareBoard(ana, hers, remoteId)
  await shareBoard(ben, his, remoteId)
  his.createSprintPlan(his.leadId, { goal: 'A faster shop', cards: [{ title: 'Shrink the pictures' }] })
  const planned = [{ goal: 'A faster shop', plannedBy: ben.id }]
  await expect.poll(() => hers.sprints).toMatchObject(planned)
  // createdBy is the id of his lead on her board too; Ben's own id in plannedBy tells whose lead
  // that was.
  const cards = [{ createdBy: his.leadId, plannedBy: ben.id }]
  await expect.poll(() => hers.board.list).toMatchObject(cards)
  // Also once somebody else has changed them.
  hers.saveSprint({ id: hers.sprints[0]?.id ?? '', budgetUsd: 5 })
  hers.saveCard({ id: hers.board.list[0]?.id, doneWhen: 'They load fast.' })
  await expect.poll(() => his.sprints).toMatchObject([{ ...planned[0], budgetUsd: 5 }])
  await expect.poll(() => his.board.list).toMatchObject([{ ...cards[0], doneWhen: 'They load fast.' }])
})

it.runIf(hasKeyring)(
  'brings what agents wrote as documents, also those from before the server knew them',
  async () => {
    const { ana, ben, remoteId } = await people()
    const [hers, his] = [await openBoard(), await openBoard()]
    const made = { kind: 'document', ownerId: 'ada', source: { kind: 'chat', agentId: 'ada' } } as const
    const menu = hers.saveNote({ title: 'Menu', body: 'Soup', ...made }, 'ada')
    const old = hers.saveNote({ title: 'Old menu', body: 'Stew', ...made }, 'ada')
    const plan = hers.saveNote({ title: 'Plan', team: true }, 'ada')
    const own = hers.saveNote({ title: 'Own' })
    await shareBoard(ana, hers, remoteId)
    // Emptying extra makes the row look like one stored without the document fields. It has to
    // happen after her rows are up and before he reads them.
    await server.sql('update notes set extra = null where project_id = $1 and id = $2', remoteId, old.id)
    await shareBoard(ben, his, remoteId)
    const seen = (id: string) => his.notes.find(note => note.id === id)
    expect(seen(menu.id)).toMatchObject({ ...made, createdBy: 'ada' })
    expect(seen(plan.id)).toMatchObject({ team: true })
    for (const { id } of [old, own]) expect(seen(id)).toMatchObject({ ownerId: undefined, team: undefined })

    // Whoever has it as a scratchpad yet takes nothing from it, and learns what it is with its next words.
    his.saveNote({ id: old.id, body: 'Stew and bread' })
    // He saved without the fields because he doesn't know them, and her copy has to keep its own
    // while taking his text.
    await expect
      .poll(() => hers.notes.find(({ id }) => id === old.id))
      .toMatchObject({ body: 'Stew and bread', ...made })
    hers.saveNote({ id: old.id, body: 'Stew, bread and salt' }, 'ada')
    await expect.poll(() => seen(old.id)).toMatchObject({ body: 'Stew, bread and salt', ...made })
  },
)

it.runIf(hasKeyring)('has a card come back that was deleted before its last words were heard', async () => {
  const { ana, ben, remoteId } = await people()
  const [hers, his] = [await openBoard('Bread', 'Cake'), await openBoard()]
  await shareBoard(ana, hers, remoteId)
  await shareBoard(ben, his, remoteId)
  const { db } = await import('../../../src/main/server/client')
  // Closes the live channels of the computer taken last, his, so that his board doesn't hear of
  // the change she makes next.
  await (await db()).removeAllChannels()
  hers.saveCard({ id: 'Bread', description: 'Rye' })
  const stored = () => server.sql('select description from cards where project_id = $1 order by id', remoteId)
  await expect.poll(stored).toEqual([{ description: 'Rye' }, { description: '' }])
  // He knows Cake as the server has it, so its deletion goes through. Bread has words there that
  // he hasn't seen, so it has to come back to him with them.
  for (const id of ['Cake', 'Bread']) his.deleteCard(id)
  await expect.poll(() => his.board.get('Bread')?.description).toBe('Rye')
  await expect.poll(() => titlesOn(hers)).toEqual(['Bread'])
})

it.runIf(hasKeyring)('sends only what was changed while apart, and has a deletion hold', async () => {
  const { ana, ben, remoteId } = await people()
  // Each card stands for one case of changes made apart: Bread is moved by her and renamed by him,
  // Cake is renamed by both, Tea and Jam are deleted by one side each, and Salt is deleted by her
  // and renamed by him.
  const [hers, his] = [await openBoard('Bread', 'Cake', 'Tea', 'Jam', 'Salt'), await openBoard()]
  const [syncHers, syncHis] = [await computerOf(ana), await computerOf(ben)]
  const shown = ({ board }: Office) =>
    board.list.map(({ id, title, column }) => `${id} ${title} ${column}`).toSorted()
  const agree = (...cards: readonly string[]) =>
    expect.poll(() => [hers, his].map(shown)).toEqual([cards, cards])
  for (const id of ['Bread', 'Cake']) hers.moveCard(id, 'review')
  hers.sprints = [{ id: 's', goal: 'Open', status: 'active', createdAt: 1, cardIds: [], burndown: [] }]
  hers.saveSprints()
  await syncHers(hers, remoteId)
  await syncHis(his, remoteId)
  await agree('Bread Bread review', 'Cake Cake review', 'Jam Jam todo', 'Salt Salt todo', 'Tea Tea todo')

  his.setSync(undefined)
  hers.sprints = hers.sprints.map(sprint => ({ ...sprint, status: 'closed' }))
  hers.saveSprints()
  hers.moveCard('Bread', 'done')
  his.saveCard({ id: 'Bread', title: 'Rye bread' })
  his.saveCard({ id: 'Cake', title: 'Old' })
  // Both rename Cake, hers a moment later. “Pie” has to win although his “Old” reaches the server
  // last.
  hers.saveCard({ id: 'Cake', title: 'Pie' })
  hers.deleteCard('Tea')
  his.deleteCard('Jam')
  // Whoever changed a card that others deleted keeps it.
  hers.deleteCard('Salt')
  his.saveCard({ id: 'Salt', title: 'Sea salt' })
  his.saveSprint({ id: 's', goal: 'Open late' })
  // A sprint that has ended stays so, also while nobody else is there to say it.
  const ends = () =>
    server.sql("select data->>'status' as status from sprints where project_id = $1", remoteId)
  // She goes offline next, so the closed status has to be on the server first; otherwise he would
  // have nowhere to learn it from.
  await expect.poll(ends).toEqual([{ status: 'closed' }])
  hers.setSync(undefined)
  await syncHis(his, remoteId)
  // His new goal was written after the sprint was closed, by someone who didn't know that. The
  // goal is taken, but it must not open the sprint again.
  expect(his.sprints).toMatchObject([{ goal: 'Open late', status: 'closed' }])
  await syncHers(hers, remoteId)
  await agree('Bread Rye bread done', 'Cake Pie review', 'Salt Sea salt todo')
})

it.runIf(hasKeyring)('keeps what is newer here when the server was set back to a backup', async () => {
  const { ana, remoteId } = await people()
  const office = await openBoard('Bread')
  const follow = await computerOf(ana)
  const stored = () => server.sql('select title from cards where project_id = $1 order by title', remoteId)
  await follow(office, remoteId)
  office.saveCard({ id: 'Bread', title: 'Rye bread' })
  office.saveCard({ id: 'Cake', title: 'Cake' })
  const both = [{ title: 'Cake' }, { title: 'Rye bread' }]
  await expect.poll(stored).toEqual(both)

  office.setSync(undefined)
  await server.sql("delete from cards where project_id = $1 and id = 'Cake'", remoteId)
  // Title and time go back together, so “Rye bread” in the office is newer than the row and has to
  // win.
  await server.sql(
    "update cards set title = 'Bread', updated_at = updated_at - interval '1 day' where project_id = $1",
    remoteId,
  )
  await follow(office, remoteId)
  expect(titlesOn(office)).toEqual(['Cake', 'Rye bread'])
  expect(await stored()).toEqual(both)
})

it.runIf(hasKeyring)('keeps all that several write into one note, together and apart', async () => {
  const { ana, ben, remoteId } = await people()
  const [hers, his] = [await openBoard(), await openBoard()]
  const { id } = hers.saveNote({ title: 'Menu', body: 'Soup.\n\nBread.\n\nTea.' })
  const [syncHers, syncHis] = [await computerOf(ana), await computerOf(ben)]
  const bodies = () => [hers, his].map(({ notes }) => notes.map(({ body }) => body.trim()))
  const write = (office: Office, from: string, to: string): void => {
    const before = office.notes.find(note => note.id === id)?.body ?? ''
    office.saveNote({ id, body: before.replace(from, to) })
  }
  const agree = (body: string) => expect.poll(bodies).toEqual([[body], [body]])
  await syncHers(hers, remoteId)
  await syncHis(his, remoteId)
  await agree('Soup.\n\nBread.\n\nTea.')

  // Both have it by git, and change it before they first meet.
  const body = 'One.\n\nTwo.'
  for (const [office, text] of [
    [hers, 'One. Hers.\n\nTwo.'],
    [his, 'One.\n\nTwo. His.'],
  ] as const) {
    // Offline, both store the same first text under the same id and then their own change, so the
    // two copies meet without a version on the server to compare with.
    office.setSync(undefined)
    office.saveNote({ id: 'git', title: 'Git', body })
    office.saveNote({ id: 'git', body: text })
  }
  await Promise.all([syncHers(hers, remoteId), syncHis(his, remoteId)])
  const ofGit = () => [hers, his].map(({ notes }) => notes.find(note => note.id === 'git')?.body.trim())
  await expect.poll(ofGit).toEqual(Array(2).fill('One. Hers.\n\nTwo. His.'))
  hers.deleteNote('git')
  await expect.poll(ofGit).toEqual([undefined, undefined])

  // At the same moment, again and again.
  for (let round = 1; round <= 5; round++) {
    // Replacing puts the new number straight after the word: “Soup. 1”, then “Soup. 2 1”, and
    // after five rounds “Soup. 5 4 3 2 1”. A lost or doubled edit would show in the digits.
    write(hers, 'Soup.', `Soup. ${round}`)
    write(his, 'Tea.', `Tea. ${round}`)
    await new Promise(resolve => setTimeout(resolve, round * 10))
  }
  await agree('Soup. 5 4 3 2 1\n\nBread.\n\nTea. 5 4 3 2 1')

  // Another program writes hers, and then his while the app is closed.
  const edit = (office: Office, from: string, to: string): void => {
    const file = office.docFile(id)
    writeFileSync(file, readFileSync(file, 'utf8').replace(from, to))
    office.readChangedFiles(new Set(['notes']))
  }
  edit(hers, 'Bread.', 'Rye bread.')
  await agree('Soup. 5 4 3 2 1\n\nRye bread.\n\nTea. 5 4 3 2 1')
  his.setSync(undefined)
  // Puts back the very text the line had before her edit. It must count as his new change rather
  // than as an outdated copy.
  edit(his, 'Rye bread.', 'Bread.')
  await syncHis(his, remoteId)
  await agree('Soup. 5 4 3 2 1\n\nBread.\n\nTea. 5 4 3 2 1')

  // He has no network, and his line is older than hers.
  his.setSync(undefined)
  write(his, 'Bread.', 'Bread. Warm.')
  his.saveNote({ id, title: 'Lunch' })
  write(hers, 'Soup.', 'Leek soup.')
  await syncHis(his, remoteId)
  await agree('Leek soup. 5 4 3 2 1\n\nBread. Warm.\n\nTea. 5 4 3 2 1')
  expect(hers.notes).toMatchObject([{ title: 'Lunch' }])

  // Neither has one, and his is newer.
  his.setSync(undefined)
  hers.setSync(undefined)
  write(hers, 'Warm.', 'Warm. Salted.')
  write(his, 'Tea. 5', 'Tea. Green')
  await Promise.all([syncHers(hers, remoteId), syncHis(his, remoteId)])
  await agree('Leek soup. 5 4 3 2 1\n\nBread. Warm. Salted.\n\nTea. Green 4 3 2 1')
})

it.runIf(hasKeyring)('merges more than one read gives, and nothing when a part can’t be read', async () => {
  const { ana, remoteId } = await people()
  // generate_series includes both ends, so this makes 1500 cards, from card1000 to card2499. With
  // four digits throughout, text order equals number order.
  await server.sql(
    `insert into cards (project_id, id, title, column_name, created_at, updated_at)
     select $1, 'card' || at, 'Theirs', 'todo', now(), now() from generate_series(1000, 2499) at`,
    remoteId,
  )
  const follow = await computerOf(ana)
  const office = await openBoard()
  const old = { column: 'todo', title: 'Old', updatedAt: 5 } as const
  for (const id of ['card1000', 'card2499']) office.saveCard({ id, ...old })
  for (const card of office.board.list) office.board.put({ ...card, updatedAt: 5 })
  office.saveBoard(new Set(['card1000', 'card2499'])) // As if they had come so.

  const { fetch } = globalThis
  // Refuses requests that ask for ids after a given one, which are those for the further parts.
  // The first part still arrives.
  vi.stubGlobal('fetch', (url: string, how: RequestInit) =>
    url.includes('id=gt.') ? Promise.resolve(new Response('{}', { status: 400 })) : fetch(url, how),
  )
  await follow(office, remoteId)
  // card1000 belongs to the part that did arrive, and still it wasn't merged: half a list must not
  // be taken for the whole.
  expect(titlesOn(office)).toEqual(['Old', 'Old'])
  vi.stubGlobal('fetch', fetch)

  await follow(office, remoteId)
  expect(new Set(titlesOn(office))).toEqual(new Set(['Theirs']))
  expect(office.board.size).toBe(1500)
  expect(await server.sql("select id from cards where project_id = $1 and title = 'Old'", remoteId)).toEqual(
    [],
  )
})

it.runIf(hasKeyring)(
  'takes only sound rows from teammates, and tells of what the server refuses',
  async () => {
    const { ana, ben, remoteId } = await people()
    const office = await openBoard()
    const secret = office.saveNote({ title: 'Private', body: 'Mine', individual: true })
    await shareBoard(ana, office, remoteId)

    const row = { project_id: remoteId, updated_at: new Date().toISOString(), client_id: 'his' }
    const note = { ...row, title: 'Long', body: 'a'.repeat(1_100_000) }
    // Written through Ben's own client, without an office that would shape the rows. The id with a
    // slash ends in that of her private note, and it must neither show up nor change that note.
    done(
      await ben.db
        .from('notes')
        .insert([
          { ...note, id: `x/${secret.id}` },
          { ...note, id: 'long' },
        ])
        .select('id'),
    )
    const card = { ...row, title: 'Odd', column_name: 'nowhere', created_at: row.updated_at }
    const extra = { blockedBy: 5, doneWhen: 'x', isAdmin: true }
    done(
      await ben.db
        .from('cards')
        .insert({ ...card, id: 'odd', extra })
        .select('id'),
    )
    done(
      await ben.db
        .from('sprints')
        .insert({ ...row, id: 's', data: { goal: 'Open' } })
        .select('id'),
    )
    await expect
      .poll(() => office.sprints)
      .toMatchObject([{ id: 's', goal: 'Open', status: 'planning', cardIds: [] }])
    await expect.poll(() => office.board.get('odd')).toMatchObject({ column: 'todo', doneWhen: 'x' })
    expect(office.board.get('odd')).not.toHaveProperty('blockedBy')
    await expect
      .poll(() => office.notes.map(({ id, body }) => [id, body.length]))
      .toEqual([
        ['long', note.body.length],
        [secret.id, 4],
      ])

    await server.sql('delete from team_members where user_id = $1', ana.id)
    // The office still has its sync, but Ana is out of the team. Without a sync, ?. would give
    // undefined, and rejects would then fail the test.
    await expect(office.sync?.push({ card: office.saveCard({ title: 'Late' }) })).rejects.toThrow(
      "The team server didn't allow that.",
    )
  },
)
