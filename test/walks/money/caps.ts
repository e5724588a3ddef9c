/** The dollars that a card and a day may cost: little enough to be met in a walk. */
export const TASK_CAP = 0.5
export const DAY_CAP = 3
