/** The tools by which the manager keeps a business moving, in the Focused view. */
import { z } from 'zod'
import { EVERY } from '../../../shared/focused/rhythms'
import { MOST_CHOICES } from '../../../shared/focused/weekPlan'
import { maybeText, texts } from './inputs'
import { defineTool, type Tool } from './tool'

/**
 * Used for both rows and choices, each of which adds its own description to it. The schema doesn't
 * tie days or times to "week": a rhythm with both, or with neither, passes, so whoever reads it
 * has to cope with each combination.
 */
const rhythm = z
  .object({
    every: z.enum(EVERY),
    days: texts.optional().describe('For "week": which days, e.g. ["mon", "thu"]'),
    times: z.number().optional().describe('For "week" with no days: how many days a week'),
  })
  .optional()

/**
 * The schema enforces the types and the fixed words of size and rhythm. The length of the title,
 * the number of sentences in the brief and the single quick row are asked for in the descriptions
 * alone, so code that reads a row can't take them for granted.
 */
const row = z.object({
  hire: z.string().describe("The team lead's id, or your own id when nobody is hired yet"),
  team: maybeText('With your own id: the team (its name) the job is for'),
  title: z.string().describe('The job in a few words, under 60 characters'),
  brief: z.string().describe('What to do and what done looks like, in two to four plain sentences'),
  size: z.enum(['small', 'routine', 'hard']).optional(),
  rhythm: rhythm.describe('How often it comes back, when it should'),
  repeatAs: maybeText(`With a rhythm: the standing job's name, e.g. "Weekly post" or "Monday client status"`),
  better: maybeText(
    'One short line when a tool would make it better, e.g. "Better once your email tool is connected"',
  ),
  quick: z
    .boolean()
    .optional()
    .describe(
      "Only in the business's first plan, on exactly one row, listed first: a job that finishes in about two minutes with nothing connected",
    ),
})

/**
 * Both links to the rest of the plan are loose. The recommended label is free text, not checked
 * here against the options, and row counts from 1, so a choice with row 2 means rows[1]. A choice
 * without row names no job.
 */
const choice = z.object({
  text: z.string().describe('A short question, e.g. "How often should Content writer post?"'),
  options: z
    .array(
      z.object({
        label: z.string().describe('A few words'),
        rhythm: rhythm.describe(
          'How often the job then comes back. Where another option has one, leaving it out means just this once.',
        ),
      }),
    )
    .min(2)
    .max(4),
  recommended: z.string().describe('The label you would pick'),
  row: z.number().optional().describe('The job whose rhythm it sets; the first row is 1'),
})

/**
 * The array limits are the part of the plan that is checked before run: one to six rows, and no
 * more than MOST_CHOICES choices. Choices may be left out entirely, which is not the same as an
 * empty list.
 */
const proposeWeek = defineTool({
  name: 'propose_week',
  description:
    "Your plan for this week, shown to the owner as one card with Start: one first job per team lead (doable today with what's connected), the rhythm it could keep, and up to three one-tap choices. Replaces a plan that's still waiting.",
  alwaysLoad: true,
  input: { rows: z.array(row).min(1).max(6), choices: z.array(choice).max(MOST_CHOICES).optional() },
  // The office's answer is returned as it is, so the wording that the agent reads comes from
  // office.proposeWeek, not from here.
  run: ({ office }, plan) => office.proposeWeek(plan),
})

/**
 * At most three suggestions pass the schema, but there is no lower limit, so an empty list reaches
 * office.suggestNext as well.
 */
const suggestNext = defineTool({
  name: 'suggest_next',
  description: `Leave up to three next jobs for the owner's "What's next" list, shown on Home until started, dismissed or replaced. Each is one tap to start. Replaces the earlier suggestions. Use it at the end of a turn when nothing is planned or running.`,
  alwaysLoad: true,
  input: {
    suggestions: z
      .array(
        z.object({
          title: z.string().describe('A few words, under 60 characters'),
          brief: z.string().describe('Two or three plain sentences: what to do and what done looks like'),
          area: maybeText('The team (its name) the job belongs to'),
        }),
      )
      .max(3),
  },
  run: ({ office }, { suggestions }) => office.suggestNext(suggestions),
})

const startNext = defineTool({
  name: 'start_next',
  description:
    "Only right after a hire's job finished, when the app asks: start that team's next planned step now, without asking the owner (the same kind of work they already agreed to; nothing sent to customers, no new tool). Once.",
  alwaysLoad: true,
  input: { title: z.string(), brief: z.string().describe('What to do and what done looks like') },
  // Unlike the other tools here, this one also hands over the calling agent, so the office can
  // tell who asks. That it is for the moment after a finished job, and once, is told to the agent
  // in the description; nothing in this method checks it.
  run: ({ office, agent }, job) => office.startNext(agent, job),
})

const stopPlan = defineTool({
  name: 'stop_plan',
  description:
    'When the owner wants the plan under way stopped or paused: nothing of it starts any more until they say so on Home. Jobs at work finish.',
  alwaysLoad: true,
  input: {},
  // The result of stopPlan picks the wording. Truthy means that something was stopped, and the
  // text then also tells the agent to leave the restart to the owner; otherwise it would be likely
  // to start the work again itself.
  run: ({ office }) => ({
    text: office.stopPlan()
      ? "Stopped: nothing new of the plan starts. The owner has it go on under Needs you, so don't start it yourself."
      : 'No plan is under way that would start anything.',
  }),
})

/**
 * The four tools are not exported one by one, so a new one has to be added to this list before
 * anything outside can use it.
 */
export const driveTools: readonly Tool[] = [proposeWeek, suggestNext, startNext, stopPlan]
