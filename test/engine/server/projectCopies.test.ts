/** Which copy on the team server a project follows. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, it, vi } from 'vitest'
import { app, offices } from '../../../src/main/app/state'
import { dataDir } from '../../../src/main/files/dataDir'
import { db } from '../../../src/main/server/client'
import { signIn } from '../../../src/main/server/signIn'
import {
  endProjectSyncs,
  followMembers,
  shareProject,
  startProjectSync,
  unshareProject,
} from '../../../src/main/server/teamSync'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { newPerson, newTeam, type TeamServer, teamServer } from '../../kit/teamServer'

/**
 * The id under which start() files both the project and its office, so one test's entries are
 * replaced by the next one's.
 */
const project = { id: 'project' }
let server: TeamServer

beforeAll(async () => {
  if (!hasKeyring) return
  server = await teamServer()
  setEnvironment({ ...server.env, ...(await startKeyring()) })
  setUserDataFolder(await temporaryFolder())
  atEnd(async () => (await db()).removeAllChannels())
})

/** Someone with a team, signed in here, whose one project has a card. */
const start = async () => {
  // A new person for every test, so copies(), which looks by creator, doesn't count projects left
  // by earlier ones.
  const person = await newPerson('Ana')
  const team = await newTeam(person)
  await signIn(person.email, person.password)
  const { folder } = await temporaryProject()
  const { office } = await openOffice({ folder })
  office.saveCard({ title: 'Bread' })
  app.projects = [{ ...project, name: 'Bakery', folder }]
  offices.set(project.id, office)
  return {
    personId: person.id,
    team,
    office,
    /** The person's copies on the server, oldest first, with the titles of their cards. */
    copies: () =>
      server.sql(
        `select id, team_id as team, array(select title from cards where project_id = projects.id order by title) as cards
         from projects where created_by = $1 order by created_at`,
        person.id,
      ),
  }
}

it.runIf(hasKeyring)('has one backup, which becomes the team’s, and a new one after that', async () => {
  const { team, office, copies } = await start()
  const share = () => shareProject(project.id, team)
  // Two starts and two shares at once must settle on a single copy on the server: the backup turns
  // into the team's, and app.projects then has a share and no backup.
  await Promise.all([startProjectSync(project), startProjectSync(project), share(), share()])
  const [shared] = await copies()
  expect(await copies()).toEqual([{ id: shared?.id, team, cards: ['Bread'] }])
  expect(app.projects).toMatchObject([
    { share: { teamId: team, remoteId: shared?.id, teamName: 'Harbour Bakery' }, backup: undefined },
  ])
  office.saveCard({ title: 'Cake' })
  await expect.poll(copies).toMatchObject([{ cards: ['Bread', 'Cake'] }])

  office.saveNote({ title: 'Recipe', body: 'Flour' })
  // expect.unreachable() fails the test here if there is no share, so remoteId below is surely a
  // string.
  const remoteId = app.projects[0]?.share?.remoteId ?? expect.unreachable()
  // A write that was under way may leave an empty folder.
  const kept = (): readonly string[] =>
    readdirSync(dataDir(), { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name))
      .filter(path => path.includes(remoteId))
  // Waits for a file of the notes first. Without it, the empty list expected after unsharing could
  // just mean that nothing had been written yet.
  await expect.poll(() => kept().some(path => path.includes('team-notes'))).toBe(true)
  await unshareProject(project.id)
  await expect.poll(kept).toEqual([])
  office.saveCard({ title: 'Own' })
  // The team's copy stays as it was, without Own, and a second copy without a team takes the
  // office's three cards.
  await expect
    .poll(copies)
    .toMatchObject([{ cards: ['Bread', 'Cake'] }, { team: null, cards: ['Bread', 'Cake', 'Own'] }])
  expect(app.projects[0]?.share).toBeUndefined()
})

it.runIf(hasKeyring)('shares a project whose backup is gone, and keeps one that can’t be read', async () => {
  const { team, office, copies } = await start()
  await startProjectSync(project)
  const backup = app.projects[0]?.backup
  const { fetch } = globalThis
  // Fails the way fetch does without a network. An answer that didn't come mustn't be taken for a
  // missing copy, or the start below would drop the backup and make a second one.
  vi.stubGlobal('fetch', (url: string, how: RequestInit) =>
    url.includes('/projects?') ? Promise.reject(new TypeError('fetch failed')) : fetch(url, how),
  )
  await startProjectSync(project)
  vi.stubGlobal('fetch', fetch)
  expect([app.projects[0]?.backup, (await copies()).length]).toEqual([backup, 1])

  // Now the copy really is gone, while app.projects still points to it, so sharing has to make a
  // new one and fill it from the office.
  await server.sql('delete from projects where id = $1', backup?.remoteId)
  await shareProject(project.id, team)
  expect(await copies()).toMatchObject([{ team, cards: ['Bread'] }])
  // A copy that goes takes nothing away here.
  expect(office.board.size).toBe(1)
})

