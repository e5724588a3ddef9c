/** How hard a model thinks before it answers. */

/** The choices offered, for a project and for an agent whose model reports no list of its own. */
export const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh', 'max'] as const

export type Effort = (typeof EFFORT_LEVELS)[number]

export const EFFORT_LABEL: Readonly<Record<Effort, string>> = {
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
}

/** The effort of an agent that has none chosen. It is always set outright, so the one in use is known. */
export const defaultEffortFor = (_model?: string): Effort => 'medium'
