import { useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'

/** The owner's reply to one thing that a job needs. */
export type Reply = {
  readonly text: string
  /** The box for their own words is open. */
  readonly isWriting: boolean
  readonly isSent: boolean
  readonly setText: (text: string) => void
  readonly setWriting: (isWriting: boolean) => void
  readonly send: (action: OfficeAction) => void
}

const BLANK = { text: '', isWriting: false, isSent: false }

/** A reply is sent once. With another `cause` the job needs something new, and the reply begins blank. */
export const useReply = (cause: string, act: (action: OfficeAction) => void): Reply => {
  const [reply, setReply] = useState({ ...BLANK, cause })
  if (reply.cause !== cause) setReply({ ...BLANK, cause })
  const change = (fields: Partial<typeof BLANK>): void => setReply(before => ({ ...before, ...fields }))
  return {
    ...reply,
    setText: text => change({ text }),
    setWriting: isWriting => change({ isWriting }),
    send: action => {
      change({ isSent: true })
      act(action)
    },
  }
}
