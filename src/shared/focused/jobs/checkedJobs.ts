/** The jobs that the checker looked at. */
import { grouped, unique } from '../../basics/lists'
import type { Timestamp } from '../../basics/timestamp'
import type { BoardCard } from '../../board/board'
import type { ChangelogEntry } from '../../board/changelog'
import type { Note } from '../../documents/notes'
import { withoutMarks } from '../../documents/withoutMarks'
import { needOfCard, type Standings } from '../../standing/cardNeeds'
import { isActiveTask, type Task } from '../../tasks/tasks'
import { findTask } from '../../tasks/taskStates'
import { nameIn } from '../plainWords'
import { jobDocument } from './jobTexts'
import { reviewedBy } from './simpleBoard'

export type CheckedJob = {
  readonly cardId: string
  readonly title: string
  /** The name of who did the work. */
  readonly who?: string
  /** The checker's latest word on it. */
  readonly passed: boolean
  readonly at: Timestamp
  /** The document that the job made. */
  readonly docId?: string
  readonly sentBack?: SendBack & {
    /** What has happened to the job since. */
    readonly next: string
  }
}

type SendBack = { readonly at: Timestamp; readonly reason: string }

type Work = Standings & {
  readonly notes?: readonly Note[]
  readonly changelog?: readonly ChangelogEntry[] | undefined
}

export const FIXED = 'Fixed, then passed'
export const FINISHED = 'Finished'

/** Those that were sent back first, each group with the newest first. */
export const checkedJobs = (office: Work, checkerId: string): readonly CheckedJob[] => {
  const { agents, board, tasks, notes = [], changelog = [] } = office
  const logged = loggedSendBacks(changelog, checkerId)
  const notesOf = notesByCard(notes)
  const jobs = board.flatMap((card): readonly CheckedJob[] => {
    const review = card.review?.by === checkerId ? card.review : undefined
    const sentBack =
      review?.verdict === 'fail' ? { at: review.at, reason: firstLine(review.notes) } : logged.get(card.id)
    const passed = review?.verdict === 'pass'
    if (card.mergedInto || (!passed && !sentBack)) return []
    const task = findTask(tasks, card.taskId)
    const who = nameIn(agents, task?.agentId ?? card.assignee)
    const docId = jobDocument(card, notesOf(card))?.id
    return [
      {
        cardId: card.id,
        title: card.title,
        passed,
        at: Math.max(review?.at ?? 0, sentBack?.at ?? 0),
        ...(who && { who }),
        ...(docId && { docId }),
        ...(sentBack && {
          sentBack: {
            ...sentBack,
            next: passed && review.at >= sentBack.at ? FIXED : nextOf(card, task, who, office),
          },
        }),
      },
    ]
  })
  return jobs.toSorted(
    (a, b) =>
      Number(b.sentBack !== undefined) - Number(a.sentBack !== undefined) ||
      (b.sentBack ?? b).at - (a.sentBack ?? a).at,
  )
}

/** The latest for each card. A card keeps only its last review, which may be another's. */
const loggedSendBacks = (
  changelog: readonly ChangelogEntry[],
  checkerId: string,
): ReadonlyMap<string, SendBack> => {
  const latest = new Map<string, SendBack>()
  for (const { at, kind, cardId, review } of changelog) {
    if (kind !== 'review' || !cardId || review?.by !== checkerId || review.verdict !== 'fail') continue
    if (at > (latest.get(cardId)?.at ?? -Infinity))
      latest.set(cardId, { at, reason: firstLine(review.notes) })
  }
  return latest
}

/** Finds the notes that a card links, or that link it, without a look at each. */
const notesByCard = (notes: readonly Note[]): ((card: BoardCard) => readonly Note[]) => {
  const byId = new Map(notes.map(note => [note.id, note]))
  const linking = grouped(
    notes.flatMap(note => note.cardIds.map(cardId => ({ cardId, note }))),
    ({ cardId }) => cardId,
  )
  return ({ id, noteIds }) =>
    unique([
      ...noteIds.flatMap(noteId => byId.get(noteId) ?? []),
      ...(linking.get(id) ?? []).map(({ note }) => note),
    ])
}

const nextOf = (
  card: BoardCard,
  task: Task | undefined,
  who: string | undefined,
  office: Standings,
): string => {
  const { column, review } = card
  if (needOfCard(card, office)) return 'Waiting on you'
  if (column === 'review') return review?.verdict === 'running' ? 'Being checked again' : reviewedBy(card)
  const isBeingFixed = column === 'doing' || isActiveTask(task?.status)
  if (isBeingFixed) return `${who ?? 'The team'} is fixing it`
  return column === 'done' ? FINISHED : 'Not picked up yet'
}

/** The first line of a review's notes that says something, as plain text. */
export const firstLine = (notes = ''): string =>
  notes
    .split('\n')
    .map(line => withoutMarks(line.replace(/^\s*\d+[.)]\s+/, '')).trim())
    .find(Boolean) ?? ''
