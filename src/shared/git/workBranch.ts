/** The branch on which finished work lands, and how a card that shares the project's folder gets onto it. */
import { plural } from '../basics/words'

export const DEFAULT_WORK_BRANCH = 'dev'

type WorkBranchPlan =
  | { readonly branch: string; readonly create: false }
  | { readonly branch: string; readonly create: true; readonly from: string }

/** A missing work branch starts at the base, or where the folder stands when there is no local base. */
export const workBranchPlan = (locals: readonly string[], want: string, base?: string): WorkBranchPlan =>
  locals.includes(want)
    ? { branch: want, create: false }
    : { branch: want, create: true, from: base && locals.includes(base) ? base : 'HEAD' }

/**
 * Whether a work branch takes in what is new on the base. The app's own does, which is there to be promoted. Any other is the
 * person's: a release or what a server runs is kept apart from the base on purpose.
 */
export const followsBase = (work: string): boolean => work === DEFAULT_WORK_BRANCH

/** What a work branch couldn't take in of the base. */
export type MissedNews = {
  readonly base: string
  /** In commits. */
  readonly behind: number
  /** A sentence. */
  readonly why: string
}

export const missedNewsNote = (work: string, { base, behind, why }: MissedNews): string =>
  `${work} is ${plural(behind, 'commit')} behind ${base}, and new cards start without ${behind === 1 ? 'it' : 'them'}. ${why}`

/** Whether a card runs where the folder is, after a switch, or once the person has said what becomes of changes. */
export const sharedStartPlan = (repo: {
  readonly git: boolean
  readonly current?: string | undefined
  readonly workBranch?: string | undefined
  readonly dirty: number
}): 'stay' | 'switch' | 'ask' => {
  if (!repo.git || !repo.workBranch || repo.current === repo.workBranch) return 'stay'
  return repo.dirty > 0 ? 'ask' : 'switch'
}

/** The answers of a card that waits for that. */
export const branchParkOptions = (current: string, work: string): readonly string[] => [
  `Commit them and switch to ${work}`,
  `Stash them and switch to ${work}`,
  `Start anyway on ${current}`,
]

export type BranchChoice = 'commit' | 'stash' | 'bring' | 'here'

/** The answer for who knows no branches: the changes are saved, and stay in the folder. */
export const BRING_CHANGES = 'Save my changes and start'

export const branchParkChoice = (answer: string): BranchChoice | undefined => {
  const said = answer.trim().toLowerCase()
  if (said.startsWith('commit')) return 'commit'
  if (said.startsWith('stash')) return 'stash'
  if (said === BRING_CHANGES.toLowerCase()) return 'bring'
  return said.startsWith('start anyway') ? 'here' : undefined
}
