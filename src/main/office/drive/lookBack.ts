/** Once a week, and when the owner asks, the manager writes down how the team is doing. */
import { dayOfYear } from '../../../shared/basics/clock'
import { shorten } from '../../../shared/basics/cutText'
import { DAY, WEEK } from '../../../shared/basics/durations'
import { isRecent, type Timestamp } from '../../../shared/basics/timestamp'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'
import { lookBackPrompt } from '../prompts/drivePrompts'
import type { Hear } from '../turns/appTurns'
import { finishTime } from './business'

export const lookBackMethods = {
  /** Gives whether the manager was asked for one. A week in which nothing was finished gets none by itself. */
  maybeLookBack(this: Office, { asked = false } = {}): boolean {
    if (!this.drives()) return false
    // The manager gets to it once it has the time, however long that takes.
    if (this.lookingBack) {
      this.lookingBack = { asked: asked || this.lookingBack.asked }
      return false
    }
    const now = Date.now()
    const { lookBackAt = Infinity, lookBackAskedAt } = this.state.learning
    const start = asked ? now - WEEK : lookBackAt
    // The first week begins with the first tick. One that is yet to come was noted while the clock ran ahead.
    if (start > now) this.saveLearning({ lookBackAt: now })
    if (start > now || isRecent(start, WEEK) || this.autoTurnsBlocked()) return false
    // One that failed, or that a quit cut off, is tried again a day later.
    if (!asked && isRecent(lookBackAskedAt, DAY)) return false
    const finished = this.state.tasks.list.filter(task => task.status === 'done' && finishTime(task) >= start)
    if (!asked && (!finished.length || this.ownerWaiting())) return false
    this.saveLearning({ lookBackAskedAt: now })
    const week = {
      days: Math.round((now - start) / DAY),
      done: byTeam(this, finished),
      sentBack: sentBackSince(this, start),
      learned: learnedSince(this, start),
    }
    this.lookingBack = { asked }
    const hear: Hear = (body, isStopped) => {
      const isAwaited = this.lookingBack?.asked
      this.lookingBack = undefined
      // The owner wants none of this week.
      if (body || isStopped) this.saveLearning({ lookBackAt: now, lookBackAskedAt: undefined })
      if (body) return this.saveLookBack(body)
      if (isStopped) return
      const text = "The look-back couldn't be written. Ask again in a while."
      if (isAwaited) this.addMessage(this.leadId, { kind: 'note', tone: 'error', text })
    }
    this.managerTurn(lookBackPrompt(week), hear, { unasked: !asked })
    return true
  },

  saveLookBack(this: Office, body: string): void {
    const { leadId } = this
    const title = `How the team is doing, ${dayOfYear(Date.now())}`
    const { id } = this.saveNote(
      { title, body, kind: 'document', source: { kind: 'chat', agentId: leadId } },
      leadId,
    )
    this.recordOutput(leadId, 'doc_create', this.docFile(id), id)
    const text = `Wrote this week's look-back: “${title}”. It's under Ready to read.`
    this.addMessage(leadId, { kind: 'note', tone: 'info', text })
    this.driveChanged()
  },
}

const byTeam = (office: Office, jobs: readonly Task[]): ReadonlyMap<string, readonly string[]> => {
  const teams = new Map<string, readonly string[]>()
  for (const { agentId, title } of jobs) {
    const worker = office.agents.get(agentId)?.info
    const team = office.areaById(worker?.area)?.name ?? 'No team'
    teams.set(team, [...(teams.get(team) ?? []), `“${title}” (${worker?.name ?? 'someone'})`])
  }
  return teams
}

const sentBackSince = ({ board }: Office, start: Timestamp): readonly string[] =>
  board.list
    .filter(({ reviewFails, updatedAt }) => reviewFails && updatedAt >= start)
    .map(({ title, review }) => `“${title}”: ${shorten(review?.notes.trim() || 'sent back', 160)}`)

const learnedSince = ({ agents }: Office, start: Timestamp): readonly string[] =>
  [...agents.values()].flatMap(({ info: { name, lessons = [] } }) =>
    lessons.filter(({ at }) => at >= start).map(({ text }) => `${name}: ${text}`),
  )
