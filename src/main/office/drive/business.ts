/** Small questions about the business: who is who, and whether anything moves or waits. */
import { nameWithRole } from '../../../shared/agents/roleOf'
import { isHire, teamLead } from '../../../shared/agents/teamOrder'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Area } from '../../../shared/focused/business'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

export const businessMethods = {
  managerName(this: Office): string {
    return this.agents.get(this.leadId)?.info.name || 'Your manager'
  },

  hiresNow(this: Office): readonly LiveAgent[] {
    return [...this.agents.values()].filter(({ config, hasLeft }) => isHire(config) && !hasLeft)
  },

  /** There are teams and nobody on them, so the manager does their jobs itself. */
  soloManager(this: Office): boolean {
    return !this.hiresNow().length && this.state.areas.length > 0 && this.agents.has(this.leadId)
  },

  areaById(this: Office, areaId: string | undefined): Area | undefined {
    return this.state.areas.find(({ id }) => id === areaId)
  },

  /** Changes one team. Whoever does so calls `driveChanged`. */
  changeArea(this: Office, areaId: string, patch: Partial<Area>): void {
    this.state.areas = this.state.areas.map(area => (area.id === areaId ? { ...area, ...patch } : area))
  },

  leadOfArea(this: Office, areaId: string | undefined): LiveAgent | undefined {
    const area = this.areaById(areaId)
    const team = [...this.agents.values()].flatMap(({ config, hasLeft }) => (hasLeft ? [] : config))
    return area && this.agents.get(teamLead(team, area)?.id ?? '')
  },

  /** Who does what a hire had agreed to do. The manager covers a team with nobody on it. */
  doerOf(this: Office, hireId: string, areaId: string | undefined): LiveAgent | undefined {
    return this.onTeam(hireId) ?? this.leadOfArea(areaId) ?? this.onTeam(this.leadId)
  },

  /** "Maya, Outreach writer (Sales team)". */
  whoLine(this: Office, { config }: LiveAgent): string {
    const area = this.areaById(config.area)
    return nameWithRole(config) + (area ? ` (${area.name} team)` : '')
  },

  /** How many rows of a hire's Getting started list wait on the owner. */
  startWaiting(this: Office, agentId: string): number {
    const list = this.agents.get(agentId)?.info.start
    return !list || list.doneAt ? 0 : list.items.filter(({ state }) => state === 'waiting').length
  },

  /** Whether the next move is the owner's. */
  ownerWaiting(this: Office): boolean {
    const waits = ({ id, status }: Task): boolean =>
      status === 'proposed' || (status === 'input' && this.cardForTask(id)?.needsInput?.manager !== 'asking')
    return (
      this.state.week?.status === 'open' ||
      this.permissions.size > 0 ||
      this.openProposals().length > 0 ||
      [...this.agents.keys()].some(id => this.startWaiting(id)) ||
      this.state.tasks.list.some(waits) ||
      this.board.list.some(
        ({ column, taskId, review }) =>
          column === 'review' && this.taskById(taskId)?.status === 'done' && review?.verdict !== 'running',
      )
    )
  },

  /** Whether nothing runs and nothing is lined up, here or on a teammate's computer. */
  allIdle(this: Office): boolean {
    return (
      !(this.isShared() && this.isTeamAtWork()) &&
      [...this.agents.values()].every(({ running, queue }) => !running && !queue.length) &&
      !this.state.tasks.list.some(({ status }) => isActiveTask(status) || status === 'waiting')
    )
  },

  /**
   * When the quiet stretch began: the last time that a job or a card moved, an agent worked, a plan was started, or the owner
   * came to the business.
   */
  idleSince(this: Office): Timestamp {
    const { week, drive, tasks } = this.state
    const now = Date.now()
    let since = 0
    const count = (at: Timestamp = 0): void => {
      // What was noted while the clock ran ahead says nothing.
      if (at <= now) since = Math.max(since, at)
    }
    for (const at of [week?.startedAt, drive.seenAt]) count(at)
    for (const { updatedAt } of tasks) count(updatedAt)
    for (const { updatedAt } of this.board) count(updatedAt)
    for (const { info } of this.agents.values()) count(info.lastActiveAt)
    return since
  },
}

/** When a finished job ended. Older records only know when they last changed. */
export const finishTime = ({ finishedAt, updatedAt }: Task): Timestamp => finishedAt ?? updatedAt
