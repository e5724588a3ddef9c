import { shortDollars as money } from '../../../shared/basics/dollars'
import { plural } from '../../../shared/basics/words'
import { Meter } from '../../ui/signs/Meter'
import type { UsageGroup } from './usageGroups'

/** So that nobody's bar is gone from sight. */
const SHORTEST = 0.02
/** So that a list in which nothing cost anything has no full bars. */
const LEAST_USD = 0.0001

/** What each of some people or projects cost, beside the dearest of them. */
export const Bars = ({ rows }: { readonly rows: readonly UsageGroup[] }) => {
  const most = Math.max(LEAST_USD, ...rows.map(({ costUsd }) => costUsd))
  return (
    <ul className="workspace-bars num">
      {rows.map(({ name, costUsd, tokens, turns }) => (
        <li key={name} data-tip={`${plural(turns, 'turn')} · ${tokens.toLocaleString()} tokens`}>
          <span className="clip">{name}</span>
          <Meter label={name} value={Math.max(SHORTEST, costUsd / most)} />
          <span>{money(costUsd)}</span>
        </li>
      ))}
    </ul>
  )
}
