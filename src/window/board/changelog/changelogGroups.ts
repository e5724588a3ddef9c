/** How the changelog's page sorts and names its entries. */
import { grouped, unique } from '../../../shared/basics/lists'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { Sprint } from '../../../shared/planning/sprints'

export type ChangelogGroup = {
  /** Its sprint's; empty for work outside of any. */
  readonly id: string
  /** Absent also when the sprint is gone. */
  readonly goal: string | undefined
  readonly entries: readonly ChangelogEntry[]
}

/** The entries of an agent, or of all, by their sprints. The newest comes first, of groups as of entries. */
export const changelogGroups = (
  entries: readonly ChangelogEntry[],
  sprints: readonly Sprint[],
  agentId?: string,
): readonly ChangelogGroup[] => {
  const newestFirst = entries
    .filter(entry => !agentId || entry.agentId === agentId)
    .toSorted((a, b) => a.at - b.at)
    .toReversed()
  return [...grouped(newestFirst, ({ sprintId = '' }) => sprintId)].map(([id, own]) => ({
    id,
    goal: sprints.find(sprint => sprint.id === id)?.goal,
    entries: own,
  }))
}

/** The groups as far as they hold so many entries. */
export const firstEntries = (groups: readonly ChangelogGroup[], count: number): readonly ChangelogGroup[] => {
  let left = count
  return groups.flatMap(group => {
    const entries = group.entries.slice(0, left)
    left -= entries.length
    return entries.length ? { ...group, entries } : []
  })
}

export const changelogAgents = (entries: readonly ChangelogEntry[]): readonly string[] =>
  unique(entries.map(({ agentId }) => agentId))

export const entryTitle = ({ cardTitle, title }: ChangelogEntry): string => cardTitle ?? title ?? '(no card)'
