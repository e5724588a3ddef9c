import type { ReactNode } from 'react'
import { AttemptNote } from '../settings/AttemptNote'
import { useAttempt } from '../settings/useAttempt'

type Busy = {
  readonly busy: boolean
  /**
   * Does one thing, and never fails: how it went becomes the note. That is the text that the work answers, or else the
   * one given for its success.
   */
  readonly run: (work: () => Promise<unknown>, done?: string) => Promise<void>
  /** To be placed in the screen. */
  readonly note: ReactNode
}

/** A request of a team's screen that the person waits for. */
export const useBusy = (): Busy => {
  const { running, note, attempt } = useAttempt()
  return {
    busy: running !== undefined,
    run: async (work, done) => {
      await attempt('', async () => {
        const answer = await work()
        return typeof answer === 'string' ? answer : done
      })
    },
    note: note && <AttemptNote running={undefined} note={note} />,
  }
}
