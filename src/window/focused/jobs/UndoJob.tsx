import { useContext } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { findTask } from '../../../shared/tasks/taskStates'
import { cardOutcome } from '../../../shared/landing/outcome'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { askToUndoCard } from '../../code/review/askToUndo'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'

type UndoJobProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** Takes back what a finished job changed in the business's folder, for as long as that can be done. */
export const UndoJob = ({ card, office, act }: UndoJobProps) => {
  const { projectId = '', folder = '' } = useContext(OfficeContext)
  const { tasks, worktrees, turns } = office
  if (!cardOutcome(card, { tasks: tasksById(tasks), worktrees, turns }).undo) return null
  const undo = async (): Promise<void> => {
    const giveUp = await askToUndoCard(
      card,
      { projectId, folder, turns, worktrees },
      'the job is back under Planned.',
    )
    if (giveUp) act({ type: 'card_revert', id: card.id, giveUp })
  }
  const { keptWhy } = findTask(tasksById(tasks), card.taskId) ?? {}
  return (
    <>
      <Button kind="quiet" onClick={() => void undo()}>
        Undo this job
      </Button>
      {keptWhy && (
        <p className="muted" role="alert">
          {`It can't be undone: ${visibleText(keptWhy)}`}
        </p>
      )}
    </>
  )
}
