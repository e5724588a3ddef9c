import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { findTask } from '../../../shared/tasks/taskStates'
import { cardOutcome } from '../../../shared/landing/outcome'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'

type UndoJobProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** Takes back what a finished job changed in the business's folder, for as long as that can be done. */
export const UndoJob = ({ card, office, act }: UndoJobProps) => {
  const { id, title } = card
  const { tasks, worktrees, turns } = office
  if (!cardOutcome(card, { tasks: tasksById(tasks), worktrees, turns }).undo) return null
  const undo = async (): Promise<void> => {
    const question = `Undo “${visibleText(title)}”?`
    const text = 'Every file it changed goes back to how it was, and the job is back under Planned.'
    if (await askFirst({ question, text, deed: 'Undo', danger: true })) act({ type: 'card_revert', id })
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
