import { classes } from '../classes'
import './Meter.css'

type MeterProps = {
  readonly label: string
  /** From 0 to 1. */
  readonly value: number
  readonly tone?: 'ok' | 'warn' | 'danger'
}

/** How much of something is used up or done. */
export const Meter = ({ label, value, tone }: MeterProps) => (
  <meter className={classes('meter', tone && `meter-${tone}`)} value={value} aria-label={label} />
)
