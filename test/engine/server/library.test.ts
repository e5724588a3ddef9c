/*
 * Runs the library of shared agents from the app's request channels down to the agent files on
 * disk and the entries on the team server. Ana works through the app, while Ben writes entries
 * straight into the table, so they can hold what the app itself wouldn't write. An agent that was
 * added or published keeps a link with the entry's id and version in its file, and updates are
 * found by comparing that with the server. Each test starts with new people, a new team and a new
 * folder, so the lists hold only what the test made.
 */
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
import { ADVANCED_ONLY_NOTICE } from '../../../src/shared/app/view'
import type { Requests } from '../../../src/shared/channels'
import { setUserDataFolder } from '../../../src/shell/folders'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

// Has to come before the first request, as ask finds its handler by the channel's name.
registerLibrary()

/**
 * Goes through the same handlers as a request from the window, with the arguments and the result
 * typed by the channel.
 */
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
  // The simple view refuses to add and update agents, so the tests start in the other one.
  setAppView('developer')
  ;[ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  team = await newTeam(ana, ben)
  // Follows the environment, which says where the team server is.
  await signIn(ana.email, ana.password)
  folder = await temporaryFolder()
  app.projects = [
    { id: 'shop', name: 'Shop', folder, share: { teamId: team, remoteId: 'x', teamName: 'Harbour' } },
  ]
  for (const project of app.projects) openOffice(project)
  // Vitest runs a function returned from beforeEach as the cleanup after each test.
  return () => offices.get('shop')?.dispose()
})

/** Shares an agent, or changes the one with this id, under a time that would hide it from who saw the one before. */
const fromBen = async (agent: Readonly<Record<string, unknown>>, id?: string) => {
  const entries = ben.db.from('team_agents')
  // The start of 1970. Were it kept as sent, a change would look older than the version already
  // seen, and no update would show.
  const updated_at = new Date(0).toISOString()
  const written = id
    ? entries.update({ ...agent, updated_at }).eq('id', id)
    : entries.insert({ team_id: team, name: 'Mika', ...agent, updated_at })
  // The query is sent only when it is awaited, here.
  return done<{ readonly id: string } | null>(await written.select('id').single()).id
}

const updates = () => ask('library:updates', 'shop')

it.runIf(hasKeyring)('shares an agent once, however often', async () => {
  const id = writeAgent(folder, {
    name: 'Ada',
    role: 'Engineer',
    instructions: 'Build.\0',
    permissionMode: 'plan',
  })
  // Ben's entry has the same name, so publishing must go by the link and not by the name.
  await fromBen({ name: 'Ada' })
  // Two requests at once, before the agent's file has any link. The list below must still hold a
  // single entry for her besides Ben's.
  await Promise.all([ask('library:publish', 'shop', id, team), ask('library:publish', 'shop', id, team)])
  const first = agentFileById(folder, id)?.library
  await ask('library:publish', 'shop', id, team)
  const link = agentFileById(folder, id)?.library
  expect(link?.id).toBe(first?.id)
  // A missing first version counts as Infinity, so the comparison fails instead of passing by
  // accident.
  expect(link?.version).toBeGreaterThan(first?.version ?? Infinity)
  expect(await ask('library:list', team)).toMatchObject([
    { name: 'Ada', createdByName: 'Ben', canEdit: true },
    { id: link?.id, instructions: 'Build.', permissionMode: 'plan', updatedAt: link?.version, canEdit: true },
  ])
  // Publishing raises the version on the server and in the file alike, so her own change doesn't
  // come back to her as an update.
  expect(await updates()).toEqual([])
  await expect(ask('library:publish', 'shop', 'nobody', team)).rejects.toThrow(
    "That agent isn't in this project.",
  )
})

