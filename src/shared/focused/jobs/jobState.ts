/** How a job stands, and how it got there. */
import type { Timestamp } from '../../basics/timestamp'
import { capitalized } from '../../basics/words'
import { type BoardCard, type CardReview, isQuestion } from '../../board/board'
import type { ChangelogEntry } from '../../board/changelog'
import { doneByPerson, wasCancelled } from '../../board/doneNotes'
import { isPerson, personName } from '../../board/people'
import { checkerName } from '../../board/reviewMarks'
import { isLanding, waitsToPush } from '../../landing/outcome'
import { wasSkipped } from '../../planning/run/skipped'
import { isAskedHere, type Limits, needOfCard, type Standings } from '../../standing/cardNeeds'
import type { Task } from '../../tasks/tasks'
import { asksPerson, findTask, wasStopped } from '../../tasks/taskStates'
import { type Named, nameIn } from '../plainWords'
import { BEING_ADDED, goesOnByItself, reviewedBy } from './simpleBoard'

/**
 * "Stopped" comes with three dots: needs when the owner has to act, error for a run that failed
 * without being stopped, and free for one that was stopped and needs nothing.
 */
type JobState = { readonly dot: 'needs' | 'busy' | 'free' | 'error'; readonly word: string }

const WAITING: JobState = { dot: 'needs', word: 'Waiting on you' }
const STOPPED: JobState = { dot: 'needs', word: 'Stopped' }
const WORKING: JobState = { dot: 'busy', word: 'Working' }
const free = (word: string): JobState => ({ dot: 'free', word })

/** A job in a chat may be a run of an earlier `task`, or have no card. */
export const jobState = (
  card: BoardCard | undefined,
  office: Standings,
  task: Task | undefined = findTask(office.tasks, card?.taskId),
): JobState => {
  // The first test that fits decides, so the order below is the rule: a park, a cancellation, a
  // check, the run's own status, landing, the owner's need and last the column.
  const { agents } = office
  // An agent's run isn't how it got done.
  const status = card && doneByPerson(card) ? undefined : task?.status
  const park = card?.needsInput
  if (card && park) {
    const byItself = goesOnByItself(park, office)
    if (byItself) return free(byItself)
    // A park that isn't asked here doesn't end the search, and the tests below find the word.
    if (isAskedHere(card, office)) return isQuestion(park) ? WAITING : STOPPED
  }
  // A run that is still going outranks the cancellation.
  if (card && wasCancelled(card) && status !== 'running') return free('Cancelled')
  const need = card && needOfCard(card, office)
  // A need of the kind 'chat' outranks the check. The job then gets its word from the run's status
  // or from the need further down.
  if (card?.review?.verdict === 'running' && need?.kind !== 'chat') {
    return { dot: 'busy', word: `Being checked by ${checkerName(card, agents)}` }
  }
  if (status === 'running') return asksPerson(task, agents) ? WAITING : WORKING
  const needsOwner = need !== undefined
  // A queued job that needs the owner won't start by itself, so it doesn't read "Up next".
  if (status === 'queued' || status === 'waiting') return needsOwner ? STOPPED : free('Up next')
  if (status === 'input') return WAITING
  if (card && card.column !== 'done' && wasSkipped(card)) return free('Skipped')
  if (task && status === 'failed') {
    if (!wasStopped(task)) return { dot: 'error', word: 'Stopped' }
    return needsOwner ? STOPPED : free('Stopped')
  }
  if (status === 'declined') return free('Dismissed')
  const { worktrees = {} } = office
  // Stands before the general need, so work on its way in shows as such unless the push itself
  // waits for the owner.
  if (card && isLanding(card, worktrees))
    return waitsToPush([card], worktrees) ? WAITING : { dot: 'busy', word: BEING_ADDED }
  if (needsOwner) return WAITING
  // Reached only when nothing is needed from the owner, so the review is someone else's.
  if (card?.column === 'review') return free(reviewedBy(card))
  // Work that has to be done over keeps its last task until somebody starts it.
  if ((status === 'done' && card?.column !== 'todo') || card?.column === 'done') return free('Done')
  return card?.column === 'doing' ? WORKING : free('Not started')
}

