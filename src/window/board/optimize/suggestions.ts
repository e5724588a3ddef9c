/** What Optimize suggests, and how each suggestion stands on the board. */
import { assertNever } from '../../../shared/basics/assertNever'
import { sameValue } from '../../../shared/basics/sameValue'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { OfficeAction } from '../../../shared/channels/actions'
import type {
  BundleSuggestion,
  Consolidation,
  MergeDraft,
  MergeGroup,
  SplitSuggestion,
} from '../../../shared/planning/consolidation'
import { isConsolidatable } from '../../../shared/planning/consolidation'

export type Suggestion =
  | (SplitSuggestion & { readonly kind: 'split' })
  | (MergeGroup & { readonly kind: 'merge' })
  | (BundleSuggestion & { readonly kind: 'bundle' })

type Board = readonly BoardCard[]

/** The kinds in the order in which they show and are applied. */
export const KINDS = [
  {
    kind: 'split',
    title: 'Split',
    hint: 'Large cards run long, claim many files and run out of turns. Each becomes smaller cards that can run side by side.',
    done: 'Split',
  },
  {
    kind: 'merge',
    title: 'Merge',
    hint: 'Cards about the same feature, merged so the work is done once.',
    done: 'Merged',
  },
  {
    kind: 'bundle',
    title: 'Bundle',
    hint: 'Small cards for the same agent on the same files, run as one task so the files are read once.',
    done: 'Bundled',
  },
] as const

export const suggestionsOf = ({ splits, merges, bundles }: Consolidation): readonly Suggestion[] => [
  ...splits.map((split): Suggestion => ({ ...split, kind: 'split' })),
  ...merges.map((merge): Suggestion => ({ ...merge, kind: 'merge' })),
  ...bundles.map((bundle): Suggestion => ({ ...bundle, kind: 'bundle' })),
]

/** With the merged card as the person edited it, if they did. */
export const actionFor = (suggestion: Suggestion, edited: MergeDraft | undefined): OfficeAction => {
  switch (suggestion.kind) {
    case 'split':
      return { type: 'cards_split', cardId: suggestion.cardId, children: suggestion.children }
    case 'merge':
      return { type: 'cards_merge', cardIds: suggestion.cardIds, draft: edited ?? suggestion.draft }
    case 'bundle':
      return { type: 'cards_bundle', cardIds: suggestion.cardIds }
    default:
      return assertNever(suggestion)
  }
}

/** Whether the board shows that it was carried out. */
export const isApplied = (suggestion: Suggestion, board: Board): boolean => {
  const { get } = cardsById(board)
  if (suggestion.kind === 'split') return Boolean(get(suggestion.cardId)?.splitInto?.length)
  const [first, ...others] = suggestion.cardIds
  return others.every(id =>
    suggestion.kind === 'merge'
      ? get(id)?.mergedInto === first
      : get(first)?.runsWith?.includes(id) || get(id)?.bundledWith === first,
  )
}

/**
 * Whether its cards still are what it was made for. A merge and a split write new briefs from the old ones, so they
 * would undo what was edited since.
 */
export const stillFits = (suggestion: Suggestion, board: Board, startBoard: Board): boolean => {
  const { kind } = suggestion
  const ids = kind === 'split' ? [suggestion.cardId] : suggestion.cardIds
  const { get } = cardsById(board)
  return ids.every(id => {
    const card = get(id)
    if (!card || !isConsolidatable(card) || (card.taskId && kind !== 'merge')) return false
    if (kind === 'bundle') return card.column === 'todo' && card.assignee === get(ids[0])?.assignee
    return sameValue(briefOf(card), briefOf(cardsById(startBoard).get(id) ?? card))
  })
}

const briefOf = ({ description, doneWhen, files }: BoardCard) => ({ description, doneWhen, files })
