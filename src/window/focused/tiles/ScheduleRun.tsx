/*
 * Sums up a team's scheduled runs in one line about the newest, with all of them in the tooltip.
 * It does no sorting, so `runs` must arrive newest first; an empty list draws nothing.
 */
import { localDay, today } from '../../../shared/basics/localDay'
import { dotted, quoted } from '../../../shared/basics/words'
import type { RhythmRun } from '../../../shared/focused/business'
import type { Named } from '../../../shared/focused/plainWords'
import { nameIn } from '../../../shared/focused/plainWords'
import { visibleText } from '../../markdown/visibleText'
import { clockTime } from '../../ui/format'

type ScheduleRunProps = {
  /** Of the last hours, newest first. */
  readonly runs: readonly RhythmRun[]
  readonly office: { readonly agents: Named }
}

/** A quiet line about the jobs that standing jobs have started. */
export const ScheduleRun = ({ runs, office: { agents } }: ScheduleRunProps) => {
  const [newest, ...more] = runs
  if (!newest) return null
  // Two words are enough because the runs are from the last hours: one that isn't from today
  // counts as yesterday's.
  const day = localDay(newest.at) === today() ? 'today' : 'yesterday'
  // Three runs give "2 more" in the line, but three entries here.
  const each = runs.map(
    ({ title, agentId, at }) => `${quoted(title)} (${nameIn(agents, agentId) ?? 'a hire'}), ${clockTime(at)}`,
  )
  return (
    <span className="muted small" data-tip={visibleText(['Started on schedule:', ...each].join('\n'))}>
      {dotted(
        `Started ${day} at ${clockTime(newest.at)} on schedule`,
        more.length > 0 && `${more.length} more`,
      )}
    </span>
  )
}
