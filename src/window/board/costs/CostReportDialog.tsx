/*
 * Asks for a project's cost records and gives the same answer to two reports, one by sprint and
 * one by month. The reports are drawn at once and stay in place while the records load or when
 * reading them fails.
 */
import type { CallRecord } from '../../../shared/accounts/costs'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { useAnswer } from '../../app/state/useAnswer'
import { Banner } from '../../ui/Banner'
import { Dialog } from '../../ui/overlays/Dialog'
import { MonthlyCosts } from './MonthlyCosts'
import { SprintCosts } from './SprintCosts'
import './costs.css'

type CostReportDialogProps = {
  readonly projectId: string
  readonly office: OfficeState
  /** The one that the board shows. */
  readonly sprintId: string | undefined
  readonly onClose: () => void
}

/** What a sprint's cards cost, and what a month did. */
export const CostReportDialog = ({ projectId, office, sprintId, onClose }: CostReportDialogProps) => {
  const { value, error } = useAnswer(api.costRecords, projectId)
  // An error ends the loading just as an answer does. The records then stay empty, so figures read
  // as not metered instead of waiting for ever.
  const metering = {
    records: value?.records ?? NONE,
    keptSince: value?.since,
    loading: !value && error === undefined,
  }
  return (
    <Dialog
      title="Costs"
      text={metering.loading && 'Loading…'}
      width={760}
      className="costs"
      onClose={onClose}
    >
      {error && <Banner tone="danger">Couldn't read the cost records: {error}</Banner>}
      <SprintCosts {...{ projectId, office, sprintId, ...metering }} />
      <MonthlyCosts {...{ office, ...metering }} />
    </Dialog>
  )
}

/**
 * One array for every draw without an answer: a new one each time would make the reports' memos,
 * which depend on the records, run again.
 */
const NONE: readonly CallRecord[] = []
