/** When and how a card lands, and when its checkout has had its day. */
import type { ProjectSettings } from '../app/projectSettings'
import { DAY } from '../basics/durations'
import type { Timestamp } from '../basics/timestamp'
import { type BoardColumn, isUnstartedColumn } from '../board/board'

/** By its pull request, or by a squash on this computer. */
export type LandingRoute = 'pr' | 'local'

export const defaultIsolation = (isRepository: boolean): ProjectSettings['isolation'] =>
  isRepository ? 'worktree' : 'shared'

/** `canPr` says that origin is on GitHub and its program is signed in; `isReviewed`, that somebody looks at the work here. */
export const landingRoute = (
  setting: ProjectSettings['landing'],
  { canPr, isReviewed }: { readonly canPr: boolean; readonly isReviewed: boolean },
): LandingRoute => (setting !== 'auto' ? setting : canPr && isReviewed ? 'pr' : 'local')

/** Whether cards that nobody reviews here wait for somebody to look at them on GitHub. */
export const isSeenOnGitHub = ({
  isolation,
  landing,
}: Pick<ProjectSettings, 'isolation' | 'landing'>): boolean => isolation === 'worktree' && landing === 'pr'

/** What a card on its own branch waits for: its task's end, its reviewer's pass, or a person's approval. */
export const landsWhen = (
  mode: ProjectSettings['reviewMode'],
  personReviews: boolean,
): 'done' | 'agent-pass' | 'person' => {
  if (personReviews || mode === 'agent+human') return 'person'
  return mode === 'off' ? 'done' : 'agent-pass'
}

/** The first conflict goes back to the card's agent, and the second to the person. */
export const afterConflict = (tries: number): 'retry' | 'park' => (tries >= 2 ? 'park' : 'retry')

/** The wait after a landing has failed so many times in a row. */
export const landRetryWait = (tries: number, baseMs: number, maxMs: number): number =>
  Math.min(maxMs, baseMs * 2 ** (Math.max(1, tries) - 1))

export type SweepReason = 'noCard' | 'landed' | 'idle'

type SweepVerdict =
  { readonly verdict: 'keep' } | { readonly verdict: 'remove' | 'setAside'; readonly reason: SweepReason }

export const IDLE_DAYS = 14

/** What becomes of a checkout. Without a column its card is gone. */
export const sweepVerdict = (
  checkout: {
    readonly column: BoardColumn | undefined
    readonly runs: boolean
    readonly lastActivity: Timestamp
    readonly landed: boolean
  },
  now: Timestamp,
): SweepVerdict => {
  const { column, runs, lastActivity, landed } = checkout
  if (runs) return { verdict: 'keep' }
  if (!column) return { verdict: 'setAside', reason: 'noCard' }
  if (column === 'done' && landed) return { verdict: 'remove', reason: 'landed' }
  const isIdle = isUnstartedColumn(column) && now - lastActivity >= IDLE_DAYS * DAY
  return isIdle ? { verdict: 'setAside', reason: 'idle' } : { verdict: 'keep' }
}
