/** What the person makes of each suggestion, and what the board then makes of that. */
import { useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { MergeDraft } from '../../../shared/planning/consolidation'
import type { Suggestion } from './suggestions'
import { actionFor, isApplied, stillFits } from './suggestions'

/** "sent" waits for the board to show it, and is "refused" when that doesn't come. */
type Standing = 'open' | 'sent' | 'applied' | 'refused' | 'skipped' | 'outdated'

export type Choice = {
  readonly suggestion: Suggestion
  readonly standing: Standing
  readonly checked: boolean
  /** The merged card, once the person has edited it. */
  readonly draft: MergeDraft | undefined
  readonly check: (checked: boolean) => void
  readonly edit: (draft: MergeDraft) => void
  readonly apply: () => void
  readonly skip: () => void
}

type Made = { readonly standing?: Standing; readonly checked?: boolean; readonly draft?: MergeDraft }

/** An action has no answer. The engine carries these out at once, so after this long it has said no. */
const REFUSED_AFTER_MS = 4000

export const useChoices = (
  suggestions: readonly Suggestion[],
  board: readonly BoardCard[],
  startBoard: readonly BoardCard[],
  act: (action: OfficeAction) => void,
): readonly Choice[] => {
  const [made, setMade] = useState<ReadonlyMap<Suggestion, Made>>(new Map())
  return suggestions.map(suggestion => {
    const { standing: chosen = 'open', checked = true, draft } = made.get(suggestion) ?? {}
    const change = (to: (now: Made) => Made): void =>
      setMade(all => {
        const now = all.get(suggestion) ?? {}
        return new Map(all).set(suggestion, { ...now, ...to(now) })
      })
    const standingNow = (): Standing => {
      if (chosen === 'applied' || chosen === 'skipped') return chosen
      if (isApplied(suggestion, board)) return 'applied'
      return stillFits(suggestion, board, startBoard) ? chosen : 'outdated'
    }
    const standing = standingNow()
    // It stays applied, whatever becomes of its cards later.
    if (standing === 'applied' && chosen !== 'applied') change(() => ({ standing }))
    return {
      suggestion,
      standing,
      checked: checked && standing === 'open',
      draft,
      check: value => change(() => ({ checked: value })),
      edit: edited => change(() => ({ draft: edited })),
      skip: () => change(() => ({ standing: 'skipped' })),
      apply: () => {
        act(actionFor(suggestion, draft))
        change(() => ({ standing: 'sent' }))
        setTimeout(
          () => change(now => (now.standing === 'sent' ? { standing: 'refused' } : {})),
          REFUSED_AFTER_MS,
        )
      },
    }
  })
}