export type ProgressLine = { readonly at: Timestamp; readonly text: string }

type History = Limits & {
  readonly changelog?: readonly ChangelogEntry[] | undefined
  readonly agents?: Named
}

/** Oldest first. */
export const jobTimeline = (
  card: BoardCard,
  office: History,
  worker = 'The hire',
): readonly ProgressLine[] => {
  // Without `agents` no name is found, and the lines fall back on words like "Your manager" and
  // "The checker".
  const { changelog = [], agents = [] } = office
  const { createdBy, createdAt, startedAt, updatedAt, review, needsInput: park, ownerAnswers = [] } = card
  const lines: ProgressLine[] = []
  const add = (at: Timestamp, text: string): void => void lines.push({ at, text })

  if (createdAt) add(createdAt, `${askerOf(createdBy, agents)} asked for it`)
  if (startedAt) add(startedAt, `${worker} started`)
  // An answer without a time of its own is placed at the job's start, or at the card's last update
  // if it never started.
  for (const { question, answer, at = startedAt ?? updatedAt } of ownerAnswers) {
    add(at, `${worker} asked: “${question}” You answered: “${answer}”`)
  }
  // Sorted before the search, so that `first` is the earliest finish whatever order the changelog
  // has.
  const entries = changelog.filter(({ cardId }) => cardId === card.id).toSorted((a, b) => a.at - b.at)
  const first = entries.find(({ kind }) => kind === 'finished')
  for (const entry of entries) {
    const { at, kind, summary } = entry
    // The manager may have taken it over since.
    const name = nameIn(agents, entry.agentId) ?? worker
    // Compares the entry itself, not its time. With finishes at 10 and 20, the first reads "a
    // first version" and the second "the changes".
    if (kind === 'finished')
      add(at, `${name} finished ${entry === first ? 'a first version' : 'the changes'}`)
    if (kind === 'failed') add(at, wasStopped({ result: summary }) ? 'Stopped' : `${name} couldn't finish`)
    if (kind === 'review' && entry.review) add(at, verdictLine(entry.review, agents))
  }
  // The changelog has the agents' verdicts; a person's stands on the card until the next check.
  if (review && isPerson(review.by)) add(review.at, verdictLine(review, agents))
  if (review?.verdict === 'running') {
    const checker = checkerName(card, agents)
    add(review.at, `${nameIn(agents, review.by) ?? capitalized(checker)} is checking it`)
  }
  // A park that goes on by itself asks nothing of the owner, so it gets no line.
  if (park && !goesOnByItself(park, office)) {
    const what = isQuestion(park) ? 'asked you a question' : 'stopped and is waiting on you'
    // `||` rather than `??`, so a `since` of 0 also falls back on the last update.
    add(park.since || updatedAt, `${worker} ${what}`)
  }
  // The last update stands in for the time of finishing. A cancellation is told before who did the
  // job.
  if (card.column === 'done')
    add(updatedAt, wasCancelled(card) ? 'Cancelled' : (doneByPerson(card) ?? 'Done'))
  // The lines were added by kind, not by time. The sort is stable, so at equal times "asked for
  // it" stays above "started".
  return lines.toSorted((a, b) => a.at - b.at)
}

const askerOf = (createdBy: string | undefined, agents: Named): string => {
  // A card without a creator counts as the owner's own. An id that is neither a person nor a known
  // agent becomes "Your manager".
  if (!createdBy || createdBy === 'me') return 'You'
  return isPerson(createdBy) ? personName(createdBy) : (nameIn(agents, createdBy) ?? 'Your manager')
}

const verdictLine = ({ by, verdict }: Pick<CardReview, 'by' | 'verdict'>, agents: Named): string => {
  // The owner goes first to be addressed as "You" rather than by a name.
  if (by === 'me') return verdict === 'pass' ? 'You: good to go' : 'You sent it back'
  if (isPerson(by)) return `${personName(by)}${verdict === 'pass' ? ': good to go' : ' sent it back'}`
  const checker = nameIn(agents, by) ?? 'The checker'
  return `Checked by ${checker}: ${verdict === 'pass' ? 'good to go' : 'sent back for changes'}`
}
