/** What agents may do without asking, and the steps they ask leave for. */
import type { Timestamp } from '../basics/timestamp'

export const PERMISSION_MODES = [
  'default',
  'acceptEdits',
  'auto',
  'plan',
  'dontAsk',
  'bypassPermissions',
] as const

/** How much an agent does on its own. */
export type PermissionMode = (typeof PERMISSION_MODES)[number]

/** Why a step needs the person. */
export type StepRisk =
  | 'admin'
  | 'install'
  | 'signin'
  | 'spend'
  | 'send'
  | 'form'
  | 'outside'
  | 'delete'
  | 'unchecked'
  | 'read'
  /** It runs programs that a folder from elsewhere has brought. */
  | 'brought'

/** The target of a step that reads what the person has copied. That is as secret as a stored sign-in, and counts as one. */
export const CLIPBOARD = 'the clipboard'

/** The target of a step by which git throws away what isn't committed. */
export const UNSAVED = "the folder's unsaved changes"

/** What git calls the place that the work came from. */
export const ORIGIN = 'origin'

/** A step that waits for the person's answer. */
export type PermissionRequest = {
  /** A random UUID, whole. */
  readonly id: string
  readonly agentId: string
  /** As the runtime names it; "AskUserQuestion" is a question to the person. */
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly at: Timestamp
  /** For a question: the manager's suggested answer to each of its texts. */
  readonly suggest?: Readonly<Record<string, string>>
  readonly risk?: StepRisk
  /** What the risk is about: a path, a host, a command, a folder. */
  readonly target?: string
  /** Where else it sends something. */
  readonly alsoTo?: readonly string[]
  /** That is the folder of another project, which may well have this one's name. */
  readonly isOtherProject?: boolean
  /** It changes a file that decides which programs start in the project, or what agents may do. */
  readonly changesWhatRuns?: boolean
  /** The names of files that it deletes and that no undo brings back. */
  readonly losesFiles?: readonly string[]
  /** An agent wrote a program that the step runs and that reads passwords or keys. */
  readonly readsPrivate?: true
  /** The program the step starts in which the risk was found; empty for code written into the step itself. */
  readonly program?: string
  /** The host of the checkout page. */
  readonly page?: string
  /** The title of the task being worked. */
  readonly job?: string
  /** Why the agent wants it, in its own words. */
  readonly reason?: string
}

/** The person's answer to such a step. */
export type PermissionAnswer = {
  readonly allow: boolean
  /** Such steps are allowed from now on. */
  readonly always?: boolean
  /** For a question: the answer to each of its texts. */
  readonly answers?: Readonly<Record<string, string>>
}
