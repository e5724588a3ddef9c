import { paragraphs } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { COMMANDS_STAY, lossWords, type UndoLoss } from '../../../shared/chat/undo'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { tildify } from '../../ui/format'
import { askFirst } from '../../ui/overlays/askFirst'
import { within } from '../files/fileRef'

type Question = {
  readonly question: string
  /** What else it does. */
  readonly deed?: string
  /** The work is on a branch of its own, which is set aside as a whole. */
  readonly isOnBranch?: boolean
  /** What it doesn't undo. */
  readonly stays?: string | false | undefined
  /** Files below it are named from there. */
  readonly folder: string
}

/**
 * Asks before agents' work is undone, and says what that loses. Gives what they give up, or nothing if they
 * would rather not.
 */
export const askToUndo = async (
  asked: Promise<readonly UndoLoss[]>,
  { question, deed, isOnBranch, stays, folder }: Question,
): Promise<readonly UndoLoss[] | undefined> => {
  // Without an answer the engine undoes nothing that would lose any.
  const losses = await asked.catch((): readonly UndoLoss[] => [])
  const lost = lossWords(losses, path => tildify(within(path, folder)))
  const isKept = !lost.length && !isOnBranch
  const text = paragraphs(
    deed,
    ...lost,
    isKept && 'What you and others have written in them since stays.',
    stays,
  )
  const isAgreed = await askFirst({ question, text, deed: 'Undo', danger: true })
  return isAgreed ? losses : undefined
}

/** The same for all that was done on a card. */
export const askToUndoCard = (
  { id, title, taskId }: BoardCard,
  office: Pick<OfficeState, 'turns' | 'worktrees'> & { readonly projectId: string; readonly folder: string },
  goesBack: string,
): Promise<readonly UndoLoss[] | undefined> => {
  const isOnBranch = id in office.worktrees
  return askToUndo(api.lostWithCard(office.projectId, id), {
    question: `Undo “${visibleText(title)}”?`,
    deed: `Every file it changed goes back to how it was, and ${goesBack}`,
    isOnBranch,
    stays:
      !isOnBranch && office.turns.some(turn => turn.taskId === taskId && turn.ranCommands) && COMMANDS_STAY,
    folder: office.folder,
  })
}
