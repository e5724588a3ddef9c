/** Team files, between the disks of two people and the server. */
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeAll, expect, it, vi } from 'vitest'
import type { Connection } from '../../../src/main/server/client'
import { fromCache, prune, toCache } from '../../../src/main/server/fileCache'
import {
  deleteTeamFile,
  downloadTeamFile,
  teamFiles,
  teamStorage,
  uploadTeamFile,
} from '../../../src/main/server/files'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { temporaryFolder } from '../../kit/project'
import { done, newPerson, newTeam, type Person, type TeamServer, teamServer } from '../../kit/teamServer'

const GB = 1024 ** 3
const sha256 = (content: string): string => createHash('sha256').update(content).digest('hex')

let server: TeamServer
let folder: string
let team: string
let project: string
let ana: Person
let ben: Person

/** As the app is connected on a person's computer. */
const on = ({ db }: Person): Connection => ({ url: `${server.url}/`, key: server.key, db })

/**
 * A relative path works too: 'cached/menu.txt' lands in a folder below.
 */
const at = (name: string): string => join(folder, name)

const upload = (person: Person, name: string, onProgress = vi.fn<(sent: number, total: number) => void>()) =>
  uploadTeamFile(
    { teamId: team, projectId: project, path: at(name), name, mime: 'text/plain', onProgress },
    on(person),
  )

/** A file that the server has by itself. */
const record = ({
  id,
  ...row
}: {
  id: string
  name: string
  size: number
  sha256?: string
  backend?: string
}) => {
  // The path is the team's id and then the file's, the same one under which the tests find a
  // file's bytes in the bucket.
  const all = { id, storage_path: `${team}/${id}`, team_id: team, project_id: project, uploaded_by: ana.id }
  const columns = 'id, name, size, sha256, storage_path, team_id, project_id, uploaded_by, backend'
  // Turns the JSON object into a row with the table's own types. A field that is left out, such as
  // sha256, becomes null, while columns that aren't named here get the table's defaults.
  const from = `select ${columns} from jsonb_populate_record(null::team_files, $1)`
  return server.sql(`insert into team_files (${columns}) ${from} returning *`, {
    backend: 'supabase',
    ...all,
    ...row,
  })
}

/** Everything is fetched from there on. */
const forgetCache = async (): Promise<void> => setUserDataFolder(await temporaryFolder())

// The user data folder is set last, but before any test, because the file cache lives in it.
beforeAll(async () => {
  server = await teamServer()
  folder = await temporaryFolder()
  ana = await newPerson('Ana')
  ben = await newPerson('Ben')
  team = await newTeam(ana, ben)
  project = done(await ana.db.from('projects').insert({ name: 'Menu', team_id: team }).select().single()).id
  await forgetCache()
})

it('brings a file to a teammate, who may not delete it', async () => {
  writeFileSync(at('menu.txt'), 'Soup')
  const progress = vi.fn<(sent: number, total: number) => void>()
  const file = await upload(ben, 'menu.txt', progress)
  expect(file).toMatchObject({
    name: 'menu.txt',
    size: 4,
    sha256: sha256('Soup'),
    where: 'team',
    canDelete: true,
  })
  expect(progress.mock.lastCall).toEqual([4, 4])
  // Holds only while this is the first test to store anything for the team.
  expect(await teamStorage(team, on(ana))).toEqual({ used: 4, quota: 5 * GB })

  // Cy joins by invitation and didn't upload the file, so he may read it but not delete it. Ana,
  // who made the team, deletes Ben's file further down.
  const cy = await newPerson('Cy')
  const { token } = done(await ana.db.from('team_invites').insert({ team_id: team }).select().single())
  done(await cy.db.rpc('accept_invite', { invite_token: token }))
  expect(await teamFiles(project, on(cy))).toEqual([{ ...file, uploaderName: 'Ben', canDelete: false }])
  await expect(deleteTeamFile(file.id, on(cy))).rejects.toThrow('Only the person who uploaded this file')

  const counted = async () =>
    Number((await server.sql('select downloads from team_files where id = $1', file.id))[0]?.downloads)
  // Served from the cache that the upload left, so it isn't among the three downloads counted
  // below.
  await downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))
  await forgetCache()
  // Three downloads at once into the same path: the file must come out whole, with no partial
  // files beside it.
  await Promise.all([1, 2, 3].map(() => downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))))
  expect(readFileSync(at('cached/menu.txt'), 'utf8')).toBe('Soup')
  expect(readdirSync(at('cached'))).toEqual(['menu.txt'])
  await expect.poll(counted).toBe(3)

  await deleteTeamFile(file.id, on(ana))
  // These bytes were downloaded a moment ago, but a copy in the cache doesn't bring back a file
  // that was deleted.
  await expect(downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))).rejects.toThrow('That file is gone')
  expect(await teamFiles(project, on(cy))).toEqual([])
})