it.runIf(hasKeyring).each(['projects', 'cards'])('makes up by itself for a start without %s', async table => {
  const { copies } = await start()
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (url: string, how: RequestInit) =>
    url.includes(`/${table}?`) ? Promise.reject(new TypeError('fetch failed')) : fetch(url, how),
  )
  await startProjectSync(project)
  vi.stubGlobal('fetch', fetch)
  // One table was out of reach during the start, so the copy is missing or lacks its card. No
  // further call follows: the poll passes only if the sync tries again by itself.
  expect(await copies()).not.toMatchObject([{ cards: ['Bread'] }])
  await expect.poll(copies).toMatchObject([{ cards: ['Bread'] }])
})

it.runIf(hasKeyring)('follows nothing once nobody is signed in, whatever just began', async () => {
  const { office } = await start()
  const starting = startProjectSync(project)
  // Once the backup is noted, the start may still be under way or just over, and the end has to
  // hold in both cases: a start that resolves afterwards must not give the office a sync.
  await expect.poll(() => app.projects[0]?.backup).toBeDefined()
  endProjectSyncs()
  await starting
  expect(office.sync).toBeUndefined()
})

it.runIf(hasKeyring)(
  'brings what changed while somebody wasn’t in the team, once they are again',
  async () => {
    const { team, office, personId } = await start()
    await shareProject(project.id, team)
    const remoteId = app.projects[0]?.share?.remoteId
    const add = (title: string) =>
      server.sql(
        `insert into cards (project_id, id, title, column_name, created_at, updated_at, client_id)
       values ($1, $2, $2, 'todo', now(), now(), 'his')`,
        remoteId,
        title,
      )
    const titles = () => office.board.list.map(({ title }) => title).toSorted()
    await add('Cake')
    office.saveCard({ title: 'Pie' }) // The server tells of changes with the next request.
    await expect.poll(titles).toEqual(['Bread', 'Cake', 'Pie'])

    await server.sql('delete from team_members where user_id = $1', personId)
    // Added while Ana is out of the team, so it has to reach her through followMembers, without
    // another share or start of the sync.
    await add('Tea')
    await newTeam(await newPerson('Ben'))
    await server.sql(
      "insert into team_members (team_id, user_id, role) values ($1, $2, 'owner')",
      team,
      personId,
    )
    followMembers()
    await expect.poll(titles).toEqual(['Bread', 'Cake', 'Pie', 'Tea'])
  },
)

it.runIf(hasKeyring)('keeps one person’s projects out of another’s account', async () => {
  const { copies } = await start()
  await startProjectSync(project)
  const { backup } = app.projects[0] ?? {}
  const ben = await newPerson('Ben')
  const team = await newTeam(ben)
  await signIn(ben.email, ben.password)
  // Ben finds Ana's project in the same app.projects. Starting must leave her backup as it is,
  // give the office no sync and make no copy under him; he gets one further down by sharing it.
  await startProjectSync(project)
  expect(app.projects[0]?.backup).toEqual(backup)
  expect([(await copies()).length, offices.get(project.id)?.sync]).toEqual([1, undefined])
  const his = () => server.sql('select team_id as team from projects where created_by = $1', ben.id)
  expect(await his()).toEqual([])
  await shareProject(project.id, team)
  expect(await his()).toEqual([{ team }])

  const shared = app.projects[0]?.share?.remoteId
  app.projects = [...app.projects, { id: 'clone', name: 'Clone', folder: '' }]
  // One copy can't be followed by two projects of this computer, so linking the clone to it is
  // refused, naming the project that has it.
  await expect(shareProject('clone', team, shared)).rejects.toThrow('“Bakery” on this')
})

it.runIf(hasKeyring)('shares a project once, though the answer was lost', async () => {
  const { team, copies } = await start()
  await startProjectSync(project)
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (url: string, how: RequestInit) => {
    const answer = await fetch(url, how)
    // The request has gone through before the error is thrown, so the server has made the change
    // while the app takes it for failed. Sharing again has to end with that one copy.
    if (how.method === 'PATCH') throw new TypeError('fetch failed')
    return answer
  })
  await expect(shareProject(project.id, team)).rejects.toThrow("Can't reach")
  vi.stubGlobal('fetch', fetch)
  await shareProject(project.id, team)
  expect(await copies()).toMatchObject([{ team, cards: ['Bread'] }])
})
