import type { AgentActivity, AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { useView } from '../../app/view'
import { agentState } from '../../agents/agentState'
import { duration } from '../../ui/format'
import { Spinner } from '../../ui/signs/Spinner'
import { useNow } from '../../ui/useNow'

type LiveStatusProps = {
  readonly agent: AgentInfo
  readonly typing: boolean
  /** When the turn began. */
  readonly since: Timestamp
  /** Whether steps are shown one by one. */
  readonly detailed: boolean
  /** A step is shown as running already. */
  readonly stepping: boolean
}

/** The last line of a turn under way. */
export const LiveStatus = ({ agent, typing, since, detailed, stepping }: LiveStatusProps) => {
  const view = useView()
  // Its question stands below.
  if (agent.status === 'needs_you') return null
  if (view === 'simple') {
    return (
      <p className="live-status">
        <Spinner /> Working…
      </p>
    )
  }
  // What it names besides the steps, such as the project's checks, has a time of its own.
  const named = !stepping && agent.activity?.kind === 'tool' ? agent.activity : undefined
  return (
    <p className="live-status">
      <Spinner />
      {detailed && agent.activity?.kind === 'retrying' ? (
        <Retrying {...agent.activity} />
      ) : detailed ? (
        <>
          <span className="clip">{(!stepping && agentState(agent, typing).detail) || 'Working'}</span>
          <Clock since={named?.since ?? since} />
        </>
      ) : (
        <span className="spoken">Working</span>
      )}
    </p>
  )
}

/** It ends in the wait as that was at its beginning. */
const Retrying = ({ label, since }: AgentActivity) => {
  const passed = Math.floor(Math.max(0, useNow(1000) - since) / 1000)
  return (
    <span className="clip num">
      {label.replace(/ in (\d+)s$/, (_, wait) =>
        Number(wait) > passed ? ` in ${Number(wait) - passed}s` : '…',
      )}
    </span>
  )
}

const Clock = ({ since }: { readonly since: Timestamp }) => (
  <span className="num">{duration(Math.max(0, useNow(1000) - since))}</span>
)
