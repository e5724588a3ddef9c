/** What an agent wrote before it asked about a job: its question may make no sense without that. */
import { type ChatMessage, isOwn } from '../../chat/chat'

/** All that it wrote in the run that ended with the latest question about a task, as far as its chat is here. */
export const saidBefore = (
  messages: readonly ChatMessage[] = [],
  taskId: string | undefined,
): string | undefined => {
  const asked = messages.findLastIndex(
    each => each.kind === 'note' && each.needs && each.needs.taskId === taskId,
  )
  const before = messages.slice(0, Math.max(0, asked)).filter(isOwn)
  const runStart = before.at(-1)?.runStart
  const texts = before.flatMap(said =>
    said.kind === 'assistant' && said.runStart === runStart ? said.text.trim() : [],
  )
  return (runStart && texts.join('\n\n')) || undefined
}
