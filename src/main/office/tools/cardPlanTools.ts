/** The tools of the session that plans one card in the background. */
import { z } from 'zod'
import { DIFFICULTIES } from '../../../shared/accounts/ladder'
import { cutText } from '../../../shared/basics/cutText'
import { JOB_KINDS, JOB_SIZES, SCOPES } from '../../../shared/board/jobs'
import { CARD_PLAN_OUTCOMES, takesFollowUp } from '../../../shared/planning/cardPlans'
import { listing, refusal } from '../../tools/toolReply'
import type { CardPlanning } from '../planning/cardPlanSession'
import { maybeText, texts } from './inputs'
import { defineTool, type Tool } from './tool'

/**
 * Limits only the description. The card's doneWhen and files are passed on at full length.
 */
const LONGEST_BRIEF = 4000

/**
 * Builds the two tools around one planning session: read looks up cards and submit takes the
 * answer. ANSWER is declared further down, which works because it is read only when this function
 * is called; a call while the module is still loading would throw.
 */
export const cardPlanTools = ({ read, submit }: CardPlanning): readonly Tool[] => [
  defineTool({
    name: 'read_card',
    description: 'One card on the board in full: its brief, files and where it is.',
    input: { cardId: z.string() },
    readOnly: true,
    alwaysLoad: true,
    run: ({ office }, { cardId }) => {
      // The lookup goes through the session's own read, and the office only supplies the tasks
      // below. An id that finds nothing is answered with a refusal, so the model can try another.
      const card = read(cardId)
      if (!card) return refusal(`No card ${cardId}.`)
      const { id, title, column, description, doneWhen, files } = card
      // Worked out from the tasks as they are at this moment, so reading the same card twice can
      // give a different answer if its task has moved on in between.
      const running = takesFollowUp(card, office.state.tasks)
      return listing({
        id,
        title,
        column,
        brief: cutText(description, LONGEST_BRIEF),
        doneWhen,
        files,
        running,
      })
    },
  }),
  defineTool({
    name: 'plan_card',
    description: 'Answer the [Plan card] request, once: the outcome, and what it needs.',
    input: ANSWER,
    alwaysLoad: true,
    run: (_, answer) => {
      // submit returns the text of a problem, or nothing when it accepts the answer. The problem
      // goes back as a refusal, which gives the model the chance to correct its answer and call
      // again.
      const problem = submit(answer)
      return problem ? refusal(problem) : { text: "Planned. You're done." }
    },
  }),
]

/**
 * One flat schema for all outcomes. Which fields belong to which outcome is said only in their
 * descriptions, so the schema accepts a merge without merged, and judging such a combination is
 * left to submit. Within merged, the problem, solution and doneWhen are required and only files
 * may be left out.
 */
const ANSWER = {
  outcome: z.enum(CARD_PLAN_OUTCOMES),
  cardId: maybeText('The existing card, for duplicate, merge, follow-up and done'),
  reason: maybeText('Why, in one line'),
  agent: maybeText("For new: the teammate's id"),
  title: maybeText("For new: a sharper title, under 60 characters, if the card's is vague"),
  problem: maybeText("For new: what's wrong or missing"),
  solution: maybeText('For new: what to build or change'),
  doneWhen: maybeText('For new: what has to be true for it to count as done'),
  files: texts.optional().describe('For new: the specific files it will change'),
  scope: z.enum(SCOPES).optional().describe('For new: where the change lands'),
  difficulty: z.enum(DIFFICULTIES).optional().describe('For new: picks the model it starts on'),
  size: z
    .enum(JOB_SIZES)
    .optional()
    .describe(
      'For new: small for a lookup or a one-paragraph answer; hard for judgment, money or anything sent to a customer; else routine',
    ),
  kind: z.enum(JOB_KINDS).optional().describe('For new: work, research, plan or review'),
  suggest: z
    .enum(['run', 'todo', 'backlog'])
    .optional()
    .describe('For new: "todo", unless the card says it is urgent ("run") or for later ("backlog")'),
  merged: z
    .object({ problem: z.string(), solution: z.string(), doneWhen: z.string(), files: texts.optional() })
    .optional()
    .describe("For merge: the existing card's brief with this card's points folded in"),
  note: maybeText("For follow-up: what the running card's agent should do"),
}
