/** Finished work that lies on another computer: what its reviewer gets to see of it here. */
import type { Task } from '../tasks/tasks'
import type { BoardCard } from './board'
import { personName } from './people'

/** Comes along with a shared project's card while that is in Review, since its task stays where the work is. */
export type WorkReport = {
  /** What the agent said, in Markdown. */
  readonly text: string
  /** What it changed, as paths in the project. */
  readonly files: readonly string[]
  /** Whose computer has the work: "me" or "person:<name>". */
  readonly at: string
  /** It lands only with their approval, which they can give on any computer of theirs. */
  readonly asks?: true
}

type Reported = Pick<BoardCard, 'column' | 'taskId' | 'report'>

/** What an agent said of its work on a card, wherever that was done. */
export const reportOf = ({ report }: Reported, task: Pick<Task, 'result'> | undefined): string | undefined =>
  task ? task.result : report?.text

/** Where the changes of a card in Review are, when they can't be looked at here: "on Ana's computer". */
export const changesElsewhere = (card: Reported, task: Pick<Task, 'id'> | undefined): string | undefined => {
  const { column, taskId, report } = card
  if (column !== 'review' || !taskId || task || report?.files.length === 0) return undefined
  if (!report) return 'on another computer'
  return report.at === 'me' ? 'on your other computer' : `on ${personName(report.at)}'s computer`
}
