/** Why nothing stages everything while files are in conflict. */
export const CONFLICTS_FIRST = 'Resolve the conflicts first. Then stage each of those files.'
