import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { agentFileById, readAgentFiles, teamDir } from '../../../src/main/agents/agentFiles'
import { writeAgent } from '../../../src/main/agents/newAgents'
import { openOffice } from '../../../src/main/app/projects/openOffice'
import { app, offices } from '../../../src/main/app/state'
import { setAppView } from '../../../src/main/basics/appView'
import { handlers } from '../../../src/main/ipc/channels'
import { registerLibrary } from '../../../src/main/ipc/library'
import { signIn, signOut } from '../../../src/main/server/signIn'
import type { Requests } from '../../../src/shared/channels'
import { setUserDataFolder } from '../../../src/shell/folders'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

registerLibrary()

const ask = async <Name extends keyof Requests>(
  channel: Name,
  ...args: Parameters<Requests[Name]>
): Promise<Awaited<ReturnType<Requests[Name]>>> =>
  (await handlers.request(channel, args)) as Awaited<ReturnType<Requests[Name]>>

let ana: Person
let ben: Person
let team: string
let folder: string

/** Ana uses the app, and Ben shares what he likes. */
beforeEach(async () => {
  if (!hasKeyring) return
  const server = await teamServer()
  setEnvironment({ ...server.env, ...(await startKeyring()) })
  setUserDataFolder(await temporaryFolder())
  setAppView('developer')
  ;[ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  team = await newTeam(ana, ben)
  await signIn(ana.email, ana.password)
  folder = await temporaryFolder()
  app.projects = [
    { id: 'shop', name: 'Shop', folder, share: { teamId: team, remoteId: 'x', teamName: 'Harbour' } },
  ]
  for (const project of app.projects) openOffice(project)
  return () => offices.get('shop')?.dispose()
})

const fromBen = async (agent: Readonly<Record<string, unknown>>): Promise<string> => {
  const added = await ben.db
    .from('team_agents')
    .insert({ team_id: team, name: 'Mika', ...agent })
    .select('id')
    .single()
  return done<{ readonly id: string }>(added).id
}

const change = async (id: string, agent: Readonly<Record<string, unknown>>): Promise<void> => {
  const updated_at = new Date(Date.now() + 1000).toISOString()
  done(
    await ben.db
      .from('team_agents')
      .update({ ...agent, updated_at, updated_by: ben.id })
      .eq('id', id)
      .select(),
  )
}

const updates = () => ask('library:updates', 'shop')

it.runIf(hasKeyring)('shares an agent once, however often', async () => {
  const id = writeAgent(folder, {
    name: 'Ada',
    role: 'Engineer',
    instructions: 'Build.',
    permissionMode: 'plan',
  })
  await fromBen({ name: 'Ada' })
  await Promise.all([ask('library:publish', 'shop', id, team), ask('library:publish', 'shop', id, team)])
  const first = agentFileById(folder, id)?.library
  await ask('library:publish', 'shop', id, team)
  const link = agentFileById(folder, id)?.library
  expect(link?.id).toBe(first?.id)
  expect(link?.version).toBeGreaterThan(first?.version ?? Infinity)
  expect(await ask('library:list', team)).toMatchObject([
    { name: 'Ada', createdByName: 'Ben', canEdit: true },
    { id: link?.id, instructions: 'Build.', permissionMode: 'plan', updatedAt: link?.version, canEdit: true },
  ])
  expect(await updates()).toEqual([])
  await expect(ask('library:publish', 'shop', 'nobody', team)).rejects.toThrow(
    "That agent isn't in this project.",
  )
})
