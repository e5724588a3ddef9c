/** What a task and its card both say of the work: its brief, and how demanding it is. */
import type { Difficulty } from '../accounts/ladder'

/** The sections of a brief. Work may have some, all or none of them. */
export type BriefSections = {
  /** What is wrong or missing. */
  readonly problem?: string
  /** What to build or change. */
  readonly solution?: string
  /** What has to be true for the work to count as done. */
  readonly doneWhen?: string
  /** The paths it will change, its Touches; one that ends in "/" is a folder. */
  readonly files?: readonly string[]
  /** Where the change lands: "app", "project" or "website" when an agent sets it. */
  readonly scope?: string
}

/** The sections that are one text each. */
export const BRIEF_TEXTS = ['problem', 'solution', 'doneWhen'] as const
export const BRIEF_SECTIONS = [...BRIEF_TEXTS, 'files', 'scope'] as const

/** A whole brief. What fits none of the sections is its context. */
export type BriefParts = BriefSections & { readonly context?: string }

export const SCOPES = ['app', 'project', 'website'] as const

export const JOB_SIZES = ['small', 'routine', 'hard'] as const
export type JobSize = (typeof JOB_SIZES)[number]

/** The difficulty that says the same as a size; work from before sizes has only that. */
const DIFFICULTY_OF_SIZE: Readonly<Record<JobSize, Difficulty>> = {
  small: 'light',
  routine: 'standard',
  hard: 'hard',
}

export const difficultyOfSize = (size: JobSize | undefined): Difficulty | undefined =>
  size && DIFFICULTY_OF_SIZE[size]

export const sizeOfDifficulty = (difficulty: Difficulty | undefined): JobSize | undefined =>
  JOB_SIZES.find(size => DIFFICULTY_OF_SIZE[size] === difficulty)

export const JOB_KINDS = ['work', 'research', 'review', 'plan'] as const
export type JobKind = (typeof JOB_KINDS)[number]

/** What decides which plan and model the work runs on, and how closely it is reviewed. */
export type JobTraits = {
  readonly difficulty?: Difficulty
  readonly size?: JobSize
  readonly kind?: JobKind
  /** It reaches customers or money: the owner approves it after the reviewer. */
  readonly sensitive?: true
  readonly stakes?: 'low' | 'normal' | 'high'
}
