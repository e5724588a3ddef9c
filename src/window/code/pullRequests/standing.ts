import type { BranchInfo } from '../../../shared/channels/branches'
import type { CurrentPr } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import type { ReviewSource } from '../review/useReviewFiles'

/** Where the checked-out branch stands with GitHub. */
type Standing = {
  readonly info: BranchInfo
  readonly pr: CurrentPr | null
  /** How many commits its base lacks. */
  readonly ahead: number
}

export const standingOf = async (projectId: string): Promise<Standing> => {
  const info = await api.branchInfo(projectId)
  const { current, base, ghReady } = info
  if (!current || !base || current === base) return { info, pr: null, ahead: 0 }
  // What can't be read counts as not there: the rest of the card is worth having.
  const [pr, diff] = await Promise.all([
    ghReady ? api.currentPr(projectId).catch(() => null) : null,
    api.branchDiff(projectId, base).catch(() => null),
  ])
  return { info, pr, ahead: diff?.commits.length ?? 0 }
}

/** `done` is said once it has gone well. `on` has the branches that one may be on afterwards, if that isn't the one from before. */
export type Run = <Answer>(
  label: string,
  step: () => Promise<Answer>,
  done: string | ((answer: Answer) => string),
  on?: readonly (string | undefined)[],
) => Promise<void>

/** What the forms of the card share. */
export type CardProps = Standing & {
  readonly projectId: string
  readonly onReview: (source: ReviewSource) => void
  readonly isBusy: boolean
  readonly run: Run
  /** Opens the dialog that opens a pull request. */
  readonly onCreate: () => void
}
