/** Consolidate: how a model is asked which waiting cards are about one thing, and what its answer must keep. */
import { unique } from '../basics/lists'
import { recordsIn, textOf } from '../basics/modelAnswers'
import { roundToCents } from '../basics/roundToCents'
import { listOf } from '../basics/shapes'
import type { BoardCard } from '../board/board'
import { isLikelyDuplicate, sameFeature } from '../board/similarity'
import { cardBlock, numberedItems, oneLine } from './cardLines'
import { isConsolidatable, type MergeGroup } from './consolidation'
import { codeSaving } from './estimates'
import { draftFromCards, keepRequirements, SAME_WORDS } from './merges'

const LONGEST_PROBLEM = 400

/** A reason that groups cards by who has them or where they lie, which is never a reason to merge. */
const BY_PLACE =
  /\b(same|share|shared|both)\b[^.]*\b(agent|assignee|owner|column|sprint|backlog|todo|to do|phase)\b/i

/**
 * The keys asked for here are the ones that `checkGroups` and `groupOf` read, so a renamed key
 * must change in both places. The answer is still checked against the rules, since a model may not
 * follow them.
 */
export const consolidatePrompt = (cards: readonly BoardCard[]): string =>
  `These cards are waiting in a software team's To do and Backlog. Find cards that are about the same thing, so each can be merged into one card.

The rule:
- Group only cards that refine the same feature or aspect: the same screen element, the same behaviour, or the same bug.
- Never group cards because they share an agent, a column or a sprint.
- Different features stay apart, even when they touch the same files.
- A card without a partner stays out. Most cards have none, so expect few groups or none.

For each group give:
- "cardIds": the ids, the card to keep first.
- "reason": a few words that name the feature, such as "Both refine the search box".
- "title", "problem", "solution", "doneWhen": the merged card. Keep every requirement and Done when item of each card; drop or weaken none.
- "savingUsd": a rough saving in dollars.

Answer with JSON only: {"groups": [...]}.

Cards:
${cards.map(waitingCardBlock).join('\n')}`

/** The groups of an answer that keep every rule, then the likely duplicates it missed. No card is in two. */
export const checkGroups = (answer: string, board: readonly BoardCard[]): readonly MergeGroup[] => {
  const open = board.filter(isConsolidatable)
  // Cards not yet in a group. Both passes draw from this map, so a card taken by the model's
  // groups can't turn up again as a duplicate.
  const free = new Map(open.map(card => [card.id, card]))
  const groups: MergeGroup[] = []
  const take = (group: MergeGroup) => {
    groups.push(group)
    for (const id of group.cardIds) free.delete(id)
  }

  for (const said of recordsIn(answer, 'groups')) {
    // Ids that are repeated, unknown, already started or taken by an earlier group drop out, and
    // the group is judged on the cards left. The answer's order is kept, so the card to keep stays
    // first.
    const cards = unique(listOf(said.cardIds).map(String)).flatMap(id => free.get(id) ?? [])
    const reason = textOf(said.reason)
    // A refused group takes no cards, so they remain free for a later group or for the duplicate
    // check.
    if (cards.length > 1 && reason && !BY_PLACE.test(reason) && sameFeature(cards))
      take(groupOf(cards, reason, 'model', said))
  }
  // Duplicates are offered in pairs: of three alike cards, the first two in board order form a
  // group and the third is left over unless it has another match.
  for (const [index, card] of open.entries()) {
    if (!free.has(card.id)) continue
    const twin = open.slice(index + 1).find(other => free.has(other.id) && isLikelyDuplicate(card, other))
    if (twin) take(groupOf([card, twin], SAME_WORDS, 'code'))
  }
  return groups
}

/** The draft replaces a card's Solution and Done when, so the model sees those whole. */
const waitingCardBlock = (card: BoardCard): string =>
  cardBlock(card, {
    problem: oneLine(card.problem || card.description, LONGEST_PROBLEM) || '(none)',
    solution: oneLine(card.solution),
    'done when': numberedItems(card),
    files: card.files?.join(', '),
    area: card.scope,
  })

/**
 * Without `said`, as for duplicates found by code, the whole draft comes from the cards
 * themselves.
 */
const groupOf = (
  cards: readonly BoardCard[],
  reason: string,
  by: MergeGroup['by'],
  said: Readonly<Record<string, unknown>> = {},
): MergeGroup => {
  const cardIds = cards.map(({ id }) => id)
  const fallback = draftFromCards(cards)
  // Each field falls back by itself, so an answer without a title can still supply the solution.
  // Done when goes through `keepRequirements` even if the model wrote it, which puts back items it
  // left out.
  const draft = {
    title: textOf(said.title) || fallback.title,
    problem: textOf(said.problem) || fallback.problem,
    solution: textOf(said.solution) || fallback.solution,
    doneWhen: keepRequirements(textOf(said.doneWhen) || fallback.doneWhen, cards),
  }
  // A negative or non-numeric saving is replaced by `codeSaving`: estimates of 1 and 2 dollars
  // give 0.25 × (3 − 2) = 0.25. Zero is accepted as said. With no estimates the field is left off.
  const savingUsd =
    typeof said.savingUsd === 'number' && said.savingUsd >= 0
      ? roundToCents(said.savingUsd)
      : codeSaving(cards)
  // No card is in two groups, so the first card's id is enough to tell the groups apart.
  return { id: `g-${cardIds[0]}`, cardIds, reason, draft, ...(savingUsd !== undefined && { savingUsd }), by }
}
