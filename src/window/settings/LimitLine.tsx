import type { UsageLevel } from '../../shared/accounts/planUsage'
import { Meter } from '../ui/signs/Meter'
import './LimitLine.css'

type BarProps = {
  readonly label: string
  /** How far it is filled. */
  readonly percent: number
  readonly level: UsageLevel
}

const TONES = { ok: 'ok', warn: 'warn', crit: 'danger' } as const

/** A share of a limit, in the colour of how close that is. */
export const Bar = ({ label, percent, level }: BarProps) => (
  <Meter label={label} value={Math.min(percent, 100) / 100} tone={TONES[level]} />
)

type LimitLineProps = BarProps & {
  /** The share in words. */
  readonly share: string
  /** When the limit starts over; may be empty. */
  readonly resets: string
}

/** One limit of a plan. */
export const LimitLine = ({ share, resets, ...bar }: LimitLineProps) => (
  <div className="limit-line">
    <p>
      <span className="clip">{bar.label}</span>
      <span className="num">{share}</span>
    </p>
    <Bar {...bar} />
    {resets && <small>{resets}</small>}
  </div>
)
