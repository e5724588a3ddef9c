/** What follows from an office for the chat with one of its agents. */
import type { AgentInfo } from '../../shared/agents/agents'
import type { View } from '../../shared/app/view'
import type { ChatMessage, NoteMessage, TaskMessage } from '../../shared/chat/chat'
import {
  onceEachJob,
  technicalNote,
  withoutFailedJobs,
  withoutRepeatedErrors,
} from '../../shared/focused/focusedChat'
import { isStopNote } from '../../shared/focused/plainSteps'
import type { Task } from '../../shared/tasks/tasks'
import type { OfficeState } from '../app/state/officeState'
import { tasksById } from '../app/state/taskList'

/**
 * The agent's messages as a view shows them: in the Focused view, a job that ran again or failed has one row, and asks
 * there, and nothing tells of branches and runs.
 */
export const shownMessages = (
  agentId: string,
  messages: readonly ChatMessage[],
  tasks: OfficeState['tasks'],
  view: View,
): readonly ChatMessage[] => {
  if (view === 'developer') return messages
  const taskOf = ({ taskId }: TaskMessage): Task | undefined => tasksById(tasks).get(taskId)
  const inRows = new Set(messages.flatMap(message => (message.kind === 'task' ? message.taskId : [])))
  const asksInRow = ({ needs, tone }: NoteMessage): boolean =>
    needs !== undefined && tone !== 'error' && inRows.has(needs.taskId)
  const isOmitted = (message: ChatMessage): boolean =>
    message.kind === 'note' &&
    (technicalNote(message) ||
      (message.needs?.outcome === undefined && (isStopNote(message.text) || asksInRow(message))))
  const once = messages.some(isOmitted) ? messages.filter(message => !isOmitted(message)) : messages
  const told = withoutFailedJobs(once, row => taskOf(row)?.agentId === agentId)
  return onceEachJob(withoutRepeatedErrors(told), row => {
    const { taskId } = row
    const task = taskOf(row)
    return task?.status === 'superseded' ? undefined : (task?.title ?? taskId)
  })
}

export type ChatStart = {
  /** The project has neither a team nor a proposal for one yet. */
  readonly newProject: boolean
  /** A new hire still needs something before it can start. */
  readonly gettingStarted: boolean
  /** Which start screen shows: that of an empty chat, or the one after a kickoff. */
  readonly screen: 'new' | 'kickoff' | undefined
}

export const chatStart = (
  agent: AgentInfo,
  { agents, proposals }: Pick<OfficeState, 'agents' | 'proposals'>,
  messages: readonly ChatMessage[],
  view: View,
  typing: boolean,
): ChatStart => {
  const { id, orchestrator, builtIn, start } = agent
  const newProject =
    view === 'developer' &&
    orchestrator &&
    !agents.some(({ reportsTo, builtIn }) => reportsTo === id && !builtIn) &&
    !proposals.some(({ fromId, status }) => fromId === id && status === 'proposed')
  // A hire's jobs wait for its list in both views. How that ended, only the Focused view tells.
  const { items = [], preparing = false, doneAt } = start ?? {}
  const hasList = items.length > 0 && (view === 'simple' || !doneAt)
  const gettingStarted = !orchestrator && !builtIn && (preparing || hasList)
  if (!messages.length && !typing && !newProject && !gettingStarted) {
    return { newProject, gettingStarted, screen: 'new' }
  }
  const kickoffs = new Set(
    orchestrator
      ? proposals.filter(({ plan, status }) => plan && status === 'approved').map(proposal => proposal.id)
      : [],
  )
  const latest = messages.findLast(
    message => message.kind === 'user' || (message.kind === 'proposal' && kickoffs.has(message.proposalId)),
  )
  return { newProject, gettingStarted, screen: latest?.kind === 'proposal' ? 'kickoff' : undefined }
}
