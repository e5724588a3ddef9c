/** What the person can do about something that holds an Autopilot run up. */
import type { BlockerFix, BlockerFixKind, PlanEntry } from './autopilot'

/** How long a run leaves a card alone whose start failed. */
export const retryTiming = { gapMs: 60_000 } as const

export const fix = (kind: BlockerFixKind, label: string): BlockerFix => ({ fix: kind, label })

export const TRY = fix('try-again', 'Try again')
export const SKIP = fix('skip', 'Skip it')
export const SAVE = fix('save-edits', 'Save my edits and merge')

/** Whether a card of the plan may still come back into the run. */
export const inRun = ({ mergedInto, unchecked, skippedByChoice }: PlanEntry): boolean =>
  !mergedInto && !unchecked && !skippedByChoice
