/*
 * Checks how a project's settings are read from what a file holds, merged in a conflict and
 * written back. The table of odd values goes straight through `settingsFrom`, while the conflict
 * and seeding tests work on a real file in a temporary folder, made anew for each test. Those look
 * at the raw JSON afterwards, because the defaults filled in on reading would hide what was really
 * written.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import {
  readSettings,
  saveChangedSettings,
  seedNewProject,
  settingsFile,
  settingsFrom,
} from './projectSettings'

let folder: string

beforeEach(async () => {
  folder = await temporaryFolder()
})

test('a project without settings has all the defaults', () => {
  // `toEqual` passes over keys that are undefined, so settings without a default, such as
  // `workBranch` or `budget.dailyUsd`, needn't be listed here.
  expect(readSettings(folder)).toEqual({
    autoApproveTasks: false,
    instructions: '',
    defaults: {},
    people: [],
    docSharing: 'private',
    isolation: 'shared',
    landing: 'auto',
    worktreeSetup: '',
    checks: { command: '', auto: true, maxFixes: 2 },
    dev: { command: '', url: '' },
    reviewMode: 'off',
    budget: { perTaskUsd: 5 },
    maxTurns: 60,
    escalation: { enabled: true, top: 'opus-medium' },
    parallel: 'auto',
    maxParallel: 2,
    allowRules: [],
    denyRules: [],
    userClaudeConfig: true,
    browserAllowedDomains: [],
    browserUnrestricted: false,
  })
})

// Only the fields a row names are compared. A daily cap that is there but unusable becomes 10:
// `Number('Infinity')` isn't finite, so it falls back just as null does, while 0 is a number and
// stays.
test.each([
  [{ checks: { command: 'npm test' } }, { checks: { command: 'npm test', auto: true, maxFixes: 2 } }],
  [{ budget: { dailyUsd: 3 } }, { budget: { perTaskUsd: 5, dailyUsd: 3 } }],
  // What is no amount lifts no limit.
  [{ budget: { dailyUsd: null } }, { budget: { dailyUsd: 10 } }],
  [{ budget: { dailyUsd: 'Infinity' } }, { budget: { dailyUsd: 10 } }],
  [{ budget: { dailyUsd: 0 } }, { budget: { dailyUsd: 0 } }],
  [{ fillIdle: { autopilot: true, sprints: false } }, { fillIdle: {} }],
  [{ fillIdle: { autopilot: false } }, { fillIdle: { autopilot: false } }],
  [
    { userClaudeConfig: false, autoApproveTasks: 'yes' },
    { userClaudeConfig: false, autoApproveTasks: false },
  ],
  [
    { autopilotCheckpoints: 'phase', hotFiles: [] },
    { autopilotCheckpoints: undefined, hotFiles: undefined },
  ],
  // Half a rule is better than none when somebody edits the file by hand.
  [
    { denyRules: 'Bash(rm *)', budget: { dailyUsd: '3' }, maxTurns: 0, people: 'Ana' },
    { denyRules: ['Bash(rm *)'], budget: { perTaskUsd: 5, dailyUsd: 3 }, maxTurns: 60, people: [] },
  ],
])('%j reads as %j', (saved, settings) => {
  expect(settingsFrom(saved)).toMatchObject(settings)
})

const saved = (): unknown => JSON.parse(readFileSync(settingsFile(folder), 'utf8'))

test('in a merge conflict the rules of both sides hold, also once another setting was saved', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const file = settingsFile(folder)
  const conflict =
    '{\n  "instructions": "Ours",\n<<<<<<< HEAD\n  "denyRules": ["Bash"],\n  "budget": { "dailyUsd": 50 }\n=======\n  "denyRules": ["Bash", "WebFetch"],\n  "budget": { "dailyUsd": 5 }\n>>>>>>> theirs\n}\n'
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, conflict)
  // Deny rules are joined, and of the caps 50 and 5 the lower one holds.
  const both = { denyRules: ['Bash', 'WebFetch'], budget: { dailyUsd: 5 } }
  const settings = readSettings(folder)
  expect(settings).toMatchObject(both)
  const copy = readdirSync(dirname(file)).find(name => name.includes('.damaged-')) ?? 'no copy'
  expect(readFileSync(join(dirname(file), copy), 'utf8')).toBe(conflict)

  // The file still has its conflict markers, so saving merges both sides anew before it applies
  // `maxParallel`, the one field that differs between the two settings passed.
  saveChangedSettings(folder, settings, { ...settings, maxParallel: 3 })
  expect(saved()).toEqual({ instructions: 'Ours', ...both, maxParallel: 3 })
})

test('a new project starts with some settings of its own, and keeps those it has', () => {
  seedNewProject(folder, 'one-business')
  expect(saved()).toEqual({ isolation: 'shared', docSharing: 'workspace', budget: { dailyUsd: 10 } })

  // An empty `.git` folder is enough to count as a repository, so `workBranch` is now lacking and
  // gets added. `docSharing` would be seeded as private this time, but the saved value stays.
  mkdirSync(join(folder, '.git'))
  seedNewProject(folder, 'separate-businesses')
  expect(saved()).toMatchObject({ isolation: 'shared', docSharing: 'workspace', workBranch: 'dev' })
})
