/*
 * Loads teams from real agent files in temporary projects and checks both the agents that come
 * back and what happens to the files. Loading also writes: it can add a lead or IT and clean
 * existing files, so the tests look at the disk as well as the result. The app's view is state
 * shared by the tests, and it decides whether IT joins the team. The later tests cover a folder
 * that can't be written to and one that is gone.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { setAppView } from '../basics/appView'
import { teamDir } from './agentFiles'
import { composePrompt, LEAD_BUILTIN } from './builtInPrompts'
import { loadTeam } from './loadTeam'

// The simple view adds IT to a team, which would change the lists of ids that most tests expect.
// It is set once for the first test and again after each, even one that failed.
setAppView('developer')
afterEach(() => setAppView('developer'))

/**
 * Each key becomes the file name and so the agent's id. The team is loaded before this returns, so
 * whatever loading writes is already on disk.
 */
const team = async (files: Readonly<Record<string, string>>) => {
  const named = Object.entries(files).map(([id, text]) => [`.halvo/agents/${id}.md`, text])
  const { folder } = await temporaryProject({ files: Object.fromEntries(named), git: false })
  return { folder, ...loadTeam(folder, 'Shop') }
}

/**
 * The keys go in as raw front matter, which lets a test pass text that doesn't parse, such as 'a:
 * b: c'.
 */
const agent = (keys: string) => `---\n${keys}\n---\nText\n`

// toEqual ignores keys that are undefined, so reportsTo, area and hiredAt needn't be listed for
// the lead.
test('a new project gets its lead, and IT in the Focused view', async () => {
  const folder = await temporaryFolder()
  expect(loadTeam(folder, 'Shop').agents).toEqual([
    {
      id: 'lead',
      name: 'Lead',
      role: 'Lead',
      color: '#7c6cf0',
      icon: 'preset:lead',
      orchestrator: true,
      lead: false,
      prompt: LEAD_BUILTIN.replace('{{project}}', 'Shop'),
      cwd: folder,
      file: join(teamDir(folder), 'lead.md'),
    },
  ])
  // The same folder is loaded a second time: the lead's file is already there, and only IT is
  // added.
  setAppView('simple')
  const { agents } = loadTeam(folder, 'Shop')
  expect(agents.map(({ id }) => id)).toEqual(['lead', 'it'])
  expect(agents[1]).toMatchObject({ builtIn: true, permissionMode: 'acceptEdits', reportsTo: 'lead' })
})

describe('the project has one lead', () => {
  // A star marks the lead, so a row shows in one list who leads, that nobody else does, and the
  // order: the lead first, then by name.
  const ids = ({ agents }: Awaited<ReturnType<typeof team>>) =>
    agents.map(({ id, orchestrator }) => (orchestrator ? `${id}*` : id))

  // The last two rows get a lead that stands in for the file, made by withLead. In the first of
  // them it even goes before a readable agent, which would otherwise be taken for the lead. In the
  // other the broken agent a doesn't appear at all.
  test.each([
    [
      'the first that says so',
      { a: 'x', b: agent('orchestrator: true'), c: agent('orchestrator: 1') },
      ['b*', 'a', 'c'],
    ],
    ['else the first that is hired', { a: agent('builtIn: true'), b: 'x', c: 'x' }, ['b*', 'a', 'c']],
    ['else the first', { a: agent('builtIn: true') }, ['a*']],
    [
      'whatever copies a cloud folder leaves',
      Object.fromEntries(
        ['lead', 'lead (Kim’s conflicted copy)', 'lead 2', 'lead-KIMS-PC', 'lead.sync-conflict-1'].map(id => [
          id,
          agent('name: Lead\norchestrator: true'),
        ]),
      ),
      ['lead*'],
    ],
    ['while its file can’t be read', { a: 'x', lead: agent('a: b: c') }, ['lead*', 'a']],
    ['while no file can be read', { a: agent('a: b: c') }, ['lead*']],
  ])('%s', async (_, files, expected) => {
    expect(ids(await team(files))).toEqual(expected)
  })
})

// Each agent breaks one rule. The boss leads the project, so its own lead and reportsTo are
// dropped. other names itself, and x and y name each other, so these three go to the boss. sub
// points at that circle without being part of it and keeps other. b names a, which is no lead, and
// falls back to the boss.
test('everybody reports to a lead', async () => {
  const { agents, unreadable } = await team({
    boss: agent('orchestrator: true\nlead: true\nreportsTo: sub'),
    sub: agent('lead: true\nreportsTo: other'),
    other: agent('lead: true\nreportsTo: other'),
    a: agent('name: Zoe\nreportsTo: sub'),
    b: agent('reportsTo: a'),
    c: agent('cwd: web\nhiredAt: 5'),
    x: agent('lead: true\nreportsTo: y'),
    y: agent('lead: true\nreportsTo: x'),
    broken: agent('a: b: c'),
  })
  // Sorting is by name, not id: a is called Zoe and so comes last.
  expect(agents.map(({ id, lead, reportsTo }) => [id, lead, reportsTo])).toEqual([
    ['boss', false, undefined],
    ['b', false, 'boss'],
    ['c', false, 'boss'],
    ['other', true, 'boss'],
    ['sub', true, 'other'],
    ['x', true, 'boss'],
    ['y', true, 'boss'],
    ['a', false, 'sub'],
  ])
  // Index 2 is c. The boss sets no cwd, so its cwd is the project folder, against which web is
  // resolved.
  expect(agents[2]).toMatchObject({ cwd: join(agents[0]?.cwd ?? '', 'web'), hiredAt: 5 })
  expect(agents[3]?.prompt).toBe(composePrompt('lead', 'Text', 'Shop'))
  expect(unreadable).toMatchObject([{ path: expect.stringMatching(/broken\.md$/) }])
})

test('takes the app’s own text out of files, and touches no others', async () => {
  // The Windows line ends and the run of blank lines would be lost if the file were parsed and
  // written back, so comparing it whole shows that it wasn't rewritten.
  const own = '---\r\nname: Bo\r\n---\r\nOne\r\n\r\n\r\n\r\nTwo'
  const { folder } = await team({
    a: `---\nname: Ada\nx: 1 # mine\n---\n${composePrompt('orchestrator', 'Be kind.', 'Shop')}`,
    b: own,
  })
  const read = (id: string) => readFileSync(join(teamDir(folder), `${id}.md`), 'utf8')
  // The comment and the unknown key in the front matter survive; just the app's text around "Be
  // kind." goes.
  expect(read('a')).toBe('---\nname: Ada\nx: 1 # mine\n---\n\nBe kind.\n')
  expect(read('b')).toBe(own)
})

test('a team works where nothing can be written', async () => {
  const { folder } = await team({ lead: agent('orchestrator: true') })
  // A folder under this name makes adding IT fail. The simple view is needed for that, since
  // otherwise IT wouldn't be added. The lead exists already, so loadTeam logs the error and
  // carries on with one agent.
  mkdirSync(join(teamDir(folder), 'it.md.tmp'))
  setAppView('simple')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(loadTeam(folder, 'Shop').agents).toHaveLength(1)
  expect(log).toHaveBeenCalledOnce()
})

// With the folder gone there is no team to fall back on, so the error is thrown on instead of
// logged. The last check makes sure that the attempt left no new folder behind.
test('a project whose folder is gone is not made anew', async () => {
  const { folder } = await team({ lead: 'x' })
  rmSync(folder, { recursive: true })
  expect(() => loadTeam(folder, 'Shop')).toThrow(`There is no folder at ${folder}.`)
  expect(existsSync(folder)).toBe(false)
})
