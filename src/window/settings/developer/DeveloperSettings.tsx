import { useEffect, useState } from 'react'
import { dotted } from '../../../shared/basics/words'
import type { UsageSummary, UsageSummaryRow } from '../../../shared/channels/dev'
import { api } from '../../app/state/api'
import type { AppState } from '../../app/state/officeState'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Awaited } from '../about/Awaited'
import { resetCosts } from '../resetCosts'
import { num, percentOff, unpricedTip, usd } from './figures'
import { StartingModels } from './StartingModels'
import { UsageTable } from './UsageTable'

/** How often the figures are read again, in milliseconds. */
const AGAIN_MS = 5000

const RECENT_SHOWN = 20

/** What running the app really costs. */
export const DeveloperSettings = ({ state }: { readonly state: AppState }) => {
  const { usage, error, setUsage } = useUsage()
  if (!usage) return <Awaited error={error} />
  const reset = async (): Promise<void> => {
    // When it fails, the figures that stay say so.
    const summary = await resetCosts().catch(() => null)
    if (summary) setUsage(summary)
  }
  return (
    <>
      <PrefGroup
        title="Costs"
        hint={`Measuring since ${new Date(usage.since).toLocaleString()}. Priced from each turn's tokens at current model prices; credits as the team server counts them (1 credit = $0.000001).`}
        aside={
          <Button kind="danger" onClick={() => void reset()}>
            Reset costs
          </Button>
        }
      >
        <Totals {...usage} />
      </PrefGroup>
      <PrefGroup title="By model">
        <Rows column="Model" rows={usage.byModel} none="Nothing measured yet." />
      </PrefGroup>
      <PrefGroup title="By agent">
        <Rows column="Who" rows={usage.byAgent} none="No agent turns yet." />
      </PrefGroup>
      <StartingModels state={state} />
      <PrefGroup
        title="Side calls"
        hint="The app's own calls: rewrites, the standup, commit messages, handoffs, pull requests."
      >
        <Rows column="Who" rows={usage.side} none="No side calls yet." />
      </PrefGroup>
      <PrefGroup title="Recent">
        <UsageTable
          columns={['When', 'What', 'Models', 'Ours', 'Credits', 'SDK']}
          words={3}
          rows={usage.recent
            .slice(0, RECENT_SHOWN)
            .map(call => [
              new Date(call.at).toLocaleTimeString(),
              call.what,
              call.lines.map(({ model }) => model).join(', ') || '–',
              dotted(usd(call.usd), call.unpriced && 'unpriced'),
              num(call.credits),
              call.reportedUsd === undefined ? '–' : usd(call.reportedUsd),
            ])}
          none="Nothing yet."
        />
      </PrefGroup>
    </>
  )
}

/** The figures, kept current. A later failure leaves the last ones. */
const useUsage = () => {
  const [usage, setUsage] = useState<UsageSummary>()
  const [error, setError] = useState<string>()
  useEffect(() => {
    const read = (): void =>
      void api.devUsage().then(setUsage, (failure: unknown) => setError(errorText(failure)))
    read()
    const timer = setInterval(read, AGAIN_MS)
    return () => clearInterval(timer)
  }, [])
  return { usage, error, setUsage }
}

const Totals = ({ total, deltaPct }: UsageSummary) => (
  <p className="usage-totals num">
    <span data-tip={unpricedTip(total)}>
      <strong>
        {total.unpricedTokens > 0 && 'at least '}
        {usd(total.usd)}
      </strong>{' '}
      ours
    </span>
    <span>
      <strong>{num(total.credits)}</strong> credits
    </span>
    <span>
      <strong>{usd(total.reportedUsd)}</strong> SDK
    </span>
    <span data-tip="(ours − SDK) / SDK, over Claude turns where both are known">
      <strong>{percentOff(deltaPct)}</strong> vs SDK
    </span>
    <span>
      <strong>{num(total.count)}</strong> calls
    </span>
  </p>
)

type RowsProps = {
  readonly column: string
  readonly rows: readonly UsageSummaryRow[]
  readonly none: string
}

const CACHE_WRITES = { label: 'Cache write 5m / 1h', tip: 'Cache writes that live 5 minutes / 1 hour' }

const Rows = ({ column, rows, none }: RowsProps) => (
  <UsageTable
    columns={[column, 'Input', 'Output', CACHE_WRITES, 'Cache read', 'Ours', 'Credits', 'SDK']}
    rows={rows.map(row => [
      <span key={row.key} data-tip={unpricedTip(row)}>
        {dotted(row.label, row.unpricedTokens > 0 && 'unpriced')}
      </span>,
      num(row.tokens.input),
      num(row.tokens.output),
      `${num(row.tokens.cacheWrite5m)} / ${num(row.tokens.cacheWrite1h)}`,
      num(row.tokens.cacheRead),
      usd(row.usd),
      num(row.credits),
      row.reportedUsd ? usd(row.reportedUsd) : '–',
    ])}
    none={none}
  />
)
