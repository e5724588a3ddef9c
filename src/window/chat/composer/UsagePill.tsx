/** At the end of the composer's controls: how much of the plan is used, or else what the project spent today. */
import { useRef, useState } from 'react'
import type { AccountLimits, LimitWindow } from '../../../shared/accounts/accounts'
import { mostUsed } from '../../../shared/accounts/planLeft'
import { level, resetsIn } from '../../../shared/accounts/planUsage'
import { capDollars, dollars, spentWords } from '../../../shared/basics/dollars'
import { own } from '../../../shared/basics/shapes'
import { dotted } from '../../../shared/basics/words'
import { Bar, LimitLine } from '../../settings/LimitLine'
import { Button } from '../../ui/buttons/Button'
import { Popover } from '../../ui/overlays/Popover'

/**
 * Keyed by the id of a limit window. A window with another id is shown under its own label.
 */
const SHORT_NAMES = { five_hour: '5h', seven_day: 'Week' }

/** The limit that is used most; a click shows them all. */
export const LimitIndicator = ({ limits: { windows, subscription } }: { readonly limits: AccountLimits }) => {
  // The popover is placed against this button, so the ref has to sit on the element that opens it.
  const pill = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const top = mostUsed(windows)
  // Without a window to show there is no pill. The hooks stand above this return so that they run
  // on every render.
  if (!top) return null
  // A window with id five_hour at 41.6 gives "5h 42%".
  const words = `${own(SHORT_NAMES, top.id) ?? top.label} ${shareOf(top)}`
  return (
    <>
      <Button
        ref={pill}
        kind="quiet"
        size="small"
        tip="Plan usage"
        label={`Plan usage: ${words}`}
        className={`menu-button usage-pill usage-${level(top.utilization)} num`}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Bar {...barOf(top)} />
        <span className="clip">{words}</span>
      </Button>
      {open && (
        <Popover
          anchor={pill}
          side="top"
          align="end"
          className="popover usage-limits"
          onClose={() => setOpen(false)}
        >
          <h3>{dotted('Plan usage', subscription)}</h3>
          {windows.map(window => (
            <LimitLine
              key={window.id}
              {...barOf(window)}
              share={shareOf(window)}
              resets={resetsIn(window.resetsAt)}
            />
          ))}
          <p className="muted small">Updated after each agent turn.</p>
        </Popover>
      )}
    </>
  )
}

/**
 * Rounded for the words only. The bar and the level get the exact number, so 99.6 reads "100%"
 * while the level is still worked out from 99.6.
 */
const shareOf = ({ utilization }: LimitWindow) => `${Math.round(utilization)}%`

const barOf = ({ label, utilization }: LimitWindow) => ({
  label,
  percent: utilization,
  level: level(utilization),
})

/** In dollars. */
export type SpendProps = {
  readonly today: number
  /** Some of today's work has no known price. */
  readonly isUnpriced?: boolean
  /**
   * Zero is treated like undefined: no cap.
   */
  readonly cap: number | undefined
}

export const SpendIndicator = ({ today, isUnpriced = false, cap }: SpendProps) => {
  const tip = "Today's spend in this project"
  const spent = spentWords(today, isUnpriced)
  // Leaving here for a cap of zero also keeps the division below from dividing by zero.
  if (!cap) {
    // Nothing spent shows nothing, unless some work has no known price: then a spend of 0 is shown
    // too, as the sum doesn't tell the whole story.
    return today || isUnpriced ? (
      <span className="usage-pill usage-spend num" data-tip={tip}>
        <span className="usage-today">Today </span>
        <span>{spent}</span>
      </span>
    ) : null
  }
  // Not held to 100: 3 of 12 dollars gives 25, and 15 of 12 gives 125, which goes to the level and
  // the bar as it is.
  const percent = (today / cap) * 100
  return (
    <span
      className={`usage-pill usage-spend usage-${level(percent)} num`}
      data-tip={`${tip}, of a ${dollars(cap)} daily cap`}
    >
      <Bar label="Daily cap" percent={percent} level={level(percent)} />
      <span className="usage-today">Today </span>
      <span>{`${spent} of ${capDollars(cap)}`}</span>
    </span>
  )
}
