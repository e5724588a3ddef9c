/**
 * Whether a card's work is getting anywhere. An agent works in blocks of model turns; at the end of each, what
 * the block did decides whether the work carries on, and these are the words that people read about it.
 */
import { cutText } from '../basics/cutText'
import type { ParkReason } from '../board/board'
import type { Task, TaskBlock } from './tasks'

/** The block of turns that ends with the person, whatever it did. */
const LAST_BLOCK = 4

/**
 * What happens to a task that has used its block of turns: another block, the last one's end, a question to the
 * agent how it is doing, or a stop because it is stuck.
 */
export const outOfTurns = ({
  autoBlocks = 0,
  blockProgress,
  checkedIn,
}: Pick<Task, 'autoBlocks' | 'blockProgress' | 'checkedIn'>):
  'carry-on' | 'ceiling' | 'check-in' | 'stuck' => {
  const isLast = autoBlocks + 1 >= LAST_BLOCK
  if (blockProgress) return isLast ? 'ceiling' : 'carry-on'
  return isLast || checkedIn ? 'stuck' : 'check-in'
}

/** Whether a block mostly repeats tool calls it has made before. */
export const looping = ({ calls = 0, fresh = 0 }: TaskBlock): boolean => calls >= 3 && fresh * 2 < calls

/** Why a block counts as progress; nothing when it doesn't. */
export const progressReason = (block: TaskBlock): string | undefined => {
  if (block.files) return 'still changing files'
  if (block.commit) return 'it made a commit'
  if (block.checks) return 'its test results are changing'
  if (block.outputs) return "it's making new output"
  if (block.notes) return "it's updating its notes"
  if (!looping(block) && (block.fresh ?? 0) >= 5) return "it's doing new work each turn"
  return undefined
}

export const stuckWhy = (turns: number): string =>
  `${turns} turns with no file changes, test changes or new output`

/** Why a card moved up the model ladder, for its status line. */
export const struggleReason = (
  reason: ParkReason,
  details: {
    /** How often its checks were run. */
    readonly tries?: number
    /** The project's turns in a block. */
    readonly maxTurns?: number
    /** What the person would have been asked. */
    readonly question?: string
  },
): string => {
  const { tries = 0, maxTurns = 0, question = '' } = details
  switch (reason) {
    case 'checks':
      return `checks failed ${['', 'once', 'twice'][tries] || `${tries} times`}`
    case 'turns':
      return stuckWhy(maxTurns)
    default:
      return question.includes('failed 3 times')
        ? 'the same tool failed 3 times'
        : '8 turns without changing a file'
  }
}

const LONGEST_STATUS = 200

/** What an agent answered when asked how it is doing; nothing when it didn't say whether it gets on. */
export const parseStatus = (
  answer: string,
): { readonly status: string; readonly progress: boolean } | undefined => {
  const progress = /PROGRESS:\s*(yes|no)\b/i.exec(answer)?.[1]
  const status = /STATUS:\s*(.*)/i.exec(answer)?.[1] ?? ''
  return progress
    ? { status: cutText(status.trim(), LONGEST_STATUS), progress: progress.toLowerCase() === 'yes' }
    : undefined
}
