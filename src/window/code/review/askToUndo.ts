import { andList, paragraphs } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { COMMANDS_STAY, lossWords, type UndoLoss, type UndoOutlook } from '../../../shared/chat/undo'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { tildify } from '../../ui/format'
import { askFirst } from '../../ui/overlays/askFirst'
import { unsavedFiles } from '../editor/documents'
import { isBelow, within } from '../files/fileRef'

type Question = {
  readonly question: string
  /** What else it does. */
  readonly deed?: string
  /** The work is on a branch of its own, which is set aside as a whole. */
  readonly isOnBranch?: boolean
  /** What it doesn't undo. */
  readonly stays?: string | false | undefined
  readonly projectId: string
  /** The project's, */
  readonly folder: string
  /** and the one from which files below it are named, if that is another. */
  readonly root?: string | undefined
}

/**
 * Asks before agents' work is undone, and says what that loses. Gives what they give up, or nothing if they would rather not,
 * or it can't be undone anyway.
 */
export const askToUndo = async (
  asked: Promise<UndoOutlook | undefined>,
  { question, deed, isOnBranch, stays, projectId, folder, root = folder }: Question,
): Promise<readonly UndoLoss[] | undefined> => {
  // Without an answer the engine undoes nothing that would lose any.
  const outlook = await asked.catch((): UndoOutlook => ({ losses: [], places: [] }))
  if (!outlook) return undefined
  const { losses, places } = outlook
  const nameOf = (path: string): string => tildify(within(path, root))
  const lost = lossWords(losses, nameOf)
  const isKept = !lost.length && !isOnBranch
  const unsaved = unsavedFiles(projectId)
    .map(file => (file.startsWith('/') ? file : `${folder}/${file}`))
    .filter(file => places.some(place => place === file || isBelow(file, place)))
  const text = paragraphs(
    deed,
    ...lost,
    isKept && 'What you and others have written there since stays.',
    stays,
    unsaved.length > 0 &&
      `You have unsaved edits to ${andList(unsaved.map(nameOf))} in the editor. Save them first, or you may lose them.`,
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
  return askToUndo(api.beforeCardUndo(office.projectId, id), {
    question: `Undo “${visibleText(title)}”?`,
    deed: `Every file it changed goes back to how it was, and ${goesBack}`,
    isOnBranch,
    stays:
      !isOnBranch && office.turns.some(turn => turn.taskId === taskId && turn.ranCommands) && COMMANDS_STAY,
    projectId: office.projectId,
    folder: office.folder,
    root: office.worktrees[id]?.path,
  })
}
