/*
 * Tells why a job stopped and offers the ways on, in a full form and in one line. The full form is
 * driven by the caller's reply, which holds the typed text, whether the box is open and whether
 * something was sent. The one-line form offers just the story's primary action and keeps a sent
 * flag of its own. In both, a button that sends needs an action to show and is disabled once
 * something was sent.
 */
import { useState } from 'react'
import { reconnectedSince } from '../../../shared/accounts/connection'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Story } from '../../../shared/focused/jobs/stuckStory'
import { cardAnswer } from '../../../shared/focused/jobs/stuckStory'
import type { NeedButton } from '../../../shared/focused/needs/items'
import { raise } from '../../app/appEvents'
import { useConnection } from '../../settings/useConnection'
import { visibleText } from '../../markdown/visibleText'
import type { ButtonKind } from '../../ui/buttons/Button'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from './ReplyBox'
import type { Reply } from './useReply'
import './StuckStory.css'

export type StuckStoryProps = {
  readonly story: Story
  readonly reply: Reply
  /**
   * Without it a note can't be opened from here, so its link and the colon before it are left out.
   */
  readonly onOpenDoc?: ((id: string) => void) | undefined
  /** Further buttons; only those with an action show. */
  readonly extra?: readonly NeedButton[]
  /** The job's own page says what was asked, and that there is nothing yet. */
  readonly onPage?: boolean
}

/** Why a job stopped, and the ways on. */
export const StuckStory = ({ story, reply, onOpenDoc, extra, onPage = false }: StuckStoryProps) => {
  const { text, isWriting, isSent, setText, setWriting, send } = reply
  // stoppedAt falls back to 0, so that reconnectedSince has a number to compare with.
  const { who, cardId, doing, stopped, soFar, primary, tell, cancel, signIn, stoppedAt = 0 } = story
  const connection = useConnection()
  // The button goes once the connection is known to have come back after the stop. While
  // connection is still undefined, a story with signIn keeps offering it.
  const asksToSignIn = signIn && !(connection && reconnectedSince(connection, stoppedAt))
  const { noteId, title } = soFar
  // Draws nothing for a button without an action, and that one check covers primary, extra and
  // cancel alike. The label is the key, so the labels in extra must differ. A press goes through
  // reply.send, which asks first if typed text would be lost.
  const sends = ({ label, action }: NeedButton, kind: ButtonKind) =>
    action && (
      <Button key={label} kind={kind} disabled={isSent} onClick={() => send(action)}>
        {label}
      </Button>
    )
  // On the job's page "Doing" is left out, and "So far" stays only if there is a note. The text in
  // tell opens the box and labels it, so a story without tell offers no writing.
  return (
    <div className="story">
      {doing && !onPage && <Line label="Doing:">{doing}</Line>}
      <Line label="Stopped because:">{stopped}</Line>
      {(noteId || !onPage) && (
        <p className="story-so-far">
          <span className="muted">So far:</span>{' '}
          <span>{noteId && onOpenDoc ? `${soFar.text}:` : soFar.text}</span>{' '}
          {noteId && onOpenDoc && (
            <Button kind="link" className="clip" onClick={() => onOpenDoc(noteId)}>
              {visibleText(title || 'Untitled')}
            </Button>
          )}
        </p>
      )}
      <div className="story-buttons">
        {primary && sends(primary, 'soft')}
        {asksToSignIn && (
          <Button disabled={isSent} onClick={() => raise('app:open-connection')}>
            Sign in
          </Button>
        )}
        {tell && !isWriting && (
          <Button kind="quiet" disabled={isSent} data-opens-box onClick={() => setWriting(true)}>
            {tell}
          </Button>
        )}
        {extra?.map(button => sends(button, 'quiet'))}
        {sends({ label: 'Cancel this job', action: cancel }, 'quiet-link')}
      </div>
      {tell && isWriting && (
        <ReplyBox
          label={tell}
          placeholder={`What should ${who} know?`}
          value={text}
          disabled={isSent}
          onChange={setText}
          onSend={said => send(cardAnswer(cardId, said))}
          onClose={() => setWriting(false)}
        />
      )}
    </div>
  )
}

type StuckLineProps = Pick<StuckStoryProps, 'story'> & { readonly act: (action: OfficeAction) => void }

/** The same in one line. It answers once: give it the need's `cause` as its key. */
export const StuckLine = ({ story: { stopped, primary }, act }: StuckLineProps) => {
  // Nothing sets this back to false. Only mounting under a new key lets the line send again.
  const [isSent, setSent] = useState(false)
  // Without a primary both are undefined, and the reason stands there with no button.
  const { label, action } = primary ?? {}
  // Marks it sent whatever becomes of the action, so a failure doesn't bring the button back.
  const send = (sent: OfficeAction): void => {
    setSent(true)
    act(sent)
  }
  return (
    <div className="story story-compact">
      <Line label="Stopped because:">{stopped}</Line>
      {action && (
        <Button kind="soft" size="small" disabled={isSent} onClick={() => send(action)}>
          {label}
        </Button>
      )}
    </div>
  )
}

/**
 * Takes one plain string and not elements, because the text goes through visibleText.
 */
export const Line = ({ label, children }: { readonly label: string; readonly children: string }) => (
  <p>
    <span className="muted">{label}</span> {visibleText(children)}
  </p>
)