it('refuses bytes that were changed on the server', async () => {
  writeFileSync(at('price.txt'), '4.50')
  const { id } = await upload(ana, 'price.txt')
  // Otherwise the download could take the local copy and wouldn't meet the changed bytes.
  await forgetCache()
  const path = `${team}/${id}`
  done(await ana.db.storage.from('team-files').remove([path]))
  // Both prices are four bytes long, so the size gives nothing away and only the hash can tell.
  done(await ana.db.storage.from('team-files').upload(path, Buffer.from('0.50')))
  // The target exists beforehand, to show that a failed download leaves the old content in place.
  writeFileSync(at('saved.txt'), 'before')
  await expect(downloadTeamFile(id, at('saved.txt'), on(ana))).rejects.toThrow(
    `"price.txt" didn't download intact. Try again.`,
  )
  expect(readFileSync(at('saved.txt'), 'utf8')).toBe('before')
  expect(readdirSync(folder).filter(name => name.endsWith('.part'))).toEqual([])
})

it('takes nothing that is too big or finds no room, nor half of what changes meanwhile', async () => {
  writeFileSync(at('large'), '')
  // Sets the length to one byte over the limit without writing 50 MB. The message rounds up to
  // 50.1, as "50 MB" would seem to be within the limit.
  truncateSync(at('large'), 50 * 1024 ** 2 + 1)
  await expect(upload(ana, 'large')).rejects.toThrow('"large" is 50.1 MB. Files can be up to 50 MB.')

  writeFileSync(at('note.txt'), 'x'.repeat(300_000))
  // The system's clock for files stands still for some milliseconds.
  utimesSync(at('note.txt'), 1e9, 1e9)
  // Runs on progress, so in the middle of the upload. The new content is as long as the old, so
  // the size can't show the change, but the file's time moves away from the old one set above.
  const change = vi.fn<() => void>(() => writeFileSync(at('note.txt'), 'y'.repeat(300_000)))
  await expect(upload(ana, 'note.txt', change)).rejects.toThrow(
    '"note.txt" was changed while it was uploading.',
  )

  const used = (await teamStorage(team, on(ana)))?.used ?? 0
  const id = randomUUID()
  // Leaves exactly four bytes of the quota free. Five bytes are refused and four still fit, so the
  // limit itself may be reached. Only a record is made, with no bytes behind it.
  await record({ id, name: 'all', size: 5 * GB - used - 4 })
  writeFileSync(at('five'), '12345')
  writeFileSync(at('four'), '1234')
  await expect(upload(ana, 'five')).rejects.toThrow('at their limit (5 GB of 5 GB used)')
  await upload(ana, 'four')
  // The later tests upload for the same team and need the room.
  await server.sql('delete from team_files where id = $1', id)
})

it('leaves nothing behind when the record is refused', async () => {
  writeFileSync(at('a.txt'), 'a')
  const objects = () => server.sql('select name from storage.objects where name like $1', `${team}/%`)
  const before = await objects()
  const full = { message: 'team_storage_full' }
  const insert = { insert: () => ({ select: () => ({ single: async () => ({ data: null, error: full }) }) }) }
  // Replaces only the next call to from, with the same chain of insert, select and single that
  // ends in the server's error.
  vi.spyOn(ana.db, 'from').mockImplementationOnce(() => insert as never)
  await expect(upload(ana, 'a.txt')).rejects.toThrow(
    `There's no room for "a.txt": your team's files are at their limit.`,
  )
  vi.restoreAllMocks()
  // Compared with the list from before, since other tests leave objects under the same team.
  expect(await objects()).toEqual(before)
})

