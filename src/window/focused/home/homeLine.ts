/** How a business stands, in the one line under its name. */
import { somethingRunning, tasksUnderWay } from '../../../shared/focused/jobs/atWork'
import { line } from '../../../shared/focused/needs/items'
import { officeWaitsFor } from '../../../shared/standing/projectNeeds'
import type { OfficeState } from '../../app/state/officeState'
import { isElsewhere } from '../../board/cardPeople'
import { needsCount } from '../needs/officeNeeds'
import { isOutOfBudget, statusLook, type StatusTone } from '../people/status'

export const homeLine = (office: OfficeState, managerName: string): string => {
  const { agents, tasks } = office
  const idsOf = (tone: StatusTone): readonly string[] =>
    agents.filter(agent => !agent.builtIn && statusLook(agent, office).dot === tone).map(({ id }) => id)
  const busy = idsOf('busy').length
  const news = line(
    busy > 0 && `${busy} ${busy === 1 ? 'person' : 'people'} working`,
    office.week?.status === 'open' && `${managerName}'s plan is ready`,
  )
  if (news) return news
  // A job that waits gets on no further, though its task goes on, and neither does what is behind it.
  const begun = tasksUnderWay(tasks)
  const held = begun.flatMap(task => (task.status === 'queued' && task.waitsFor ? task.agentId : []))
  const waiting = new Set([...idsOf('needs'), ...held])
  const underWay = begun.filter(({ agentId }) => !waiting.has(agentId))
  const runs = somethingRunning({ agents, tasks: underWay }) && !isOutOfBudget(office)
  // After Go, the order of the jobs is worked out first.
  if (runs || office.autopilot.status === 'planning') return 'The team is working'
  const waitsFor = officeWaitsFor(office)
  if (waitsFor) return waitsFor
  if (isBegunElsewhere(office)) return 'Work is under way on another computer'
  return office.suggestions?.length || needsCount(office) ? 'Nothing running' : 'All quiet'
}

/** Whether a job was started on the computer of somebody else who shares the business. What it asks there isn't known here. */
const isBegunElsewhere = (office: OfficeState): boolean =>
  office.board.some(card => isElsewhere(card, office) && !(card.needsInput ?? card.waiting ?? card.blocked))
