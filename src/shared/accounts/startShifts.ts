/** What is learned from an agent's finished cards: on which step of the model ladder its next ones start. */
import type { Timestamp } from '../basics/timestamp'
import type { Difficulty, ModelOutcomes, StepId } from './ladder'
import { indexOfStep, LADDER, rungLabel, shiftedStep } from './ladder'

/** How one finished card went that started on the ladder. */
export type LadderOutcome = {
  readonly cardId: string
  readonly agentId: string
  readonly difficulty: Difficulty
  readonly start: StepId
  readonly final: StepId
  /** How often it moved up. */
  readonly escalations: number
  readonly costUsd: number
  readonly turns: number
  /** Whether the project's checks passed at once; absent when they didn't run. */
  readonly checksFirstTime?: boolean
  readonly at: Timestamp
}

/** An agent's start for one difficulty, where it isn't the usual one. */
export type StartShift = {
  /** Steps from the usual start; above it when positive. */
  readonly offset: number
  /** A sentence for people. */
  readonly reason: string
  /** Cards that finished before it no longer count. */
  readonly at: Timestamp
  /** A cheaper start is being tried. */
  readonly trial?: true
}

/** How many of the latest cards are looked at, and how many climbs among them raise the start. */
const LATEST = 10
const TOO_MANY_CLIMBS = 3
/** The share of a task's budget that counts as cheap. */
const CHEAP = 0.1

/**
 * What an agent's outcomes for one difficulty mean for its start, the newest one last: another shift, none any more,
 * or nothing new. `usual` is the index of the step that the difficulty starts on.
 */
export const decideShift = (
  outcomes: readonly LadderOutcome[],
  shift: StartShift | undefined,
  usual: number,
  budgetUsd: number,
  now: Timestamp,
): StartShift | 'drop' | undefined => {
  const step = shiftedStep(usual, shift?.offset)
  const current = indexOfStep(step.id)
  const [below, above] = [LADDER[current - 1], LADDER[current + 1]]
  const newest = outcomes.at(-1)
  const cards = `${newest?.difficulty ?? 'standard'} cards`
  const shifted = (by: number, reason: string, trial?: true): StartShift | 'drop' => {
    const offset = current + by - usual
    return offset === 0 && !trial ? 'drop' : { offset, reason, at: now, ...(trial && { trial }) }
  }

  if (shift?.trial) {
    if (newest?.start !== step.id) return undefined
    return newest.escalations && above
      ? shifted(1, `Back on ${above.label} for ${cards} (${step.label} had to move up)`)
      : shifted(0, `Starts ${cards} on ${step.label} (cheaper, and it passed)`)
  }
  const latest = outcomes
    .filter(({ start, at }) => start === step.id && (!shift || at > shift.at))
    .slice(-LATEST)
  const climbs = latest.filter(({ escalations }) => escalations > 0).length
  if (climbs >= TOO_MANY_CLIMBS && above) {
    return shifted(1, `Starts ${cards} on ${above.label} (${climbs} of last ${latest.length} escalated)`)
  }
  const isEasy = latest.length === LATEST && climbs === 0
  if (isEasy && below && median(latest.map(({ costUsd }) => costUsd)) <= budgetUsd * CHEAP) {
    return shifted(
      -1,
      `Trying ${cards} on ${below.label} (last ${LATEST} passed cheaply on ${step.label})`,
      true,
    )
  }
  return undefined
}

const median = (values: readonly number[]): number => {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = (sorted.length - 1) / 2
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle)] ?? 0)) / 2
}

/** The outcomes, added up for each agent and difficulty in the order in which these first occur. */
export const outcomeTable = (outcomes: readonly LadderOutcome[]): readonly ModelOutcomes[] => {
  const rows = new Map<string, ModelOutcomes>()
  for (const { agentId, difficulty, start, escalations, checksFirstTime, costUsd } of outcomes) {
    const key = `${difficulty} ${agentId}`
    const { cards = 0, passRate = 0, avgCost = 0 } = rows.get(key) ?? {}
    const withThis = (mean: number, value: number): number => (mean * cards + value) / (cards + 1)
    rows.set(key, {
      agentId,
      difficulty,
      model: rungLabel(start),
      cards: cards + 1,
      passRate: withThis(passRate, escalations === 0 && checksFirstTime !== false ? 1 : 0),
      avgCost: withThis(avgCost, costUsd),
    })
  }
  return [...rows.values()]
}
