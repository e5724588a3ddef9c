import type { DotTone } from '../ui/signs/Dot'
import { Dot, Status } from '../ui/signs/Dot'
import type { Standing } from './agentState'
import { agentState } from './agentState'

type StatusBadgeProps = {
  readonly agent: Standing
  /** A reply of the agent is streaming in. */
  readonly typing?: boolean
  /** The dot alone. */
  readonly compact?: boolean
}

/** How an agent stands. What it is doing shows on hover, and is said with it. */
export const StatusBadge = ({ agent, typing, compact = false }: StatusBadgeProps) => {
  const { tone, label, detail } = agentState(agent, typing)
  const said = detail ? `${label}: ${detail}` : label
  if (compact) return <Dot tone={tone} label={said} />
  return (
    <span className="status-badge" data-tip={said}>
      <Status tone={tone}>{label}</Status>
      {detail && <span className="spoken">{detail}</span>}
    </span>
  )
}

const STATUS: Readonly<Record<Standing['status'], readonly [DotTone, string]>> = {
  idle: ['free', 'Idle'],
  working: ['busy', 'Working'],
  needs_you: ['needs', 'Needs you'],
  error: ['error', 'Error'],
}

/** A bare dot for an agent's status. */
export const StatusDot = ({ status }: Pick<Standing, 'status'>) => {
  const [tone, label] = STATUS[status]
  return <Dot tone={tone} label={label} />
}
