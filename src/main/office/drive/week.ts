/** The week's plan: when the manager is asked for one, how it arrives, and the owner's Start. Nothing runs before that. */
import type { Proposal } from '../../../shared/agents/proposals'
import { shorten } from '../../../shared/basics/cutText'
import { DAY, MINUTE, WEEK } from '../../../shared/basics/durations'
import { newId } from '../../../shared/basics/newId'
import { own } from '../../../shared/basics/shapes'
import { isRecent } from '../../../shared/basics/timestamp'
import { andList, paragraphs, sameName } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import type { Area, WeekChoice, WeekPlan, WeekRow } from '../../../shared/focused/business'
import { rhythmLine } from '../../../shared/focused/rhythms'
import {
  chosenRhythm,
  LONGEST_JOB_TITLE,
  pickQuickRow,
  type SentPlan,
  tidyPlan,
  withQuickRow,
} from '../../../shared/focused/weekPlan'
import type { Task } from '../../../shared/tasks/tasks'
import { connectedTools } from '../../files/connectedTools'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import { isWholeSetup } from '../agents/proposals'
import type { Office } from '../office'
import { weekPrompt } from '../prompts/drivePrompts'
import type { Hear } from '../turns/appTurns'
import { finishTime } from './business'

/** So long everybody is idle before the manager plans. */
const IDLE_MS = 20 * MINUTE
/** The least time between two planning turns. */
const PLAN_GAP_MS = 30 * MINUTE
/** Suggestions this young count as something planned. */
const FRESH_SUGGESTIONS_MS = DAY
/** The longest that a setup's plan waits for its hires to get started. */
const SETUP_WAIT_MS = 10 * MINUTE

