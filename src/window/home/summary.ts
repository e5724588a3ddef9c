/** How a project stands, in the few figures that the home shows. */
import type { AgentInfo } from '../../shared/agents/agents'
import type { Project } from '../../shared/app/projects'
import { oncePer } from '../../shared/basics/oncePer'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { OlderTask } from '../../shared/channels/officeEvents'
import type { Standings } from '../../shared/standing/cardNeeds'
import { needsYouCount, officeWaitsFor } from '../../shared/standing/projectNeeds'
import { asItStands } from '../../shared/standing/taskWords'
import type { Task, TaskStatus } from '../../shared/tasks/tasks'
import { findTask } from '../../shared/tasks/taskStates'
import type { AppState, OfficeState } from '../app/state/officeState'
import { standingsOf } from '../app/state/standings'
import { tasksById } from '../app/state/taskList'

export type ProjectSummary = {
  /** Without those that every project has. */
  readonly agents: readonly AgentInfo[]
  /** How many of all agents work now. */
  readonly working: number
  readonly needsYou: number
  /** What its work waits for that ends by itself. */
  readonly waitsFor?: string | undefined
  /** Tasks. */
  readonly running: number
  readonly done: number
  /** In dollars, with what was spent by agents who have left and on planning. */
  readonly cost: number
  readonly lastActive?: Timestamp
}

/** Nothing of it is worked out again until the project's own office changes. */
export const summarize = (office: OfficeState | undefined): ProjectSummary =>
  office ? summaryOf(office) : NOTHING

const NOTHING: ProjectSummary = { agents: [], working: 0, needsYou: 0, running: 0, done: 0, cost: 0 }

const summaryOf = oncePer((office: OfficeState): ProjectSummary => {
  const { agents, tasks, olderTasks } = office
  const lastActive = Math.max(...agents.map(agent => agent.lastActiveAt ?? 0))
  return {
    agents: agents.filter(({ builtIn }) => !builtIn),
    working: agents.filter(({ status }) => status === 'working').length,
    needsYou: needsYouCount(office, tasksById(tasks)),
    waitsFor: officeWaitsFor(office),
    running: countOf(tasks, 'running'),
    done:
      countOf(tasks, 'done') -
      waitingForYes(standingsOf(office)).size +
      (olderTasks ? olderDone(olderTasks) : 0),
    cost: office.spendInAll,
    ...(lastActive > 0 && { lastActive }),
  }
})

/** Most events of an office leave its tasks as they are. */
const tasksByStatus = oncePer((tasks: readonly Task[]): ReadonlyMap<TaskStatus, number> => {
  const counts = new Map<TaskStatus, number>()
  for (const { status } of tasks) counts.set(status, (counts.get(status) ?? 0) + 1)
  return counts
})

const countOf = (tasks: readonly Task[], status: TaskStatus): number => tasksByStatus(tasks).get(status) ?? 0

/** Finished work that the person is to approve isn't done. Most events change nothing about that. */
const waitingForYes = oncePer((standings: Standings): ReadonlySet<string | undefined> => {
  const waiting = standings.board.filter(card => {
    const task = findTask(standings.tasks, card.taskId)
    return task?.status === 'done' && asItStands(task, card, standings).status !== 'done'
  })
  return new Set(waiting.map(({ taskId }) => taskId))
})

const olderDoneIn = oncePer((tasks: Readonly<Record<string, OlderTask>>) => ({
  count: Object.values(tasks).filter(([, status]) => status === 'done').length,
}))

const olderDone = (tasks: Readonly<Record<string, OlderTask>>): number => olderDoneIn(tasks).count

/** When something last happened in each project, by its id. */
type LastActive = Readonly<Partial<Record<string, Timestamp>>>

/** What was known of each project already stays as it was. */
export const withNewlyKnown = (known: LastActive, offices: AppState['offices']): LastActive => {
  const added = Object.entries(offices).filter(([id]) => known[id] === undefined)
  if (!added.length) return known
  return { ...known, ...Object.fromEntries(added.map(([id, at]) => [id, summarize(at).lastActive ?? 0])) }
}

/** The pinned projects as they are listed, then the others, those first where something happened last. */
export const inHomeOrder = (projects: readonly Project[], lastActive: LastActive): readonly Project[] => {
  const at = ({ id }: Project): Timestamp => lastActive[id] ?? 0
  return [
    ...projects.filter(({ pinned }) => pinned),
    ...projects.filter(({ pinned }) => !pinned).toSorted((a, b) => at(b) - at(a)),
  ]
}
