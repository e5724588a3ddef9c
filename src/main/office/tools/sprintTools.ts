/** The tools by which the project's lead plans sprints and looks back on them. None of them starts work. */
import { z } from 'zod'
import type { PlannedCard } from '../../../shared/agents/proposals'
import { dollars } from '../../../shared/basics/dollars'
import { plural } from '../../../shared/basics/words'
import { findLoop } from '../../../shared/planning/waitLoops'
import { BRIEF_FIELDS } from '../../tools/briefFields'
import { refusal, type ToolReply } from '../../tools/toolReply'
import { namesOf } from '../agents/proposals'
import { maybeText, type NewAgentFields, texts } from './inputs'
import { defineTool, type Tool } from './tool'

/**
 * Turns a lead's sprint plan, retro or starting team into something the user decides on in the
 * app. Each `run` hands its input to one office method and words the answer from what comes back.
 * Both tools that plan cards pass them through `refuseLoop` first, because `after` points at cards
 * by their place in the same list, and a loop ends the call before the office is asked to create
 * anything. Only the kickoff depends on `newAgent`, so it is built on each call while the other
 * two are shared.
 */
export const sprintTools = (newAgent: NewAgentFields): readonly Tool[] => [
  planSprint,
  proposeRetro,
  proposeKickoff(newAgent),
]

/**
 * Serves money, minutes and days alike: zero and fractions pass, negative numbers don't, and it
 * may be left out.
 */
const amount = z.number().nonnegative().optional()
/**
 * The shape asks only for whole numbers, not that a card exists at each index; `refuseLoop` passes
 * over an index that has none.
 */
const positions = z.array(z.number().int()).optional()

const planSprint = defineTool({
  name: 'plan_sprint',
  description:
    'Plan a sprint: a goal and the cards to reach it, each with a brief, a done-when, an assignee and estimates. The cards go in To do for the user to review; nothing starts until they press Start sprint.',
  input: {
    goal: z.string().describe('One line: what the sprint gets done'),
    cards: z
      .array(
        z.object({
          title: z.string().describe('Short, under 60 characters'),
          ...BRIEF_FIELDS,
          brief: maybeText('Anything else the agent needs: links, constraints'),
          assignee: z.string().describe("A teammate's id, or a person's name from list_team"),
          reviewer: maybeText(
            'Who checks it in Review: a person\'s name from list_team, picked by role, or "agent" for the Reviewer agent. Leave it out for the project default.',
          ),
          estimateUsd: amount,
          estimateMinutes: amount,
          after: positions.describe('0-based indexes of cards in this list that have to be done first'),
        }),
      )
      .min(1)
      .max(30),
    budgetUsd: amount.describe('Spending cap for the whole sprint'),
    days: amount.describe('How long it runs once started; default 7'),
  },
  alwaysLoad: true,
  run: ({ office, agent }, plan) => {
    // A `sensitive` of false becomes undefined, so the field is set only on cards where it is
    // true.
    const cards = plan.cards.map(card => ({ ...card, sensitive: card.sensitive || undefined }))
    const loop = refuseLoop(cards)
    if (loop) return loop
    // `cards` has to come after the spread of `plan`, or the cards as given would replace the
    // adjusted ones. A name that the office doesn't know doesn't stop the plan: it comes back in
    // `unknown` and the lead is told.
    const { sprint, unknown, usd, mins } = office.createSprintPlan(agent.info.id, { ...plan, cards })
    const unset = unknown.length
      ? ` Left unset (no teammate or person by that name): ${unknown.join(', ')}.`
      : ''
    // `mins` is turned into hours with one decimal, so 90 minutes read as “~1.5 hours”.
    return {
      text: `Planned sprint ${sprint.id}: ${cards.length} cards, ~${dollars(usd)}, ~${(mins / 60).toFixed(1)} hours. It's on the board in To do; the user reviews it and presses Start sprint. Don't start the work yourself.${unset}`,
    }
  },
})

