import { paragraphs } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { COMMANDS_STAY, lossWords, type UndoLoss } from '../../../shared/chat/undo'
import type { TurnChanges } from '../../../shared/chat/work'
import { api } from '../../app/state/api'
import { visibleText } from '../../markdown/visibleText'
import { tildify } from '../../ui/format'
import { askFirst } from '../../ui/overlays/askFirst'
import { within } from '../files/fileRef'

type Question = {
  readonly question: string
  /** What else it does. */
  readonly deed?: string
  /** What it doesn't undo. */
  readonly stays?: string | false | undefined
  /** Files below it are named from there. */
  readonly folder: string
}

/**
 * Asks before agents' work is undone, and says what that loses. Gives the files whose later edits the person gives up, or
 * nothing if they would rather not.
 */
export const askToUndo = async (
  asked: Promise<readonly UndoLoss[]>,
  { question, deed, stays, folder }: Question,
): Promise<readonly string[] | undefined> => {
  // Without an answer the engine undoes nothing that would lose any.
  const losses = await asked.catch((): readonly UndoLoss[] => [])
  const lost = lossWords(losses, path => tildify(within(path, folder)))
  const kept = lost.length ? lost : ['What you and others have written in them since stays.']
  const text = paragraphs(deed, ...kept, stays)
  const isAgreed = await askFirst({ question, text, deed: 'Undo', danger: true })
  return isAgreed ? losses.map(({ path }) => path) : undefined
}

/** The same for all that was done on a card in the project's own folder. */
export const askToUndoCard = (
  { id, title, taskId }: BoardCard,
  office: { readonly projectId: string; readonly folder: string; readonly turns: readonly TurnChanges[] },
  goesBack: string,
): Promise<readonly string[] | undefined> =>
  askToUndo(api.lostWithCard(office.projectId, id), {
    question: `Undo “${visibleText(title)}”?`,
    deed: `Every file it changed goes back to how it was, and ${goesBack}`,
    stays: office.turns.some(turn => turn.taskId === taskId && turn.ranCommands) && COMMANDS_STAY,
    folder: office.folder,
  })