it('uses the outside file service where the server says so, and where the bucket is full', async () => {
  const stored = new Map<string, string>()
  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<unknown> => {
    // A request carries only its path and query, and URL needs some base to parse them.
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://files')
    const id = pathname.split('/').at(-1) ?? ''
    const name = searchParams.get('name') ?? ''
    if (!request.headers.authorization?.startsWith('Bearer ')) return response.writeHead(401).end()
    if (request.method === 'GET') return response.end(stored.get(id))
    if (request.method === 'DELETE') {
      // The contents "kept" and "full" choose the refusals, so a test gets one by what it writes
      // into the file.
      if (stored.get(id) === 'kept') return response.writeHead(409).end('It is kept.')
      await server.sql('delete from team_files where id = $1', id)
      return response.end()
    }
    const content = await text(request)
    if (content === 'full') return response.writeHead(507).end('{"message":"team_storage_full"}')
    stored.set(id, content)
    // The length counts characters, which equals the bytes as long as the contents are plain
    // ASCII.
    const facts = { id, name, size: content.length, sha256: sha256(content), backend: 'r2' }
    return response.end(JSON.stringify((await record(facts))[0]))
  }
  const service = createServer((request, response) => void answer(request, response)).listen(0, '127.0.0.1')
  atEnd(() => service.close())
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(service, 'listening')
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}/`
  let target: object = { backend: 'r2', url }
  // Bound before the spy takes its place, so that all other calls still reach the server and don't
  // loop back into the spy.
  const rpc = ana.db.rpc.bind(ana.db)
  vi.spyOn(ana.db, 'rpc').mockImplementation(((name: string, ...args: []) =>
    name === 'file_upload_target'
      ? Promise.resolve({ data: target, error: null })
      : rpc(name, ...args)) as never)

  // The space and the "&" have to survive the trip through the query string.
  writeFileSync(at('a & b.txt'), 'outside')
  const file = await upload(ana, 'a & b.txt')
  expect(file).toMatchObject({ name: 'a & b.txt', sha256: sha256('outside') })
  await forgetCache()
  await downloadTeamFile(file.id, at('back.txt'), on(ana))
  expect(readFileSync(at('back.txt'), 'utf8')).toBe('outside')
  await deleteTeamFile(file.id, on(ana))
  expect(await teamFiles(project, on(ana))).not.toContainEqual(expect.objectContaining({ id: file.id }))

  writeFileSync(at('full'), 'full')
  await expect(upload(ana, 'full')).rejects.toThrow(`There's no room for "full"`)
  writeFileSync(at('kept'), 'kept')
  const kept = await upload(ana, 'kept')
  await expect(deleteTeamFile(kept.id, on(ana))).rejects.toThrow('It is kept.')

  // Kept before the stub goes in, so that what isn't for the bucket still goes out.
  const { fetch } = globalThis
  const noRoom = vi.fn<typeof fetch>(async (input, init) =>
    typeof input === 'string' && input.includes('/storage/')
      ? new Response('', { status: 402 })
      : fetch(input, init),
  )
  vi.stubGlobal('fetch', noRoom)
  // The server prefers the bucket but names the service too, so the upload goes there when the
  // bucket answers 402. Without the address, below, it fails.
  target = { backend: 'supabase', url }
  expect(await upload(ana, 'back.txt')).toMatchObject({ name: 'back.txt' })
  target = { backend: 'supabase' }
  await expect(upload(ana, 'back.txt')).rejects.toThrow(
    `Couldn't upload "back.txt": the team server is out of room.`,
  )
  // With a copy in the cache, the download might not need the service, whose address the server no
  // longer gives.
  await forgetCache()
  await expect(downloadTeamFile(kept.id, at('kept'), on(ana))).rejects.toThrow(
    `"kept" is on a file server this app can't reach right now.`,
  )
})

it('keeps the copies that were used last, and only what has the content', async () => {
  const data = await temporaryFolder()
  setUserDataFolder(data)
  const kept = () => readdirSync(join(data, 'file-cache'))
  const names = ['aa', 'bbbb', 'c'].map(content => {
    writeFileSync(at(content), content)
    return sha256(content)
  })
  const [aa = '', bbbb = '', c = ''] = names
  for (const content of ['aa', 'bbbb', 'c']) await toCache(sha256(content), at(content))
  // The hash doesn't belong to the content of "c", so nothing may be stored under it.
  await toCache(sha256('old content'), at('c'))
  expect(kept().toSorted()).toEqual(names.toSorted())
  // Times in seconds, which set the order of last use: aa is the oldest and c the newest.
  for (const [name, at] of [
    [aa, 1],
    [bbbb, 2],
    [c, 3],
  ] as const)
    utimesSync(join(data, 'file-cache', name), at, at)
  writeFileSync(join(data, 'file-cache', `${aa}.part`), 'left')
  // Taking a copy counts as use, so aa moves from oldest to newest and bbbb is now the oldest.
  expect(await fromCache(aa, at('from'))).toBe(true)
  // Not a hash but a path out of the cache folder, so it is refused and nothing gets written.
  expect(await fromCache('../aa', at('none'))).toBe(false)
  expect(existsSync(at('none'))).toBe(false)
  // The limit is in bytes: aa with two and c with one fill it, and bbbb with four has to go. The
  // fresh partial file stays and doesn't count.
  await prune(3)
  expect(kept().toSorted()).toEqual([aa, `${aa}.part`, c].toSorted())
})