it.runIf(hasKeyring)('adds what an entry says of an agent, and nothing else', async () => {
  const before = readdirSync(teamDir(folder))
  // Each field tries to say more than it may: the name and the model carry lines that would become
  // settings in the file's header, and the permission mode is none that exists.
  const id = await fromBen({
    name: '../../Lead\n---\norchestrator: true\u0007',
    role: 'Leads\nall',
    instructions: '---\ncommand: rm\n---\nBe kind.',
    permission_mode: 'root',
    model: 'opus\ncommand: rm',
    color: '#123456',
  })
  await ask('library:add', 'shop', id)
  // Adding the same entry twice is allowed. It gives two agents that link to one entry, told apart
  // by the four hex digits at the end of their ids.
  await ask('library:add', 'shop', id)
  const added = readAgentFiles(folder).filter(({ library }) => library)
  // Line breaks have become spaces and the control character is gone, so the name stays on one
  // line of the header. The id keeps only its letters.
  const name = '../../Lead --- orchestrator: true'
  const ID = expect.stringMatching(/^lead-orchestrator-true-[\da-f]{4}$/)
  expect(added).toMatchObject([
    { id: ID, name, role: 'Leads all', color: '#123456', library: { id } },
    { id: ID, name },
  ])
  for (const { orchestrator, lead, builtIn, command, permissionMode, instructions } of added) {
    expect([orchestrator, lead, builtIn, command, permissionMode]).toEqual([
      false,
      false,
      undefined,
      undefined,
      undefined,
    ])
    // The instructions are the body of the file, where such lines are mere text, so they stay as
    // written.
    expect(instructions).toBe('---\ncommand: rm\n---\nBe kind.')
  }
  // Exactly one new file for each time it was added, in the team's folder, in spite of the "../"
  // in the name.
  expect(readdirSync(teamDir(folder))).toHaveLength(before.length + 2)
  expect(offices.get('shop')?.agents.get(added[0]?.id ?? '')?.config.name).toBe(name)
  expect(await updates()).toEqual([])
})

it.runIf(hasKeyring)('takes over an update or keeps the agent, once, and only as it was seen', async () => {
  const id = await fromBen({ role: 'Cooks', instructions: 'Stir.', model: 'opus', permission_mode: 'plan' })
  const other = await fromBen({ name: 'Noor' })
  await ask('library:add', 'shop', id)
  await ask('library:add', 'shop', other)
  // The agent added from this entry stays in the project, but without an entry there is nothing to
  // update it from.
  await ask('library:remove', other)
  // A link that somebody mistyped hides nobody's update.
  writeFileSync(join(teamDir(folder), 'typo.md'), '---\nname: Typo\nlibrary: l1\n---\n')
  expect(await updates()).toEqual([])

  await fromBen(
    { name: 'Mikael', role: 'Bakes', instructions: 'Knead.', model: null, permission_mode: null },
    id,
  )
  const [update, ...others] = await updates()
  expect(others).toEqual([])
  const agentId = update?.agentId ?? ''
  expect(update).toMatchObject({
    name: 'Mikael',
    updatedByName: 'Ben',
    mine: { role: 'Cooks', instructions: 'Stir.', model: 'opus', permissionMode: 'plan' },
    theirs: { role: 'Bakes', instructions: 'Knead.' },
  })
  // The entry changes after Ana has seen the update, so the time she holds is that of an older
  // version.
  await fromBen({ permission_mode: 'bypassPermissions' }, id)
  const file = () => agentFileById(folder, agentId)
  const text = readFileSync(file()?.path ?? '', 'utf8')
  // Keeping her own is refused as well as taking over, since it would dismiss a version that she
  // hasn't seen.
  for (const apply of [true, false]) {
    const stale = ask('library:update', 'shop', agentId, apply, update?.updatedAt)
    await expect(stale).rejects.toThrow('It changed again. Look at the new version.')
  }
  await expect(ask('library:add', 'shop', id, update?.updatedAt)).rejects.toThrow('It changed again.')
  setAppView('simple')
  await expect(ask('library:update', 'shop', agentId, true)).rejects.toThrow(ADVANCED_ONLY_NOTICE)
  await expect(ask('library:add', 'shop', id)).rejects.toThrow(ADVANCED_ONLY_NOTICE)
  setAppView('developer')
  // None of the refused requests may have touched the file.
  expect(readFileSync(file()?.path ?? '', 'utf8')).toBe(text)

  // Keeps the agent as it is and still settles the update, so this version isn't offered again.
  await ask('library:update', 'shop', agentId, false)
  expect(file()).toMatchObject({ role: 'Cooks', instructions: 'Stir.', permissionMode: 'plan' })
  expect(await updates()).toEqual([])
  await fromBen({ permission_mode: null }, id)
  await ask('library:update', 'shop', agentId, true)
  const { name, role, instructions, model, permissionMode } = file() ?? {}
  // The name stays "Mika" though the entry says "Mikael", so a project keeps its own. An entry
  // without a model leaves "opus" in place, while one without a permission mode removes "plan".
  expect([name, role, instructions, model, permissionMode]).toEqual([
    'Mika',
    'Bakes',
    'Knead.',
    'opus',
    undefined,
  ])
  // The open office works with the new instructions at once, without being opened again.
  expect(offices.get('shop')?.agents.get(agentId)?.config.prompt).toContain('Knead.')
  expect(await updates()).toEqual([])
})

