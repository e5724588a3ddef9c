/** The changelog: what agents finished, failed at, reviewed and noted. Entries never change. */
import type { WorkNote } from './board'
import type { Timestamp } from './timestamp'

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

/** What a card left for whoever goes on after it: its notes, and its last finish with all that followed. */
export const contextFor = (entries: readonly ChangelogEntry[], cardId: string): readonly ChangelogEntry[] => {
  const own = entries.filter(entry => entry.cardId === cardId)
  const finish = own.findLastIndex(({ kind }) => kind === 'finished')
  return own.filter(({ kind }, at) => kind === 'note' || kind === 'migrated' || (finish >= 0 && at >= finish))
}

/** An entry as an agent reads it. */
export const entryText = (entry: ChangelogEntry, agentName = entry.agentId): string => {
  const { kind, at, cardTitle, title, summary, files, review, costUsd } = entry
  const day = new Date(at).toISOString().slice(0, 10)
  return [
    `### ${KIND_WORDS[kind] ?? 'Note'}: ${cardTitle ?? title ?? '(no card)'} (${agentName}, ${day})`,
    summary.trim(),
    files?.length && `Files: ${files.join(', ')}`,
    review && `Verdict: ${review.verdict}${review.notes ? `. ${review.notes}` : ''}`,
    costUsd && `Cost: $${costUsd.toFixed(2)}`,
  ]
    .filter(Boolean)
    .join('\n')
}

const KIND_WORDS: Readonly<Partial<Record<ChangelogEntry['kind'], string>>> = {
  finished: 'Finished',
  failed: "Couldn't finish",
  review: 'Review',
  migrated: 'Report',
}
