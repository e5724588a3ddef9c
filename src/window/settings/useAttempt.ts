import { useState } from 'react'
import { errorText } from '../ui/format'

export type Attempt = {
  /** What is being done now, in words. */
  readonly running: string | undefined
  /** How the last one ended. */
  readonly note: { readonly text: string; readonly failed: boolean } | undefined
  /** Does one thing at a time. Gives whether it went well; what went wrong is the note. */
  readonly attempt: (running: string, work: () => Promise<string | void>) => Promise<boolean>
  readonly clearNote: () => void
}

/** Runs a request that the person waits for, and says how it goes. The work gives the note for its success. */
export const useAttempt = (): Attempt => {
  const [running, setRunning] = useState<string>()
  const [note, setNote] = useState<Attempt['note']>()
  return {
    running,
    note,
    attempt: async (running, work) => {
      setRunning(running)
      setNote(undefined)
      try {
        const done = await work()
        if (done) setNote({ text: done, failed: false })
        return true
      } catch (error) {
        setNote({ text: errorText(error), failed: true })
        return false
      } finally {
        setRunning(undefined)
      }
    },
    clearNote: () => setNote(undefined),
  }
}
