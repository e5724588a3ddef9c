/** Asks Codex whether ChatGPT is signed in and how much of the plan is used. It takes no prompt and costs nothing. */
import type { LimitWindow } from '../../../shared/accounts/accounts'
import { messageOf } from '../../../shared/basics/messageOf'
import { fieldsOf, isRecord } from '../../../shared/basics/shapes'
import { withTimeout } from '../../../shared/basics/withTimeout'
import { textOf } from '../acp/protocol'
import type { Environment } from '../installFolders'
import { CodexAppServer } from './appServer'

/**
 * `kind` tells which fields there are. Only `connected` carries windows, and they are empty for an
 * account that is billed per token.
 */
type CodexProbe =
  | { readonly kind: 'signedOut'; readonly message?: string }
  | {
      readonly kind: 'connected'
      readonly plan: string
      readonly email?: string | undefined
      readonly billedPerToken: boolean
      readonly windows: readonly LimitWindow[]
    }
  /** Signed in on this computer, but the service didn't say that it holds. */
  | {
      readonly kind: 'unclear'
      readonly plan: string
      readonly email: string | undefined
      readonly message: string
    }
  | { readonly kind: 'problem'; readonly message: string }

const PROBE_MS = 30_000

/** It never fails; trouble is an answer, too. */
export const probeCodex = async (
  program: string,
  env: Environment,
  limitMs = PROBE_MS,
): Promise<CodexProbe> => {
  // Declared out here so that `finally` can reach it; it stays undefined when the constructor
  // throws.
  let server: CodexAppServer | undefined
  try {
    server = new CodexAppServer(program, env)
    // The catch sits inside the time limit, so a request that fails after the limit has passed
    // still ends as a value and not as an unhandled rejection.
    const probe = await withTimeout(readAccount(server).catch(notStarted), limitMs)
    // `readAccount` gives an object on each path, so undefined here means that the time ran out.
    return probe ?? { kind: 'problem', message: 'Codex took too long to answer.' }
  } catch (error) {
    return notStarted(error)
  } finally {
    // Not awaited, so a slow stop doesn't hold up the answer.
    void server?.stop()
  }
}

const notStarted = (error: unknown): CodexProbe => {
  const why = process.env.DEBUG_CONNECT ? ` (${messageOf(error).slice(0, 120)})` : ''
  return { kind: 'problem', message: `Codex didn't start. Try reinstalling it, then check again.${why}` }
}

const readAccount = async (server: CodexAppServer): Promise<CodexProbe> => {
  // Comes before the requests. When this or `account/read` fails, the error leaves this method and
  // `notStarted` words it.
  await server.initialize()
  const { account } = await server.request('account/read', {})
  if (!isRecord(account)) return { kind: 'signedOut' }
  // Such an account has no plan limits to show, so the second request is skipped.
  if (account.type !== 'chatgpt') {
    const plan = account.type === 'apiKey' ? 'OpenAI API key' : 'Codex account'
    return { kind: 'connected', plan, billedPerToken: true, windows: [] }
  }
  const email = textOf(account.email)
  // Has its own catch because the account is already known by now: a failure here must not read as
  // "Codex didn't start".
  try {
    // A sign-in that was revoked still reads as one here. Only the service knows.
    const { rateLimits, rateLimitsByLimitId } = await server.request('account/rateLimits/read', null)
    // The plan in the limits wins over the one in the account, which only fills in.
    const plan = chatgptPlan(fieldsOf(rateLimits).planType ?? account.planType)
    // Prefers the entry under `codex`. The single snapshot is the fallback, and `chatgptWindows`
    // empties it if it names another limit.
    const windows = chatgptWindows(fieldsOf(rateLimitsByLimitId).codex ?? rateLimits)
    return { kind: 'connected', plan, email, billedPerToken: false, windows }
  } catch (error) {
    // Only the wording tells a refused sign-in from other trouble: "401 Unauthorized" gives
    // `signedOut`, while "No route" matches nothing and gives `unclear`.
    if (/authenticat|sign ?in|log ?in|401|token|expired|unauthor/i.test(messageOf(error))) {
      return { kind: 'signedOut', message: 'Your ChatGPT sign-in has expired or was revoked. Sign in again.' }
    }
    const message = "Codex is signed in, but ChatGPT didn't confirm it just now. Try again in a moment."
    return { kind: 'unclear', plan: chatgptPlan(account.planType), email, message }
  }
}

