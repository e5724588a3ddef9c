/*
 * Checks how an open project keeps to its team's rules and this month's spend when the server's
 * answers come late, out of order or not at all. The mocked reads answer nothing themselves: they
 * queue their resolvers in `asked`, so a test picks which request is answered, and when. The tests
 * start with followRules, give or refuse an entry by its index, let the promises settle and then
 * look at the shared office.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { offices } from '../../../src/main/app/state'
import type { Office } from '../../../src/main/office/office'
import { dropRules, followRules } from '../../../src/main/server/projectRules'
import type { MonthSpend, WorkspaceRules } from '../../../src/shared/server/teamServer'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

type Answer<Value> = { readonly give: (value: Value) => void; readonly refuse: () => void }

/** What was asked of the server and waits, oldest first. */
const asked = vi.hoisted(() => ({
  rules: [] as Answer<WorkspaceRules>[],
  spend: [] as Answer<MonthSpend>[],
  watches: [] as (() => void)[],
}))
const waits = vi.hoisted(
  () =>
    <Value>(list: Answer<Value>[]): Promise<Value> =>
      new Promise((give, refuse) => list.push({ give, refuse: () => refuse(new Error('No network')) })),
)
vi.mock(import('../../../src/main/server/rules'), async original => ({
  ...(await original()),
  workspaceRules: () => waits(asked.rules),
  watchRules: (_team, onChange) => {
    asked.watches.push(onChange)
    return () => undefined
  },
}))
vi.mock(import('../../../src/main/server/usage'), async original => ({
  ...(await original()),
  monthSpend: () => waits(asked.spend),
}))

const rules = (projectMonthlyUsd: number): WorkspaceRules => ({
  teamId: 'bakery',
  denyRules: [],
  maxPermissionMode: 'default',
  allowedModels: [],
  requireChecks: false,
  allowCodrive: true,
  projectMonthlyUsd,
})
const SHARED = {
  id: 'project',
  name: 'Shop',
  folder: '',
  share: { teamId: 'bakery', remoteId: 'shop', teamName: 'Harbour Bakery' },
}
/**
 * An immediate runs after the waiting promise callbacks, so by then the given answer has passed
 * through the app's own awaits.
 */
const settled = (): Promise<void> => new Promise(resolve => setImmediate(resolve))

let office: Office
let reopen: () => Promise<{ readonly office: Office }>
beforeEach(async () => {
  // Emptied before each test, so that index 0 is the first request of that test and not one left
  // from the last.
  for (const list of Object.values(asked)) list.length = 0
  ;({ office, reopen } = await openOffice(await temporaryProject()))
  offices.set('project', office)
})

const cap = (): unknown => office.getWorkspaceRules()?.projectMonthlyUsd

it('goes by the newest rules, and by the last ones when they can’t be read', async () => {
  void followRules(SHARED)
  // The watch asks for the rules again while the first request still waits. Request 1 is answered
  // first with 2, then request 0 with 1, and the older request must not win.
  asked.watches[0]?.()
  asked.rules[1]?.give(rules(2))
  await settled()
  asked.rules[0]?.give(rules(1))
  await settled()
  expect(cap()).toBe(2)
  // Spend is keyed by the shared id 'shop', not by the local id 'project'.
  asked.spend[0]?.give({ me: 3, projects: { shop: 5 } })
  await settled()
  expect(office.teamSpend).toEqual({ person: 3, project: 5 })

  // What is spent on another of the team's projects counts toward the person's cap here.
  void followRules({ ...SHARED, id: 'second', share: { ...SHARED.share, remoteId: 'cafe' } })
  asked.rules[2]?.give(rules(1))
  await settled()
  asked.spend.at(-1)?.give({ me: 4, projects: { shop: 5, cafe: 1 } })
  await settled()
  expect(office.teamSpend).toEqual({ person: 4, project: 5 })

  asked.watches[0]?.()
  asked.rules[3]?.refuse()
  await settled()
  // Refusing a promise that has its answer already does nothing, so this reaches only the spend
  // requests that still wait.
  for (const { refuse } of asked.spend) refuse()
  await settled()
  expect([cap(), office.teamSpend?.project]).toEqual([2, 5])

  // The app starts again, and hasn't heard from the server yet.
  ;({ office } = await reopen())
  expect([cap(), office.teamSpend?.project]).toEqual([2, 5])
  // Another month has begun.
  vi.setSystemTime(Date.now() + 32 * 86_400_000)
  expect([cap(), office.teamSpend]).toEqual([2, undefined])
})

it('brings no rules to a project that is shared no more, or to someone who has left', async () => {
  void followRules(SHARED)
  // Sharing ends while the first request is on its way, so its answer must set no cap.
  void followRules({ ...SHARED, share: undefined })
  asked.rules[0]?.give(rules(1))
  await settled()
  expect(cap()).toBeUndefined()

  void followRules(SHARED)
  asked.rules[1]?.give(rules(1))
  await settled()
  expect(cap()).toBe(1)
  // The watch at index 1 belongs to the second time the project was shared. Its request is still
  // out when the rules are dropped, so both the cap of 1 and the late answer must go.
  asked.watches[1]?.()
  dropRules()
  asked.rules[2]?.give(rules(1))
  await settled()
  expect(cap()).toBeUndefined()
})
