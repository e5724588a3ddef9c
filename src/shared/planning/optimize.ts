/** Optimize: merges, bundles and splits for the work that hasn't started. It only suggests, and changes nothing. */
import type { BoardCard } from '../board/board'
import { boardBundles } from './bundles'
import { type Consolidation, isConsolidatable, type MergeGroup, type SplitSuggestion } from './consolidation'
import { checkGroups, consolidatePrompt } from './mergeGroups'
import { checkSplits, splitPrompt, splittable } from './splits'

/** The cards as they are now. They are read again when an answer comes, since some may have started meanwhile. */
type Cards = () => readonly BoardCard[]

type Ask = (prompt: string) => Promise<string>

export const consolidate = async (cards: Cards, ask: Ask): Promise<readonly MergeGroup[]> => {
  const open = cards().filter(isConsolidatable)
  return open.length < 2 ? [] : checkGroups(await ask(consolidatePrompt(open)), cards())
}

export const suggestSplits = async (
  cards: Cards,
  ask: Ask,
  hot?: readonly string[],
): Promise<readonly SplitSuggestion[]> => {
  const large = splittable(cards())
  return large.length ? checkSplits(await ask(splitPrompt(large)), cards(), hot) : []
}

type OptimizeOptions = {
  readonly askMerge: Ask
  readonly askSplit: Ask
  readonly hot?: readonly string[] | undefined
  readonly agentName?: (agentId: string) => string
}

/** A card that is offered in a merge is offered in nothing else. */
export const optimize = async (
  cards: Cards,
  { askMerge, askSplit, hot, agentName }: OptimizeOptions,
): Promise<Consolidation> => {
  const [merges, splits] = await Promise.all([
    consolidate(cards, askMerge),
    suggestSplits(cards, askSplit, hot),
  ])
  const merged = new Set(merges.flatMap(({ cardIds }) => cardIds))
  const others = cards().filter(({ id }) => !merged.has(id))
  return {
    merges,
    bundles: boardBundles(others, agentName),
    splits: splits.filter(({ cardId }) => !merged.has(cardId)),
  }
}
