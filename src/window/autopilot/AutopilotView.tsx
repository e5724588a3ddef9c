/*
 * Lays out the Autopilot tab by the state of the run: planning, a plan, a failed planning or
 * nothing yet. The header comes first and the list of past runs last, whatever lies between. What
 * the user decides goes out through act, and the tab changes when a new office state comes in. The
 * only thing measured here is how long a planning took, because the run records just its start.
 */
import { useEffect, useState } from 'react'
import { isTeammatesToDo, knownAgents } from '../../shared/agents/hires'
import { plural } from '../../shared/basics/words'
import type { AutopilotRun } from '../../shared/planning/autopilot'
import { runLive } from '../../shared/planning/run/runRules'
import { plannedLine } from '../../shared/planning/runLines'
import { Button } from '../ui/buttons/Button'
import { Empty } from '../ui/Empty'
import { Spinner } from '../ui/signs/Spinner'
import { AutopilotHead } from './AutopilotHead'
import { Fold } from './Fold'
import { NeedsYou } from './needs/NeedsYou'
import type { PlanProps } from './plan/Plan'
import { Plan } from './plan/Plan'
import { PlanningSteps } from './PlanningSteps'
import { RunRow } from './runs/RunRow'
import type { TabProps } from './tabRules'
import { failedPlanning, hasPlan, isBusy } from './tabRules'
import './AutopilotView.css'

/** The Autopilot tab. All it shows is the project's run; its own state is only folds and what is being typed. */
export const AutopilotView = (props: PlanProps) => {
  const { office, act, onOpenCard, onOpenAgent } = props
  const { autopilot: run } = office
  const { planning, sprints = [], history = [] } = run
  const busy = isBusy(run)
  // A failed planning is drawn once as an element and used in two places: above a plan that still
  // exists, or instead of the empty page when there is none.
  const failed = failedPlanning(run)
  const tookMs = usePlanningTime(run)
  // Held in a constant, so that the callback below keeps the type without undefined. A failure
  // without a retry action shows no Retry button.
  const retry = failed?.retry
  const failure = failed && <PlanningSteps planning={failed.planning} onRetry={retry && (() => act(retry))} />
  return (
    <main className="pilot">
      <AutopilotHead {...{ office, act }} />
      <div className="pilot-scroll">
        <div className="pilot-column">
          {busy && <Planning run={run} />}
          {hasPlan(run) ? (
            // Only hidden during an update, so that folds and a half-typed answer are still there after it.
            <div className="pilot-run" hidden={busy}>
              {runLive(run) && <NeedsYou {...{ office, act, onOpenCard, onOpenAgent }} />}
              {failure}
              {planning && !failed && !busy && (
                <Fold className="pilot-planned" summary={plannedLine(tookMs, sprints.length, planning.kind)}>
                  <PlanningSteps planning={planning} />
                </Fold>
              )}
              <Plan {...props} />
            </div>
          ) : (
            !busy && (failure ?? <NoPlan {...{ office, act }} />)
          )}
          {history.length > 0 && (
            <section className="pilot-runs" aria-label="Runs">
              <h2>Runs</h2>
              {history.map(record => (
                <RunRow key={record.id} {...{ record, office, act, onOpenCard }} />
              ))}
            </section>
          )}
        </div>
      </div>
    </main>
  )
}

/**
 * Steps are preferred where the run reports them. Until then a spinner stands in, worded by
 * whether this is an update or a first plan.
 */
const Planning = ({ run: { planning, updating } }: { readonly run: AutopilotRun }) =>
  planning ? (
    <PlanningSteps planning={planning} />
  ) : (
    <output className="pilot-planning muted">
      <Spinner />
      {updating ? 'Planning the new cards…' : 'Planning phases…'}
    </output>
  )

/**
 * Shown only when there is no plan, no planning under way and no failure.
 */
const NoPlan = ({ office, act }: Omit<TabProps, 'onOpenCard'>) => {
  const known = knownAgents(office)
  const toDo = office.board.filter(({ column }) => column === 'todo')
  // Cards in To do that belong to teammates aren't offered for planning. With 3 cards there and
  // all 3 theirs, count is 0 and the title says that nothing is there for your agents; with no
  // cards at all it says that To do is empty.
  const count = toDo.filter(card => !isTeammatesToDo(card, known)).length
  return count ? (
    <Empty icon="autopilot" title="Plan phases">
      <p>
        The lead plans your {plural(count, 'To do card')} into phases, in the order they can run. You review
        each phase, choose what runs, set a cap, and press Start.
      </p>
      <Button kind="primary" onClick={() => act({ type: 'autopilot_start' })}>
        Plan phases
      </Button>
    </Empty>
  ) : (
    <Empty icon="autopilot" title={toDo.length ? 'Nothing for your agents in To do' : 'Nothing in To do'}>
      <p>Add cards to To do, and Autopilot can plan them into phases and run them for you.</p>
    </Empty>
  )
}

/** How long the last planning took, in milliseconds. Its record has no end, so only a tab that saw it end knows. */
const usePlanningTime = (run: AutopilotRun): number | undefined => {
  // The start is kept beside the duration, so that a time can be matched to the planning it
  // belongs to.
  const [seen, setSeen] = useState<{ readonly startedAt: number; readonly ms: number }>()
  const startedAt = run.planning?.startedAt
  const busy = isBusy(run)
  useEffect(() => {
    // The time is taken in the cleanup, which runs when busy turns false or another planning
    // starts. A planning begun at 1000 and cleaned up at 61000 gives 60000 ms.
    if (!busy || startedAt === undefined) return
    return () => setSeen({ startedAt, ms: Date.now() - startedAt })
  }, [busy, startedAt])
  // A duration from an earlier planning has another start and is not given out for this one.
  return seen?.startedAt === startedAt ? seen?.ms : undefined
}