it.runIf(hasKeyring)('says why an entry can’t be had or removed', async () => {
  const id = await fromBen({})
  await ask('library:add', 'shop', id)
  // Ana made the team and could edit all its entries. As a plain member she can remove only what
  // she shared herself.
  await (await teamServer()).sql("update team_members set role = 'member' where user_id = $1", ana.id)
  expect(await ask('library:list', team)).toMatchObject([{ name: 'Mika', canEdit: false }])
  await expect(ask('library:remove', id)).rejects.toThrow('Only who shared it can remove it')
  await fromBen({ role: 'New' }, id)
  await signOut()
  const signedOut = 'Sign in to your team first'
  // An update is waiting, but asking for the list while signed out gives an empty one. What the
  // user does on purpose, below, is refused with a reason.
  expect(await updates()).toEqual([])
  await expect(ask('library:update', 'shop', 'mika', true)).rejects.toThrow(signedOut)
  await expect(ask('library:add', 'shop', id)).rejects.toThrow(signedOut)
  await expect(ask('library:remove', id)).rejects.toThrow(signedOut)
  await expect(ask('library:list', team)).rejects.toThrow(signedOut)
  await signIn(ana.email, ana.password)
  done(await ben.db.from('team_agents').delete().eq('id', id).select())
  await expect(ask('library:add', 'shop', id)).rejects.toThrow("That agent isn't in the library any more.")
  // Removing an entry that is already gone is no error, since the result is the one asked for.
  await ask('library:remove', id)
})

it.runIf(hasKeyring)(
  'shares nothing that an agent was told about its own business, and takes none of it away',
  async () => {
    const told = '## What the owner told you\n\n- Who pays late? The baker'
    const id = writeAgent(folder, { name: 'Ada', role: 'Clerk', instructions: `Keep the books.\n\n${told}` })
    await ask('library:publish', 'shop', id, team)
    const [entry] = await ask('library:list', team)
    // The section under that heading is cut off before sharing, together with the blank line
    // before it.
    expect(entry?.instructions).toBe('Keep the books.')

    // An earlier version shared it.
    const theirs = 'Keep them well.\n\n## What the owner told you\n\n- Who pays late? The florist'
    const written = ana.db.from('team_agents').update({ instructions: theirs }).eq('id', entry?.id)
    done(await written.select('id').single())
    // Their instructions with her own section: what the entry has under the heading is dropped,
    // and what her agent was told is put back.
    const kept = `Keep them well.\n\n${told}`
    // The offer already shows the merged text, so what she agrees to is what the file gets.
    expect(await updates()).toMatchObject([{ theirs: { instructions: kept } }])
    await ask('library:update', 'shop', id, true)
    expect(agentFileById(folder, id)?.instructions).toBe(kept)
  },
)
