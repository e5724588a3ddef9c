import { paragraphs } from '../../../shared/basics/words'
import { lossWords, type UndoLoss } from '../../../shared/chat/undo'
import { tildify } from '../../ui/format'
import { askFirst } from '../../ui/overlays/askFirst'
import { within } from '../files/fileRef'

type Question = {
  readonly question: string
  readonly text?: string | false | undefined
  /** Said where nothing is lost. */
  readonly kept?: string
  /** Files below it are named from there. */
  readonly folder: string
}

/**
 * Asks before agents' work is undone, and says what that loses. Gives the files whose later edits the person gives up, or
 * nothing if they would rather not.
 */
export const askToUndo = async (
  asked: Promise<readonly UndoLoss[]>,
  { question, text, kept, folder }: Question,
): Promise<readonly string[] | undefined> => {
  // Without an answer the engine undoes nothing that would lose any.
  const losses = await asked.catch((): readonly UndoLoss[] => [])
  const lost = lossWords(losses, path => tildify(within(path, folder)))
  const says = paragraphs(...(lost.length ? lost : [kept]), text)
  const isAgreed = await askFirst({ question, text: says, deed: 'Undo', danger: true })
  return isAgreed ? losses.map(({ path }) => path) : undefined
}
