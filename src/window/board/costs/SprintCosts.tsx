/*
 * Lists the cards of one sprint with their estimated and actual costs, and exports the same rows
 * as CSV. The records are first turned into actuals by card, which are then joined with the
 * sprint's cards and the agents into rows. The table and the export both read those rows, so the
 * file holds what was worked out for the screen. The state is the picked sprint and the outcome of
 * the last export.
 */
import { useMemo, useState } from 'react'
import type { CostRow } from '../../../shared/accounts/costReport'
import { actualsByCard, costRowsCsv, sprintCostRows } from '../../../shared/accounts/costReport'
import { shortModel } from '../../../shared/accounts/modelNames'
import { cardsOf } from '../../../shared/planning/sprints'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { Select } from '../../ui/fields/Select'
import type { Metering } from './figures'
import { Metered, usd } from './figures'

type SprintCostsProps = Metering & {
  readonly projectId: string
  readonly office: OfficeState
  readonly sprintId: string | undefined
}

/** Each card of a sprint with its estimate and what it really cost, to read or to save. */
export const SprintCosts = ({ projectId, office, sprintId, records, loading }: SprintCostsProps) => {
  const { board, agents, sprints } = office
  // The sprint given by the props comes first, then the active one, then the last in the list.
  // This is read on the first draw only, so a sprintId that changes later doesn't override the
  // person's choice.
  const [pickedId, setPickedId] = useState(
    sprintId ?? (sprints.find(({ status }) => status === 'active') ?? sprints.at(-1))?.id,
  )
  const [exported, setExported] = useState<{ readonly path?: string; readonly error?: string }>({})
  // A picked sprint that is no longer in the list gives way to the last one. This is undefined
  // only when there are no sprints at all.
  const sprint = sprints.find(({ id }) => id === pickedId) ?? sprints.at(-1)
  // Kept apart from the rows, so that picking another sprint doesn't go through all the records
  // again.
  const actuals = useMemo(() => actualsByCard(records), [records])
  const rows = useMemo(
    () => (sprint ? sprintCostRows(cardsOf(sprint, board), agents, actuals) : []),
    [sprint, board, agents, actuals],
  )

  const exportCsv = (): void => {
    // An answer without a path changes nothing, so an earlier message stays. Otherwise the new
    // outcome replaces the whole record, and a path and an error are never shown together.
    api.exportCostCsv(projectId, sprint?.goal ?? '', costRowsCsv(rows)).then(
      path => path && setExported({ path }),
      (error: unknown) => setExported({ error: errorText(error) }),
    )
  }
  return (
    <section aria-label="Sprint cost report">
      <header>
        <h3>Sprint cost report</h3>
        <Select
          aria-label="Sprint"
          value={sprint?.id ?? ''}
          options={sprint ? sprints.map(({ id, goal }) => ({ value: id, label: goal })) : [NO_SPRINTS]}
          onChange={id => {
            setPickedId(id)
            // The message belongs to the sprint that was exported, so it goes when another is
            // picked.
            setExported({})
          }}
        />
        <Button disabled={!rows.length} onClick={exportCsv}>
          Export CSV
        </Button>
      </header>
      {exported.path && <output className="muted">Saved to {exported.path}</output>}
      {exported.error && <Banner tone="danger">{exported.error}</Banner>}
      {rows.length ? (
        <CostTable {...{ rows, loading }} />
      ) : (
        <p className="muted">{sprint ? 'No cards in this sprint yet.' : 'No sprint to report on yet.'}</p>
      )}
    </section>
  )
}

const NO_SPRINTS = { value: '', label: 'No sprints yet' }

/**
 * Only the actual cost waits for the metering. The estimate has its own words for a missing
 * figure, whether or not the records are loading. A model text can name several models, parted by
 * a comma and a space, and each is shortened by itself.
 */
const CostTable = ({ rows, loading }: { readonly rows: readonly CostRow[]; readonly loading: boolean }) => (
  <table className="costs-table num">
    <thead>
      <tr>
        {['Card', 'Agent', 'Model', 'Estimate', 'Actual'].map(column => (
          <th key={column} scope="col">
            {column}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {rows.map(({ cardId, title, agent, model, estimateUsd, actualUsd, partial }) => (
        <tr key={cardId}>
          <td className="clip" data-tip={visibleText(title)}>
            {visibleText(title)}
          </td>
          <td className="clip">{agent || '—'}</td>
          <td className="clip muted">{model.split(', ').map(shortModel).join(', ') || '—'}</td>
          <td>{usd(estimateUsd) ?? <span className="costs-missing">No estimate</span>}</td>
          <td>
            <Metered figure={usd(actualUsd, partial)} loading={loading} />
          </td>
        </tr>
      ))}
    </tbody>
  </table>
)
