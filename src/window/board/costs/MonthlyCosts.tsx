/*
 * Joins the changelog taken from the office with the call records from the props into one month's
 * report, and draws its totals above the cards that shipped. The picked month is the state kept
 * here, and a change of it makes a new report that the figures, their tips and the list follow.
 * Money and hours go through Metered, which tells a figure still loading from a missing one. Where
 * the cost is only a lower bound, whyHigher marks both the cost and the hours.
 */
import { useMemo, useState } from 'react'
import type { MonthlyReport } from '../../../shared/accounts/costReport'
import { FREELANCER_USD_PER_HOUR, monthlyReport, reportMonths } from '../../../shared/accounts/costReport'
import { dollars } from '../../../shared/basics/dollars'
import { month as thisMonth } from '../../../shared/basics/localDay'
import { plural } from '../../../shared/basics/words'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Select } from '../../ui/fields/Select'
import { useChangelog } from '../changelog/useChangelog'
import type { Metering } from './figures'
import { Metered, usd } from './figures'

const RATE = `${dollars(FREELANCER_USD_PER_HOUR)}/hour`

/** What shipped in a month, and what the month's work cost. */
export const MonthlyCosts = ({
  office,
  records,
  keptSince,
  loading,
}: Metering & { readonly office: OfficeState }) => {
  const changelog = useChangelog(office)
  // Set on the first draw only, so a report left open past the end of a month stays on the month
  // it began with.
  const [month, setMonth] = useState(thisMonth)
  const months = useMemo(() => reportMonths(changelog, records), [changelog, records])
  // Without keptSince the report couldn't tell a month whose first calls had to make room from one
  // that is whole.
  const report = useMemo(
    () => monthlyReport(month, changelog, records, keptSince),
    [month, changelog, records, keptSince],
  )
  const { shipped, costUsd } = report
  const why = whyHigher(report)
  return (
    <section aria-label="Monthly report">
      <header>
        <h3>Monthly report</h3>
        <Select
          aria-label="Month"
          value={month}
          options={months.map(value => ({ value, label: monthName(value) }))}
          onChange={setMonth}
        />
      </header>
      <dl className="costs-figures num">
        <div>
          <dt>Shipped</dt>
          <dd>{plural(shipped.length)}</dd>
        </div>
        <div data-tip="Every token priced at the provider's API list price. It's an equivalent, not a bill: on a subscription you don't pay per token">
          <dt>Cost at API prices</dt>
          <dd data-tip={why && `${why}, so the real cost is higher`}>
            {why && 'at least '}
            <Metered figure={usd(costUsd)} loading={loading} />
          </dd>
        </div>
        <div data-tip={`The cost at API prices, in hours of a freelancer at ${RATE}`}>
          <dt>Freelancer equivalent</dt>
          <dd>
            <Metered figure={hoursText(report)} loading={loading} />
          </dd>
        </div>
      </dl>
      {shipped.length ? (
        <ul className="costs-shipped num">
          {shipped.map(({ cardId, title, actualUsd, partial }) => (
            <li key={cardId}>
              <span className="clip" data-tip={visibleText(title)}>
                {visibleText(title)}
              </span>
              <span className="push">
                <Metered figure={usd(actualUsd, partial)} loading={loading} />
              </span>
            </li>
          ))}
        </ul>
      ) : (
        <p className="muted">Nothing shipped this month yet.</p>
      )}
      <p className="muted small">
        The cost prices every token at the provider's API list price, whatever you pay through (an API key or
        a subscription), so it's an equivalent, not a bill. The freelancer equivalent is that cost in hours at{' '}
        {RATE}, the middle of the $75 to $150 freelancers charge.
      </p>
    </section>
  )
}

/**
 * A date with a time but no zone is read as local time, so "2025-03" is named March everywhere. A
 * bare "2025-03-01" would be midnight UTC, which is still February to the west of Greenwich.
 */
const monthName = (month: string): string =>
  new Date(`${month}-01T12:00`).toLocaleDateString([], { month: 'long', year: 'numeric' })

/**
 * Gives the reason why the cost is a lower bound, or nothing where it isn't one. A month without a
 * cost has no figure to qualify.
 */
const whyHigher = ({ costUsd, partial, isCut }: MonthlyReport): string | undefined => {
  if (costUsd === undefined) return undefined
  // Goes before the missing prices, so a month with both faults names only this one.
  if (isCut) return "This month's first calls aren't kept any more"
  return partial && "Some of this month's tokens have no price yet"
}

/**
 * Hours that are undefined stay so, and Metered then draws its own sign for them.
 */
const hoursText = (report: MonthlyReport): string | undefined => {
  const { hours } = report
  if (hours === undefined) return undefined
  if (whyHigher(report)) return `at least ${hours.toFixed(1)} h`
  // Only a complete cost gets this far: 0.05 hours reads "< 0.1 h", and 0.1 reads "≈ 0.1 h".
  return hours < 0.1 ? '< 0.1 h' : `≈ ${hours} h`
}
