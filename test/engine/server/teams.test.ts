import { beforeAll, expect, it } from 'vitest'
import { signIn, signOut } from '../../../src/main/server/signIn'
import { acceptInvite, createInvite, createTeam, teamMembers } from '../../../src/main/server/teams'
import { setUserDataFolder } from '../../../src/shell/folders'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

beforeAll(async () => {
  if (!hasKeyring) return
  setEnvironment({ ...(await teamServer()).env, ...(await startKeyring()) })
  setUserDataFolder(await temporaryFolder())
})

const as = ({ email, password }: Person) => signIn(email, password)

it.runIf(hasKeyring)('makes a team and joins one with a code', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  await as(ana)
  await expect(createTeam(' ')).rejects.toThrow('Give the team a name.')
  const { teams } = await createTeam('Harbour Bakery')
  expect(teams).toMatchObject([{ name: 'Harbour Bakery', role: 'owner' }])
  const id = teams[0]?.id ?? ''
  expect(await teamMembers(id)).toEqual([{ userId: ana.id, name: 'Ana', role: 'owner' }])
  const code = await createInvite(id)
  await signOut()

  await as(ben)
  // The answer to the first try may have been lost.
  for (const typed of [` ${code}\n`, code])
    expect((await acceptInvite(typed)).teams).toEqual([{ ...teams[0], role: 'member' }])
  await expect(acceptInvite('x')).rejects.toThrow('There is no invite with that code.')
  await expect(createInvite(id)).rejects.toThrow()
  expect(await teamMembers(id)).toEqual([
    { userId: ana.id, name: 'Ana', role: 'owner' },
    { userId: ben.id, name: 'Ben', role: 'member' },
  ])
})

it.runIf(hasKeyring)('calls a member without a name "Teammate"', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('')]
  const team = await newTeam(ana, ben)
  await as(ana)
  expect(await teamMembers(team)).toMatchObject([{ name: 'Ana' }, { name: 'Teammate' }])
})
