/** A card's run, from its draft to its report. Only `updateTask` changes a task's status. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { TaskChecks } from '../../../shared/tasks/tasks'
import type { BriefSections } from '../../../shared/board/jobs'
import { runShell } from '../../runtimes/runShell'
import type { Room } from '../methods'
import { askEnding, askHaiku, askOr } from '../turns/oneShotCalls'
import { cardBriefsMethods } from './cardBriefs'
import { cardRunsMethods } from './cardRuns'
import { checksMethods } from './checks'
import { draftsMethods } from './drafts'
import { finishingMethods } from './finishing'
import { followUpWorkMethods } from './followUpWork'
import { madeFilesMethods } from './madeFiles'
import { startButtonMethods } from './startButton'
import { startingMethods } from './starting'
import { taskMessagesMethods } from './taskMessages'
import { taskReportsMethods } from './taskReports'
import { tasksMethods } from './tasks'
import { teamRunsMethods } from './teamRuns'
import { unseenWorkMethods } from './unseenWork'
import { workChecksMethods } from './workChecks'

class TasksFields {
  /** The latest start of each task that is being made ready for its agent's queue. */
  readonly preparing = new Map<string, symbol>()
  /** By task: ends the checks of its work. */
  readonly checking = new Map<string, AbortController>()
  /** What the checks say without anybody's work, once the person has said that such work counts all the same. */
  knownFailure: Pick<TaskChecks, 'command' | 'output'> | undefined
  /** By card: when each of its runs ended badly, by task. */
  readonly badRuns = new Map<string, Map<string, Timestamp>>()
  /** The cards that went on because another turn went well, since the person last signed in. */
  readonly triedForAccount = new Set<string>()
  /** By card: the brief that a model is drafting. */
  readonly drafting = new Map<string, Promise<BriefSections>>()
  /** How long a start waits for the team server, and for the project to join it after opening. */
  teamAnswerMs = 3000
  endingAsk = askOr('FAKE_ENDING', askEnding)
  fleshOutAsk = askOr('FAKE_FLESH_OUT', askHaiku, { afterMs: 700 })
  checkShell = runShell
}

export const tasksRoom = {
  methods: [
    cardBriefsMethods,
    cardRunsMethods,
    checksMethods,
    draftsMethods,
    finishingMethods,
    followUpWorkMethods,
    madeFilesMethods,
    startButtonMethods,
    startingMethods,
    taskMessagesMethods,
    taskReportsMethods,
    tasksMethods,
    teamRunsMethods,
    unseenWorkMethods,
    workChecksMethods,
  ],
  fields: () => new TasksFields(),
} as const satisfies Room
