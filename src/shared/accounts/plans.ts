/** The person's AI plans: their names, and how close each is to its limits. */
import { HOUR, MINUTE } from '../basics/durations'
import type { Timestamp } from '../basics/timestamp'
import type { LimitWindow, PlanState } from './accounts'
import { SUBSCRIPTIONS } from './connection'

/** What agents run on when nothing else was chosen. */
export const CLAUDE = 'claude'

/** The plans' names in the list of AI services, by runtime. */
const RUNTIME_SERVICE: ReadonlyMap<string, string> = new Map([
  [CLAUDE, 'claude'],
  ['codex', 'chatgpt'],
  ['antigravity', 'google'],
])

/** The order in which hard work tries the plans; it also breaks ties. */
export const PLAN_ORDER: readonly string[] = [...RUNTIME_SERVICE.keys()]

export const serviceOfRuntime = (runtime: string): string | undefined => RUNTIME_SERVICE.get(runtime)

export const runtimeOfService = (service: string): string | undefined =>
  [...RUNTIME_SERVICE].find(([, id]) => id === service)?.[0]

/** The runtime of an agent that names this one, or none. */
export const asRuntime = (runtime: string | undefined): string => runtime ?? CLAUDE

/** Whether an agent runs on another program than Claude Code. */
export const isAcp = ({ runtime }: { readonly runtime?: string }): boolean =>
  Boolean(runtime) && runtime !== CLAUDE

/** A plan's name as the person knows it. */
export const planName = (runtime: string | undefined): string =>
  asRuntime(runtime) === CLAUDE
    ? 'Claude'
    : (SUBSCRIPTIONS.find(subscription => subscription.runtime === runtime)?.plan ?? asRuntime(runtime))

/** Whether a plan is used up. */
export const planOut = (plan: PlanState, now: Timestamp): boolean => (plan.outUntil ?? 0) > now

/** Whether a plan is close to a limit, or used up faster than the limit's time runs. */
export const planHot = (plan: PlanState, now: Timestamp): boolean =>
  Boolean(plan.hot) || isHot(liveWindows(plan, now), now)

/** How much of a plan is left, in percent. */
export const roomLeft = (plan: PlanState, now: Timestamp): number =>
  100 - Math.max(0, ...liveWindows(plan, now).map(window => used(window, now)))

// Limits tell their length in minutes.
const FIVE_HOURS = 300
const A_DAY = 1440

/** Whether any of these limits is close, or used up faster than its time runs. */
export const isHot = (windows: readonly LimitWindow[], now: Timestamp): boolean =>
  windows.some(window => used(window, now) >= 90) ||
  windows.some(window => windowMinutes(window) === FIVE_HOURS && used(window, now) > 70) ||
  windows.some(window => runsAhead(window, now))

/** What is used of a limit; nothing once its time started over. */
const used = (window: LimitWindow, now: Timestamp) => (hasReset(window, now) ? 0 : window.utilization)

const hasReset = ({ resetsAt }: LimitWindow, now: Timestamp) =>
  resetsAt !== undefined && Date.parse(resetsAt) <= now

/** Too little of a limit's time has passed, or too little is used, to tell its pace. */
const LEAST_PASSED = 0.15
const LEAST_USED = 25

const HIGHEST_PACE = 1.2

const runsAhead = (window: LimitWindow, now: Timestamp) => {
  const minutes = windowMinutes(window) ?? 0
  if (minutes <= FIVE_HOURS || !window.resetsAt || hasReset(window, now)) return false
  const passed = 1 - (Date.parse(window.resetsAt) - now) / MINUTE / minutes
  return (
    passed >= LEAST_PASSED &&
    window.utilization >= LEAST_USED &&
    window.utilization / (passed * 100) > HIGHEST_PACE
  )
}

/** How long a limit's time is, by what its plan calls it; nothing when the name doesn't say. */
const windowMinutes = ({ id, label }: Pick<LimitWindow, 'id' | 'label'>): number | undefined => {
  const name = `${id} ${label}`.toLowerCase()
  return WINDOW_NAMES.find(([pattern]) => pattern.test(name))?.[1]
}

/** In this order. One plan calls its month "primary". */
const WINDOW_NAMES: readonly (readonly [pattern: RegExp, minutes: number])[] = [
  [/five_hour|5-?hour|\b5h\b/, FIVE_HOURS],
  [/seven_day|week/, 7 * A_DAY],
  [/month|\bprimary\b/, 30 * A_DAY],
  [/daily|\bday\b/, A_DAY],
]

/** The limits that say how much of a plan is left for agents; others are for single models or other products. */
const countedWindows = (runtime: string, windows: readonly LimitWindow[]): readonly LimitWindow[] => {
  const named = (...ids: readonly string[]) => windows.filter(({ id }) => ids.includes(id))
  switch (runtime) {
    case CLAUDE:
      return named('five_hour', 'seven_day')
    case 'antigravity': {
      const gemini = [
        named('gemini-weekly', 'gemini-5h'),
        windows.filter(({ label }) => /^gemini/i.test(label)),
      ]
      return gemini.find(found => found.length > 0) ?? windows
    }
    default:
      return windows
  }
}

const LIMITS_LAST_MS = 6 * HOUR

/** A plan's counted limits, as long as they were read lately. */
const liveWindows = ({ runtime, windows = [], limitsAt }: PlanState, now: Timestamp) =>
  limitsAt !== undefined && now - limitsAt > LIMITS_LAST_MS ? [] : countedWindows(runtime, windows)
