/** What a job needs of the owner: it asks something, it stopped, or it is finished. */
import { dayOfYear } from '../../basics/clock'
import { capitalized, quoted } from '../../basics/words'
import type { BoardCard, CardInput, LandError } from '../../board/board'
import { DESTRUCTIVE_OPTIONS, isQuestion } from '../../board/board'
import { REVIEW_GAVE_UP } from '../../board/doneNotes'
import { isPerson, whoDoes } from '../../board/people'
import { checkedByReviewer, checkerName, readyToSend } from '../../board/reviewMarks'
import { changesElsewhere } from '../../board/workReport'
import { ASK_USER_TOOL, readQuestions } from '../../chat/askUser'
import type { Note } from '../../documents/notes'
import { isRisky } from '../../permissions/askWords'
import { permissionTitle } from '../../permissions/stepExplain'
import type { PlanEntry } from '../../planning/autopilot'
import { entryReason } from '../../planning/runWords'
import { asksAboutWork, blockedCallText, blockedCommand } from '../../tasks/blockedCall'
import type { InboxItem, Task } from '../../tasks/tasks'
import { askedOf } from '../jobs/jobTexts'
import {
  backToPlanned,
  cardAnswer,
  failureOf,
  retryAction,
  stuckReason,
  stuckStory,
  stuckTitle,
  WENT_WRONG,
} from '../jobs/stuckStory'
import { plainStop } from '../plainSteps'
import { type Named, nameIn, plainWords } from '../plainWords'
import { fixAction, notAdded, WAITS_IN_VAIN } from './blockers'
import {
  answerButtons,
  approveButton,
  ASK_FOR_CHANGE,
  forJob,
  fromLine,
  line,
  LOOK_FIRST,
  type NeedButton,
  type NeedsYouItem,
  questionTitle,
  sendButtons,
  SIGN_IN,
  toLookAt,
} from './items'

/** A card with its task and the names of its worker and of whoever would go on with it, as far as they are known. */
export type Job = {
  readonly card: BoardCard
  readonly task: Task | undefined
  readonly name: string | undefined
  readonly doer: string | undefined
}

/** The item of a park that waits on the owner. */
export const parkedJob = (job: Job, park: CardInput, notes: readonly Note[]): NeedsYouItem => {
  const { card, task, name, doer } = job
  const { reason, question, options, suggest } = park
  if (reason === 'review') return reviewGaveUp(card, task)
  if (reason === 'destructive') return riskyStep(job, park)
  if (isQuestion(park)) {
    const buttons = answerButtons(options, answer => cardAnswer(card.id, answer))
    return { ...asking(job), question, doing: askedOf(card, task), suggest, buttons }
  }
  if (reason === 'elsewhere') return workElsewhere(job, park)
  const story = stuckStory(card, task, name, notes, doer)
  if (reason === 'permission') {
    const item = parkedAsk(job, park)
    return item.kind === 'question' || (item.step && isRisky(item.step))
      ? item
      : { ...item, kind: 'failed', story }
  }
  const again =
    reason === 'conflict' && isPerson(card.assignee) ? [backToPlanned(card.id)] : tryAgain(card, task)
  const waysOn = reason === 'branch' && story.primary ? [story.primary] : [...again, LOOK_FIRST]
  return { ...stuck(job, stuckReason(reason), waysOn), story }
}

/** It failed its check twice, and the manager couldn't put it right. */
const reviewGaveUp = (card: BoardCard, task?: Task): NeedsYouItem => ({
  ...about({ card, task }),
  kind: 'failed',
  sentence: withoutStop(REVIEW_GAVE_UP),
  buttons: [
    { label: 'Read it', open: 'card' },
    approveButton(card.id, 'Use it anyway'),
    ...tryAgain(card, task),
  ],
})

