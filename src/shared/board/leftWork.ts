import type { BoardCard } from './board'

/**
 * Whether finished work is on no computer of the team's any more, since its person has left, but in its pull request:
 * whoever decides on it goes on with it.
 */
export const isLeftOnGitHub = ({
  column,
  taskId,
  report,
  branch,
  prUrl,
}: Pick<BoardCard, 'column' | 'taskId' | 'report' | 'branch' | 'prUrl'>): boolean =>
  column === 'review' && !taskId && report !== undefined && Boolean(branch && prUrl)
