/*
 * Adds up the cost, tokens and number of turns per name in one pass, with the caller's nameOf
 * deciding what counts as a name.
 */
import type { UsageEvent } from '../../../shared/server/teamServer'

/** What all turns of one name used. */
export type UsageGroup = {
  readonly name: string
  readonly costUsd: number
  readonly tokens: number
  readonly turns: number
}

/** The dearest first. */
export const groupsOf = (
  events: readonly UsageEvent[],
  nameOf: (event: UsageEvent) => string,
): readonly UsageGroup[] => {
  const groups = new Map<string, UsageGroup>()
  for (const event of events) {
    const name = nameOf(event)
    // A name met for the first time starts from zero.
    const { costUsd, tokens, turns } = groups.get(name) ?? { costUsd: 0, tokens: 0, turns: 0 }
    groups.set(name, {
      name,
      costUsd: costUsd + event.costUsd,
      tokens: tokens + event.tokens,
      turns: turns + 1,
    })
  }
  // Turns of 2 and 3 for one name and 4 for another give 5 before 4. toSorted keeps equal costs in
  // the order their names first appeared.
  return [...groups.values()].toSorted((a, b) => b.costUsd - a.costUsd)
}
