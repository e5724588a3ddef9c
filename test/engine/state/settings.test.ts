/** The settings, which the person changes here and a pull changes on disk. */
import { mkdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { setTrusted } from '../../../src/main/files/project/folderTrust'
import { settingsFile, settingsFrom } from '../../../src/main/files/project/projectSettings'
import { withoutLooser } from '../../../src/main/files/project/stricterSettings'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

const FILE = '.halvo/settings.json'

test('a save changes only what changed here, and of a pull only the stricter part counts at once', async () => {
  const before = { browserAllowedDomains: ['old.example'], budget: { dailyUsd: 10 } }
  const project = await temporaryProject({ files: { [FILE]: JSON.stringify(before) } })
  setTrusted(project.folder, true)
  const { office } = await openOffice(project)
  const pulled = {
    denyRules: ['Bash(rm:*)'],
    allowRules: ['Bash'],
    instructions: 'Be brief.',
    browserAllowedDomains: ['pulled.example'],
    budget: { dailyUsd: 3, weeklyUsd: 9 },
    ofTomorrow: true,
  }
  // Written past the office, which still has old.example and a daily budget of 10 in memory when
  // the two saves below run.
  writeFileSync(settingsFile(project.folder), JSON.stringify(pulled))
  office.allowDomain('mine.example')
  office.setSettings({ ...office.settings, budget: { ...office.settings.budget, perTaskUsd: 2 } })
  // The saves merge into the pulled file. The domain added here joins pulled.example, while
  // old.example, which didn't change here, isn't written back. In the same way dailyUsd stays 3
  // beside the new perTaskUsd of 2, and the key ofTomorrow, which no save touched, survives.
  expect(JSON.parse(await project.read(FILE))).toEqual({
    ...pulled,
    browserAllowedDomains: ['mine.example', 'pulled.example'],
    budget: { ...pulled.budget, perTaskUsd: 2 },
  })

  await vi.waitFor(() => expect(office.settings.denyRules).toEqual(pulled.denyRules))
  // The daily budget drops from 10 to 3 and old.example goes, since both are stricter. The allow
  // rule and pulled.example would loosen something, so they are held back, though the file has
  // them.
  expect(office.settings).toMatchObject({
    instructions: 'Be brief.',
    allowRules: [],
    browserAllowedDomains: ['mine.example'],
    budget: { dailyUsd: 3, perTaskUsd: 2 },
  })
  // An explicit reload also takes in the looser part that was waiting.
  office.reloadSettings()
  expect(office.settings.allowRules).toEqual(['Bash'])
})

test('settings that can’t be saved hold until the project opens next, and say so', async () => {
  const project = await temporaryProject()
  const { office } = await openOffice(project)
  const save = (instructions: string) => office.setSettings({ ...office.settings, instructions })
  const inTheWay = `${settingsFile(project.folder)}.tmp`
  // A folder at the path of the temporary file makes the write fail. The recursive call creates
  // the settings folder along with it.
  mkdirSync(inTheWay, { recursive: true })
  expect(() => save('Be brief.')).toThrow(/couldn't be saved .* holds only until the project opens next/)
  // The new value is in force in memory although the save threw.
  expect(office.settings.instructions).toBe('Be brief.')
  rmdirSync(inTheWay)
  // The same text is saved a second time. It has to reach the disk even though the office already
  // holds it, so the failed save can't count as done.
  save('Be brief.')
  expect(JSON.parse(await project.read(FILE))).toMatchObject({ instructions: 'Be brief.' })

  // On a drive that was taken away for a moment.
  renameSync(project.folder, `${project.folder} away`)
  // A save that made the missing folder anew would leave files in it, and the rename back below
  // would then fail on a target that isn't empty.
  expect(() => save('Be kind.')).toThrow("couldn't be saved (the project's folder isn't there)")
  renameSync(`${project.folder} away`, project.folder)
  save('Be kind.')
  expect(JSON.parse(await project.read(FILE))).toMatchObject({ instructions: 'Be kind.' })
})

type Saved = Record<string, unknown>

// In each pair an empty side stands for the defaults. A row may therefore show a setting that is
// stricter than its default, one that is looser, or both, as with a dailyUsd of 5 against a
// perTaskUsd of 0.
test.each<[strict: Saved, loose: Saved]>([
  [{ denyRules: ['Bash'] }, {}],
  [{}, { allowRules: ['Bash'] }],
  [{}, { readFolders: ['/etc'] }],
  [{}, { browserUnrestricted: true }],
  [{}, { autoApproveTasks: true }],
  [{}, { worktreeSetup: 'make' }],
  [{}, { dev: { command: 'serve' } }],
  [{}, { checks: { auto: false } }],
  [{}, { defaults: { permissionMode: 'auto' } }],
  [{ defaults: { permissionMode: 'plan' } }, {}],
  [{ reviewMode: 'agent+human' }, { reviewMode: 'agent' }],
  [{ budget: { dailyUsd: 5 } }, { budget: { perTaskUsd: 0 } }],
  [{}, { autopilotNeeds: 'decide', autopilotCheckpoints: 'none' }],
])('from disk %j counts at once, and %j waits', (strict, loose) => {
  const [a, b] = [settingsFrom(strict), settingsFrom(loose)]
  // Both directions must give the strict side. Going from strict to loose changes nothing, and
  // going from loose to strict takes over all of it.
  expect([withoutLooser(a, b), withoutLooser(b, a)]).toEqual([a, a])
})

test('agents whose effort nobody chose follow the project', async () => {
  // Ada's file names no effort, so at the start she follows the project just like the agent beside
  // her.
  const team = { '.halvo/agents/ada.md': '---\nname: Ada\n---\n' }
  const { office } = await openOffice(await temporaryProject({ files: team }))
  const efforts = () => [...office.agents.values()].map(({ info }) => info.effort)
  const save = (effort: 'max' | undefined) =>
    office.setSettings({ ...office.settings, defaults: { ...office.settings.defaults, effort } })
  office.act({ type: 'set_effort', agentId: 'ada', effort: 'low' })
  save('max')
  expect(efforts()).toEqual(['low', 'max'])
  save(undefined)
  // Clearing the project's effort takes the follower from max to medium instead of leaving it at
  // the last value. The low that was set by hand stays through both saves.
  expect(efforts()).toEqual(['low', 'medium'])
})
