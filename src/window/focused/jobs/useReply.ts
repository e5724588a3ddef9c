import { useState } from 'react'
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { draftMap } from '../../chat/composer/drafts'
import { askFirst } from '../../ui/overlays/askFirst'

/** The owner's reply to one thing that needs them. */
export type Reply = {
  readonly text: string
  /** The box for their own words is open. */
  readonly isWriting: boolean
  readonly isSent: boolean
  readonly setText: (text: string) => void
  readonly setWriting: (isWriting: boolean) => void
  readonly send: (action: OfficeAction) => void
}

type Draft = Pick<Reply, 'text' | 'isWriting'>

const BLANK: Draft = { text: '', isWriting: false }

/** What the owner has begun to write, by cause: they may look something up elsewhere before they send it. */
const drafts = draftMap(
  'reply',
  BLANK,
  (stored): stored is Draft =>
    isRecord(stored) && isText(stored.text) && typeof stored.isWriting === 'boolean',
)

/** Whether the owner has typed a reply to one of the needs that isn't sent. */
export const isBegun = ({ id, cause }: NeedsYouItem): boolean => drafts.get(`${id} ${cause}`).text !== ''

/** A reply is sent once. Another `cause` is another thing that needs the owner, and its reply begins blank. */
export const useReply = (cause: string, act: (action: OfficeAction) => void): Reply => {
  const draft = drafts.useValue(cause)
  /** It shows until the need goes. */
  const [sent, setSent] = useState<Draft & { readonly cause: string }>()
  if (sent && sent.cause !== cause) setSent(undefined)
  const { text, isWriting } = sent ?? draft
  const sendNow = (action: OfficeAction): void => {
    setSent({ ...draft, cause })
    drafts.change(cause, () => BLANK)
    act(action)
  }
  const change = (fields: Partial<Draft>): void => drafts.change(cause, now => ({ ...now, ...fields }))
  return {
    text,
    isWriting,
    isSent: sent !== undefined,
    setText: typed => change({ text: typed }),
    setWriting: isOpen => change({ isWriting: isOpen }),
    send: action => {
      const typed = isWriting ? text.trim() : ''
      if (!typed || Object.values<unknown>(action).includes(typed)) return sendNow(action)
      // On the way from the box to its own button, the keyboard passes Approve.
      void askFirst({
        question: 'Discard what you typed?',
        text: `This goes on without it: “${typed}”`,
        deed: 'Discard',
        refusal: 'Keep editing',
        danger: true,
      }).then(isSure => isSure && sendNow(action))
    },
  }
}
