/** What the window starts from: everything it shows of an office, as of one moment. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { outcomeTable } from '../../../shared/accounts/startShifts'
import type { OlderTask, Snapshot } from '../../../shared/channels/officeEvents'
import { WrittenJson } from '../../../shared/channels/wire'
import { unlimitedUsage } from '../../accounts/devFlags'
import { appView } from '../../basics/appView'
import type { Office } from '../office'
import { OPEN } from './projectState'

/** How many finished tasks that nothing points at the window gets. */
const RECENT_TASKS = 200
const RECENT_CHANGELOG = 100
const FACTS_LENGTH = 6000

export const snapshotMethods = {
  snapshot(this: Office): Snapshot {
    const { state, settings } = this
    const paused = this.autoPausedNow()
    this.shownBudget = this.budgetBasis()
    return {
      projectId: this.projectId,
      me: this.me,
      agents: [...this.agents.values()].map(({ info }) => info),
      former: state.former,
      messages: Object.fromEntries([...this.messages].map(([id, chat]) => [id, chat.list])),
      olderMessages: Object.fromEntries(this.olderMessages),
      permissions: [...this.permissions.values()].map(({ request }) => request),

      ...this.snapshotTasks(),
      taskInbox: state.taskInbox,
      board: this.board.list,
      sprints: this.sprints,
      startedHere: state.startedSprints,
      autopilot: state.autopilot,
      autopilotAskOnly: this.workspace?.autopilotAskOnly === true,
      proposals: state.proposals,
      notes: this.notes,
      unsavedNotes: [...this.notesDue.keys()],
      handoffs: this.handoffs,
      changelog: this.changelog.slice(-RECENT_CHANGELOG),
      changelogCount: this.changelog.length,

      turns: state.turns,
      commands: state.commands,
      outputs: state.outputs,
      worktrees: Object.fromEntries(state.worktrees),
      git: existsSync(join(this.folder, '.git')),

      areas: state.areas,
      week: state.week,
      suggestions: state.suggestions,
      rhythmRuns: state.rhythmRuns,
      welcome: state.welcome,
      ownerAwayAt: state.ownerAwayAt,
      firstJobSeen: state.firstJobSeen,
      businessLessons: state.lessons,
      businessFacts: appView() === 'simple' ? this.projectFacts().slice(0, FACTS_LENGTH) : undefined,
      unsavedStarts: this.unsavedStarts.length ? this.unsavedStarts : undefined,
      autoPaused: paused || undefined,
      autoToday: paused ? this.autoToday() : undefined,

      spendToday: this.spendToday(),
      spendInAll: this.spendInAll(),
      tokensToday: this.tokensToday(),
      // Only where it holds: a cap that stops nothing isn't shown as one.
      dailyBudget: unlimitedUsage() || this.dollarCapOff() ? undefined : (settings.budget.dailyUsd ?? 0),
      unlimitedUsage: unlimitedUsage() || undefined,
      teamBudget: this.teamBudget(),
      modelTable: outcomeTable(this.state.outcomes),
      autoStart: settings.autoApproveTasks || undefined,
      myReviews: this.myReviews(),
      folderTrust: this.folderTrust,
      settingsRev: this.settingsRev,
    }
  },

  /** The same as JSON. What didn't change since the last time isn't written again. */
  snapshotJson(this: Office, snapshot: Snapshot = this.snapshot()): string {
    const { messages, ...rest } = snapshot
    const chats = new WrittenJson(this.writtenChats.write(messages))
    return this.writtenSnapshot.write({ ...rest, messages: chats })
  },

  emitSnapshot(this: Office): void {
    this.emit({ type: 'snapshot', snapshot: this.snapshot() })
  },

  /**
   * The tasks for the window: the open ones, those that a card or a loaded message points at, and the latest of
   * the rest. Of what is left out, it learns the agents and statuses, so that its counts are whole.
   */
  snapshotTasks(this: Office): Pick<Snapshot, 'tasks' | 'olderTasks'> {
    const { tasks } = this.state
    const wanted = new Set([...this.board].flatMap(({ taskId }) => taskId ?? []))
    for (const chat of this.messages.values()) {
      for (const message of chat) if (message.kind === 'task') wanted.add(message.taskId)
    }
    const rest = tasks.list.filter(({ id, status }) => !OPEN.has(status) && !wanted.has(id))
    if (rest.length <= RECENT_TASKS) return { tasks: tasks.list }
    const older = new Set(rest.toSorted((a, b) => b.updatedAt - a.updatedAt).slice(RECENT_TASKS))
    return {
      tasks: tasks.list.filter(task => !older.has(task)),
      olderTasks: Object.fromEntries(
        tasks.list
          .filter(task => older.has(task))
          .map(({ id, agentId, status }): [string, OlderTask] => [id, [agentId, status]]),
      ),
    }
  },
}