export const weekMethods = {
  /** Asks for a plan when one is due: once for each setup, and for a long quiet stretch after other work or a week. */
  maybePlanWeek(this: Office, why: 'setup' | 'idle'): void {
    const { week, drive } = this.state
    if (!this.drives() || week?.status === 'open' || isRecent(drive.planAskedAt, PLAN_GAP_MS)) return
    if ((!this.hiresNow().length && !this.soloManager()) || this.openProposals().some(changesWhoWorks)) return
    if (this.autoTurnsBlocked()) return
    if (why === 'setup') this.planForSetup()
    else this.planForIdle()
  },

  planSetupSoon(this: Office): void {
    this.soonOnce('plan the setup', () => this.maybePlanWeek('setup'))
  },

  planForSetup(this: Office): void {
    const { proposals, drive } = this.state
    const setup = proposals.findLast(({ kind, status }) => kind === 'setup' && status === 'approved')
    if (!setup || setup.id === drive.setupFor) return
    const hires = this.hiresNow()
    const isStarting = ({ info: { id, start } }: LiveAgent): boolean =>
      this.startPending.has(id) ||
      !!start?.preparing ||
      !!start?.items.some(({ state }) => state === 'manager')
    if (hires.some(isStarting) && isRecent(drive.setupAt ?? setup.createdAt, SETUP_WAIT_MS)) return
    this.saveDrive({ setupFor: setup.id, planningSetup: true })
    const reason = hires.length
      ? 'The owner just picked the setup and the team has its getting-started packs.'
      : 'The owner just picked the setup: the teams are set up and nobody is hired yet.'
    this.askForPlan(reason, (reply, isStopped) => {
      // The owner was promised this plan. A turn that failed is asked for again, once the next one may be.
      const isLost = reply === undefined && !isStopped && this.state.drive.planningSetup
      this.saveDrive({ planningSetup: undefined, ...(isLost && { setupFor: undefined }) })
    })
  },

  /** At opening: the owner was promised a plan for their setup, so one that a quit cut off is asked for again. */
  forgetCutOffPlanning(this: Office): void {
    if (!this.state.drive.planningSetup) return
    this.saveDrive({ planningSetup: undefined, setupFor: undefined, planAskedAt: undefined })
  },

  planForIdle(this: Office): void {
    const { suggestions } = this.state
    if (isRecent(this.idleSince(), IDLE_MS) || !this.allIdle() || this.ownerWaiting()) return
    if (suggestions.some(({ at }) => isRecent(at, FRESH_SUGGESTIONS_MS))) return
    if (this.hasNewToPlan()) this.askForPlan('Everyone has been idle with nothing planned.', () => undefined)
  },

  /**
   * Whether a job was finished since the last plan, or that was a week ago. What comes back by itself is planned already. A
   * time that is yet to come is from before the clock was set back, and says nothing.
   */
  hasNewToPlan(this: Office): boolean {
    const { week, drive, tasks } = this.state
    const plans = [drive.planAskedAt, week?.startedAt].filter(at => isRecent(at, WEEK))
    const isNew = (task: Task): boolean =>
      task.status === 'done' &&
      !task.routineId &&
      task.startedBy !== 'next' &&
      finishTime(task) <= Date.now() &&
      plans.every(at => finishTime(task) > (at ?? 0))
    return !plans.length || tasks.list.some(isNew)
  },

  /** The plan itself comes through `proposeWeek`. */
  askForPlan(this: Office, reason: string, ended: Hear): void {
    this.saveDrive({ planAskedAt: Date.now() })
    const finished = this.state.tasks.list
      .filter(({ status }) => status === 'done')
      .toSorted((a, b) => finishTime(a) - finishTime(b))
    const prompt = weekPrompt({
      reason,
      soloId: this.soloManager() ? this.leadId : undefined,
      isFirst: this.firstPlan(),
      tools: connectedTools(this.folder).map(({ name }) => name),
      leads: leadLines(this),
      finished: finished.slice(-5).map(({ title }) => title),
      open: openTitles(this),
    })
    this.managerTurn(prompt, ended, { unasked: true })
  },

  /** Whether the business has never started a plan. */
  firstPlan(this: Office): boolean {
    const { week, tasks } = this.state
    return week?.status !== 'started' && !tasks.list.some(({ startedBy }) => startedBy === 'plan')
  },

  /** Puts the manager's plan to the owner, in the place of the last one. */
  proposeWeek(this: Office, sent: SentPlan): ToolReply {
    const able = (this.soloManager() ? [this.mustGet(this.leadId)] : this.hiresNow()).map(
      ({ config }) => config,
    )
    const { rows, choices, omitted } = tidyPlan(sent, ({ hire, team }) => {
      const who = able.find(({ id }) => id === hire.trim()) ?? able.find(({ name }) => sameName(name, hire))
      return who && { hireId: who.id, areaId: this.areaById(who.area)?.id ?? this.resolveArea(team) }
    })
    const unknown = omitted.join(', ')
    if (!rows.length) return refusal(`No hire with id ${unknown}. Use the team leads' ids.`)
    const comesBack = ({ id, rhythm }: WeekRow): boolean =>
      !!rhythm || choices.some(({ rowId, options }) => rowId === id && options.some(each => each.rhythm))
    const lost = rows.find(row => !row.areaId && comesBack(row))
    if (lost) {
      const teams = this.state.areas.map(({ name }) => name).join(', ') || 'there is none yet'
      return refusal(
        `“${lost.title}” can't come back: only a team keeps standing jobs, and this one is for none. Give its \`team\` (${teams}), or leave out how often.`,
      )
    }
    const repeated = rows.filter(row => this.comesBackAlready(row, choices))
    if (repeated.length) {
      const titles = andList(repeated.map(({ title }) => `“${title}”`))
      return refusal(
        `Already a standing job, which starts by itself on its days: ${titles}. Start would have it done twice. Plan other work, or send no plan. To change how often one comes back, give it another rhythm.`,
      )
    }
    const quick = this.firstPlan() ? pickQuickRow(rows, id => this.startWaiting(id)) : undefined
    const week: WeekPlan = {
      id: newId(),
      rows: withQuickRow(rows, quick),
      choices,
      createdAt: Date.now(),
      status: 'open',
    }
    this.replaceWeek(week)
    this.saveDrive({ planningSetup: undefined })
    const planned = week.rows.map(({ title }) => `“${title}”`).join(', ')
    this.noteForChat(this.leadId, `[Plan] You planned this week, and the owner may press Start: ${planned}.`)
    const text = `${this.managerName()}'s plan for this week is ready.`
    this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text, key: `week:${week.id}` })
    const but = omitted.length ? ` (left out ${unknown}: not on the team)` : ''
    return {
      text: `The owner sees your plan for the week with Start${but}. Nothing runs until they press it.`,
    }
  },

  /** Whether a row would only bring back a standing job as it is. One that the owner paused starts anew with the plan. */
  comesBackAlready(this: Office, row: WeekRow, choices: readonly WeekChoice[]): boolean {
    const { areaId, title, repeatAs = title, rhythm } = row
    const setsHowOften = ({ rowId, options }: WeekChoice): boolean =>
      rowId === row.id && options.some(each => each.rhythm)
    if (!rhythm || choices.some(setsHowOften)) return false
    return (this.areaById(areaId)?.routines ?? []).some(
      routine =>
        !routine.paused && sameName(routine.title, repeatAs) && rhythmLine(routine) === rhythmLine(rhythm),
    )
  },

  /** The plan that was open doesn't wait for the owner any more. */
  replaceWeek(this: Office, week: WeekPlan): void {
    const before = this.state.week
    if (before?.status === 'open') this.emit({ type: 'attention_resolved', key: `week:${before.id}` })
    this.state.week = week
    this.driveChanged()
  },

  /** The owner's Start: each row left on becomes a job, and with a rhythm a standing job of its team as well. */
  startWeek(this: Office, { planId, rows: keptRows, choices: picks }: FieldsOf<'week_start'>): void {
    const { week } = this.state
    if (week?.status !== 'open' || (planId !== undefined && planId !== week.id)) return
    this.seeWelcome()
    const pickIn = ({ id, recommended }: WeekChoice): string => own(picks, id) || recommended
    const lineOf = (choice: WeekChoice): string => `- ${choice.text} ${pickIn(choice)}`
    const started: string[] = []
    for (const row of week.rows) {
      const hire = this.doerOf(row.hireId, row.areaId)
      if (!hire || !keptRows.includes(row.id)) continue
      const { id: hireId, name, area } = hire.info
      // What was chosen for one job says nothing to the others.
      const chosen = week.choices
        .filter(({ rowId = row.id }) => rowId === row.id)
        .map(lineOf)
        .join('\n')
      const brief = paragraphs(row.brief, chosen && `The owner chose:\n${chosen}`)
      const traits = row.quick ? ({ size: 'small', stakes: 'low' } as const) : { size: row.size }
      const job = this.startJob({ agentId: hireId, title: row.title, brief, startedBy: 'plan', ...traits })
      started.push(`“${job.title}” (${name})`)
      const rhythm = chosenRhythm(row, week.choices, pickIn)
      if (!rhythm) continue
      const repeats = `This is a standing job that comes back ${rhythmLine(rhythm).toLowerCase()}: do this time's one, building on the last ones in Documents rather than repeating them.`
      const title = row.repeatAs ?? row.title
      const routine = { ...rhythm, title, hireId, brief: paragraphs(brief, repeats), lastAt: Date.now() }
      // While this first run is open, its next dates start no second one.
      this.updateTask(job, { routineId: this.addRoutine(row.areaId ?? area, routine) })
    }
    if (started.length) {
      const list = started.join(', ')
      this.addMessage(this.leadId, { kind: 'note', text: `Started this week's plan: ${list}.` })
      const theirs = week.choices.length ? ` Their choices:\n${week.choices.map(lineOf).join('\n')}` : ''
      this.note(this.leadId, `[Plan] The owner pressed Start on your plan for the week: ${list}.${theirs}`)
    }
    this.replaceWeek({ ...week, status: 'started', startedAt: Date.now() })
    this.persistNow()
  },
}

