/** What an agent's hover card tells of its work so far. */
import type { AssistantMessage, ChatMessage, ToolMessage } from '../../shared/chat/chat'
import { countTasks } from '../../shared/tasks/countTasks'
import type { Task } from '../../shared/tasks/tasks'
import type { OfficeState } from '../app/state/officeState'

type AgentFacts = {
  readonly lastReply?: AssistantMessage
  readonly lastTool?: ToolMessage
  /** How often the person wrote to it. */
  readonly turns: number
  /** The task it works on. */
  readonly current?: Task
  /** How many tasks it has finished. */
  readonly done: number
}

export const agentFacts = (
  agent: { readonly id: string },
  messages: readonly ChatMessage[],
  tasks: readonly Task[],
  olderTasks?: OfficeState['olderTasks'],
): AgentFacts => {
  return {
    lastReply: messages.findLast(message => message.kind === 'assistant'),
    lastTool: messages.findLast(message => message.kind === 'tool'),
    turns: messages.filter(message => message.kind === 'user').length,
    current: tasks.find(({ agentId, status }) => agentId === agent.id && status === 'running'),
    done: countTasks(tasks, olderTasks, ['done'], agent.id),
  }
}
