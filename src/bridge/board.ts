/*
 * Ties the page's calls for the board, its cards, stand-ups, documents and costs to request
 * channels of the engine. Each member passes its arguments on as they are and gives a promise,
 * which fails if the socket closes before the answer.
 */
import { request } from './socket'

export const boardApi = {
  getStandup: request('standup:get'),
  docsShared: request('docs:shared'),
  docExport: request('docs:export'),
  exportBoard: request('board:export'),
  costRecords: request('costs:records'),
  changelog: request('changelog:page'),
  exportCostCsv: request('costs:exportCsv'),
  generateStandup: request('standup:generate'),
  rewriteBrief: request('brief:rewrite'),
  createTodo: request('todo:create'),
  generateBrief: request('brief:generate'),
  consolidate: request('board:consolidate'),
  optimize: request('board:optimize'),
  startCardFromBoard: request('card:start'),
  fleshOutCard: request('card:flesh-out'),
  acceptDraft: request('card:accept-draft'),
  discardDraft: request('card:discard-draft'),
}
