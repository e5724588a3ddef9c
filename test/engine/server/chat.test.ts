import { beforeAll, expect, it, vi } from 'vitest'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

let keyring: Record<string, string>

beforeAll(async () => {
  if (hasKeyring) keyring = await startKeyring()
})

/** The app's side of the chat, signed in as someone. */
const chatOf = async ({ email, password }: Person) => {
  setEnvironment({ ...(await teamServer()).env, ...keyring })
  vi.resetModules()
  const { setUserDataFolder } = await import('../../../src/shell/folders')
  setUserDataFolder(await temporaryFolder())
  const { signIn, signOut } = await import('../../../src/main/server/signIn')
  await signIn(email, password)
  const chat = await import('../../../src/main/server/chat')
  return { ...chat, ...(await import('../../../src/main/server/chatWatch')), signOut }
}

it.runIf(hasKeyring)('lists the channels of a team, and makes the one for everyone', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const project = done(
    await ben.db.from('projects').insert({ team_id: team, name: 'Shop' }).select('id').single(),
  )
  const shop = { team_id: team, kind: 'project', project_id: project.id, name: 'Shop' }
  done(await ben.db.from('channels').insert(shop).select('id').single())
  const chat = await chatOf(ana)
  const dm = await chat.openDm(team, ben.id)
  expect(await chat.openDm(team, ben.id)).toBe(dm)
  const listed = [
    expect.objectContaining({ kind: 'project', name: 'Shop', projectId: project.id }),
    expect.objectContaining({ kind: 'team', name: 'Everyone' }),
    { id: dm, kind: 'dm', name: 'Ben', otherId: ben.id },
  ]
  expect(await chat.channels(team)).toEqual(listed)
  expect(await chat.channels(team)).toEqual(listed)
  await expect(chat.openDm(team, ana.id)).rejects.toThrow(
    'You can only write directly to someone in your team.',
  )
})
