import { useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Sprint } from '../../../shared/planning/sprints'
import type { OfficeState } from '../../app/state/officeState'
import { useTerm } from '../../app/view'
import { atFirstUse } from '../../app/atFirstUse'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Select } from '../../ui/fields/Select'
import { openCard } from '../cardOpen'
import { ExportBoard } from './ExportBoard'
import type { FilterChoices, Filters } from './filters'
import { PlanDialog } from './PlanDialog'

const OptimizePanel = atFirstUse(async () => (await import('../optimize/OptimizePanel')).OptimizePanel)
const IssuesDialog = atFirstUse(async () => (await import('../../code/IssuesDialog')).IssuesDialog)
const CostReportDialog = atFirstUse(async () => (await import('../costs/CostReportDialog')).CostReportDialog)

type BoardHeadProps = {
  readonly projectId: string
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly filters: Filters
  readonly choices: FilterChoices
  /** The one that the filter selects. */
  readonly sprint: Sprint | undefined
  readonly onFilters: (filters: Filters) => void
  readonly onAdd: () => void
  readonly onOpenAgent: (agentId: string) => void
}

/** The board's filters, and its tools with the dialogs that they open. */
export const BoardHead = (props: BoardHeadProps) => {
  const { projectId, office, act, filters, choices, sprint, onFilters, onAdd, onOpenAgent } = props
  const { board, agents } = office
  const term = useTerm()
  const word = term('sprint').toLowerCase()
  const [tool, setTool] = useState<'plan' | 'optimize' | 'costs' | 'issues'>()
  const onClose = (): void => setTool(undefined)
  const filter = (change: Partial<Filters>): void => onFilters({ ...filters, ...change })
  const plan = (goal: string): void => {
    act({ type: 'sprint_plan_request', goal })
    onClose()
    const lead = agents.find(({ orchestrator }) => orchestrator)
    if (lead) onOpenAgent(lead.id)
  }
  return (
    <header className="board-head">
      <h1>Board</h1>
      <Select
        quiet
        className="board-filter"
        aria-label={term('sprint')}
        options={choices.sprint}
        value={filters.sprint}
        onChange={id => filter({ sprint: id })}
      />
      {sprint && (
        <span data-tip={`Hide cards that aren't in this ${word} (Backlog still shows everything)`}>
          <Checkbox
            className="board-only"
            checked={filters.onlySprint}
            onChange={onlySprint => filter({ onlySprint })}
          >
            {`Only this ${word}`}
          </Checkbox>
        </span>
      )}
      <Select
        quiet
        className="board-filter"
        aria-label="Assignee"
        options={choices.who}
        value={filters.who}
        onChange={who => filter({ who })}
      />
      <Select
        quiet
        aria-label="Status"
        options={choices.status}
        value={filters.status}
        onChange={status => filter({ status })}
      />
      <div className="board-actions">
        <Button
          kind="quiet"
          tip="The lead reads the project and team, then plans cards with estimates for you to review"
          onClick={() => setTool('plan')}
        >
          {`Plan ${term('aSprint')}`}
        </Button>
        <Button
          kind="quiet"
          tip="Shape To do and Backlog for the fastest run: merge cards about the same thing, bundle small ones on the same files, split large ones"
          onClick={() => setTool('optimize')}
        >
          Optimize
        </Button>
        <ExportBoard projectId={projectId} sprintId={sprint?.id} />
        <Button kind="quiet" onClick={() => setTool('costs')}>
          Costs
        </Button>
        <Button kind="quiet" tip="Turn open GitHub issues into cards" onClick={() => setTool('issues')}>
          Import issues
        </Button>
        <Button kind="primary" icon="plus" onClick={onAdd}>
          Card
        </Button>
      </div>

      {tool === 'plan' && <PlanDialog onClose={onClose} onPlan={plan} />}
      {tool === 'optimize' && (
        <OptimizePanel
          {...{ projectId, board, agents, act, onClose }}
          onOpenCard={id => openCard(id, projectId)}
        />
      )}
      {tool === 'costs' && <CostReportDialog {...{ projectId, office, onClose }} sprintId={sprint?.id} />}
      {tool === 'issues' && (
        <IssuesDialog
          {...{ projectId, act, onClose }}
          known={board.flatMap(({ issueUrl }) => issueUrl ?? [])}
        />
      )}
    </header>
  )
}
