/** Inputs that several tools ask for. */
import { z } from 'zod'
import { BOARD_COLUMNS } from '../../../shared/board/board'

export const texts = z.array(z.string())

export const column = z.enum(BOARD_COLUMNS.map(({ id }) => id))

/** An optional text, described for the model. */
export const maybeText = (description: string) => z.string().optional().describe(description)

/** How a tool asks for someone to hire. In the Focused view hires are people. */
export const newAgentFields = (isFocused: boolean) => ({
  name: z
    .string()
    .describe(
      isFocused
        ? "A human first name, e.g. Maya. Short, varied, easy to tell apart; never the owner's or the manager's name, never one already on the team."
        : 'Short name, e.g. Researcher',
    ),
  role: z
    .string()
    .describe(
      isFocused ? 'Their job title, two to four words, e.g. Content writer' : 'One line on what they own',
    ),
  instructions: z
    .string()
    .describe('Their instructions: who they are, what they own, how to work, what good output looks like'),
})

export type NewAgentFields = ReturnType<typeof newAgentFields>
