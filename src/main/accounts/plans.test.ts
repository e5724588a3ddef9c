/*
 * Checks what is known of each plan after looks at the services, after turns that report limits,
 * and as time passes. `find` sets what the mocked services answer, a refresh takes that over, and
 * `planStates`, `planLimits` or `plans.list` show the outcome. The module under test keeps its
 * state in module-level maps, so each test imports it anew and reaches it through `plans`. The
 * clock is faked and moves only when a test moves it, so times can be compared exactly.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import type { ServiceRow } from '../../shared/channels/connection'
import { serviceRow } from './services/serviceRows'
import { claudeRow } from './services/claudeRow'
import { connectionStatus } from './connectionStatus'
import type * as Plans from './plans'

// These mocks outlast `vi.resetModules`, so a newly imported `plans` still calls the functions
// that `find` sets up.
vi.mock('./connectionStatus', () => ({ connectionStatus: vi.fn() }))
vi.mock('./services/claudeRow', () => ({ claudeRow: vi.fn() }))
vi.mock('./services/serviceRows', () => ({ serviceRow: vi.fn() }))

const NOW = Date.UTC(2026, 0, 5, 12)
const MINUTE = 60_000

const row = (id: ServiceRow['id'], rest: Partial<ServiceRow>): ServiceRow => ({
  id,
  supported: true,
  installCommand: '',
  state: 'connected',
  ...rest,
})
const window = (id: string) => ({ id, label: id, utilization: 10 })

/** What the next look at the services finds. */
const find = ({
  claude = true,
  account = 'ada@example.com',
  billedPerToken = false,
  chatgpt = {},
  google = { state: 'signedOut' },
}: {
  /**
   * `false` is a clear sign-out; 'no answer' makes Claude's row a problem, which leaves its
   * sign-in unknown.
   */
  readonly claude?: boolean | 'no answer'
  readonly account?: string
  readonly billedPerToken?: boolean
  readonly chatgpt?: Partial<ServiceRow>
  readonly google?: Partial<ServiceRow> | 'nothing'
} = {}): void => {
  vi.mocked(connectionStatus).mockResolvedValue({
    method: 'claude',
    billedPerToken,
    keyRequired: false,
    connected: claude === true,
    label: 'Claude Max',
    detail: account,
  })
  vi.mocked(claudeRow).mockResolvedValue(
    row('claude', { state: claude === 'no answer' ? 'problem' : 'signedOut' }),
  )
  vi.mocked(serviceRow).mockImplementation(async id => {
    if (id === 'chatgpt') return row(id, chatgpt)
    // A rejected look yields no row at all, unlike a row whose state is 'problem'.
    if (google === 'nothing') throw new Error('No answer')
    return row(id, google)
  })
}

let plans: typeof Plans
let changes: number

const signedIn = (): readonly string[] => plans.planStates().map(({ runtime }) => runtime)

beforeEach(async () => {
  vi.useFakeTimers({ now: NOW })
  // Has to come before the import, or the plans and accounts of the test before would still be
  // there.
  vi.resetModules()
  vi.clearAllMocks()
  plans = await import('./plans')
  changes = 0
  plans.onPlansChanged(() => {
    changes += 1
  })
  find()
  return () => vi.useRealTimers()
})

test('a look at the services tells which plans can take work', async () => {
  await plans.refreshPlans()
  expect(signedIn()).toEqual(['claude', 'codex'])
  // An API key is no plan, so codex drops out. Google's row has no state here and so falls back to
  // 'connected'.
  find({ chatgpt: { plan: 'OpenAI API key' }, google: { limits: [window('gemini-5h')] } })
  // Forced, because the clock stands still and nothing is old yet.
  await plans.refreshPlans(true)
  expect(plans.planStates()).toEqual([
    { runtime: 'claude' },
    { runtime: 'antigravity', windows: [window('gemini-5h')], limitsAt: NOW },
  ])
  // The failed look at Google leaves its entry untouched, so antigravity stays signed in.
  find({ claude: false, chatgpt: { agentsNeed: 'An update' }, google: 'nothing' })
  await plans.refreshPlans(true)
  expect(signedIn()).toEqual(['antigravity'])
})

test('a program that doesn’t answer leaves the sign-in as it was', async () => {
  // With nothing known before, Claude gets no entry, and codex gets one that isn't signed in.
  find({ claude: 'no answer', chatgpt: { state: 'problem' } })
  await plans.refreshPlans()
  expect(signedIn()).toEqual([])
  find()
  await plans.refreshPlans(true)
  find({ claude: 'no answer', chatgpt: { state: 'problem' } })
  await plans.refreshPlans(true)
  expect(signedIn()).toHaveLength(2)
})

test('what was used up and measured of a plan is forgotten with its account, and not when the person only signs out', async () => {
  await plans.refreshPlans(true)
  plans.noteClaudeLimits({ windows: [window('five_hour')], at: NOW })
  plans.markOut('claude', NOW + MINUTE)
  plans.markOut('codex', NOW + MINUTE)
  plans.markRefused('codex', NOW + MINUTE)
  const renewed: string[] = []
  // Replaces the listener that counts changes, as there is only one.
  plans.onPlansChanged(change => void renewed.push(...(change?.renewed ?? [])))
  // An account is compared only while connected, so signing out and in again as the same one
  // renews nothing.
  find({ claude: false })
  await plans.readClaudePlan()
  find()
  await plans.readClaudePlan()
  expect(renewed).toEqual([])
  expect(plans.planStates()[0]).toMatchObject({ outUntil: NOW + MINUTE, limitsAt: NOW })

  find({ account: 'ben@example.com' })
  await plans.readClaudePlan()
  // The second read finds the account already noted, so 'claude' is reported as renewed just once.
  await plans.readClaudePlan()
  expect(plans.planStates()).toEqual([{ runtime: 'claude' }, { runtime: 'codex', outUntil: NOW + MINUTE }])
  // Codex's account is its plan and detail joined, so a new plan name alone makes it another one.
  find({ account: 'ben@example.com', chatgpt: { plan: 'ChatGPT Pro' } })
  await plans.refreshPlans(true)
  expect(plans.planStates()).toEqual([{ runtime: 'claude' }, { runtime: 'codex' }])
  expect(plans.planLimits()[1]).not.toHaveProperty('refusedUntil')
  expect(renewed).toEqual(['claude', 'codex'])
})

