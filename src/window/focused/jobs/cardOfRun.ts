import { grouped } from '../../../shared/basics/lists'
import { oncePer } from '../../../shared/basics/oncePer'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { Task } from '../../../shared/tasks/tasks'
import type { OfficeState } from '../../app/state/officeState'

/**
 * The card that a task ran for, though that may have run again since. A standing job has the same title every week,
 * so a title counts only when one card alone has it.
 */
export const cardOfRun = (
  { id, runOf, title }: Task,
  { board, changelog }: Pick<OfficeState, 'board' | 'changelog'>,
): BoardCard | undefined => {
  const cards = cardsById(board)
  const present = cards.named(id)
  if (present) return present
  const cardId = runOf ?? changelog?.find(({ taskId, cardId: ranFor }) => taskId === id && ranFor)?.cardId
  if (cardId) return cards.get(cardId)
  const [only, ...others] = byTitle(board).get(title) ?? []
  return others.length ? undefined : only
}

const byTitle = oncePer((board: readonly BoardCard[]) =>
  grouped(
    board.filter(({ mergedInto }) => !mergedInto),
    ({ title }) => title,
  ),
)
