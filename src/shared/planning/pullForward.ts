/** The cards that start early because their agents have nothing else to do. */
import type { BoardCard } from '../board/board'
import { firstOverlap, type Schedulable } from './runnable'

/** Cards to take from, and the sprint or phase that they belong to. */
type PullSource = { readonly cards: readonly BoardCard[]; readonly fromSprint?: string | undefined }

export type PullInput = {
  /** The ids of the agents with nothing to start. */
  readonly idle: readonly string[]
  readonly sources: readonly PullSource[]
  readonly running: readonly Schedulable[]
  readonly slots: number
  /** Without it there is no limit. */
  readonly budgetLeftUsd?: number | undefined
  readonly schedulable: (card: BoardCard) => Schedulable
  /** Whether something keeps a card from starting now, such as the cards it comes after. */
  readonly waitsOn: (card: BoardCard) => boolean
  /** Whether it is a draft that the person hasn't approved. */
  readonly proposed: (card: BoardCard) => boolean
  readonly hot?: readonly string[] | undefined
}

type Pulled = { readonly card: BoardCard; readonly fromSprint?: string | undefined }

/** At most one card for each idle agent: its first that fits the money left and overlaps nothing. */
export const pickPullForward = (input: PullInput): readonly Pulled[] => {
  const { sources, slots, schedulable, waitsOn, proposed, hot } = input
  let { budgetLeftUsd: left = Infinity } = input
  if (left <= 0) return []
  const idle = new Set(input.idle)
  const running = [...input.running]
  const picks: Pulled[] = []
  for (const { cards, fromSprint } of sources) {
    for (const card of cards) {
      if (picks.length >= slots || !idle.size) return picks
      const { assignee = '', column, blocked, needsInput, waiting, draftBrief, estimate } = card
      if (!idle.has(assignee) || column !== 'todo' || blocked || needsInput || waiting || draftBrief) continue
      const usd = estimate?.usd ?? 0
      if (usd > left || proposed(card) || waitsOn(card)) continue
      const seen = schedulable(card)
      if (firstOverlap(seen, running, hot)) continue
      picks.push({ card, fromSprint })
      idle.delete(assignee)
      running.push(seen)
      left -= usd
    }
  }
  return picks
}
