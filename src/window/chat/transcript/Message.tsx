import type { AgentInfo } from '../../../shared/agents/agents'
import type { Proposal } from '../../../shared/agents/proposals'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { ChatMessage, ToolMessage } from '../../../shared/chat/chat'
import type { Sprint } from '../../../shared/planning/sprints'
import type { Task } from '../../../shared/tasks/tasks'
import { ProposalCard } from '../../agents/proposals/ProposalCard'
import { RosterCard } from '../../agents/proposals/RosterCard'
import { Markdown } from '../../markdown/Markdown'
import { RetroCard } from '../../board/sprints/Retro'
import { SprintPlanCard } from '../../board/sprints/SprintPlanCard'
import { ChangesLine } from '../../code/review/ChangesLine'
import { NoteLine } from './NoteLine'
import { ProfileOffer } from '../asks/ProfileOffer'
import { PushOffer } from '../asks/PushOffer'
import { TaskCard } from '../asks/TaskCard'
import { ShownCard } from '../shown/ShownCard'
import { UserMessageView } from './UserMessageView'
import './Message.css'

/** Finds things by their ids. */
export type Lookup<Thing> = { readonly get: (id: string) => Thing | undefined }

/** The agent whose chat a message of the person stands in. */
export type ChatOwner = {
  readonly name: string
  /** It works, or waits for the person. */
  readonly busy: boolean
}

type MessageProps = {
  readonly m: ChatMessage
  readonly tasksById: Lookup<Task>
  readonly agentsById: Lookup<AgentInfo>
  readonly proposalsById: Lookup<Proposal>
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (agentId: string) => void
  /** Only for messages of the person. */
  readonly owner?: ChatOwner
  /** For all others: the agent whose chat it is. */
  readonly chatId?: string
  /** The active sprint. */
  readonly sprint?: Sprint
}

/** A step as the runtime names it. */
export const ToolLine = ({ tool: { name, summary } }: { readonly tool: ToolMessage }) => (
  <p className="tool-line clip" data-tip={summary}>
    {name.replace(/^mcp__/, '').replaceAll('__', ' · ')} {summary}
  </p>
)

/** One chat message, drawn by its kind. What it tells of may be gone; then there is nothing to draw. */
export const Message = ({
  m,
  tasksById,
  agentsById,
  proposalsById,
  act,
  onOpenAgent,
  owner,
  chatId,
  sprint,
}: MessageProps) => {
  switch (m.kind) {
    case 'user':
      return <UserMessageView message={m} owner={owner} />
    case 'assistant':
      return <Markdown text={m.text} />
    case 'tool':
      return <ToolLine tool={m} />
    case 'note': {
      const author = chatId === undefined ? undefined : agentsById.get(chatId)?.name
      return <NoteLine note={m} author={owner?.name ?? author} act={act} />
    }
    case 'task': {
      const task = tasksById.get(m.taskId)
      return task && <TaskCard agent={agentsById.get(task.agentId)} {...{ task, act, onOpenAgent, sprint }} />
    }
    case 'proposal': {
      const proposal = proposalsById.get(m.proposalId)
      if (!proposal || proposal.inSidebar) return null
      return proposal.kind === 'roster' ? (
        <RosterCard proposal={proposal} act={act} />
      ) : (
        <ProposalCard proposal={proposal} act={act} collapsible />
      )
    }
    case 'changes':
      return <ChangesLine turnId={m.turnId} />
    case 'card':
      return chatId === undefined ? null : <ShownCard msg={m} agentId={chatId} onOpenAgent={onOpenAgent} />
    case 'sprint':
      return <SprintPlanCard sprintId={m.sprintId} />
    case 'profile_offer':
      return chatId === undefined ? null : <ProfileOffer msg={m} agentId={chatId} act={act} />
    case 'push_offer':
      return <PushOffer msg={m} act={act} />
    case 'retro':
      return <RetroCard sprintId={m.sprintId} />
    default:
      // A kind from a later version.
      m satisfies never
      return null
  }
}
