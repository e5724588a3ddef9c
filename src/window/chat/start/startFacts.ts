/** What the start screen makes of an office. */
import { type ConnectionStatus, SUBSCRIPTIONS } from '../../../shared/accounts/connection'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Billing } from '../../../shared/app/describeSettings'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import type { View } from '../../../shared/app/view'
import type { OfficeState } from '../../app/state/officeState'

/** First messages that suit the chat with an agent. */
export const startSuggestions = (
  { agents, board }: Pick<OfficeState, 'agents' | 'board'>,
  agent: AgentInfo,
  settings: Pick<ProjectSettings, 'checks'> | undefined,
  view: View = 'developer',
): readonly string[] => {
  const isAlone = agent.orchestrator && agents.every(({ orchestrator }) => orchestrator)
  const team = isAlone ? 'Suggest a team for this project' : undefined
  if (view === 'simple')
    return ['Plan what to do next', "Fix something that's broken", team ?? 'Tell me where things stand']
  const hasToDo = agent.orchestrator && board.some(({ column }) => column === 'todo')
  return [
    'Plan the next feature',
    settings?.checks.command ? 'Fix the failing tests' : 'Find and fix a bug',
    ...(hasToDo ? ['Run Autopilot on To do'] : []),
    team ?? 'Summarize where the project stands',
  ]
}

/** Nothing for a cloud provider's account, or for somebody who is signed out. */
export const billingOf = (status: ConnectionStatus | undefined): Billing | undefined => {
  if (!status) return undefined
  const subscription = SUBSCRIPTIONS.find(({ runtime }) => runtime === status.subscription)
  if (subscription) return { kind: 'plan', name: subscription.plan }
  if (status.method === 'apiKey') return { kind: 'apiKey' }
  return status.method === 'claude' && status.connected ? { kind: 'plan', name: status.label } : undefined
}
