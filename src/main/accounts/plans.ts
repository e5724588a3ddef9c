/**
 * What is known of the person's plans: whether they are signed in, how much of each is used, and until when one takes
 * no work. All projects share it. A plan is named by its runtime.
 */
import type { AccountLimits, LimitWindow, PlanLimit, PlanState } from '../../shared/accounts/accounts'
import { type ConnectionMethod, isConnectionMethod, isSubscription } from '../../shared/accounts/connection'
import { CLAUDE, runtimeOfService, serviceOfRuntime } from '../../shared/accounts/plans'
import { PACKAGED } from '../../shared/app/build'
import { HOUR } from '../../shared/basics/durations'
import { isText } from '../../shared/basics/shapes'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { ServiceRow } from '../../shared/channels/connection'
import { after } from '../basics/timers'
import { readJson, saveSoon } from '../files/store'
import { getConfig, usesPlanRoute } from './connection'
import { connectionStatus } from './connectionStatus'
import { claudeRow } from './services/claudeRow'
import { serviceRow } from './services/serviceRows'

type Plan = {
  readonly signedIn: boolean
  /** When the sign-in was last looked at; 0 for never. */
  readonly checkedAt: Timestamp
  readonly windows?: readonly LimitWindow[]
  /** When the windows were read. */
  readonly at?: Timestamp
  /** Every word is paid for. */
  readonly billed?: boolean
}

/** In the order in which they were first met. */
const seen = new Map<string, Plan>()
/** The plans that are used up, and those that refused every model they offer. */
const outUntil = new Map<string, Timestamp>()
const refusedUntil = new Map<string, Timestamp>()

/** The account, or the key, by which each plan could last be used. Only this is saved: limits outlast a restart, too. */
const accounts = new Map<string, string>()
let accountsFile: string | undefined

/** Reads by which accounts the plans were used before this start. */
export const openPlanAccounts = (file: string): void => {
  accountsFile = file
  for (const [runtime, account] of Object.entries(readJson(file, {}))) {
    if (isText(account)) accounts.set(runtime, account)
  }
}

/** How Claude was last reached, if it ever was. */
export const lastMethod = (): ConnectionMethod | undefined => {
  const [method] = accounts.get(CLAUDE)?.split(',') ?? []
  return isConnectionMethod(method) ? method : undefined
}

export type PlansChange = {
  /** Plans that are used by another account or key now, so that no limit which was met before holds. */
  readonly renewed?: readonly string[]
}

let notify = (_change?: PlansChange): void => undefined

/** Sets the one listener that hears of every change. */
export const onPlansChanged = (listener: typeof notify): void => {
  notify = listener
}

/** The signed-in plans, as the choice of a plan for a job sees them. */
export const planStates = (now = Date.now()): readonly PlanState[] => {
  clearOut(now)
  const modes = testHot()
  return [...seen].flatMap(([runtime, { signedIn, windows, at, billed }]) => {
    if (!signedIn) return []
    const mode = modes.get(runtime)
    const out = Math.max(outUntil.get(runtime) ?? 0, mode === 'out' ? now + HOUR : 0)
    return {
      runtime,
      ...(windows && { windows, limitsAt: at }),
      ...(out > now && { outUntil: out }),
      ...(mode === 'hot' && { hot: true }),
      ...(billed && { billed }),
    }
  })
}

/** Those that take work. Whoever has their agents run on a subscription doesn't mean to pay by the word as well. */
const workingPlans = (): readonly PlanState[] =>
  planStates().filter(({ billed }) => !billed || !isSubscription(getConfig().defaultRuntime))

/** The signed-in plans, as the window shows them. */
export const planLimits = (now = Date.now()): readonly PlanLimit[] =>
  planStates(now).flatMap(({ runtime, windows = [], limitsAt, outUntil, billed }) => {
    const service = serviceOfRuntime(runtime)
    const refused = refusedUntil.get(runtime) ?? 0
    if (!service) return []
    return {
      runtime,
      service,
      windows,
      at: limitsAt,
      outUntil,
      ...(refused > now && { refusedUntil: refused }),
      ...(billed && { billed }),
    }
  })

// What is learned of them

/** Takes Claude's limits over from a turn, which is the only one to read them. */
export const noteClaudeLimits = (limits: AccountLimits | null | undefined): void => {
  if (!limits || limits.service) return // Another service's may stand in the window's header.
  const plan = seen.get(CLAUDE) ?? { signedIn: true, checkedAt: 0 }
  seen.set(CLAUDE, { ...plan, windows: limits.windows, at: limits.at })
  notify()
}

/** Claude's limits as a turn last reported them. */
export const claudeWindows = (): readonly LimitWindow[] | undefined => seen.get(CLAUDE)?.windows

/** Takes over what a check of the AI services found. Claude's row says nothing of its limits. */
export const notePlanRows = (rows: readonly ServiceRow[]): void => {
  const now = Date.now()
  const renewed: string[] = []
  for (const { id, state, plan = '', detail, limits, agentsNeed } of rows) {
    const runtime = runtimeOfService(id)
    if (!runtime || runtime === CLAUDE) continue
    const before = seen.get(runtime)
    if (state === 'problem' && before) {
      // A service that doesn't answer says nothing of its sign-in.
      seen.set(runtime, { ...before, checkedAt: now })
      continue
    }
    // Some accounts are billed by use, which is no plan.
    const signedIn = state === 'connected' && !agentsNeed && !/api key|codex account/i.test(plan)
    seen.set(runtime, { signedIn, checkedAt: now, ...(limits && { windows: limits, at: now }) })
    if (state === 'connected' && isRenewed(runtime, [plan, detail])) renewed.push(runtime)
  }
  notify({ renewed })
}

