import { waitsToPush } from '../../shared/landing/outcome'
import type { OfficeState } from '../app/state/officeState'

type Asking = Pick<OfficeState, 'agents' | 'permissions' | 'tasks' | 'proposals' | 'board' | 'worktrees'>

/**
 * How many answers an agent waits for: to steps, to tasks it proposed, to other proposals, and the lead to whether work is
 * pushed.
 */
export const asksFor = (
  { agents, permissions, tasks, proposals, board, worktrees }: Asking,
  agentId: string,
): number => {
  const leadId = agents.find(({ orchestrator }) => orchestrator)?.id
  return (
    permissions.filter(request => request.agentId === agentId).length +
    tasks.filter(({ status, fromId = leadId }) => status === 'proposed' && fromId === agentId).length +
    proposals.filter(
      ({ status, fromId, inSidebar }) => status === 'proposed' && fromId === agentId && !inSidebar,
    ).length +
    Number(agentId === leadId && waitsToPush(board, worktrees))
  )
}
