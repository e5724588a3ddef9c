/*
 * Checks how teams are made and joined, what their members are called, how changes among teammates
 * are heard of, and when invites end. The app's modules are loaded once, so the signed-in person
 * is state that the tests share, and `as` has to set it before the app is asked anything. SQL and
 * the people's own clients play what happens outside this app. New people and teams in each test
 * keep their data apart.
 */
import { readFileSync } from 'node:fs'
import { beforeAll, expect, it } from 'vitest'
import { loadNames, nameInTeam } from '../../../src/main/server/names'
import { signIn, signOut } from '../../../src/main/server/signIn'
import { acceptInvite, createInvite, createTeam, teamMembers } from '../../../src/main/server/teams'
import { onTeammatesChange, refreshTeammates } from '../../../src/main/server/teamState'
import { setUserDataFolder } from '../../../src/shell/folders'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

beforeAll(async () => {
  // Signing in needs the keyring, so without one nothing is set up. The last test still runs then,
  // as it uses only the server and the people's own clients.
  if (!hasKeyring) return
  setEnvironment({ ...(await teamServer()).env, ...(await startKeyring()) })
  setUserDataFolder(await temporaryFolder())
})

const as = ({ email, password }: Person) => signIn(email, password)

it.runIf(hasKeyring)('makes a team and joins one with a code', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  await as(ana)
  // A name of nothing but spaces is refused too.
  await expect(createTeam(' ')).rejects.toThrow('Give the team a name.')
  const { teams } = await createTeam('Harbour Bakery')
  expect(teams).toMatchObject([{ name: 'Harbour Bakery', role: 'owner' }])
  const id = teams[0]?.id ?? ''
  expect(await teamMembers(id)).toEqual([{ userId: ana.id, name: 'Ana', role: 'owner' }])
  // Ben enters this code twice, the first time with white space around it. Both times he must get
  // the same team, as a member.
  const code = await createInvite(id)
  await signOut()

  await as(ben)
  // The answer to the first try may have been lost.
  for (const typed of [` ${code}\n`, code])
    expect((await acceptInvite(typed)).teams).toEqual([{ ...teams[0], role: 'member' }])
  await expect(acceptInvite('x')).rejects.toThrow('There is no invite with that code.')
  // A plain member may not invite others.
  await expect(createInvite(id)).rejects.toThrow()
  // Ben is listed once, though he accepted twice.
  expect(await teamMembers(id)).toEqual([
    { userId: ana.id, name: 'Ana', role: 'owner' },
    { userId: ben.id, name: 'Ben', role: 'member' },
  ])
})

it.runIf(hasKeyring)('calls no two members alike, whoever has no name "Teammate"', async () => {
  // The second person has no name and the third differs from the first only in case. Names that
  // differ only so count as alike, so the later member gets the email address added.
  const [ana, ben, sam] = [await newPerson('Sam'), await newPerson(''), await newPerson('sam')]
  const team = await newTeam(ana, ben, sam)
  await as(ana)
  const names = ['Sam', 'Teammate', `sam (${sam.email})`]
  expect((await teamMembers(team)).map(({ name }) => name)).toEqual(names)
})

it.runIf(hasKeyring)('gives nobody the name of one who has left, and so their cards', async () => {
  const [ana, ben, other] = [await newPerson('Ana'), await newPerson('Ben'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const { sql } = await teamServer()
  const join = ({ id }: Person) =>
    sql('insert into team_members (team_id, user_id) values ($1, $2)', team, id)
  await sql('delete from team_members where team_id = $1 and user_id = $2', team, ben.id)
  // The second Ben joins after the first has left. The name 'Ben' still belongs to the first, so
  // the newcomer is shown with an address.
  await join(other)
  await as(ana)
  await loadNames()
  expect([ben, other].map(({ id }) => nameInTeam(team, id))).toEqual(['Ben', `Ben (${other.email})`])
  await join(ben)
  // Back in the team, the first Ben has his plain name again and the other keeps the longer one.
  // The list follows the order of joining, so he now comes last.
  expect((await teamMembers(team)).map(({ name }) => name)).toEqual(['Ana', `Ben (${other.email})`, 'Ben'])
  // What is remembered of former members' names must not keep a team from being deleted.
  expect(await sql('delete from teams where id = $1 returning name', team)).toHaveLength(1)
})

it.runIf(hasKeyring)('hears that somebody is in their only team again', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const { sql } = await teamServer()
  const heard: unknown[] = []
  await as(ben)
  onTeammatesChange(({ teammates }) => void heard.push(teammates))
  await refreshTeammates()
  // Drops what was heard up to the first refresh, so that the list begins with Ben's leaving.
  heard.splice(0)
  await sql('delete from team_members where team_id = $1 and user_id = $2', team, ben.id)
  await refreshTeammates()
  await sql('insert into team_members (team_id, user_id) values ($1, $2)', team, ben.id)
  await refreshTeammates()
  // Nothing has changed since the refresh before, so the listener isn't called. What remains is 0
  // without a team and 1, Ana, after the return.
  await refreshTeammates()
  expect(heard).toEqual([0, 1])
})

it('ends the invites that somebody could read who manages the team no longer', async () => {
  const [ana, ben, cleo] = [await newPerson('Ana'), await newPerson('Ben'), await newPerson('Cleo')]
  const team = await newTeam(ana, ben, cleo)
  const { sql } = await teamServer()
  const setRole = (role: string) =>
    sql('update team_members set role = $1 where team_id = $2 and user_id = $3', role, team, ben.id)
  const leave = ({ id }: Person) =>
    sql('delete from team_members where team_id = $1 and user_id = $2', team, id)
  const invite = async () =>
    done(await ana.db.from('team_invites').insert({ team_id: team }).select().single()).token
  // The query selects no columns, because the number of rows is enough.
  const isGood = async (token: string) =>
    (await sql('select from team_invites where token = $1', token)).length === 1

  await setRole('admin')
  const first = await invite()
  // Cleo was a plain member, so her leaving ends no invite. Ben's step down from admin to member
  // does.
  await leave(cleo)
  expect(await isGood(first)).toBe(true)
  await setRole('member')
  expect(await isGood(first)).toBe(false)
  await setRole('admin')
  const kept = await invite()
  // An admin who leaves ends the open invites as well, so Ben can't come back with one that he
  // could read before.
  await leave(ben)
  const { error } = await ben.db.rpc('accept_invite', { invite_token: kept })
  expect(error?.message).toBe('There is no invite with that code.')

  // From before that was so.
  const [good, old] = [await invite(), await invite()]
  // Makes Ben, who is no longer in the team, the creator of one of two open invites. Running the
  // migration again must end that one and keep Ana's.
  await sql('update team_invites set created_by = $1 where token = $2', ben.id, old)
  await sql(readFileSync('supabase/migrations/20260101000017_invites_of_former_managers.sql', 'utf8'))
  expect([await isGood(good), await isGood(old)]).toEqual([true, false])
})