test('an account that came while the app was closed takes work at once', async () => {
  const file = join(await temporaryFolder(), 'accounts.json')
  // Each round is a start of the app: the first has no file, the second finds the same account,
  // the third another.
  for (const account of ['ada@example.com', 'ada@example.com', 'ben@example.com']) {
    vi.resetModules()
    plans = await import('./plans')
    plans.openPlanAccounts(file)
    expect(plans.lastMethod()).toBe(existsSync(file) ? 'claude' : undefined)
    // A project remembers it by its cards.
    plans.markOut('claude', NOW + MINUTE)
    find({ account })
    await plans.refreshPlans()
    expect(plans.planStates()[0]?.outUntil).toBe(account.startsWith('ada') ? NOW + MINUTE : undefined)
    // Imported after the reset to get the same store that this round's `plans` saves through; the
    // next round reads the file.
    const { flushSaves } = await import('../files/store')
    flushSaves()
  }
})

test('a key that is billed by the word takes no work from the subscription that agents are to run on', async () => {
  const { saveConfig } = await import('./connection')
  find({ billedPerToken: true })
  await plans.refreshPlans()
  const working = (): readonly string[] => plans.plans.list().map(({ runtime }) => runtime)
  expect(working()).toEqual(['claude', 'codex'])
  // The list reads the config each time, so Claude drops out without another refresh.
  saveConfig({ method: 'apiKey', defaultRuntime: 'codex' })
  expect(working()).toEqual(['codex'])
})

test('plans are read when they are old, and once for all who ask meanwhile', async () => {
  // The forced call joins the read under way, so each of the two services is asked once.
  await Promise.all([plans.refreshPlans(), plans.refreshPlans(true)])
  // Exactly ten minutes isn't old yet; it has to be more.
  vi.setSystemTime(NOW + 10 * MINUTE)
  await plans.refreshPlans()
  expect(serviceRow).toHaveBeenCalledTimes(2)
  vi.setSystemTime(NOW + 11 * MINUTE)
  await plans.refreshPlans()
  expect(serviceRow).toHaveBeenCalledTimes(4)
  expect(serviceRow).toHaveBeenLastCalledWith('google', true)
})

test('a turn waits five seconds for it at most', async () => {
  vi.mocked(connectionStatus).mockReturnValue(new Promise(() => undefined))
  const waited = plans.plans.refresh()
  await vi.advanceTimersByTimeAsync(5000)
  // There is nothing to expect: if the limit failed, this would hang until the test timed out.
  await waited
})

test('Claude’s limits come from turns and outlast a look at its sign-in', async () => {
  plans.noteClaudeLimits({ windows: [window('gpt')], at: NOW, service: 'chatgpt' })
  plans.noteClaudeLimits(null)
  expect(changes).toBe(0)
  plans.noteClaudeLimits({ windows: [window('five_hour')], at: NOW - 1 })
  // Limits from a turn don't count as a look at the sign-in, so this still reads. The first
  // account noted renews nothing, and the windows stay.
  await plans.refreshPlans()
  expect(plans.planLimits()[0]).toEqual({
    runtime: 'claude',
    service: 'claude',
    windows: [window('five_hour')],
    at: NOW - 1,
  })
})

test('a plan that is used up or refuses comes back by itself, and the window hears of it', async () => {
  await plans.refreshPlans()
  changes = 0
  plans.markOut('claude', NOW + 2 * MINUTE)
  // An earlier time never shortens a later one, and notifies nobody.
  plans.markOut('claude', NOW + MINUTE)
  // Forty days are more than one `setTimeout` can hold, which is about 24.8 days.
  plans.markRefused('codex', NOW + 40 * 24 * 60 * MINUTE)
  expect(changes).toBe(2)
  expect(plans.planLimits()).toMatchObject([
    { runtime: 'claude', outUntil: NOW + 2 * MINUTE },
    { runtime: 'codex', refusedUntil: NOW + 40 * 24 * 60 * MINUTE },
  ])
  vi.setSystemTime(NOW + 2 * MINUTE)
  // Asking is what clears a plan whose time has come, here at the very millisecond, and that is
  // the third change.
  expect(plans.planStates()).toEqual([{ runtime: 'claude' }, { runtime: 'codex' }])
  expect(changes).toBe(3)
  vi.advanceTimersByTime(40 * 24 * 60 * MINUTE + 1000)
  expect(changes).toBe(4)
  expect(plans.planLimits()[1]).not.toHaveProperty('refusedUntil')
})

test('the switch for trying out full plans', async () => {
  setEnvironment({ HALVO_TEST_HOT: ' Claude:out,, codex,antigravity:LIMIT' })
  await plans.refreshPlans()
  // The time out is counted from the moment asked about, so this plan never comes back by itself.
  for (const now of [NOW, NOW + 90 * MINUTE]) {
    expect(plans.planStates(now)).toEqual([
      { runtime: 'claude', outUntil: now + 60 * MINUTE },
      { runtime: 'codex', hot: true },
    ])
  }
  // Read straight from the setting, so it holds for a plan that isn't signed in, too.
  expect(plans.plans.testMode('antigravity')).toBe('limit')
})
