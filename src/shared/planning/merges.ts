/** Merges: which cards of a plan say the same, and what the card that is kept becomes. Nothing they ask for is lost. */
import { unique } from '../basics/lists'
import { bareWords } from '../basics/words'
import type { BoardCard } from '../board/board'
import { contextOf, doneWhenItems } from '../board/briefs'
import { cardsById } from '../board/cardIndex'
import { isLikelyDuplicate } from '../board/similarity'
import type { AutopilotRun, PlanEntry, PlanMerge } from './autopilot'
import type { MergeDraft } from './consolidation'

/** Why two cards count as one when no model said so. */
export const SAME_WORDS = 'Same title words and files.'

/** Every pair of planned cards that look alike; the earlier one is kept. `mergeSuggestions` settles among them. */
export const codeDuplicates = (
  plan: readonly Pick<PlanEntry, 'cardId'>[],
  board: readonly BoardCard[],
): readonly PlanMerge[] => {
  const cards = plan.flatMap(({ cardId }) => cardsById(board).get(cardId) ?? [])
  return cards.flatMap((keep, index) =>
    cards
      .slice(index + 1)
      .filter(drop => isLikelyDuplicate(keep, drop))
      .map((drop): PlanMerge => ({ keepId: keep.id, dropId: drop.id, reason: SAME_WORDS, by: 'code' })),
  )
}

/** The merges that a plan offers. The first suggestion wins: no card is dropped twice, or both kept and dropped. */
export const mergeSuggestions = (
  suggestions: readonly PlanMerge[],
  planned: ReadonlySet<string>,
): readonly PlanMerge[] => {
  const [kept, dropped] = [new Set<string>(), new Set<string>()]
  return suggestions.filter(({ keepId, dropId }) => {
    if (keepId === dropId || !planned.has(keepId) || !planned.has(dropId)) return false
    if (dropped.has(dropId) || dropped.has(keepId) || kept.has(dropId)) return false
    kept.add(keepId)
    dropped.add(dropId)
    return true
  })
}

/** The merges of a run that are ticked. */
export const activeMerges = ({ merges = [] }: Pick<AutopilotRun, 'merges'>): readonly PlanMerge[] =>
  merges.filter(({ selected }) => selected !== false)

/** The cards that those will close. */
export const mergedAway = (run: Pick<AutopilotRun, 'merges'>): ReadonlySet<string> =>
  new Set(activeMerges(run).map(({ dropId }) => dropId))

type Mergeable = Pick<BoardCard, 'title' | 'description' | 'problem' | 'solution' | 'doneWhen' | 'files'>

/** The fields that the kept card takes. A dropped card without a Problem gives its own text as that. */
export const mergedFields = (keep: Mergeable, drop: Mergeable): Partial<Omit<Mergeable, 'title'>> => {
  const join = (ours = '', theirs = ''): string => {
    if (ours.includes(theirs.trim())) return ours
    return ours.trim() ? `${ours.trim()}\n\nFrom “${drop.title}”: ${theirs.trim()}` : theirs.trim()
  }
  const files = unique([...(keep.files ?? []), ...(drop.files ?? [])])
  const plain = !hasProblem(keep) && !hasProblem(drop)
  const problem = plain ? '' : alsoAsked(join(keep.problem, problemOf(drop)), keep, [drop])
  const solution = join(keep.solution, drop.solution)
  const doneWhen = join(keep.doneWhen, drop.doneWhen)
  const description = plain ? alsoAsked(join(keep.description, drop.description), keep, [drop]) : ''
  return {
    ...(files.length > 0 && { files }),
    ...(problem && { problem }),
    ...(solution && { solution }),
    ...(doneWhen && { doneWhen }),
    ...(description && { description }),
  }
}

/** One card's worth of text from several, the one to keep first. */
export const draftFromCards = (cards: readonly Mergeable[]): MergeDraft => {
  // Once any of them has a Problem, the merged description is no longer read.
  const [first, ...others] = cards
  const texts = cards.filter(card => card === first || !asksByTitle(card))
  const told = texts.some(hasProblem) ? texts.map(card => ({ ...card, problem: problemOf(card) })) : texts
  const merged = told.reduce((keep, drop) => ({ ...keep, ...mergedFields(keep, drop) }))
  const { title, description, problem, solution = '', doneWhen = '' } = merged
  return { title, problem: alsoAsked(problem || description, merged, others), solution, doneWhen }
}

/** A merged Done when, with every item of its cards that it left out added at the end. */
export const keepRequirements = (doneWhen: string, cards: readonly Pick<BoardCard, 'doneWhen'>[]): string => {
  const said = bareWords(doneWhen)
  const missing = cards
    .flatMap(card => doneWhenItems(card.doneWhen))
    .filter(item => !said.includes(bareWords(item)))
  return [doneWhen.trim(), ...unique(missing).map(item => `- ${item}`)].filter(Boolean).join('\n')
}

/** Whether all that a card asks for stands in its title. */
const asksByTitle = ({ description, problem, solution, doneWhen }: Mergeable): boolean =>
  ![description, problem, solution, doneWhen].some(text => text?.trim())

/** A text of the kept card, with the titles of those that are dropped and have nothing else to say. */
const alsoAsked = (text: string, keep: Mergeable, dropped: readonly Mergeable[]): string => {
  const titles = dropped
    .filter(card => asksByTitle(card) && bareWords(card.title) !== bareWords(keep.title))
    .map(({ title }) => `Also: ${title.trim()}`)
  return titles.length ? [text.trim(), ...titles].filter(Boolean).join('\n\n') : text
}

const hasProblem = ({ problem }: Mergeable): boolean => Boolean(problem?.trim())

const problemOf = (card: Mergeable): string | undefined =>
  hasProblem(card) ? card.problem : contextOf(card.description)
