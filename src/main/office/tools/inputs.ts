/** Inputs that several tools ask for. */
import { z } from 'zod'
import { BOARD_COLUMNS } from '../../../shared/board/board'

export const texts = z.array(z.string())

export const column = z.enum(BOARD_COLUMNS.map(({ id }) => id))

/** An optional text, described for the model. */
export const maybeText = (description: string) => z.string().optional().describe(description)
