/** The session that plans one card. It reads the board and the code, and changes neither. */
import { setTimeout as pause } from 'node:timers/promises'
import type { BoardCard } from '../../../shared/board/board'
import { isLikelyDuplicate } from '../../../shared/board/similarity'
import type { CardPlanAnswer, Teammate } from '../../../shared/planning/cardPlans'
import type { Office } from '../office'

/** One planning of a card, as its planner sees it. */
export type CardPlanning = {
  readonly prompt: string
  readonly card: BoardCard
  readonly candidates: readonly BoardCard[]
  readonly team: readonly Teammate[]
  readonly skipCheck: boolean
  /** A card as it is now, which the planner knows from then on. */
  readonly read: (cardId: string) => BoardCard | undefined
  /** Takes an answer, or gives why it can't be used. */
  readonly submit: (answer: CardPlanAnswer) => string | undefined
  readonly isAnswered: () => boolean
}

/** Gives why it failed, if it did. */
type CardPlanner = (office: Office, planning: CardPlanning) => Promise<string | undefined>

const MOST_TURNS = 12
const MOST_USD = 1

const ROLE =
  "You plan one card on this project's board: check it against the cards already there, then pick who works it and sharpen its brief. You read code but change nothing. You answer only by calling plan_card, once."

export const cardPlanSession: CardPlanner = async (office, planning) => {
  const { cardPlanTools } = await import('../tools/cardPlanTools')
  return office.runPlannerSession({
    name: 'card plan',
    role: [ROLE, office.codemapBlock()].filter(Boolean).join('\n\n'),
    prompt: planning.prompt,
    server: 'cardplan',
    tools: cardPlanTools(planning),
    isAnswered: planning.isAnswered,
    readsCode: true,
    maxTurns: MOST_TURNS,
    maxBudgetUsd: Math.min(MOST_USD, office.settings.budget.perTaskUsd || MOST_USD),
    signal: office.cardPlansEnd.signal,
  })
}

/** Plans by likeness alone, so that the whole app can run without a model. */
export const plannerWithoutModel: CardPlanner = async (_, { card, candidates, team, skipCheck, submit }) => {
  await pause(600)
  const twin = candidates.find(other => other.column !== 'done' && isLikelyDuplicate(card, other))
  if (twin && !skipCheck)
    return submit({ outcome: 'duplicate', cardId: twin.id, reason: 'It says the same.' })
  const text = card.description.trim() || card.title
  const { problem = text, solution = text, doneWhen = text } = card
  return submit({ outcome: 'new', agent: team[0]?.id, problem, solution, doneWhen })
}
