/*
 * Draws how many cards, and how much of the budget, were left over a sprint's time.
 * BurndownWithLegend checks that there is something to draw and writes the figures for the
 * tooltip, then Burndown turns the recorded points into SVG lines. Cards and budget are both drawn
 * as shares from 0 to 1, so they fit one vertical scale.
 */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Sprint } from '../../../shared/planning/sprints'
import { useNow } from '../../ui/useNow'
import { money } from '../sprintFormats'

type BurndownProps = {
  readonly sprint: Sprint
  /** In pixels. */
  readonly width?: number
  readonly height?: number
}

/** So that a line at the edge isn't cut in half. */
const INSET = 2

/** The cards and the budget that were left over a sprint's time, beside an even pace. */
const Burndown = ({ sprint, width = 180, height = 40 }: BurndownProps) => {
  // The clock can lag behind the newest point, which would put the line for now to the left of
  // what is already drawn.
  const now = Math.max(useNow(), sprint.burndown.at(-1)?.at ?? 0)
  const { startsAt, endsAt, closedAt = 0, budgetUsd, burndown: points, status } = sprint
  const last = points.at(-1)
  if (!startsAt || !last) return null

  // A sprint that ran past its end date stretches the axis to its last point or its closing. The
  // extra 1 keeps the span above zero, since x divides by it.
  const end = Math.max(endsAt ?? 0, closedAt, last.at, startsAt + 1)
  // The scale is the highest count, not the first, as cards may be added midway: counts of 8, 10
  // and 5 become 0.8, 1 and 0.5. The 1 avoids a division by zero when no cards were left at any
  // point.
  const mostCards = Math.max(1, ...points.map(({ cards }) => cards))
  // At the default width of 180, the start lands on 2.0, the middle on 90.0 and the end on 178.0.
  const x = (at: Timestamp): string =>
    (INSET + ((at - startsAt) / (end - startsAt)) * (width - 2 * INSET)).toFixed(1)
  // SVG counts downwards, so the share is taken off the height: at 40 high, a share of 1 is at 2.0
  // and 0 at 38.0.
  const point = (at: Timestamp, share: number): string =>
    `${x(at)},${(height - INSET - share * (height - 2 * INSET)).toFixed(1)}`
  return (
    <svg
      {...{ width, height }}
      viewBox={`0 0 ${width} ${height}`}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn in the theme's colours
      role="img"
      aria-label="Burndown"
      data-tip={`Cards left (solid)${budgetUsd ? ' and budget left (dashed)' : ''} over the sprint`}
    >
      <polyline className="burndown-ideal" points={`${point(startsAt, 1)} ${point(endsAt ?? end, 0)}`} />
      {status === 'active' && <path className="burndown-now" d={`M${x(Math.min(now, end))} 0V${height}`} />}
      {budgetUsd ? (
        <polyline
          className="burndown-budget"
          points={points
            .flatMap(({ at, usd }) => (usd === undefined ? [] : point(at, usd / budgetUsd)))
            .join(' ')}
        />
      ) : null}
      <polyline
        className="burndown-cards"
        points={points.map(({ at, cards }) => point(at, cards / mostCards)).join(' ')}
      />
    </svg>
  )
}

type WithLegendProps = {
  readonly sprint: Sprint
  readonly cards: number
  readonly done: number
  /** In dollars. */
  readonly spent: number
}

export const BurndownWithLegend = ({ sprint, cards, done, spent }: WithLegendProps) => {
  const { startsAt, burndown, budgetUsd } = sprint
  // The same condition as in Burndown, needed here so that no legend stands beside an empty chart.
  if (!startsAt || !burndown.length) return null
  const hasBudget = budgetUsd !== undefined
  // Overspending reads as nothing left rather than a negative sum: a budget of 20 with 25 spent
  // leaves 0.
  const budgetLeft = hasBudget
    ? `\nBudget left: ${money(Math.max(0, budgetUsd - spent))} of ${money(budgetUsd)}`
    : ''
  return (
    <figure className="burndown" data-tip={`Cards left: ${cards - done} of ${cards}${budgetLeft}`}>
      <Burndown sprint={sprint} />
      <figcaption>
        <span className="burndown-cards">cards left</span>
        {hasBudget && <span className="burndown-budget">budget left</span>}
      </figcaption>
    </figure>
  )
}
