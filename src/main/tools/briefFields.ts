import { z } from 'zod'
import { DIFFICULTIES } from '../../shared/accounts/ladder'
import { JOB_KINDS, JOB_SIZES, SCOPES } from '../../shared/board/jobs'

/** The brief that every tool asks for by which agents create work. The descriptions are for the model. */
export const BRIEF_FIELDS = {
  problem: z.string().describe("What's wrong or missing, as a spec: no narration of the conversation"),
  solution: z.string().describe('What to build or change'),
  doneWhen: z.string().describe('What has to be true for it to count as done'),
  files: z
    .array(z.string())
    .describe(
      "The specific files it will change (src/cart/total.ts, src/cart/total.test.ts). A folder only for files it adds there. Cards whose files don't overlap run at the same time; a card with no files runs alone.",
    ),
  scope: z.enum(SCOPES).describe('Where the change lands'),
  difficulty: z
    .enum(DIFFICULTIES)
    .optional()
    .describe(
      'light: a small copy, style or one-spot fix. standard: ordinary work. hard: a large or core change. Picks the model it starts on.',
    ),
  size: z
    .enum(JOB_SIZES)
    .optional()
    .describe(
      'small: a lookup or a one-paragraph answer. hard: needs judgment, touches money, goes to a customer, or failed once. routine: everything else (the default). Picks the plan and model it runs on.',
    ),
  kind: z
    .enum(JOB_KINDS)
    .optional()
    .describe(
      'work (the default), research (finding things out), plan (deciding how), or review (checking finished work)',
    ),
  sensitive: z
    .boolean()
    .optional()
    .describe(
      'True when it touches customers or money (anything sent to a customer, a price, a payment): after the reviewer passes it, the owner approves it before it counts as done',
    ),
  stakes: z
    .enum(['low', 'normal', 'high'])
    .optional()
    .describe(
      "How much it matters. low: internal and easy to redo (nobody checks it). normal: the default (checked when the hire isn't sure, while they settle in, or now and then). high: goes to a customer, money, public, hard to undo, or many later jobs depend on it (always checked).",
    ),
  context: z.string().optional().describe('Anything else the agent needs: links, constraints'),
}
