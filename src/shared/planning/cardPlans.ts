/** The planner of a card that was added with nobody on it: what it is shown, and which of its answers can be used. */
import { assertNever } from '../basics/assertNever'
import { cutText } from '../basics/cutText'
import { DAY } from '../basics/durations'
import type { Timestamp } from '../basics/timestamp'
import { type BoardCard, type CardPlan, wasReplaced } from '../board/board'
import { isThin } from '../board/fleshOut'
import type { BriefSections, JobTraits } from '../board/jobs'
import { similarity } from '../board/similarity'
import type { Task } from '../tasks/tasks'
import { findTask, isUnderWay, type Tasks } from '../tasks/taskStates'

export const CARD_PLAN_OUTCOMES = ['new', 'duplicate', 'merge', 'follow-up', 'done', 'no-fit'] as const

/** What the planner makes of a card. Which fields it needs depends on the outcome. */
export type CardPlanAnswer = BriefSections &
  Pick<JobTraits, 'difficulty' | 'size' | 'kind'> & {
    readonly outcome: (typeof CARD_PLAN_OUTCOMES)[number]
    /** The card that was there already. */
    readonly cardId?: string
    readonly reason?: string
    readonly agent?: string
    readonly title?: string
    readonly suggest?: Task['suggest']
    readonly merged?: Extract<CardPlan, { status: 'merge' }>['merged']
    readonly note?: string
  }

export type Teammate = { readonly id: string; readonly name: string; readonly role: string }

type CardState = 'done' | 'in review' | 'draft' | 'running' | 'not started'

/** Where a card stands, in the planner's words. */
const cardState = ({ column, taskId }: BoardCard, tasks: Tasks): CardState => {
  if (column === 'done') return 'done'
  if (column === 'review') return 'in review'
  const task = findTask(tasks, taskId)
  if (task?.status === 'proposed') return 'draft'
  return isUnderWay(task) || column === 'doing' ? 'running' : 'not started'
}

/** Whether another card can still be merged into it. */
export const takesMerge = (card: BoardCard, tasks: Tasks): boolean =>
  ['draft', 'not started'].includes(cardState(card, tasks))

/** Whether its work is under way, so that what belongs to it comes as a follow-up. */
export const takesFollowUp = (card: BoardCard, tasks: Tasks): boolean =>
  ['running', 'in review'].includes(cardState(card, tasks))

const MOST_CANDIDATES = 40
const DONE_COUNTS_MS = 14 * DAY

/** The cards that a new one is checked against, the most alike first. */
export const planCandidates = (
  card: BoardCard,
  board: readonly BoardCard[],
  now: Timestamp,
): readonly BoardCard[] =>
  board
    .filter(other => other.id !== card.id && !wasReplaced(other))
    .filter(({ column, updatedAt }) => column !== 'done' || now - updatedAt <= DONE_COUNTS_MS)
    .map(other => {
      const { title, files } = similarity(card, other)
      return { other, score: title + files }
    })
    .toSorted((a, b) => b.score - a.score || b.other.updatedAt - a.other.updatedAt)
    .slice(0, MOST_CANDIDATES)
    .map(({ other }) => other)

const LONGEST_CARD = 3000
const LONGEST_LINE = 300
const MOST_FILES = 6

/** With `skipCheck` the person has chosen to keep the card as work of its own. */
export const cardPlanPrompt = (
  { id, title, description, files }: BoardCard,
  candidates: readonly BoardCard[],
  tasks: Tasks,
  team: readonly Teammate[],
  { skipCheck }: { readonly skipCheck: boolean },
): string =>
  `[Plan card] A card was added to the board with no one on it. Plan it in the background.

## The card (${id})
“${title}”
${cutText(description.trim(), LONGEST_CARD) || '(No brief yet.)'}${files?.length ? `\nFiles: ${files.join(', ')}` : ''}

## The board (open cards, and done in the last 14 days; read_card for one in full)
${candidates.map(card => candidateLine(card, tasks)).join('\n') || '(Nothing else on the board.)'}

## The team
${team.map(mate => `- ${mate.id}: ${mate.name}, ${mate.role}`).join('\n') || '(Nobody yet.)'}

${skipCheck ? 'The user already chose to keep this card as its own work: plan it as new (or no-fit).' : CHECK}

For new: pick the teammate who owns this kind of work, and sharpen the brief: Problem / Solution / Done when, and the specific files. Find those by looking in the code with Read, Grep and Glob; don't guess them. Keep what the card says.

Answer by calling plan_card once.`

