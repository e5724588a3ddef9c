/** Notes in a chat that ask the person about a task, and what became of them. */
import type { BoardCard } from '../board/board'
import type { NoteMessage } from '../chat/chat'
import type { Task } from './tasks'

/** How such a note was settled, in a few words; nothing while it still waits for the person. */
export const needsOutcome = (
  task: Pick<Task, 'status' | 'result'> | undefined,
  card: Pick<BoardCard, 'column' | 'needsInput' | 'landError'> | undefined,
): string | undefined => {
  if (!task) return 'No longer needed'
  const { status, result = '' } = task
  if (status === 'input' && card?.needsInput) return undefined
  if (status === 'done' && card?.column === 'review' && (card.needsInput || card.landError)) return undefined
  if (status === 'done' || card?.column === 'done') return 'Finished'
  if (status === 'failed')
    return FAILED.find(([opening]) => result.startsWith(opening))?.[1] ?? "Couldn't finish"
  return MOVED_ON[status] ?? 'No longer needed'
}

const MOVED_ON: Readonly<Partial<Record<Task['status'], string>>> = {
  queued: 'Running again',
  running: 'Running again',
  waiting: 'Waiting on another card',
  declined: 'Closed',
  superseded: 'Replaced by a new run',
}

/** By how the task's result begins, in this order. */
const FAILED: readonly (readonly [opening: string, outcome: string])[] = [
  ['Stopped: moved', 'Moved off Doing'],
  ['Sent back', 'Sent back to To do'],
  ['Stopped', 'Stopped'],
]

/** Whether a note from before notes named their task asks about the card of this title. */
export const isParkNote = ({ text, tone }: Pick<NoteMessage, 'text' | 'tone'>, title: string): boolean => {
  if (tone === 'error') return text.startsWith(`“${title}”: `)
  const at = Math.max(
    text.indexOf(` asks about “${title}”: `),
    text.indexOf(` stopped on “${title}” to ask: `),
  )
  // Only the agent's name stands before it.
  return at >= 1 && at <= LONGEST_NAME && !text.slice(0, at).includes('“')
}

const LONGEST_NAME = 60
