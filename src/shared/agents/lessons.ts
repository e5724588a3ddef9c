/** What the owner taught the team. */
import type { Timestamp } from '../basics/timestamp'

/** Something the owner taught, in one plain sentence. */
export type Lesson = {
  readonly id: string
  readonly text: string
  readonly at: Timestamp
  /** Where it came from, shown beside it. */
  readonly from: string
  /** Whom it binds: one hire, one team or the whole business. */
  readonly level: 'hire' | 'team' | 'business'
}
