/*
 * Offers to undo a job when cardOutcome names a way, and sends card_revert only after the owner
 * has agreed. It keeps no state, so what shows follows from the office state it is given.
 */
import { paragraphs } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { COMMANDS_STAY, LATER_EDITS } from '../../../shared/chat/work'
import { findTask } from '../../../shared/tasks/taskStates'
import { cardOutcome } from '../../../shared/landing/outcome'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { askFirst } from '../../ui/overlays/askFirst'

type UndoJobProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** Takes back what a finished job changed in the business's folder, for as long as that can be done. */
export const UndoJob = ({ card, office, act }: UndoJobProps) => {
  const { id, title, taskId } = card
  const { tasks, worktrees, turns } = office
  // Without a way it ends here, so the reason in keptWhy can show only beside the button.
  const { undo: way } = cardOutcome(card, { tasks: tasksById(tasks), worktrees, turns })
  if (!way) return null
  const undo = async (): Promise<void> => {
    const question = `Undo “${visibleText(title)}”?`
    // Stands alone when way is 'branch'. Otherwise LATER_EDITS follows it, and COMMANDS_STAY is
    // added if some turn of this task ran commands.
    const deed = 'Every file it changed goes back to how it was, and the job is back under Planned.'
    const ranCommands = turns.some(turn => turn.taskId === taskId && turn.ranCommands)
    // Its branch is kept as it is.
    const text = way === 'branch' ? deed : paragraphs(`${deed} ${LATER_EDITS}`, ranCommands && COMMANDS_STAY)
    // Waits for the owner's answer, and a refusal sends nothing.
    if (await askFirst({ question, text, deed: 'Undo', danger: true })) act({ type: 'card_revert', id })
  }
  // The empty object stands in when no task is found, which then gives no reason.
  const { keptWhy } = findTask(tasksById(tasks), taskId) ?? {}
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
