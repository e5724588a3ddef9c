/** The tools that every agent gets: for the board, notes and documents, and for its work on a card. */
import { BOARD_TOOLS } from './boardTools'
import { CARD_WORK_TOOLS } from './cardWorkTools'
import { DOC_TOOLS } from './docTools'
import { LEARNING_TOOLS } from './learningTools'
import { NOTE_TOOLS } from './noteTools'
import { type Caller, outsideTurn, type ToolServer, toolServer } from './tool'

/** What a review may use. These leave the team's work as it is. */
export const REVIEW_READ_TOOLS: ReadonlySet<string> = new Set([
  'board_list',
  'notes_list',
  'notes_read',
  'notes_search',
  'changelog_read',
  'run_checks',
  'view_screenshots',
  'doc_list',
  'doc_read',
])

export const REVIEW_REFUSED =
  "You're reviewing: nothing can be changed, finished or asked from a review. Give your verdict in your reply instead."

const TOOLS = [...BOARD_TOOLS, ...NOTE_TOOLS, ...DOC_TOOLS, ...LEARNING_TOOLS, ...CARD_WORK_TOOLS]

export const workspaceServer = (caller: Caller): ToolServer =>
  toolServer('workspace', TOOLS, caller, ({ name }) => {
    if (REVIEW_READ_TOOLS.has(name)) return undefined
    const { cardId, taskId } = caller.agent.turn ?? {}
    return cardId && !taskId ? REVIEW_REFUSED : outsideTurn(caller)
  })
