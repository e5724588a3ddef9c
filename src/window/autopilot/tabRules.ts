/** What the Autopilot tab makes of a run's record. */
import type { OfficeAction } from '../../shared/channels/actions'
import type { AutopilotRun, PlanningProgress } from '../../shared/planning/autopilot'
import { planStands } from '../../shared/planning/run/runRules'
import type { OfficeState } from '../app/state/officeState'

/** What most pieces of the tab are given. */
export type TabProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard: (cardId: string) => void
}

export const hasPlan = (run: AutopilotRun): boolean => Boolean(run.sprints?.length) && planStands(run)

/** The lead is planning: the whole run, or the cards that came since. */
export const isBusy = ({ status, updating = false }: AutopilotRun): boolean =>
  status === 'planning' || updating

export const canUpdate = (run: AutopilotRun): boolean =>
  Boolean(run.newCards?.length) && !isBusy(run) && hasPlan(run)

type FailedPlanning = {
  readonly planning: PlanningProgress
  /** Absent when there is nothing left to try. */
  readonly retry: OfficeAction | undefined
}

/** A failed planning, for as long as it matters: a first one until there is a plan, an update while there is one. */
export const failedPlanning = (run: AutopilotRun): FailedPlanning | undefined => {
  const { planning } = run
  if (!planning?.failed || isBusy(run)) return undefined
  if (planning.kind === 'plan')
    return hasPlan(run) ? undefined : { planning, retry: { type: 'autopilot_start' } }
  if (!hasPlan(run)) return undefined
  return { planning, retry: canUpdate(run) ? { type: 'autopilot_update' } : undefined }
}
