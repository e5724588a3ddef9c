/** The sprints that the board offers: the one it opens on, and those that take a new card. */
import type { Sprint } from '../planning/sprints'

export const runningSprint = (sprints: readonly Sprint[]): Sprint | undefined =>
  sprints.find(({ status }) => status === 'active')

/** The one that runs, or else the one that was planned last. */
export const currentSprint = (sprints: readonly Sprint[]): Sprint | undefined =>
  runningSprint(sprints) ?? sprints.findLast(({ status }) => status === 'planning')

/** Those that aren't closed, the running one first. */
export const pickableSprints = (sprints: readonly Sprint[]): readonly Sprint[] => {
  const running = runningSprint(sprints)
  const others = sprints.filter(sprint => sprint !== running && sprint.status !== 'closed')
  return running ? [running, ...others] : others
}