/** A question or a step that nobody answered in time. Parks of older versions didn't keep it. */
const parkedAsk = (job: Job, { pending, reason, since }: CardInput): NeedsYouItem => {
  const { card, task, name } = job
  if (!pending) return stuck(job, stuckReason(reason), tryAgain(card, task))
  const [first, ...others] = (pending.toolName === ASK_USER_TOOL && readQuestions(pending.input)) || []
  if (first) {
    const options = others.length ? [] : first.options.map(({ label }) => label)
    return {
      ...asking(job),
      stopped: 'warn',
      question: [first, ...others].map(({ question }) => question).join(' '),
      suggest: pending.suggest?.[first.question],
      buttons: answerButtons(options, answer => cardAnswer(card.id, answer)),
    }
  }
  // The park keeps only the start of a long command, and Allow lets all of it run.
  const command = 'command' in pending.input ? blockedCommand(task?.blockedCall) : undefined
  const input = command ? { ...pending.input, command } : pending.input
  const step = { ...pending, input, id: `park:${card.id}`, at: since, job: pending.job ?? card.title }
  return {
    ...about(job),
    kind: 'permission',
    title: permissionTitle(step, name ?? 'Your hire'),
    sentence: line(forJob(step.job), 'Stopped until you answer'),
    step,
    buttons: answers(card, ['Allow', "Don't allow"]),
  }
}

const riskyStep = (job: Job, park: CardInput): NeedsYouItem => {
  const { question, options = DESTRUCTIVE_OPTIONS } = park
  const exact = blockedCallText(job.task?.blockedCall ?? '')
  const said = plainStop(question)
  return {
    ...asking(job),
    stopped: 'warn',
    question: said,
    ...(!asksAboutWork(park, job.task) && !said.includes(exact) && { exact }),
    impartial: true,
    buttons: options.map(label =>
      label === 'Back to To do'
        ? backToPlanned(job.card.id)
        : { label, action: cardAnswer(job.card.id, label) },
    ),
  }
}

const workElsewhere = ({ card, task }: Job, { question, options = [] }: CardInput): NeedsYouItem => ({
  ...about({ card, task }),
  kind: 'question',
  title: `The work on ${quoted(card.title)} isn't on this computer`,
  sentence: '',
  question,
  impartial: true,
  buttons: answers(card, options),
})

/** Finished work that waits in Review. `isFirst` for the first that the business ever finished. */
export const finishedJob = (job: Job, agents: Named, isFirst: boolean): NeedsYouItem => {
  const { card, task, name } = job
  const origin = line(
    fromLine(name),
    // After a few days away, a standing job has several of one title to look at.
    task?.routineId && dayOfYear(task.createdAt),
    checkedByReviewer(card) && `Checked by ${checkerName(card, agents)}`,
  )
  const [state, buttons] = readyToSend(card)
    ? ['Ready to send', sendButtons(card.id)]
    : card.firstJobs
      ? ['New hire', [...sendButtons(card.id), LOOK_FIRST]]
      : ['Ready to look at', [approveButton(card.id), LOOK_FIRST, ASK_FOR_CHANGE]]
  if (!isFirst) return { ...about(job), kind: 'review', sentence: line(origin, state), buttons }
  return {
    ...about(job),
    kind: 'review',
    title: 'Your first finished job',
    firstJob: true,
    sentence: line(quoted(card.title), origin),
    buttons: [{ label: 'Read it', open: 'read' }, ...buttons.filter(button => button !== LOOK_FIRST)],
  }
}

/** It was finished on another computer, and waits for the owner's review. What it changed may be seen only there. */
export const teammatesJob = (card: BoardCard, agents: Named): NeedsYouItem => {
  const name = nameIn(agents, card.assignee)
  const [words, ways] = toLookAt(changesElsewhere(card, undefined))
  return {
    ...about({ card, task: undefined }),
    kind: 'review',
    from: name && card.assignee,
    sentence: line(fromLine(name), words),
    buttons: [...sendButtons(card.id), ...ways],
  }
}

export const unlandedJob = (job: Job, { files }: LandError): NeedsYouItem => {
  const { id } = job.card
  const { why, label } = notAdded(files)
  return {
    ...about(job),
    kind: 'failed',
    sentence: line(fromLine(job.name), why),
    buttons: [
      {
        label,
        action: files?.length ? { type: 'card_save_edits', id } : { type: 'blocker_retry', cardId: id },
      },
    ],
  }
}

