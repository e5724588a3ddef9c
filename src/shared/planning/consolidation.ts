/** Ways to regroup cards: merge those about one thing, split a large one, run small ones in one task. */
import { type BoardCard, isUnstartedColumn } from '../board/board'
import type { BriefSections } from '../board/jobs'

/** Only work that hasn't started is regrouped. */
export const isConsolidatable = ({ column }: BoardCard): boolean => isUnstartedColumn(column)

/** What a merged card will say. */
export type MergeDraft = {
  readonly title: string
  readonly problem: string
  readonly solution: string
  readonly doneWhen: string
}

/** Cards that are one piece of work. */
export type MergeGroup = {
  readonly id: string
  /** The card to keep comes first. */
  readonly cardIds: readonly string[]
  readonly reason: string
  readonly draft: MergeDraft
  readonly savingUsd?: number
  /** Found by a model, or by likeness alone. */
  readonly by: 'model' | 'code'
}

/** Small cards that run in one task: that of the first. */
export type BundleSuggestion = {
  readonly id: string
  readonly cardIds: readonly string[]
  readonly reason: string
}

/** A large card that would go better in parts. */
export type SplitSuggestion = {
  readonly id: string
  readonly cardId: string
  readonly reason: string
  readonly children: readonly SplitChild[]
}

/** One card made from a part of a larger one. */
export type SplitChild = MergeDraft & {
  readonly files: NonNullable<BriefSections['files']>
  /** The positions of the earlier children it waits for. */
  readonly after?: readonly number[]
}

/** All that Optimize found on the board. */
export type Consolidation = {
  readonly merges: readonly MergeGroup[]
  readonly bundles: readonly BundleSuggestion[]
  readonly splits: readonly SplitSuggestion[]
}
