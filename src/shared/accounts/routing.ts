/** Which of the person's plans a job runs on, and with which model and effort. */
import type { Timestamp } from '../basics/timestamp'
import type { JobKind, JobSize } from '../board/jobs'
import type { PlanState } from './accounts'
import type { Effort } from './effort'
import { LEAD_EFFORT, LEAD_MODEL } from './ladder'
import { CLAUDE, PLAN_ORDER, planHot, planOut, roomLeft } from './plans'

/** What decides where a job runs. Plans are named by their runtime. */
export type RoutingJob = {
  readonly kind?: JobKind
  readonly size?: JobSize
  /** The agent is a lead. */
  readonly isManager?: boolean
  /** Plans that it must not run on. */
  readonly exclude?: readonly string[]
  /** For a review: the plan that did the work. */
  readonly avoidRuntime?: string
  /** The plan to stay on. */
  readonly prefer?: string
}

/** How strong a model a job needs. */
type Tier = 'light' | 'standard' | 'strong'

/** What a plan runs a job on; what is absent is the plan's own choice. */
export type TierModel = { readonly model?: string; readonly effort?: Effort }

/** By plan. */
export const TIER_MODELS: Readonly<Record<string, Readonly<Record<Tier, TierModel>>>> = {
  claude: {
    light: { model: 'sonnet', effort: 'medium' },
    standard: { model: 'sonnet', effort: 'high' },
    strong: { model: LEAD_MODEL, effort: LEAD_EFFORT },
  },
  codex: {
    light: { effort: 'medium' },
    standard: { effort: 'medium' },
    strong: { effort: 'high' },
  },
  antigravity: {
    light: { model: 'gemini' },
    standard: { model: 'gemini' },
    strong: { model: 'gemini', effort: 'high' },
  },
}

/** The plan that takes a job, or the wait for one, with the reason in a few words. */
type RouteResult = { readonly tier: Tier; readonly why: string } & (
  | ({ readonly wait?: undefined; readonly runtime: string } & TierModel)
  /** Without a time, nobody knows when a plan comes back. */
  | { readonly wait: true; readonly until?: Timestamp }
)

export const tierFor = ({ isManager, kind, size }: RoutingJob): Tier => {
  if (isManager || kind === 'plan' || kind === 'review' || size === 'hard') return 'strong'
  return size === 'small' || kind === 'research' ? 'light' : 'standard'
}

/** Picks the plan for a job from those that are signed in. */
export const route = (job: RoutingJob, plans: readonly PlanState[], now: Timestamp): RouteResult => {
  const tier = tierFor(job)
  const pick = ({ runtime }: PlanState, why: string): RouteResult => ({
    runtime,
    ...TIER_MODELS[runtime]?.[tier],
    tier,
    why,
  })
  const mostRoom = (among: Choice) => first(among, plan => -roomLeft(plan, now))

  if (plans.length === 0) return { wait: true, tier, why: 'no plan is signed in' }
  const open = plans.filter(plan => !planOut(plan, now) && !job.exclude?.includes(plan.runtime))
  if (!isChoice(open)) {
    const why = plans.length === 1 ? 'its only plan is used up' : 'every plan is used up'
    return { wait: true, ...firstBack(plans, now), tier, why }
  }
  if (plans.length === 1) return pick(open[0], 'the only plan signed in')

  const cool = open.filter(plan => !planHot(plan, now))
  if (!isChoice(cool)) return pick(mostRoom(open), 'every plan is busy: the least used')

  const others = cool.filter(({ runtime }) => runtime !== job.avoidRuntime)
  const pool = isChoice(others) ? others : cool
  const usual = pool.find(({ runtime }) => runtime === job.prefer)
  if (usual) return pick(usual, "staying on the plan it's on")
  const claude = job.isManager && pool.find(({ runtime }) => runtime === CLAUDE)
  if (claude) return pick(claude, 'the manager runs on Claude first')

  const avoided = pool.length < cool.length && 'another plan than the one that did the work'
  return tier === 'strong'
    ? pick(first(pool, placeOf), avoided || 'a strong job: the first free plan in order')
    : pick(mostRoom(pool), avoided || 'the free plan with most room left')
}

/** At least one plan. */
type Choice = readonly [PlanState, ...PlanState[]]

const isChoice = (plans: readonly PlanState[]): plans is Choice => plans.length > 0

/** The plan with the lowest rank; the fixed order decides between equals. */
const first = (plans: Choice, rank: (plan: PlanState) => number) =>
  plans.reduce((best, plan) => ((rank(plan) - rank(best) || placeOf(plan) - placeOf(best)) < 0 ? plan : best))

/** A plan that isn't in the fixed order comes after those that are. */
const placeOf = ({ runtime }: PlanState) => PLAN_ORDER.indexOf(runtime) + 1 || PLAN_ORDER.length + 1

const firstBack = (plans: readonly PlanState[], now: Timestamp) => {
  const until = Math.min(...plans.map(({ outUntil = 0 }) => (outUntil > now ? outUntil : Infinity)))
  return until < Infinity && { until }
}
