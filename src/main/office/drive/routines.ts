/** Jobs that the owner agreed to beforehand, and the standing jobs that bring them back. */
import { shorten } from '../../../shared/basics/cutText'
import { localDay } from '../../../shared/basics/localDay'
import { newId } from '../../../shared/basics/newId'
import { sameValue } from '../../../shared/basics/sameValue'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { andList, quoted, sameName } from '../../../shared/basics/words'
import type { Area, Routine } from '../../../shared/focused/business'
import { isFinishedColumn } from '../../../shared/board/board'
import { unsavedSentence } from '../../../shared/focused/needs/decisions'
import { nextSlot, rhythmLine } from '../../../shared/focused/rhythms'
import { LONGEST_JOB_TITLE } from '../../../shared/focused/weekPlan'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'
import { OPEN } from '../state/projectState'

type AgreedJob = Pick<Task, 'agentId' | 'title' | 'brief' | 'size' | 'stakes' | 'routineId'> &
  Required<Pick<Task, 'startedBy'>>

/** A team's. */
export const MOST_ROUTINES = 4
const MOST_RUNS = 5
/** The key of the notice that standing jobs wait for the disk. */
const UNSAVED = 'unsaved-starts'

export const routinesMethods = {
  /** Starts a job without asking the owner again. From here on it is a job like any other. */
  startJob(this: Office, { startedBy, routineId, title, ...work }: AgreedJob): Task {
    const job = this.createTask(
      {
        ...work,
        title: shorten(title.trim(), LONGEST_JOB_TITLE),
        fromId: this.leadId,
        kind: 'work',
        suggest: 'run',
      },
      { quiet: true },
    )
    this.updateTask(job, { startedBy, routineId })
    this.decideTask({ taskId: job.id, approve: true, joinSprint: true })
    return this.taskById(job.id) ?? job
  },

  /** Gives a team a standing job, in the place of one with its title, and gives its id. A full list loses its oldest. */
  addRoutine(
    this: Office,
    areaId: string | undefined,
    routine: Omit<Routine, 'id' | 'nextAt'>,
  ): string | undefined {
    const area = this.areaById(areaId)
    if (!area) return undefined
    const before = this.state.areas
    const others = (area.routines ?? []).filter(({ title }) => !sameName(title, routine.title))
    const added = { ...routine, id: newId(), nextAt: nextStart(routine, Date.now()) }
    this.changeArea(area.id, { routines: [...others, added].slice(-MOST_ROUTINES) })
    this.tellEndedRoutines(before)
    return added.id
  },

  /** Tells the owner and the manager which standing jobs a change of the teams has ended. */
  tellEndedRoutines(this: Office, before: readonly Area[]): void {
    const left = new Set(this.state.areas.flatMap(({ routines = [] }) => routines.map(({ id }) => id)))
    for (const { id: areaId, name, routines = [] } of before) {
      const area = this.areaById(areaId)
      const isReplaced = ({ title }: Routine): boolean =>
        area?.routines?.some(other => sameName(other.title, title)) === true
      const ended = routines.flatMap(each =>
        left.has(each.id) || isReplaced(each) ? [] : quoted(each.title),
      )
      if (!ended.length) continue
      const why = area
        ? `the ${name} team keeps only its latest ${MOST_ROUTINES} standing jobs`
        : `there is no ${name} team any more`
      const text = `${andList(ended)} won't come back by ${ended.length > 1 ? 'themselves' : 'itself'} any more: ${why}.`
      this.addMessage(this.leadId, { kind: 'note', tone: 'info', text, keep: true })
      this.note(this.leadId, `[Plan] ${text}`)
    }
  },

  /** Standing jobs belong to the Focused view. Whoever leaves it was promised them for their days, and hears that they wait. */
  tellRestingRoutines(this: Office): void {
    const titles = this.state.areas.flatMap(({ routines = [] }) =>
      routines.flatMap(({ title, paused }) => (paused ? [] : quoted(title))),
    )
    if (!titles.length) return
    const [start, go] = titles.length > 1 ? ["don't start", 'They go'] : ["doesn't start", 'It goes']
    const text = `${andList(titles)} ${start} while you're in the Advanced view. ${go} on once you switch back to the Focused view.`
    const last = this.chatOf(this.leadId).list.at(-1)
    if (last?.kind === 'note' && last.text === text) return
    this.addMessage(this.leadId, { kind: 'note', tone: 'info', text, keep: true })
  },

  changeRoutine(this: Office, areaId: string, routineId: string, patch: Partial<Routine>): void {
    const routines = this.areaById(areaId)?.routines?.map(each =>
      each.id === routineId ? { ...each, ...patch } : each,
    )
    this.changeArea(areaId, { routines })
  },

  /** Starts the standing jobs that came due: each once, however many of its slots passed meanwhile. */
  checkRoutines(this: Office): void {
    if (!this.drives()) return
    this.followClockInRoutines()
    const now = Date.now()
    const due = this.state.areas.flatMap(({ id: areaId, routines = [] }) =>
      routines.filter(({ paused, nextAt }) => !paused && nextAt <= now).map(routine => ({ areaId, routine })),
    )
    // A start that can't be saved would come again at each opening. Nor does one make sense on a drive that isn't connected.
    const isHeld = due.length > 0 && this.hasFolder() && !this.persistNow()
    this.tellUnsavedStarts(isHeld ? due.map(({ routine }) => routine.title) : [])
    if (!due.length || !this.hasFolder() || isHeld) return
    for (const { areaId, routine } of due) {
      const { id: routineId, title, brief, lastAt } = routine
      this.changeRoutine(areaId, routineId, { nextAt: nextStart(routine, now) })
      const agentId = this.doerOf(routine.hireId, areaId)?.info.id
      const runs = this.state.tasks.list.filter(task => task.routineId === routineId)
      const latest = runs.at(-1)
      const last = this.cardForTask(latest?.id)
      const waiting = last && this.waitsForAccount(last) ? last : undefined
      // After a flight west, its day comes once more. And what had waited for a sign-in may have begun this morning.
      const starts = [lastAt, waiting ? undefined : latest?.createdAt]
      if (starts.some(at => at && localDay(at) === localDay(now))) continue
      // An Autopilot run begins its cards itself, and tries them again. So does a sprint.
      const card = last ?? this.board.get(latest?.runOf)
      const isRuns = card !== undefined && !isFinishedColumn(card.column) && this.isInRun(card.id)
      const isSprints = card !== undefined && this.mayStart(card) && this.isSprintsToStart(card)
      const isUnderWay = isRuns || isSprints || runs.some(({ status }) => OPEN.has(status))
      if (!agentId || isUnderWay) continue
      this.changeRoutine(areaId, routineId, {
        lastAt: now,
        nextAt: nextStart({ ...routine, lastAt: now }, now),
      })
      // The last one tries again in the place of another.
      if (waiting) this.goOnStopped([waiting])
      else this.startJob({ agentId, title, brief, startedBy: 'rhythm', routineId })
      this.state.rhythmRuns = [...this.state.rhythmRuns, { title, agentId, at: now }].slice(-MOST_RUNS)
      this.addMessage(agentId, {
        kind: 'note',
        text: `Started “${title}” on its schedule (${rhythmLine(routine)}).`,
      })
    }
    this.driveChanged()
    this.persistNow()
  },

  /** The home lists them for as long as they wait, and an owner who is away is called once. */
  tellUnsavedStarts(this: Office, titles: readonly string[]): void {
    const before = this.unsavedStarts
    if (sameValue(titles, before)) return
    this.unsavedStarts = titles
    this.emitSnapshot()
    if (!titles.length) this.emit({ type: 'attention_resolved', key: UNSAVED })
    else if (!before.length) this.callPerson(unsavedSentence(titles), UNSAVED)
  },

  /**
   * A run of a standing job begins to work. That may be days after its date, as when its agent was busy or a plan was used
   * up, and another on the same day would do the same work twice.
   */
  noteRunBegins(this: Office, routineId: string): void {
    const now = Date.now()
    for (const { id: areaId, routines = [] } of this.state.areas) {
      const routine = routines.find(({ id }) => id === routineId)
      if (!routine || (routine.lastAt && localDay(routine.lastAt) === localDay(now))) continue
      this.changeRoutine(areaId, routineId, {
        lastAt: now,
        nextAt: nextStart({ ...routine, lastAt: now }, now),
      })
      this.driveChanged()
    }
  },

  /** A date that lies behind the next slot was set while the clock ran ahead, or in another time zone. */
  followClockInRoutines(this: Office): void {
    const now = Date.now()
    for (const { id: areaId, routines = [] } of this.state.areas) {
      for (const routine of routines) {
        const nextAt = nextStart(routine, now)
        if (routine.nextAt <= nextAt) continue
        this.changeRoutine(areaId, routine.id, { nextAt })
        this.driveChanged()
      }
    }
  },

  /** A standing job that goes on doesn't make up for the slots it missed. */
  routinePause(this: Office, areaId: string, routineId: string, paused: boolean): void {
    const routine = this.areaById(areaId)?.routines?.find(({ id }) => id === routineId)
    if (!routine) return
    const now = Date.now()
    const nextAt = paused || routine.nextAt > now ? routine.nextAt : nextStart(routine, now)
    this.changeRoutine(areaId, routineId, { paused: paused || undefined, nextAt })
    this.driveChanged()
  },
}

/** The next slot on a day without a start: another within hours would do the same work twice. */
const nextStart = (routine: Omit<Routine, 'id' | 'nextAt'>, now: Timestamp): Timestamp => {
  const slot = nextSlot(routine, now)
  const isSecond = routine.lastAt !== undefined && localDay(routine.lastAt) === localDay(slot)
  return isSecond ? nextSlot(routine, slot) : slot
}
