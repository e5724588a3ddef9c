/** The tools by which a run's planner answers. */
import { z } from 'zod'
import { DIFFICULTIES } from '../../../shared/accounts/ladder'
import { AUTOPILOT_NEEDS } from '../../../shared/planning/autopilot'
import type { Planning } from '../planning/autopilot/planning'
import { maybeText, texts } from './inputs'
import { defineTool, type Tool } from './tool'

/** A planner's session answers only for its own planning. A lead that plans in a turn answers for the one under way. */
export const plannerTools = (own?: Planning): readonly Tool[] => [
  defineTool({
    name: 'autopilot_plan',
    description:
      'Answer an [Autopilot] request with the plan as ordered phases. Each has an aim, a budget and its cards in run order; each card is tagged, and has its agent, its estimate and the cards it comes after. A phase ends when its cards are done. The user edits the draft and starts it. For an update, return only the new cards, with a phaseId to add them to an existing phase.',
    input: {
      phases: z.array(phase).min(1).describe('In run order'),
      duplicates: z
        .array(duplicate)
        .optional()
        .describe(
          'Cards of this plan that are the same work. The user decides whether they merge; keep both in the phases.',
        ),
    },
    alwaysLoad: true,
    run: ({ office }, answer) => office.takePlan(own ?? office.planner, answer),
  }),
  defineTool({
    name: 'autopilot_recheck',
    description:
      "After an Autopilot card's approach changed, say whether the cards after it still fit. With no changes they run as planned. Changes go to the user for a quick approval first.",
    input: {
      cardId: z.string().describe('The card whose approach changed'),
      changes: z.array(change).optional().describe('Only for cards whose plan no longer fits'),
    },
    alwaysLoad: true,
    run: ({ office }, answer) => office.takeRecheck(own, answer),
  }),
]

const usd = z.number().min(0)

const card = z.object({
  cardId: z.string(),
  tag: z.enum(['auto', 'needs-you']),
  need: z.enum(AUTOPILOT_NEEDS).optional().describe('For needs-you: what it needs from the user'),
  reason: maybeText('For needs-you: why, in one line. For auto: anything your check found.'),
  agent: maybeText('The teammate who works it, by id'),
  estimateUsd: usd.describe('What it should cost, in dollars'),
  difficulty: z
    .enum(DIFFICULTIES)
    .optional()
    .describe(
      'light: a small copy, style or one-spot fix. standard: ordinary work. hard: a large or core change. Picks the model it starts on.',
    ),
  after: texts.optional().describe('The ids of the cards that must be done first'),
  files: texts
    .optional()
    .describe('The specific files it will change, when the card lists none or only folders'),
})

const phase = z.object({
  phaseId: maybeText('Only in an update: the existing phase to add these cards to'),
  goal: z.string().describe('What the phase gets done, in one line'),
  budgetUsd: usd.describe('What the phase should cost, in dollars'),
  cards: z.array(card).min(1).describe('In run order'),
})

const duplicate = z.object({
  keep: z.string().describe('The id of the card to keep'),
  drop: z.string().describe('The id of the card that is the same work'),
  reason: z.string().describe('Why, in one line'),
})

const change = z.object({
  cardId: z.string(),
  brief: maybeText('Its whole new brief'),
  doneWhen: maybeText('Its new Done when'),
  why: z.string().describe('What no longer fits, in one line'),
})

export const autopilotTools = plannerTools()