/** It waits for work that won't come. */
export const strandedJob = (job: Job): NeedsYouItem => ({
  ...stuck(job, WAITS_IN_VAIN, [{ label: 'Keep going', action: { type: 'wait_stop', id: job.card.id } }]),
  stopped: 'danger',
})

/** The plan leaves it to the owner to say when it can begin: it needs a sign-in, say, or a decision. */
export const heldJob = ({ id, title }: BoardCard, entry: PlanEntry, agentId: string): NeedsYouItem => ({
  id: `card:${id}`,
  kind: 'checkin',
  title,
  sentence: line('Needs you before it can start', plainWords(entryReason(entry) ?? '')),
  cardId: id,
  from: agentId,
  buttons: [
    { label: 'Start it', action: { type: 'card_delegate', id, agentId } },
    ASK_FOR_CHANGE,
    { label: 'Skip it', action: fixAction({ id: `card:${id}` }, 'skip') },
  ],
})

/** Other work goes on once somebody has done this job, who is no agent. A run can go on without it. */
export const personsJob = ({ id, title, assignee = '' }: BoardCard, isInRun: boolean): NeedsYouItem => ({
  id: `card:${id}`,
  kind: 'checkin',
  title,
  sentence: capitalized(whoDoes(assignee)),
  cardId: id,
  buttons: [
    { label: "It's done", action: { type: 'card_move', id, column: 'done' } },
    ...(isInRun ? [{ label: 'Skip it', action: fixAction({ id: `card:${id}` }, 'skip') }] : []),
  ],
})

/** A run that failed. It may have had no card. */
export const failedJob = (
  { id, at, taskId, cardId, title, agentId, summary }: InboxItem,
  { card, task, name, doer }: Omit<Job, 'card'> & { readonly card: BoardCard | undefined },
  notes: readonly Note[],
): NeedsYouItem => {
  const failure = failureOf(summary)
  const { stopped, tone, signIn } = failure
  const retry = { type: 'task_retry', taskId } as const
  const story = card && stuckStory(card, task, name, notes, doer, true)
  return {
    id: `inbox:${id}`,
    kind: 'failed',
    title: stuckTitle(card?.title ?? title, name),
    sentence: stopped === WENT_WRONG ? "It couldn't be finished" : withoutStop(stopped),
    cardId,
    from: agentId,
    stopped: tone,
    ...(story && {
      story: {
        ...story,
        ...failure,
        stoppedAt: at,
      },
    }),
    buttons: [
      // Without a card, only the hire that had it can try again.
      ...(card || name ? [{ label: 'Try again', action: retry }] : []),
      ...(signIn ? [SIGN_IN] : []),
      { label: 'Dismiss', action: { type: 'inbox_dismiss', id } },
    ],
  }
}

/** Tells one time that a card needs the owner from the next. */
export const causeOf = ({ taskId, needsInput, landError, waiting, review }: BoardCard): string =>
  [taskId, needsInput?.since, landError?.at, waiting?.blocked?.at, review?.at].join()

const about = ({ card, task }: Pick<Job, 'card' | 'task'>) => ({
  id: `card:${card.id}`,
  cause: causeOf(card),
  title: card.title,
  cardId: card.id,
  from: task?.agentId,
})

const asking = (job: Job): Omit<NeedsYouItem, 'buttons'> => ({
  ...about(job),
  kind: 'question',
  title: questionTitle(job.name),
  // Until then, none of a standing job's next dates starts another.
  sentence: line(forJob(job.card.title), job.task?.routineId && "Comes back once you've answered"),
})

const stuck = (job: Job, sentence: string, buttons: readonly NeedButton[]): NeedsYouItem => ({
  ...about(job),
  kind: 'failed',
  title: stuckTitle(job.card.title, job.name),
  stopped: 'warn',
  sentence,
  buttons,
})

const answers = ({ id }: BoardCard, labels: readonly string[]): readonly NeedButton[] =>
  labels.map(label => ({ label, action: cardAnswer(id, label) }))

const tryAgain = (card: BoardCard, task: Task | undefined): readonly NeedButton[] =>
  card.taskId ? [{ label: 'Try again', action: retryAction(card, card.taskId, task) }] : []

const withoutStop = (sentence: string): string => sentence.replace(/\.$/, '')
