/** Handoffs: an agent's unfinished work, left for a teammate to pick up. */
import type { Timestamp } from '../basics/timestamp'

/** One handoff. */
export type Handoff = {
  readonly id: string
  /** The teammate's copy of the agent has the same id. */
  readonly agentId: string
  readonly agentName: string
  readonly from: string
  /** As typed; empty means anyone. */
  readonly to: string
  readonly title: string
  /** Markdown. */
  readonly brief: string
  readonly branch?: string
  readonly cardId?: string
  readonly status: 'open' | 'picked-up'
  /** Ends in " (dismissed)" when it was turned down. */
  readonly pickedUpBy?: string
  readonly createdAt: Timestamp
}
