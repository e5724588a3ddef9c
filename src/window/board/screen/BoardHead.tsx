/*
 * Draws the strip above the columns: the filters, the tools, and the dialog of the tool in use.
 * The filters live in the parent: a change goes up through onFilters as a whole new object and
 * comes back as props. What is kept here is just which tool is open. The buttons and the More menu
 * are built from one list and set that same value, and the foot of the header draws the dialog
 * that matches it.
 */
import { useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Sprint } from '../../../shared/planning/sprints'
import type { OfficeState } from '../../app/state/officeState'
import { useTerm } from '../../app/view'
import { atFirstUse } from '../../app/atFirstUse'
import { Button } from '../../ui/buttons/Button'
import { MenuButton } from '../../ui/buttons/MenuButton'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Select } from '../../ui/fields/Select'
import { MenuItem, MenuLine } from '../../ui/overlays/Menu'
import { openCard } from '../cardOpen'
import { ExportBoard } from './ExportBoard'
import type { FilterChoices, Filters } from './filters'
import { PlanDialog } from './PlanDialog'

/**
 * The import sits inside the function, so this module doesn't pull the panel in when it loads. A
 * plain import at the top would undo that.
 */
const OptimizePanel = atFirstUse(async () => (await import('../optimize/OptimizePanel')).OptimizePanel)
const IssuesDialog = atFirstUse(async () => (await import('../../code/IssuesDialog')).IssuesDialog)
const CostReportDialog = atFirstUse(async () => (await import('../costs/CostReportDialog')).CostReportDialog)

type BoardHeadProps = {
  readonly projectId: string
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /**
   * The filters in force, which can differ from the last ones sent up: the parent corrects a
   * status that no longer applies.
   */
  readonly filters: Filters
  readonly choices: FilterChoices
  /** The one that the filter selects. */
  readonly sprint: Sprint | undefined
  /**
   * Takes the full set, as it replaces the parent's state.
   */
  readonly onFilters: (filters: Filters) => void
  readonly onAdd: () => void
  readonly onOpenAgent: (agentId: string) => void
}

/**
 * A new tool needs an entry in toolsOf and a branch that draws its dialog in BoardHead; without
 * the branch, its button would open nothing.
 */
type Tool = 'plan' | 'optimize' | 'export' | 'costs' | 'issues'

/**
 * A function because the first label depends on the word in use for a sprint: "a sprint" gives
 * "Plan a sprint". The order here is the order on screen, in the buttons and in the menu.
 */
const toolsOf = (
  aSprint: string,
): readonly { readonly id: Tool; readonly label: string; readonly tip?: string }[] => [
  {
    id: 'plan',
    label: `Plan ${aSprint}`,
    tip: 'The lead reads the project and team, then plans cards with estimates for you to review',
  },
  {
    id: 'optimize',
    label: 'Optimize',
    tip: 'Shape To do and Backlog for the fastest run: merge cards about the same thing, bundle small ones on the same files, split large ones',
  },
  { id: 'export', label: 'Export', tip: 'Save a web page of the board to share' },
  { id: 'costs', label: 'Costs' },
  { id: 'issues', label: 'Import issues', tip: 'Turn open GitHub issues into cards' },
]

/** The board's filters, and its tools with the dialogs that they open. */
export const BoardHead = (props: BoardHeadProps) => {
  const { projectId, office, act, filters, choices, sprint, onFilters, onAdd, onOpenAgent } = props
  const { board, agents } = office
  const term = useTerm()
  // In lower case because it lands in mid-sentence: "Sprint" gives "Only this sprint".
  const word = term('sprint').toLowerCase()
  const onlyThis = `Only this ${word}`
  const tools = toolsOf(term('aSprint'))
  // Undefined means that no dialog is open. With one value for all the tools, two dialogs can't be
  // open at once.
  const [tool, setTool] = useState<Tool>()
  const onClose = (): void => setTool(undefined)
  // Lays the change over the current filters, so { who: 'a1' } keeps the sprint, the status and
  // onlySprint as they were.
  const filter = (change: Partial<Filters>): void => onFilters({ ...filters, ...change })
  // Sends the goal as typed, even when empty, then closes the dialog and turns to the lead. With
  // no orchestrator among the agents the request still goes out, but no agent is opened.
  const plan = (goal: string): void => {
    act({ type: 'sprint_plan_request', goal })
    onClose()
    const lead = agents.find(({ orchestrator }) => orchestrator)
    if (lead) onOpenAgent(lead.id)
  }
  // With no sprint selected, the sprint checkbox and its menu twin are left out, and the export
  // and the cost report get an undefined sprintId. The issues dialog is told which issues already
  // have cards: flatMap drops cards without an issueUrl, so [u1, undefined, u2] becomes [u1, u2].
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
        <Checkbox
          className="board-only"
          tip={`Hide cards that aren't in this ${word} (Backlog still shows everything)`}
          checked={filters.onlySprint}
          onChange={onlySprint => filter({ onlySprint })}
        >
          {onlyThis}
        </Checkbox>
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
        {tools.map(({ id, label, tip }) => (
          <Button key={id} kind="quiet" className="board-tool" tip={tip} onClick={() => setTool(id)}>
            {label}
          </Button>
        ))}
        <MenuButton
          kind="quiet"
          icon="more"
          className="board-more"
          label="More"
          align="end"
          menu={
            <>
              {sprint && (
                <>
                  <MenuItem
                    checked={filters.onlySprint}
                    onClick={() => filter({ onlySprint: !filters.onlySprint })}
                  >
                    {onlyThis}
                  </MenuItem>
                  <MenuLine />
                </>
              )}
              {tools.map(({ id, label, tip }) => (
                <MenuItem key={id} tip={tip} onClick={() => setTool(id)}>
                  {label}
                </MenuItem>
              ))}
            </>
          }
        />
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
      {tool === 'export' && <ExportBoard {...{ projectId, onClose }} sprintId={sprint?.id} />}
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