const CHECK = `First check it against the board. Answer with one outcome:
- new: separate work. Plan it.
- duplicate: the same work as an open card. Give its cardId.
- merge: it overlaps a card that hasn't started (draft or not started) and belongs in it. Give its cardId, and in merged that card's Problem / Solution / Done when with this card's points folded in.
- follow-up: it adds to a card that is running or in review. Give its cardId, and in note what its agent should do.
- done: a done card already did it. Give its cardId.
- no-fit: no one on the team does this kind of work.
Answer duplicate, merge, follow-up or done only when you are sure; otherwise answer new.`

const candidateLine = (card: BoardCard, tasks: Tasks): string => {
  const { id, title, description, problem, solution = '', files } = card
  const brief = (problem ? `Problem: ${problem} Solution: ${solution}` : description)
    .replaceAll(/\s+/g, ' ')
    .trim()
  const shown = brief.length > LONGEST_LINE ? `${cutText(brief, LONGEST_LINE)}…` : brief
  const touches = files?.length ? ` · files: ${files.slice(0, MOST_FILES).join(', ')}` : ''
  return `- ${id} [${cardState(card, tasks)}] “${title}”: ${shown}${touches}`
}

/** What an answer is checked against: the board as it is when the answer comes. */
type PlanScene = {
  readonly cardId: string
  readonly board: { readonly get: (id: string | undefined) => BoardCard | undefined }
  readonly tasks: Tasks
  readonly teamIds: readonly string[]
  readonly skipCheck: boolean
}

/** Why an answer can't be used, in words for the planner; nothing when it can. */
export const checkAnswer = (answer: CardPlanAnswer, scene: PlanScene): string | undefined => {
  const { outcome, agent = '', cardId = '' } = answer
  const { board, tasks, teamIds, skipCheck } = scene
  if (outcome === 'no-fit') return undefined
  if (outcome === 'new') {
    if (!teamIds.includes(agent)) {
      return `No teammate "${agent}". Use an id from the team list: ${teamIds.join(', ') || 'nobody'}. If no one fits, answer no-fit.`
    }
    return isThin(answer) ? 'A new card needs problem, solution and doneWhen.' : undefined
  }
  if (skipCheck) return 'The user chose to keep this card: answer new or no-fit.'
  const target = cardId === scene.cardId ? undefined : board.get(cardId)
  if (!target) return `No card ${cardId} on the board. Use an id from the list.`
  const title = `“${target.title}”`
  switch (outcome) {
    case 'duplicate':
      return target.column === 'done' ? `${title} is done: answer done, not duplicate.` : undefined
    case 'merge':
      if (!takesMerge(target, tasks)) {
        return `${title} has started, so it can't take a merge. Answer follow-up if it's running, or new.`
      }
      return isThin(answer.merged ?? {})
        ? 'A merge needs `merged` with problem, solution and doneWhen.'
        : undefined
    case 'follow-up':
      if (!takesFollowUp(target, tasks)) {
        return `${title} isn't running or in review. Answer merge if it hasn't started, or new.`
      }
      return answer.note?.trim() ? undefined : 'A follow-up needs `note`.'
    case 'done':
      return target.column === 'done' ? undefined : `${title} isn't done.`
    default:
      return assertNever(outcome)
  }
}
