/** How much of a plan is left, in the words of the Focused view, which never shows dollars. */
import { term } from '../app/view'
import { dayOfYear, timeOfDay } from '../basics/clock'
import { DAY } from '../basics/durations'
import { localDay } from '../basics/localDay'
import type { Timestamp } from '../basics/timestamp'
import { dotted } from '../basics/words'
import type { AccountLimits, LimitWindow, PlanLimit } from './accounts'
import { serviceName } from './services'

// One limit

/** A limit's label without the names of tools and models: "Weekly (Opus)" is "Weekly". */
export const cleanLabel = (label: string): string =>
  label
    .replace(/^antigravity\s*·\s*/i, '')
    .replace(/^[^·]*\bmodels?\s*·\s*/i, '')
    .replace(/\s*\([^()]*\)\s*$/, '')
    .trim() || label

/** As a heading. */
export const windowName = ({ label }: LimitWindow): string => cleanLabel(label)

/** What a limit covers, after "62% left". */
const windowPhrase = (window: LimitWindow): string => {
  const name = windowName(window).toLowerCase()
  if (window.id === 'five_hour' || /5-?hour/.test(name)) return 'in this 5-hour window'
  if (window.id === 'seven_day' || name.includes('week')) return 'this week'
  return name.includes('month') ? 'this month' : name && `for ${name}`
}

export const percentLeft = ({ utilization }: LimitWindow): number =>
  Math.min(100, Math.max(0, Math.round(100 - utilization)))

/** A limit as it stands now: whole again, if its time has started over. */
export const afterReset = (window: LimitWindow, now: Timestamp = Date.now()): LimitWindow =>
  Date.parse(window.resetsAt ?? '') < now ? { id: window.id, label: window.label, utilization: 0 } : window

/** The limits worth showing: those of single models only when there are no others, and the busiest of each name. */
export const shownWindows = (windows: readonly LimitWindow[]): readonly LimitWindow[] => {
  const plain = windows.filter(window => !isNamed(window))
  const busiest = new Map<string, LimitWindow>()
  for (const window of plain.length ? plain : windows) {
    const name = windowName(window).toLowerCase()
    if (window.utilization > (busiest.get(name)?.utilization ?? -Infinity)) busiest.set(name, window)
  }
  return [...busiest.values()]
}

const isNamed = ({ id, label }: LimitWindow) => /\(.*\)|^model:/.test(label + id) || id.startsWith('model:')

/** The first of those that are used most. */
export const mostUsed = (windows: readonly LimitWindow[]): LimitWindow | undefined =>
  windows.toSorted((one, other) => other.utilization - one.utilization)[0]

const mostLimiting = (windows: readonly LimitWindow[]): LimitWindow | undefined =>
  mostUsed(shownWindows(windows))

// Times

/** "4:51 pm" for today, "Fri 4:51 pm" for the next days, else "Dec 21". */
export const backText = (at: Timestamp, now: Timestamp = Date.now()): string => {
  if (localDay(at) === localDay(now)) return timeOfDay(at)
  if (at <= now || at - now >= 6 * DAY) return dayOfYear(at)
  return `${new Date(at).toLocaleDateString([], { weekday: 'short' })} ${timeOfDay(at)}`
}

/** The same for a limit's reset time; empty without one. */
export const resetsAtText = (resetsAt: string | undefined, now?: Timestamp): string => {
  const at = Date.parse(resetsAt ?? '')
  return Number.isNaN(at) ? '' : backText(at, now)
}

// One plan, and all of them

type PlanLeft = {
  /** "62% left this week". */
  readonly left: string
  /** "resets Fri 4:51 pm", or empty. */
  readonly resets: string
  readonly percent: number
}

/** By the limit that has the least left; nothing for a plan that reports none. */
export const planLeftText = (
  limits: Pick<AccountLimits, 'windows'> | null | undefined,
  now: Timestamp = Date.now(),
): PlanLeft | undefined => {
  const window = mostLimiting(limits?.windows.map(each => afterReset(each, now)) ?? [])
  if (!window) return undefined
  const percent = percentLeft(window)
  const resets = resetsAtText(window.resetsAt, now)
  return {
    left: `${percent}% left ${windowPhrase(window)}`.trim(),
    resets: resets && `resets ${resets}`,
    percent,
  }
}

export type CalmPlanLeft = {
  readonly text: string
  readonly tone: 'ok' | 'low' | 'out'
  /** One line for each plan. */
  readonly rows: readonly string[]
}

/** In percent left. */
const LOW = 25
const NEARLY_OUT = 10

/** What an API key or a cloud account is, which is no plan and has nothing left. */
const PAY_PER_USE = term('simple', 'payPerUse')

/** All plans in one short line. It tells of the main one, unless another runs low. */
export const calmPlanLeft = (
  plans: readonly PlanLimit[],
  limits: AccountLimits | null | undefined,
  connected: boolean,
  now: Timestamp = Date.now(),
): CalmPlanLeft => {
  if (!connected) return { text: 'Not connected', tone: 'out', rows: [] }
  const main = limits?.service ?? 'claude'
  const known: readonly Omit<PlanLimit, 'runtime'>[] =
    plans.length || !limits ? plans : [{ service: main, windows: limits.windows }]
  const usable = known
    .filter(({ refusedUntil = 0 }) => refusedUntil <= now)
    .map(({ outUntil = 0, ...plan }) => ({ ...plan, outUntil, text: planLeftText(plan, now) }))
  const rows = usable.map(({ service, outUntil, text, billed }) => {
    const left = text ? dotted(text.left, text.resets) : billed ? PAY_PER_USE.toLowerCase() : 'connected'
    return `${serviceName({ service })}: ${outUntil > now ? `used up until ${backText(outUntil, now)}` : left}`
  })
  if (known.length && !usable.length) return { text: "Plan can't take work", tone: 'out', rows }

  const open = usable.filter(({ outUntil }) => outUntil <= now)
  if (usable.length && !open.length) {
    const firstBack = Math.min(...usable.map(({ outUntil }) => outUntil))
    return { text: `Plan used up until ${backText(firstBack, now)}`, tone: 'out', rows }
  }
  const shares = open.flatMap(({ service, text }) => (text ? { service, percent: text.percent } : []))
  const [lowest] = shares.toSorted((one, other) => one.percent - other.percent)
  const shown =
    lowest && lowest.percent < LOW ? lowest : (shares.find(({ service }) => service === main) ?? shares[0])
  if (!shown) {
    const isPlan = !open.length || open.some(({ billed }) => !billed)
    return { text: isPlan ? 'Plan connected' : PAY_PER_USE, tone: 'ok', rows }
  }
  const tone = shown.percent < NEARLY_OUT ? 'out' : shown.percent < LOW ? 'low' : 'ok'
  return { text: `Plan left: ${shown.percent}%`, tone, rows }
}
