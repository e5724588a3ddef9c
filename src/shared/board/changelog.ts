/** The changelog: what agents finished, failed at, reviewed and noted. Entries never change. */
import type { Timestamp } from '../basics/timestamp'
import type { WorkNote } from './board'

/** One entry. */
export type ChangelogEntry = {
  readonly id: string
  readonly at: Timestamp
  readonly kind: 'finished' | 'failed' | 'review' | 'note' | 'migrated'
  readonly agentId: string
  readonly cardId?: string
  readonly taskId?: string
  /** The card's title at that moment. */
  readonly cardTitle?: string
  /** Names a note in a few words. */
  readonly title?: string
  readonly sprintId?: string
  /** The report, the review's notes or the note's text. */
  readonly summary: string
  /** Relative to the folder the task worked in. */
  readonly files?: readonly string[]
  readonly workNotes?: readonly Pick<WorkNote, 'title' | 'body' | 'by'>[]
  /** Where the changes are, for work done on a branch of its own. */
  readonly diff?: { readonly branch?: string; readonly commit?: string; readonly prUrl?: string }
  readonly review?: { readonly verdict: 'pass' | 'fail'; readonly by: string; readonly notes?: string }
  readonly costUsd?: number
  /** When the task was created. */
  readonly startedAt?: Timestamp
}
