import type { OfficeState } from '../app/state/officeState'

type Asking = Pick<OfficeState, 'agents' | 'permissions' | 'tasks' | 'proposals'>

/** How many answers an agent waits for: to steps, to tasks it proposed, and to other proposals. */
export const asksFor = ({ agents, permissions, tasks, proposals }: Asking, agentId: string): number => {
  const leadId = agents.find(({ orchestrator }) => orchestrator)?.id
  return (
    permissions.filter(request => request.agentId === agentId).length +
    tasks.filter(({ status, fromId = leadId }) => status === 'proposed' && fromId === agentId).length +
    proposals.filter(
      ({ status, fromId, inSidebar }) => status === 'proposed' && fromId === agentId && !inSidebar,
    ).length
  )
}
