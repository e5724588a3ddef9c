/** What calls the person to a run or a sprint. An owner knows a run as the plan that they said Go to, and a sprint as a goal. */
import type { View } from '../app/view'
import { quoted } from '../basics/words'
import type { CheckpointResult } from './autopilot'

type Notices = {
  readonly planned: string
  readonly replanned: string
  readonly waiting: (count: number) => string
  readonly checkpoint: (checkpoint: Pick<CheckpointResult, 'kind' | 'title'>) => string
  readonly capReached: string
  /** What the person has to do: "sign in". */
  readonly signedOut: (remedy: string) => string
  readonly partlySignedOut: (remedy: string) => string
  readonly sprintPlan: string
  readonly sprintBudgetUsed: string
  readonly sprintBudgetNearlyUsed: string
}

export const NOTICES: Readonly<Record<View, Notices>> = {
  developer: {
    planned: 'Autopilot plan ready',
    replanned: 'Autopilot plan updated',
    waiting: count => `Autopilot is waiting on you (${count})`,
    checkpoint: checkpoint => `Autopilot checkpoint: ${checkpointDone(checkpoint)}`,
    capReached: 'Autopilot cap reached',
    signedOut: remedy => `Autopilot paused: ${remedy} to carry on`,
    partlySignedOut: remedy => `Some agents stopped: ${remedy} to have them carry on`,
    sprintPlan: 'Sprint plan',
    sprintBudgetUsed: 'Sprint budget used',
    sprintBudgetNearlyUsed: 'Sprint budget at 80%',
  },
  simple: {
    planned: 'The plan is ready',
    replanned: 'The plan has changed',
    waiting: count => `The plan is waiting on you (${count})`,
    checkpoint: () => 'Part of the plan is done. Have a look, then keep going.',
    capReached: 'The team reached your spending limit and stopped',
    signedOut: remedy => `The team stopped: ${remedy} to carry on`,
    partlySignedOut: remedy => `Part of the team stopped: ${remedy} to have them carry on`,
    sprintPlan: 'New goal',
    sprintBudgetUsed: "A goal's budget is used",
    sprintBudgetNearlyUsed: "A goal's budget is at 80%",
  },
}

/** "Phase “Sign-in” is done". */
export const checkpointDone = ({ kind, title }: Pick<CheckpointResult, 'kind' | 'title'>): string =>
  `${kind === 'phase' ? 'Phase ' : ''}${quoted(title)} is done`