/** A plan would be made for a team that is about to be another. A suggested team takes nothing away. */
const changesWhoWorks = (proposal: Proposal): boolean => proposal.kind === 'roster' || isWholeSetup(proposal)

/** What is on the board already, whoever does it, the latest first. */
const openTitles = ({ board }: Office): readonly string[] =>
  board.list
    .filter(({ column }) => column !== 'done')
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
    .slice(0, MOST_OPEN)
    .map(({ title }) => shorten(title, LONGEST_JOB_TITLE))

const MOST_OPEN = 30

/** So many teams the manager plans for while it does all jobs itself. */
const SOLO_TEAMS = 3

/** Those who can be given a job, a line each. */
const leadLines = (office: Office): readonly string[] => {
  const { areas } = office.state
  if (office.soloManager()) {
    return areas.slice(0, SOLO_TEAMS).map(area => `${office.leadId}: you, covering ${teamLine(area)}`)
  }
  const isFirst = office.firstPlan()
  const leads = areas.flatMap(area => {
    const lead = office.leadOfArea(area.id)?.info
    if (!lead) return []
    const waiting = `; getting started questions still waiting on the owner: ${office.startWaiting(lead.id)}`
    return `${lead.id}: ${lead.name}, leads ${teamLine(area)}${isFirst ? waiting : ''}`
  })
  const withoutTeam = office.hiresNow().filter(({ config }) => !office.areaById(config.area))
  return [...leads, ...withoutTeam.map(({ info }) => `${info.id}: ${info.name}`)]
}

const teamLine = ({ name, covers, routines = [] }: Area): string => {
  const repeating = routines.length
    ? `; standing jobs, which start by themselves, so don't plan them again: ${routines.map(({ title }) => title).join(', ')}`
    : ''
  return `${name} (${shorten(covers, 140)})${repeating}`
}
