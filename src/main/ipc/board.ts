/** The channels of the board. */
import { generateBrief } from '../../shared/board/generateBrief'
import { rewriteBrief } from '../../shared/board/rewriteBrief'
import { folderOf } from '../app/projects/projects'
import { currentStandup, generateStandup } from '../app/projects/standup'
import { officeOf, offices } from '../app/state'
import { searchFiles } from '../files/projectFiles'
import { todoCard } from '../office/board/cardPatch'
import { askNewCard, askRewrite } from '../office/turns/oneShotCalls'
import { askFor } from './askFor'
import { handle } from './channels'

/** How many of a project's files the outline for a new card is made from. */
const MOST_FILES = 5000

/**
 * Channels that use `offices.get` have an answer ready for a project that isn't open: no changes
 * to propose. The others need the office itself and ask `officeOf` for it.
 */
export const registerBoard = (): void => {
  handle('standup:get', currentStandup)
  handle('standup:generate', generateStandup)
  handle('brief:rewrite', (brief, instruction, projectId) =>
    rewriteBrief(brief, instruction, askFor(askRewrite, projectId)),
  )
  handle(
    'todo:create',
    (projectId, note, summary, target) => officeOf(projectId).addTodo(todoCard(summary, note), target).id,
  )
  handle('brief:generate', async (description, projectId) => {
    // A brief may be asked for without a project. Then no files are searched, the outline is made
    // from the description alone, and `askFor` counts the cost for nobody.
    const paths = projectId ? await searchFiles(folderOf(projectId), '', MOST_FILES) : []
    return generateBrief(description, paths, askFor(askNewCard, projectId))
  })
  // The office's answer is passed on as it is, and an empty list stands for a closed project.
  handle('board:consolidate', projectId => offices.get(projectId)?.consolidateBoard() ?? [])
  handle(
    'board:optimize',
    projectId => offices.get(projectId)?.optimizeBoard() ?? { merges: [], bundles: [], splits: [] },
  )
  handle('card:start', (projectId, cardId, force) => officeOf(projectId).startCardFromBoard(cardId, force))
  handle('card:flesh-out', (projectId, cardId) => officeOf(projectId).fleshOutCard(cardId))
  handle('card:accept-draft', (projectId, cardId) => officeOf(projectId).acceptDraft(cardId))
  handle('card:discard-draft', (projectId, cardId) => officeOf(projectId).discardDraft(cardId))
}
