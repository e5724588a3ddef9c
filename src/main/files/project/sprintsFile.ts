/** The sprints as the project's folder holds them: "sprints.json" in the data folder. */
import { isText } from '../../../shared/basics/shapes'
import type { Sprint } from '../../../shared/planning/sprints'
import { ListFile } from '../listFile'

const STATUSES = ['planning', 'active', 'closed'] as const

/** The file of every project's sprints, with what keeps outside changes and one's own apart. */
export const sprintList = new ListFile<Sprint>('sprints.json', 'sprints', sprint => {
  const { id, goal, status, createdAt, cardIds, burndown } = sprint
  if (!isText(id) || !id) return undefined
  return {
    ...sprint,
    id,
    goal: isText(goal) ? goal : '',
    status: STATUSES.find(known => known === status) ?? 'planning',
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    cardIds: Array.isArray(cardIds) ? cardIds.filter(isText) : [],
    burndown: Array.isArray(burndown) ? burndown.filter(point => Boolean(point)) : [],
  }
})

export const sprintsFile = (folder: string): string => sprintList.path(folder)

/** Whether the file holds something that this app neither read nor wrote. */
export const sprintsChanged = (folder: string): boolean => sprintList.changedOutside(folder)

/**
 * Writes the sprints now and gives what was written: sprints that came or changed only on disk, by a pull for
 * one, are taken in first.
 */
export const writeSprints = (folder: string, list: readonly Sprint[]): readonly Sprint[] => {
  const merged = sprintList.changedOutside(folder) ? sprintList.merge(folder, list) : list
  sprintList.write(folder, merged)
  return merged
}
