/*
 * Runs the app's functions for team rules and usage against a test team server, with SQL for what
 * the app itself wouldn't do. The tests make their own people and teams, then call `startAs` to
 * get the app's modules with one of them signed in. Rules are tested for reading, watching,
 * history and refusal; usage for what is recorded, how it is listed and summed, and what happens
 * to it without a network.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { takeOwnComputer } from '../../kit/ownComputer'
import { done, newPerson, newTeam, type Person, type TeamServer, teamServer } from '../../kit/teamServer'
import { wireTo } from '../../kit/wire'

let server: TeamServer
let keyring: Record<string, string>

beforeAll(async () => {
  server = await teamServer()
  if (hasKeyring) keyring = await startKeyring()
})

/** The app's side of the server, with somebody signed in. */
const startAs = async (person: Person, { url = server.url, known = '' } = {}) => {
  // The environment and the computer come before the imports, so that the modules find them when
  // they load. Passing `known`, the folder of an earlier start, makes this a second start on the
  // same computer.
  setEnvironment({ ...server.env, TEAM_SERVER_URL: url, ...keyring })
  const folder = await takeOwnComputer(person, known || undefined)
  return {
    folder,
    ...(await import('../../../src/main/files/store')),
    ...(await import('../../../src/main/server/signIn')),
    ...(await import('../../../src/main/server/rules')),
    ...(await import('../../../src/main/server/usage')),
  }
}

it.runIf(hasKeyring)('keeps a team’s rules and their history', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const app = await startAs(ana)
  // A team that has saved no rules yet reads back as exactly this.
  const open = app.NO_RULES(team)
  expect(await app.workspaceRules(team)).toEqual(open)

  const heard = vi.fn<() => void>()
  const stop = app.watchRules(team, heard)
  // The watch calls once without any change. Waiting for that call here means that the second one
  // can only come from the save below.
  await expect.poll(() => heard.mock.calls.length).toBe(1)
  const strict = {
    ...open,
    maxPermissionMode: 'acceptEdits',
    denyRules: ['Bash(rm *)'],
    autopilotAskOnly: true,
    personMonthlyUsd: 12.5,
    projectMonthlyUsd: 0,
  } as const
  await app.setWorkspaceRules(strict)
  expect(await app.workspaceRules(team)).toMatchObject(strict)
  await expect.poll(() => heard.mock.calls.length).toBe(2)
  stop()

  // Nothing here turns the last one off.
  await app.setWorkspaceRules(open)
  // Saving the open rules takes the person's cap from 12.5 back to null, yet autopilotAskOnly
  // stays true.
  expect(await app.workspaceRules(team)).toMatchObject({
    ...open,
    autopilotAskOnly: true,
    personMonthlyUsd: null,
  })
  // The newest change comes first, and each entry uses the column names of the database.
  expect(await app.ruleHistory(team)).toMatchObject([
    { byName: 'Ana', before: { person_monthly_usd: 12.5 }, after: { person_monthly_usd: null } },
    { byName: 'Ana', after: { deny_rules: ['Bash(rm *)'] } },
  ])
  // A mode that the app doesn't know, written past it by SQL, reads as 'default'. The watch was
  // stopped before, so the count of calls stays at 2.
  await server.sql("update team_rules set max_permission_mode = 'newer' where team_id = $1", team)
  expect((await app.workspaceRules(team)).maxPermissionMode).toBe('default')
  expect(heard).toHaveBeenCalledTimes(2)
})

it.runIf(hasKeyring)('never takes rules that it can’t read for none', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const app = await startAs(ben)
  // Three ways to fail: Ben is not in the team, he is in it but may not set its rules, and he is
  // signed out. Each must throw, because an answer of no rules would lift the team's limits.
  await expect(app.workspaceRules(await newTeam(ana))).rejects.toThrow("You aren't in that team.")
  const team = await newTeam(ana, ben)
  await expect(app.setWorkspaceRules(app.NO_RULES(team))).rejects.toThrow(
    "The team server didn't allow that.",
  )
  await app.signOut()
  await expect(app.workspaceRules(team)).rejects.toThrow()
})

