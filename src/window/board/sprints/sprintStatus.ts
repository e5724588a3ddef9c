/*
 * Maps a sprint's status to its words and its tone. Each table is a Record over the whole status
 * union, so a new status won't compile until every table covers it.
 */
import type { Sprint } from '../../../shared/planning/sprints'
import type { Tone } from '../../ui/signs/Chip'

type ByStatus<Value> = Readonly<Record<Sprint['status'], Value>>

export const SPRINT_STATUS: ByStatus<string> = { planning: 'Planning', active: 'Active', closed: 'Closed' }

/** The same in the Focused view. */
export const SIMPLE_STATUS: ByStatus<string> = {
  planning: 'Waiting for your go',
  active: 'Under way',
  closed: 'Finished',
}

export const SPRINT_TONE: ByStatus<Tone | undefined> = {
  planning: 'warn',
  active: 'accent',
  closed: undefined,
}
