/** Why a job stopped, how far it got, and the one thing most likely to get it going. */
import { accountProblem } from '../../accounts/apiErrors'
import { term } from '../../app/view'
import type { Timestamp } from '../../basics/timestamp'
import { capitalized, quoted } from '../../basics/words'
import {
  type BoardCard,
  type CardInput,
  stoppedForOldFailure,
  OLD_FAILURE_OPTIONS,
  type ParkReason,
} from '../../board/board'
import { isPerson } from '../../board/people'
import type { OfficeAction } from '../../channels/actions'
import { ASK_USER_TOOL } from '../../chat/askUser'
import { plainTurnError } from '../../chat/turnErrors'
import type { Note } from '../../documents/notes'
import { BRING_CHANGES } from '../../git/workBranch'
import { isRisky, ownToolAction, parkedTool, permissionWhat } from '../../permissions/askWords'
import type { Task } from '../../tasks/tasks'
import { askedOf, type SoFar, soFarOf } from './jobTexts'

export type Story = Stop & {
  readonly title: string
  readonly who: string
  readonly job: string
  readonly cardId: string
  readonly doing: string | undefined
  readonly soFar: SoFar
  /** The label of the button that lets the owner say something. */
  readonly tell?: string
  readonly cancel?: OfficeAction
}

type Stop = {
  /** One sentence. */
  readonly stopped: string
  readonly tone: 'danger' | 'warn'
  readonly primary?: { readonly label: string; readonly action: OfficeAction }
  /** Trying again helps only after a sign-in. */
  readonly signIn?: true
  /** When it stopped: a sign-in since then has mended that. */
  readonly stoppedAt?: Timestamp | undefined
}

/** `name` is that of whoever got stuck, and `doer` of whoever would go on: the card may be another's by now. */
export const stuckStory = (
  card: BoardCard,
  task?: Task,
  name?: string,
  notes?: readonly Note[],
  doer = name,
  failed = false,
): Story => {
  const { id, title, taskId, needsInput: park } = card
  const who = name ?? 'your hire'
  const next = doer ?? 'your hire'
  const stop: Stop =
    park && !failed
      ? parkStop(card, park, { who, next }, task)
      : {
          ...failureOf(task?.result),
          stoppedAt: task?.updatedAt,
          ...(taskId && {
            primary: { label: `Have ${next} try again`, action: retryAction(card, taskId, task) },
          }),
        }
  // A card that waits to start hears only its own options, and finished work that clashed has nobody to tell.
  const listens = task?.status === 'input' && park?.reason !== 'branch'
  return {
    title: stuckTitle(title, name),
    who,
    job: title,
    cardId: id,
    doing: askedOf(card, task),
    soFar: soFarOf(card, notes, task),
    ...(listens && { tell: `Tell ${who} something` }),
    ...((listens || park?.reason === 'conflict') && { cancel: cardAnswer(id, 'Stop, unfinished') }),
    ...stop,
  }
}

export const WENT_WRONG = "Something went wrong and the job couldn't be finished."

/** What is said of a run that ended with this report. */
export const failureOf = (report = ''): Stop => {
  const read = plainTurnError(report)
  const plain = accountProblem(report) || read?.fix === 'connect' ? read : undefined
  return { stopped: plain?.sentence ?? WENT_WRONG, tone: 'danger', ...(plain?.fix && { signIn: true }) }
}

const parkStop = (
  card: BoardCard,
  park: CardInput,
  { who, next }: { readonly who: string; readonly next: string },
  task: Task | undefined,
): Stop => {
  const { id, taskId } = card
  const { reason, pending, question } = park
  const carryOn = {
    label: `Let ${next} carry on`,
    action: taskId ? retryAction(card, taskId, task) : cardAnswer(id, 'Carry on'),
  }
  const stop = (stopped: string, primary?: Stop['primary']): Stop => ({
    stopped: `${capitalized(stopped)}.`,
    tone: 'warn',
    ...(primary && { primary }),
  })
  const unanswered = (step: Parameters<typeof permissionWhat>[0] | undefined): string => {
    const wanted = step
      ? `wanted to ${permissionWhat(step).what.replace(/ for the job$/, '')}`
      : 'needed your OK'
    return `${who} ${wanted}, and nobody answered in time`
  }

  switch (reason) {
    case 'permission': {
      if (pending && pending.toolName !== ASK_USER_TOOL) {
        const isHarmless = !isRisky(pending) || ownToolAction(pending.toolName) !== undefined
        return stop(
          unanswered(pending),
          isHarmless ? { ...carryOn, action: cardAnswer(id, 'Allow') } : undefined,
        )
      }
      const tool = parkedTool(question)
      const action = ownToolAction(tool)
      const toolName = action ? `mcp__workspace__${action}` : tool
      return stop(unanswered(toolName ? { toolName, input: {} } : undefined), carryOn)
    }
    case 'turns':
      return stop(`${who} took longer than expected and paused`, carryOn)
    case 'checks':
    case 'loop':
      if (stoppedForOldFailure(park)) {
        const [label] = OLD_FAILURE_OPTIONS
        return stop('Its checks failed before this work, too', { label, action: cardAnswer(id, label) })
      }
      return stop(stuckReason(reason), { ...carryOn, label: `Have ${next} try again` })
    case 'branch':
      return stop(stuckReason(reason), {
        label: BRING_CHANGES,
        action: cardAnswer(id, BRING_CHANGES),
      })
    case 'destructive':
      // It would only be stopped again.
      return stop(stuckReason(reason))
    case 'conflict':
      // It would only clash again, with no agent to put that right.
      return stop(stuckReason(reason), isPerson(card.assignee) ? backToPlanned(id) : carryOn)
    default:
      return stop(stuckReason(reason), carryOn)
  }
}

/** What follows the mark "Stopped". */
const STUCK: Readonly<Partial<Record<ParkReason, string>>> = {
  permission: 'It needed your OK and nobody answered in time',
  checks: "Its checks didn't pass",
  budget: 'It reached its spending limit',
  turns: 'It took longer than expected',
  loop: 'It kept going in circles',
  destructive: 'It was about to delete things',
  branch: "Your own changes to the files aren't saved yet",
  conflict: 'It clashed with other work',
}

export const stuckReason = (reason: ParkReason): string => STUCK[reason] ?? 'It needs you before it can go on'

export const stuckTitle = (job: string, who?: string): string =>
  who ? `${who} got stuck on ${quoted(job)}` : job

/**
 * Try again. A parked task, and finished work that clashed, go on by an answer: retrying passes them over. On another
 * computer, such work has no task any more.
 */
export const retryAction = (
  { id, needsInput }: Pick<BoardCard, 'id' | 'needsInput'>,
  taskId: string,
  task?: Pick<Task, 'status'>,
): OfficeAction =>
  task?.status === 'input' || task?.status === 'done' || needsInput?.reason === 'conflict'
    ? cardAnswer(id, 'Carry on')
    : { type: 'task_retry', taskId }

export const backToPlanned = (id: string): { readonly label: string; readonly action: OfficeAction } => ({
  label: `Back to ${term('simple', 'todo')}`,
  action: cardAnswer(id, 'Back to To do'),
})

export const cardAnswer = (id: string, answer: string): OfficeAction => ({ type: 'card_answer', id, answer })
