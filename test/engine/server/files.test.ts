/** Team files, between the disks of two people and the server. */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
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

const at = (name: string): string => join(folder, name)

const upload = (person: Person, name: string, onProgress = vi.fn<(sent: number, total: number) => void>()) =>
  uploadTeamFile(
    { teamId: team, projectId: project, path: at(name), name, mime: 'text/plain', onProgress },
    on(person),
  )

/** Everything is fetched from there on. */
const forgetCache = async (): Promise<void> => setUserDataFolder(await temporaryFolder())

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
  expect(await teamStorage(team, on(ana))).toEqual({ used: 4, quota: 5 * GB })

  const cy = await newPerson('Cy')
  const { token } = done(await ana.db.from('team_invites').insert({ team_id: team }).select().single())
  done(await cy.db.rpc('accept_invite', { invite_token: token }))
  expect(await teamFiles(project, on(cy))).toEqual([{ ...file, uploaderName: 'Ben', canDelete: false }])
  await expect(deleteTeamFile(file.id, on(cy))).rejects.toThrow('Only the person who uploaded this file')

  const counted = async () =>
    Number((await server.sql('select downloads from team_files where id = $1', file.id))[0]?.downloads)
  await downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))
  await forgetCache()
  await Promise.all([1, 2, 3].map(() => downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))))
  expect(readFileSync(at('cached/menu.txt'), 'utf8')).toBe('Soup')
  expect(readdirSync(at('cached'))).toEqual(['menu.txt'])
  await expect.poll(counted).toBe(3)

  await deleteTeamFile(file.id, on(ana))
  await expect(downloadTeamFile(file.id, at('cached/menu.txt'), on(cy))).rejects.toThrow('That file is gone')
  expect(await teamFiles(project, on(cy))).toEqual([])
})

it('refuses bytes that were changed on the server', async () => {
  writeFileSync(at('price.txt'), '4.50')
  const { id } = await upload(ana, 'price.txt')
  await forgetCache()
  const path = `${team}/${id}`
  done(await ana.db.storage.from('team-files').remove([path]))
  done(await ana.db.storage.from('team-files').upload(path, Buffer.from('0.50')))
  writeFileSync(at('saved.txt'), 'before')
  await expect(downloadTeamFile(id, at('saved.txt'), on(ana))).rejects.toThrow(
    `"price.txt" didn't download intact. Try again.`,
  )
  expect(readFileSync(at('saved.txt'), 'utf8')).toBe('before')
  expect(readdirSync(folder).filter(name => name.endsWith('.part'))).toEqual([])
})

it('takes nothing that is too big or finds no room, nor half of what changes meanwhile', async () => {
  writeFileSync(at('large'), '')
  truncateSync(at('large'), 50 * 1024 ** 2 + 1)
  await expect(upload(ana, 'large')).rejects.toThrow('"large" is 50.1 MB. Files can be up to 50 MB.')

  writeFileSync(at('note.txt'), 'x'.repeat(300_000))
  const change = vi.fn<() => void>(() => writeFileSync(at('note.txt'), 'y'.repeat(300_000)))
  await expect(upload(ana, 'note.txt', change)).rejects.toThrow(
    '"note.txt" was changed while it was uploading.',
  )

  const used = (await teamStorage(team, on(ana)))?.used ?? 0
  const id = randomUUID()
  await server.sql(
    'insert into team_files (id, team_id, name, size, storage_path, uploaded_by) values ($1, $2, $3, $4, $5, $6)',
    ...[id, team, 'all', 5 * GB - used - 4, `${team}/${id}`, ana.id],
  )
  writeFileSync(at('five'), '12345')
  writeFileSync(at('four'), '1234')
  await expect(upload(ana, 'five')).rejects.toThrow('at their limit (5 GB of 5 GB used)')
  await upload(ana, 'four')
  await server.sql('delete from team_files where id = $1', id)
})

it('leaves nothing behind when the record is refused', async () => {
  writeFileSync(at('a.txt'), 'a')
  const objects = () => server.sql('select name from storage.objects where name like $1', `${team}/%`)
  const before = await objects()
  const full = { message: 'team_storage_full' }
  const insert = { insert: () => ({ select: () => ({ single: async () => ({ data: null, error: full }) }) }) }
  vi.spyOn(ana.db, 'from').mockImplementationOnce(() => insert as never)
  await expect(upload(ana, 'a.txt')).rejects.toThrow(
    `There's no room for "a.txt": your team's files are at their limit.`,
  )
  vi.restoreAllMocks()
  expect(await objects()).toEqual(before)
})