/**
 * Types must match exactly: "prolite" becomes "ChatGPT Pro", and one that isn't listed becomes
 * plain "ChatGPT".
 */
const PLAN_TYPES: readonly (readonly [name: string, types: readonly unknown[]])[] = [
  ['Free', ['free']],
  ['Go', ['go']],
  ['Plus', ['plus']],
  ['Pro', ['pro', 'prolite', 'promax']],
  ['Team', ['team']],
  ['Business', ['self_serve_business_usage_based', 'self_serve_business_prolite', 'business']],
  ['Enterprise', ['ent26', 'enterprise_cbp_automation', 'enterprise_cbp_usage_based', 'enterprise']],
  ['Edu', ['edu', 'edu_plus', 'edu_pro']],
]

/** A plan's name as the person knows it. */
const chatgptPlan = (planType: unknown): string => {
  const name = PLAN_TYPES.find(([, types]) => types.includes(planType))?.[0]
  return name ? `ChatGPT ${name}` : 'ChatGPT'
}

/** In minutes. */
const FIVE_HOURS = 300
/**
 * 7 × 24 × 60.
 */
const WEEK = 10_080
/**
 * 30 × 24 × 60.
 */
const MONTH = 43_200

/** The limits in one of Codex's snapshots. "Primary" and "secondary" are only places in it; the length says which is which. */
export const chatgptWindows = (snapshot: unknown): readonly LimitWindow[] => {
  const { limitId, planType, primary, secondary } = fieldsOf(snapshot)
  // A snapshot without an id is taken as Codex's own.
  if (limitId && limitId !== 'codex') return []
  // Matters only when the primary window doesn't state its length.
  const isMonthly = planType === 'free' || planType === 'go'
  return [
    windowAt('primary', primary, isMonthly ? MONTH : FIVE_HOURS),
    windowAt('secondary', secondary, WEEK),
  ].filter(window => window !== undefined)
}

/**
 * Undefined when there is no finite percentage, which the caller filters out. `usualMinutes`
 * stands in for a missing length.
 */
const windowAt = (place: string, window: unknown, usualMinutes: number): LimitWindow | undefined => {
  const { usedPercent, windowDurationMins, resetsAt } = fieldsOf(window)
  if (typeof usedPercent !== 'number' || !Number.isFinite(usedPercent)) return undefined
  const minutes = typeof windowDurationMins === 'number' ? windowDurationMins : usualMinutes
  // `resetsAt` is in seconds and Date takes milliseconds: 60 becomes 00:01:00 on 1 January 1970. A
  // missing or unusable time fails the `> 0` check below, so `toISOString` never meets an invalid
  // date.
  const resets = new Date(typeof resetsAt === 'number' ? resetsAt * 1000 : 0)
  return {
    ...nameOf(place, minutes),
    utilization: Math.min(100, Math.max(0, usedPercent)),
    ...(resets.getTime() > 0 && { resetsAt: resets.toISOString() }),
  }
}

/**
 * The lengths are lower bounds: 10,080 minutes is weekly, 43,200 monthly, and anything under a
 * week is called 5-hour. A monthly window keeps its place as its id.
 */
const nameOf = (place: string, minutes: number): Pick<LimitWindow, 'id' | 'label'> => {
  if (minutes >= MONTH) return { id: place, label: 'Monthly' }
  return minutes >= WEEK ? { id: 'seven_day', label: 'Weekly' } : { id: 'five_hour', label: '5-hour' }
}
