/** How many things in a project wait for the person, each counted once, and what it waits for that ends by itself. */
import type { Snapshot } from '../channels/officeEvents'
import type { BoardCard } from '../board/board'
import { cardsById } from '../board/cardIndex'
import type { AutopilotRun, PlanEntry } from '../planning/autopilot'
import { endsByItself, parkText, runBlockers } from '../planning/runWords'
import type { Tasks } from '../tasks/taskStates'
import { waitsToPush } from '../landing/outcome'
import { type Limits, needOfCard, type Standings, waitsByItself } from './cardNeeds'

type Office = Omit<Standings, 'tasks'> & Pick<Snapshot, 'board' | 'tasks' | 'permissions'>

/** `tasks` are the office's own, for a caller that has them by id. */
export const needsYouCount = (office: Office, tasks: Tasks = office.tasks): number => {
  const { board, permissions, autopilot } = office
  const standings = { ...office, tasks }
  const cards = board.filter(card => {
    const need = needOfCard(card, standings)
    // What an agent asks in its chat counts as that question.
    return need !== undefined && need.kind !== 'chat'
  })
  const others = runBlockers(autopilot).filter(blocker => !blocker.cardId && !endsByItself(blocker))
  const drafts = office.tasks.filter(({ status }) => status === 'proposed')
  const questions = Number(isUpToYou(autopilot, board)) + Number(waitsToPush(board, office.worktrees ?? {}))
  return permissions.length + drafts.length + cards.length + others.length + questions
}

/** Whether an Autopilot run waits for the person's word: on its plan, or on the phase that it has done. */
export const isUpToYou = (run: AutopilotRun, board: readonly BoardCard[]): boolean =>
  run.status === 'checkpoint' || planForYou(run, board).length > 0

/** The cards of a planned run that start once the person says so. */
export const planForYou = (
  { status, runWhenPlanned, plan }: AutopilotRun,
  board: readonly BoardCard[],
): readonly { readonly card: BoardCard; readonly entry: PlanEntry }[] => {
  if (status !== 'awaiting' || runWhenPlanned) return []
  return plan.flatMap(entry => {
    const card = cardsById(board).get(entry.cardId)
    const isOpen = card !== undefined && card.column !== 'done'
    return isOpen && !entry.excluded && !entry.unchecked && !entry.mergedInto ? { card, entry } : []
  })
}

/** Such as a plan's limit. Nobody has to do anything about it. */
export const officeWaitsFor = (office: Limits & Pick<Office, 'board' | 'tasks'>): string | undefined => {
  const { board, tasks } = office
  const queued = tasks.find(({ status, waitsFor }) => status === 'queued' && waitsFor)
  if (queued) return queued.waitsFor
  const limited = board.find(({ needsInput }) => needsInput && waitsByItself(needsInput, office) === 'limit')
  return limited?.needsInput && parkText(limited.needsInput)
}
