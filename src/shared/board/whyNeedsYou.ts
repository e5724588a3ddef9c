/** Why a card needs the person. Its badge, its dialog, the board's filter and the lists of what waits all go by this. */
import type { AgentInfo } from '../agents/agents'
import type { View } from '../app/view'
import type { AutopilotRun } from '../planning/autopilot'
import { isLanding } from '../landing/outcome'
import { blockerFor, blockerText, needsYou } from '../planning/runWords'
import { asksPerson, findTask, type Tasks } from '../tasks/taskStates'
import type { BoardCard, LandError } from './board'
import { type MyReviews, needsMyReview } from './people'

type Needing = {
  readonly autopilot: AutopilotRun
  readonly agents: readonly AgentInfo[]
  readonly tasks: Tasks
  readonly myReviews?: MyReviews | undefined
  readonly worktrees: Parameters<typeof isLanding>[1]
}

/** In one sentence; nothing while it doesn't need them. */
export const whyNeedsYou = (card: BoardCard, office: Needing, view: View): string | undefined => {
  const blocker = blockerFor(office.autopilot, card.id)
  if (blocker) return blockerText(blocker, view).reason
  const asker = askerOf(card, office)
  if (asker) return `${asker.name} waits for your answer in its chat`
  const other = mergeError(card)?.reason ?? needsYou(card, office.autopilot)?.text
  const isMine = needsMyReview(card, office.myReviews) && !isLanding(card, office.worktrees)
  return other ?? (isMine ? 'Waits for your review' : undefined)
}

/** The agent that works on a card and has asked the person something in its chat. */
export const askerOf = (
  { taskId }: Pick<BoardCard, 'taskId'>,
  { tasks, agents }: Pick<Needing, 'tasks' | 'agents'>,
): AgentInfo | undefined => {
  const task = findTask(tasks, taskId)
  return asksPerson(task, agents) ? agents.find(({ id }) => id === task?.agentId) : undefined
}

/** Why finished work couldn't be merged. */
export const mergeError = ({ column, landError }: BoardCard): LandError | undefined =>
  column === 'review' ? landError : undefined
