/*
 * Gathers what would be lost if an agent's chat were cleared, and answers yes at once when that is
 * nothing; otherwise the answer is the person's own, through `askFirst`.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import { andList, quoted } from '../../../shared/basics/words'
import { isActiveTask } from '../../../shared/tasks/tasks'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'

/** Asks whether an agent's chat may go, and what stops with it; a yes where nothing would be lost. */
export const meansToClear = async (
  { id, name, status }: AgentInfo,
  { messages, tasks }: Pick<OfficeState, 'messages' | 'tasks'>,
): Promise<boolean> => {
  const stops = tasks
    .filter(task => task.agentId === id && isActiveTask(task.status))
    .map(({ title }) => quoted(visibleText(title)))
  const isBusy = status !== 'idle'
  // A missing message list counts as an empty one. An agent that isn't idle is asked about even
  // when it has no messages and no active tasks.
  if (!messages[id]?.length && !stops.length && !isBusy) return true
  // Titles win over the general phrase. An idle agent without active tasks gives false here, and
  // the sentence about stopping is left out.
  const stopped = stops.length ? andList(stops) : isBusy && `what ${name} is doing now`
  return askFirst({
    question: `Start a fresh conversation with ${name}?`,
    text: `This deletes your whole chat with ${name} for good.${stopped ? ` It also stops ${stopped}.` : ''}`,
    deed: 'Delete the chat',
    danger: true,
  })
}