it.runIf(hasKeyring)('gives back what the team used', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const shared = { team_id: team, name: 'Shop' }
  const { id: projectId } = done(await ana.db.from('projects').insert(shared).select('id').single())
  const app = await startAs(ana)
  expect(await app.usage(team, 7)).toEqual([])
  expect(await app.monthSpend(team)).toEqual({ me: 0, projects: {} })

  const used = { teamId: team, projectId, agent: 'Ada', costUsd: 0, tokens: 0 }
  // Of these four calls two leave an entry: this one has neither cost nor tokens, and the last
  // names a project that doesn't exist.
  await app.recordUsage(used)
  await app.recordUsage({ ...used, tokens: 12 })
  await app.recordUsage({ ...used, costUsd: 1.25, tokens: 30 })
  await app.recordUsage({ ...used, projectId: crypto.randomUUID(), tokens: 1 }) // Refused, and only logged.
  const [newest, oldest, ...others] = await app.usage(team, 7)
  expect(others).toEqual([])
  expect(newest).toMatchObject({ userName: 'Ana', projectId, projectName: 'Shop', costUsd: 1.25 })
  expect(oldest).toMatchObject({ agent: 'Ada', costUsd: 0, tokens: 12 })

  // More than one read gives, some of them too old, by someone who has left, in a project that is gone.
  await server.sql(
    `insert into usage_events (team_id, user_id, cost_usd, at)
    select $1, $2, 1, now() - n * interval '2 minutes' from generate_series(1, 6000) n`,
    team,
    ben.id,
  )
  await server.sql('delete from team_members where user_id = $1', ben.id)
  const many = await app.usage(team, 30)
  // The list stops at 5000 entries. As many different times show that no entry came twice where
  // one read ends and the next begins.
  expect(many).toHaveLength(5000)
  expect(new Set(many.map(({ at }) => at)).size).toBe(5000)
  expect(many.at(-1)).toMatchObject({ userName: 'Ben', projectName: 'Removed project' })
  // A day has 720 steps of two minutes, but the 720th entry is already older than a day when it is
  // read. That leaves 719 of Ben's and Ana's two.
  expect(await app.usage(team, 1)).toHaveLength(721)
  // Ben's dollars count neither for Ana nor for the project.
  expect(await app.monthSpend(team)).toEqual({ me: 1.25, projects: { [projectId]: 1.25 } })
})

it.runIf(hasKeyring)('counts what was used without a network once the server is back', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  const shared = { team_id: team, name: 'Shop' }
  const { id: projectId } = done(await ana.db.from('projects').insert(shared).select('id').single())
  const { url, set } = await wireTo(server.url)
  const train = await startAs(ana, { url })
  const used = { teamId: team, projectId, agent: 'Ada', costUsd: 1.25, tokens: 30 }
  // With the connection cut, recording must still resolve, while reading the month's spend must
  // fail and not give a sum that is too low.
  set('cut')
  await train.recordUsage(used)
  await train.recordUsage({ ...used, projectId: crypto.randomUUID() }) // The project has gone meanwhile.
  await train.recordUsage({ ...used, costUsd: 2 })
  await expect(train.monthSpend(team)).rejects.toThrow("Can't reach the team server")
  // The next start reads the same folder, so what waits to be saved has to be on the disk first.
  train.flushSaves()
  set('up')

  // Somebody else on this computer doesn't pay for it.
  const { folder: known } = train
  expect(await (await startAs(ben, { url, known })).monthSpend(team)).toEqual({ me: 0, projects: {} })
  const home = await startAs(ana, { url, known })
  // 1.25 and 2 make 3.25. The entry of the unknown project between them is left out and doesn't
  // hold up the one after it.
  const spent = { me: 3.25, projects: { [projectId]: 3.25 } }
  expect(await home.monthSpend(team)).toEqual(spent)
  // A second read gives the same sum, so the kept entries were not sent twice.
  expect(await home.monthSpend(team)).toEqual(spent)
})
