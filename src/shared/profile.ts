/** What the person tells their agents about themselves. */
import type { Timestamp } from './timestamp'

/** Private to the person: agents are given it only in turns that the person starts. */
export type Profile = {
  readonly role?: string
  /** What they know. */
  readonly expertise?: readonly string[]
  /** How they like answers. */
  readonly preferences?: readonly string[]
  /** Anything else that lasts, one line each. */
  readonly facts?: readonly string[]
  readonly updatedAt?: Timestamp
}