const proposeRetro = defineTool({
  name: 'propose_retro',
  description:
    "Record the retro for the sprint that was just closed, with any changes to agents' instructions. The user accepts or declines each edit.",
  input: {
    summary: z.string(),
    wentWell: texts,
    wentBadly: texts,
    agentEdits: z
      .array(
        z.object({
          agentId: z.string(),
          rationale: z.string().describe('Why, in a sentence or two, tied to what happened this sprint'),
          newInstructions: z
            .string()
            .describe('Their full new instructions, ending with a ## Lessons section'),
        }),
      )
      .describe('Only for agents whose instructions should change'),
  },
  alwaysLoad: true,
  run: ({ office, agent }, retro) => {
    const saved = office.proposeRetro(agent.info.id, retro)
    if (!saved) return refusal('No closed sprint to run a retro on. The user closes one from the board.')
    // An edit that was skipped doesn't fail the retro: the answer gives the number kept and names
    // the skipped ones beside it.
    const skipped = saved.skipped.length ? ` Skipped (no such specialist): ${saved.skipped.join(', ')}.` : ''
    return {
      text: `Saved the retro for "${saved.goal}" with ${plural(saved.kept, 'proposed edit')}. The user reviews them in the app.${skipped}`,
    }
  },
})

const proposeKickoff = (newAgent: NewAgentFields): Tool =>
  defineTool({
    name: 'propose_kickoff',
    description:
      "Answer a project kickoff with one card: what you learned, a small starting team, and a first sprint toward the user's goal, with its cards assigned to those specialists by name. The user picks the specialists and accepts; only then are the agents and the sprint made.",
    input: {
      summary: z.string().describe('What you learned about the project, in two or three sentences'),
      members: z
        .array(
          z.object({
            ...newAgent,
            why: z.string().describe('One line on what this specialist does toward the goal'),
          }),
        )
        .min(1)
        .max(4)
        .describe('The smallest team that can reach the goal'),
      goal: z.string().describe("The first sprint's goal, in one line"),
      cards: z
        .array(
          z.object({
            title: z.string(),
            problem: BRIEF_FIELDS.problem,
            solution: BRIEF_FIELDS.solution,
            doneWhen: BRIEF_FIELDS.doneWhen,
            files: BRIEF_FIELDS.files,
            brief: maybeText('Anything else the agent needs: links, constraints'),
            assignee: z.string().describe('The name of one of the members above'),
            estimateUsd: amount,
            estimateMinutes: amount,
            after: positions.describe('0-based indexes of cards that have to be done first'),
          }),
        )
        .min(1)
        .max(8),
      budgetUsd: amount,
      days: amount,
    },
    alwaysLoad: true,
    // What remains in `plan` is the goal, the cards, the budget and the days. It travels inside
    // the proposal, so no sprint is created here.
    run: ({ office, agent }, { summary, members, ...plan }) => {
      const [first] = members
      // The shape already demands one member; this check also rules out undefined for the
      // proposal's `agent`.
      if (!first) return refusal('Name at least one specialist.')
      const loop = refuseLoop(plan.cards)
      if (loop) return loop
      const fromId = agent.info.id
      // The first member stands in the proposal twice, as `agent` and at the head of `members`.
      const { id } = office.createProposal({
        kind: 'roster',
        fromId,
        agent: first,
        members,
        reasoning: summary,
        plan,
      })
      return {
        text: `Proposed a team of ${namesOf(members)} and a first sprint of ${plan.cards.length} cards (proposal ${id}). The user reviews it; don't start the work.`,
      }
    },
  })

/** Cards that wait on each other would never start. One that names itself only loses that link. */
const refuseLoop = (cards: readonly PlannedCard[]): ToolReply | undefined => {
  // Links run from a card to those it waits for. With `after` of [1], [0] and [2] on three cards,
  // the first two form a loop, while the third names itself and that link is dropped. An index of
  // 7 among three cards finds nothing and adds no link.
  const loop = findLoop(cards, card =>
    (card.after ?? []).flatMap(index => cards[index] ?? []).filter(other => other !== card),
  )
  if (!loop) return undefined
  // The first card is repeated at the end to close the circle: a loop of A and B reads “A” after
  // “B” after “A”.
  const titles = [...loop, ...loop.slice(0, 1)].map(({ title }) => `“${title}”`).join(' after ')
  return refusal(
    `Nothing was planned: these cards wait on each other in a loop: ${titles}. Take one of those out of \`after\` and call again.`,
  )
}