/** A plan is used up: no project gives it work until then. */
export const markOut = (runtime: string, until: Timestamp): void => {
  if (until <= (outUntil.get(runtime) ?? 0)) return
  outUntil.set(runtime, until)
  notify()
}

/** No plan counts as used up until a turn finds it so again. */
const forgetOut = (): void => {
  outUntil.clear()
  notify()
}

/** A plan refused every model that it offers. */
export const markRefused = (runtime: string, until: Timestamp): void => {
  if (until <= (refusedUntil.get(runtime) ?? 0)) return
  refusedUntil.set(runtime, until)
  notify()
  after(until - Date.now() + 1000, () => notify(), { keepAlive: false })
}

/** Forgets the plans that are no longer used up. */
const clearOut = (now: Timestamp) => {
  const back = [...outUntil].filter(([, until]) => until <= now)
  for (const [runtime] of back) outUntil.delete(runtime)
  if (back.length) notify()
}

// Reading them again

const FRESH_MS = 600_000

let reading: Promise<void> | undefined
let isRead = false

/** Reads again what is old, or everything. Whoever asks during a read gets that one. */
export const refreshPlans = (force = false): Promise<void> => {
  const isDue = force || !seen.has(CLAUDE) || [...seen.keys()].some(isOld)
  if (!isDue) return Promise.resolve()
  reading ??= readPlans(force).finally(() => {
    isRead = true
    reading = undefined
  })
  return reading
}

const isOld = (runtime: string) => Date.now() - (seen.get(runtime)?.checkedAt ?? 0) > FRESH_MS

const readPlans = async (force: boolean) => {
  await readClaudePlan()
  const rows = await Promise.allSettled([
    serviceRow('chatgpt', force || isOld('codex')),
    serviceRow('google', force || isOld('antigravity')),
  ])
  notePlanRows(rows.flatMap(row => (row.status === 'fulfilled' ? row.value : [])))
}

/** Looks whether Claude can be used, which it can by any kind of connection that works. */
export const readClaudePlan = async (): Promise<void> => {
  const status = await connectionStatus().catch(() => undefined)
  const connected = status?.connected ?? false
  // A Claude Code that doesn't answer says nothing of its sign-in.
  const isUnknown = !connected && usesPlanRoute() && (await claudeRow()).state === 'problem'
  const plan = seen.get(CLAUDE)
  const signedIn = isUnknown ? plan?.signedIn : connected
  if (signedIn === undefined) return
  const isOther = connected && isRenewed(CLAUDE, [status?.method, status?.label, status?.detail])
  const billed = connected ? status?.billedPerToken : plan?.billed
  seen.set(CLAUDE, { ...(!isOther && plan), signedIn, billed, checkedAt: Date.now() })
  notify({ renewed: isOther ? [CLAUDE] : [] })
}

/** Notes by which account a plan is used. Gives whether that is another one, whose limits nobody has met yet. */
const isRenewed = (runtime: string, facts: readonly (string | undefined)[]): boolean => {
  const [before, account] = [accounts.get(runtime), facts.join()]
  if (before === account) return false
  accounts.set(runtime, account)
  if (accountsFile) saveSoon(accountsFile, () => Object.fromEntries(accounts))
  if (before === undefined) return false
  outUntil.delete(runtime)
  refusedUntil.delete(runtime)
  return true
}

// For the offices

/** What is to be tried out with a plan. */
type TestMode = 'hot' | 'out' | 'limit'

/** What to try out on a run from source, by plan, such as "claude:limit,codex". */
const testHot = (): ReadonlyMap<string, TestMode> => {
  const parts = PACKAGED ? [] : (process.env.HALVO_TEST_HOT ?? '').toLowerCase().split(',')
  return new Map(
    parts.flatMap(part => {
      const [runtime, mode] = part.trim().split(':')
      return runtime ? [[runtime, mode === 'out' || mode === 'limit' ? mode : 'hot'] as const] : []
    }),
  )
}

/** The plans that a project's turns are spread over. */
export type Plans = {
  readonly list: () => readonly PlanState[]
  /** Whether all were looked at since the app started. Until then, some of them may be missing. */
  readonly isRead: () => boolean
  readonly refresh: () => Promise<void>
  readonly markOut: (runtime: string, until: Timestamp) => void
  readonly forgetOut: () => void
  readonly markRefused: (runtime: string, until: Timestamp) => void
  readonly testMode: (runtime: string) => TestMode | undefined
}

export const plans: Plans = {
  list: workingPlans,
  isRead: () => isRead,
  refresh: () => Promise.race([refreshPlans(), longestWait()]),
  markOut,
  forgetOut,
  markRefused,
  testMode: runtime => testHot().get(runtime),
}

/** To ask a service's program can take a minute. A turn goes by what is known before that. */
const longestWait = () =>
  new Promise<void>(resolve => {
    after(5000, resolve, { keepAlive: false })
  })
