import { planName } from '../../../shared/accounts/plans'
import type { BoardCard } from '../../../shared/board/board'
import { reviewMark } from '../../../shared/board/reviewMarks'
import { asItStands } from '../../../shared/standing/taskWords'
import type { Task } from '../../../shared/tasks/tasks'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { draftAsCard, draftOutcome, taskTone } from '../../board/draftCard'
import { visibleText } from '../../markdown/visibleText'
import type { Tone } from '../../ui/signs/Chip'

/** What a task card shows besides the task itself. */
export type TaskFacts = {
  readonly title: string
  /** The board's card for this task. */
  readonly linked?: BoardCard
  /** The same, but not a card that a draft only took over: that one still says what it said before. */
  readonly own?: BoardCard
  /** What card views show of it. */
  readonly shown?: BoardCard
  readonly outcome: string
  /** The colour of that. */
  readonly tone: Tone | undefined
  /** It waits for the person. */
  readonly asks: boolean
  /** In the Focused view: how a finished job was checked, and on which plan it ran. */
  readonly checked?: string
  readonly plan?: string
}

export const factsOf = (task: Task, office: OfficeState, focused: boolean): TaskFacts => {
  const { board, agents } = office
  const isDraft = task.status === 'proposed'
  const linked = board.find(({ taskId }) => taskId === task.id)
  const standing = asItStands(task, linked, standingsOf(office))
  const own = isDraft && linked?.id === task.cardId ? undefined : linked
  const title = visibleText(task.title)
  const finished = focused && task.status === 'done'
  return {
    title: focused ? `Job: ${title}` : title,
    linked,
    own,
    shown: own ?? (isDraft ? draftAsCard(task) : undefined),
    outcome: draftOutcome(standing, own, focused),
    tone: taskTone(standing),
    asks: isDraft || standing.status === 'input',
    checked: finished ? reviewMark(own ?? board.find(card => card.title === task.title), agents) : undefined,
    plan: finished && task.donePlan ? `Done on ${planName(task.donePlan)}` : undefined,
  }
}
