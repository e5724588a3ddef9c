/** A project's stand-up in a few plain lines, made from its board. No model writes them. */
import { dollars } from '../../../shared/basics/dollars'
import { localDay } from '../../../shared/basics/localDay'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { andList, quoted } from '../../../shared/basics/words'
import type { StandupProject } from '../../../shared/channels/board'

/** Empty when the project has no news, whatever its sprint and its spending. */
export const standupLines = (project: StandupProject): string => {
  if (!hasNews(project)) return ''
  const { done, doing, blocked, sprint, spendToday } = project
  const titles = done.map(quoted)
  const worked = doing.map(({ title, who, now }) => {
    const what = now ? `, ${now.toLowerCase()}` : ''
    return `${quoted(title)} (${who}${what})`
  })
  const stuck = blocked.map(({ title, why }) => `${quoted(title)} (${why})`)
  return [
    titles.length && `Done: ${andList(titles)}.`,
    worked.length && `In progress: ${andList(worked)}.`,
    stuck.length && `Blocked: ${andList(stuck)}.`,
    sprint && sprintLine(sprint),
    spendToday >= 0.01 && `Spent ${dollars(spendToday)} today.`,
  ]
    .filter(Boolean)
    .join('\n')
}

const sprintLine = ({ goal, left, total, spent, budget }: NonNullable<StandupProject['sprint']>): string => {
  const of = budget === undefined ? '' : ` of ${dollars(budget)}`
  return `Sprint ${quoted(goal)}: ${left} of ${total} cards left, ${dollars(spent)}${of} spent.`
}

/** The lines of all projects that have any, by project. */
export const summarize = (projects: readonly StandupProject[]): Readonly<Record<string, string>> =>
  Object.fromEntries(
    projects.map(project => [project.projectId, standupLines(project)]).filter(([, lines]) => lines),
  )

type AutoStandup = {
  readonly enabled: boolean
  /** When the last stand-up was written. */
  readonly lastAt: Timestamp | undefined
  readonly now: Timestamp
  readonly projects: readonly StandupProject[]
}

/** Whether the daily stand-up is due: there is news, and none was written today. */
export const shouldAutoStandup = ({ enabled, lastAt, now, projects }: AutoStandup): boolean =>
  enabled && (lastAt === undefined || localDay(lastAt) !== localDay(now)) && projects.some(hasNews)

const hasNews = ({ done, doing, blocked }: StandupProject): boolean =>
  done.length + doing.length + blocked.length > 0
