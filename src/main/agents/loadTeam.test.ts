import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { setAppView } from '../basics/appView'
import { knowHires, teamDir } from './agentFiles'
import { composePrompt, LEAD_BUILTIN } from './builtInPrompts'
import { loadTeam } from './loadTeam'
import { writeAgent } from './newAgents'

setAppView('developer')
afterEach(() => setAppView('developer'))

const team = async (files: Readonly<Record<string, string>>) => {
  const named = Object.entries(files).map(([id, text]) => [`.halvo/agents/${id}.md`, text])
  const { folder } = await temporaryProject({ files: Object.fromEntries(named), git: false })
  return { folder, ...loadTeam(folder, 'Shop') }
}

const agent = (keys: string) => `---\n${keys}\n---\nText\n`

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
  setAppView('simple')
  const { agents } = loadTeam(folder, 'Shop')
  expect(agents.map(({ id }) => id)).toEqual(['lead', 'it'])
  expect(agents[1]).toMatchObject({ builtIn: true, permissionMode: 'acceptEdits', reportsTo: 'lead' })
})

describe('the project has one lead', () => {
  const ids = ({ agents }: Awaited<ReturnType<typeof team>>) =>
    agents.map(({ id, orchestrator }) => (orchestrator ? `${id}*` : id))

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
  expect(agents[2]).toMatchObject({ cwd: join(agents[0]?.cwd ?? '', 'web'), hiredAt: 5 })
  expect(agents[3]?.prompt).toBe(composePrompt('lead', 'Text', 'Shop'))
  expect(unreadable).toMatchObject([{ path: expect.stringMatching(/broken\.md$/) }])
})

test('members report to the lead their founder meant, where two of one name lead teams', async () => {
  const [hers, his] = [await temporaryFolder(), await temporaryFolder()]
  const hireFor = (folder: string, at: number, names: readonly string[]) => {
    vi.setSystemTime(at)
    const reportsTo = writeAgent(folder, { name: 'Mia', role: '', instructions: '' }, { lead: true })
    const hire = (name: string, above = reportsTo) =>
      writeAgent(folder, { name, role: '', instructions: '' }, { reportsTo: above })
    for (const name of names) hire(name)
    return hire
  }
  vi.useFakeTimers({ toFake: ['Date'] })
  const [HERS, HIS] = [Date.now() + 1_000_000, Date.now() + 2_000_000]
  for (const folder of [hers, his]) loadTeam(folder, 'Shop')
  const hire = hireFor(hers, HERS, ['Ann'])
  hireFor(his, HIS, ['Bob'])
  hire('Amy')
  vi.useRealTimers()

  const bring = (from: string, name: string, to: string, as = name) =>
    copyFileSync(join(teamDir(from), `${name}.md`), join(teamDir(to), `${as}.md`))
  const bosses = (folder: string) =>
    Object.fromEntries(loadTeam(folder, 'Shop').agents.map(({ id, reportsTo }) => [id, reportsTo]))
  // Her lead isn't here yet, or has left.
  for (const name of ['ann', 'amy']) bring(hers, name, his)
  expect(bosses(his)).toMatchObject({ ann: 'lead', amy: 'lead', bob: 'mia' })

  knowHires(his, [{ id: 'mia', hiredAt: HIS }])
  bring(his, 'mia', his, `mia-${HIS}`)
  bring(hers, 'mia', his)
  const theirs = `mia-${HERS}`
  expect(bosses(his)).toMatchObject({ ann: theirs, amy: theirs, bob: 'mia' })
  // Whom he hires for her lead is hers there, too.
  writeAgent(his, { name: 'Cy', role: '', instructions: '' }, { reportsTo: theirs })
  for (const name of ['bob', 'cy', `mia-${HIS}`]) bring(his, name, hers)
  expect(bosses(hers)).toMatchObject({ ann: 'mia', amy: 'mia', cy: 'mia', bob: `mia-${HIS}` })

  // Somebody edits the file by hand.
  const cy = join(teamDir(hers), 'cy.md')
  writeFileSync(cy, readFileSync(cy, 'utf8').replace('reportsTo: mia', `reportsTo: mia-${HIS}`))
  expect(bosses(hers)).toMatchObject({ cy: `mia-${HIS}` })
})

test('members whose older files don’t say which of two such leads is meant stay where they were', async () => {
  const member = (hiredAt: number) => agent(`reportsTo: mia\nhiredAt: ${hiredAt}`)
  const { folder } = await team({
    lead: agent('orchestrator: true'),
    mia: agent('lead: true\nhiredAt: 1000'),
    bob: member(1001),
    bea: member(3000),
  })
  knowHires(folder, loadTeam(folder, 'Shop').agents)
  const theirs = { 'mia-2000': agent('lead: true\nhiredAt: 2000'), ann: member(2001) }
  for (const [id, text] of Object.entries(theirs)) writeFileSync(join(teamDir(folder), `${id}.md`), text)
  const { agents } = loadTeam(folder, 'Shop')
  expect(Object.fromEntries(agents.map(({ id, reportsTo }) => [id, reportsTo]))).toMatchObject({
    bob: 'mia',
    bea: 'mia',
    ann: 'mia-2000',
  })
})

test('takes the app’s own text out of files, and touches no others', async () => {
  const own = '---\r\nname: Bo\r\n---\r\nOne\r\n\r\n\r\n\r\nTwo'
  const { folder } = await team({
    a: `---\nname: Ada\nx: 1 # mine\n---\n${composePrompt('orchestrator', 'Be kind.', 'Shop')}`,
    b: own,
  })
  const read = (id: string) => readFileSync(join(teamDir(folder), `${id}.md`), 'utf8')
  expect(read('a')).toBe('---\nname: Ada\nx: 1 # mine\n---\n\nBe kind.\n')
  expect(read('b')).toBe(own)
})

test('a team works where nothing can be written', async () => {
  const { folder } = await team({ lead: agent('orchestrator: true') })
  mkdirSync(join(teamDir(folder), 'it.md.tmp'))
  setAppView('simple')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(loadTeam(folder, 'Shop').agents).toHaveLength(1)
  expect(log).toHaveBeenCalledOnce()
})

test('a project whose folder is gone is not made anew', async () => {
  const { folder } = await team({ lead: 'x' })
  rmSync(folder, { recursive: true })
  expect(() => loadTeam(folder, 'Shop')).toThrow(`There is no folder at ${folder}.`)
  expect(existsSync(folder)).toBe(false)
})
