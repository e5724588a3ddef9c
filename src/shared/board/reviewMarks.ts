/** What the Focused view says of a finished job's check. */
import { findTask, type Tasks } from '../tasks/taskStates'
import { type BoardCard, isFinishedColumn } from './board'
import { doneByPerson, NOT_CHECKED_NOTE, wasCancelled } from './doneNotes'

type Named = readonly { readonly id: string; readonly name: string }[]

/** The name of whoever checks or checked a card. */
export const checkerName = ({ review }: Pick<BoardCard, 'review'>, agents: Named): string =>
  agents.find(({ id }) => id === review?.by)?.name ?? 'your checker'

/** The quiet note beside a finished job. */
export const reviewMark = (card: Partial<BoardCard> | undefined, agents: Named): string | undefined => {
  if (!card || wasCancelled(card) || doneByPerson(card)) return undefined
  if (card.doneNote === NOT_CHECKED_NOTE) return 'Not checked'
  if (card.review?.verdict === 'pass') return `Checked by ${checkerName(card, agents)}`
  return /^Done · ([^]+ wasn't sure about [^]*)$/.exec(card.doneNote ?? '')?.[1]
}

export const isBeingChecked = (card: Pick<BoardCard, 'review'> | undefined): boolean =>
  card?.review?.verdict === 'running'

/** Whether what a job made may still change: it is worked on, stuck or being checked. */
export const isInTheWorks = (card: Pick<BoardCard, 'column' | 'review' | 'needsInput'>): boolean =>
  !isFinishedColumn(card.column) || card.needsInput !== undefined || isBeingChecked(card)

/** Whether a finished job was never checked and can still be sent to the checker. A teammate's can't from here. */
export const uncheckedDone = (card: BoardCard | undefined, tasks: Tasks): card is BoardCard =>
  card?.column === 'done' &&
  card.review?.verdict !== 'pass' &&
  !isBeingChecked(card) &&
  card.doneNote !== NOT_CHECKED_NOTE &&
  !wasCancelled(card) &&
  !doneByPerson(card) &&
  findTask(tasks, card.taskId) !== undefined

export const checkedByReviewer = (card: Pick<BoardCard, 'review'> | undefined): boolean =>
  card?.review?.verdict === 'pass'

/** Whether work that goes to a customer, or is about money, has passed its check and waits for the owner. */
export const readyToSend = (card: BoardCard | undefined): boolean =>
  card?.column === 'review' && card.sensitive === true && checkedByReviewer(card)

/** What Approve does. */
export const approveDoes = ({ sensitive, branch }: Pick<BoardCard, 'sensitive' | 'branch'>): string => {
  if (branch) return 'Approve adds it to your business, and to its online copy if it has one.'
  return `Approve marks it ${sensitive ? 'ready for you to send' : 'final'}. Nothing is sent.`
}
