/** How an agent stands, in a word and a colour. */
import type { AgentInfo } from '../../shared/agents/agents'
import { plural } from '../../shared/basics/words'
import type { DotTone } from '../ui/signs/Dot'

type AgentState = {
  readonly tone: DotTone
  readonly label: string
  /** What it is doing, in a line. */
  readonly detail?: string
}

/** An agent's status. The window also knows agents that ran into an error. */
export type Standing = Pick<AgentInfo, 'activity' | 'waiting'> & {
  readonly status: AgentInfo['status'] | 'error'
}

/** Typing means that a reply from the agent is streaming in. It only counts while the agent works. */
export const agentState = ({ status, activity, waiting = [] }: Standing, typing = false): AgentState => {
  const detail = activity?.label
  if (status === 'error') return { tone: 'error', label: 'Error' }
  if (status === 'needs_you') return { tone: 'needs', label: 'Needs you', detail }
  if (status === 'working') {
    if (typing || activity?.kind === 'writing') {
      return { tone: 'typing', label: 'Typing', detail: 'Writing a reply' }
    }
    if (activity?.kind === 'tool') return { tone: 'busy', label: 'Active', detail }
    if (activity?.kind === 'retrying') return { tone: 'needs', label: 'Retrying', detail }
    return { tone: 'busy', label: 'Active', detail: 'Thinking' }
  }
  if (waiting.length) {
    return { tone: 'waiting', label: 'Waiting', detail: `${plural(waiting.length)} waiting on other work` }
  }
  return { tone: 'free', label: 'Idle' }
}
