import { useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Story } from '../../../shared/focused/jobs/stuckStory'
import { cardAnswer } from '../../../shared/focused/jobs/stuckStory'
import type { NeedButton } from '../../../shared/focused/needs/items'
import { raise } from '../../app/appEvents'
import { visibleText } from '../../markdown/visibleText'
import type { ButtonProps } from '../../ui/buttons/Button'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from './ReplyBox'
import './StuckStory.css'

export type StuckStoryProps = {
  readonly story: Story
  readonly act: (action: OfficeAction) => void
  readonly onOpenDoc?: ((id: string) => void) | undefined
  /** Further buttons; only those with an action show. */
  readonly extra?: readonly NeedButton[]
  /** One line: why it stopped, and the way on. */
  readonly compact?: boolean
  readonly hideDoing?: boolean
  /** Something was sent. */
  readonly onDone?: () => void
}

/** Why a job stopped, and the ways on. It answers once: give it the need's `cause` as its key. */
export const StuckStory = ({ story, act, onOpenDoc, extra, compact, hideDoing, onDone }: StuckStoryProps) => {
  const [done, setDone] = useState(false)
  const [telling, setTelling] = useState(false)
  const [text, setText] = useState('')
  const { who, cardId, doing, stopped, soFar, primary, tell, cancel, signIn } = story
  const { noteId, title } = soFar

  const send = (action: OfficeAction): void => {
    setDone(true)
    act(action)
    onDone?.()
  }
  const sends = ({ label, action }: NeedButton, look: Pick<ButtonProps, 'kind' | 'size'>) =>
    action && (
      <Button key={label} {...look} disabled={done} onClick={() => send(action)}>
        {label}
      </Button>
    )

  if (compact) {
    return (
      <div className="story story-compact">
        <Line label="Stopped because:">{stopped}</Line>
        {primary && sends(primary, { kind: 'soft', size: 'small' })}
      </div>
    )
  }
  return (
    <div className="story">
      {doing && !hideDoing && <Line label="Doing:">{doing}</Line>}
      <Line label="Stopped because:">{stopped}</Line>
      <p className="story-so-far">
        <span className="muted">So far:</span>{' '}
        <span>{noteId && onOpenDoc ? `${soFar.text}:` : soFar.text}</span>{' '}
        {noteId && onOpenDoc && (
          <Button kind="link" className="clip" onClick={() => onOpenDoc(noteId)}>
            {visibleText(title || 'Untitled')}
          </Button>
        )}
      </p>
      <div className="story-buttons">
        {primary && sends(primary, { kind: 'soft' })}
        {signIn && (
          <Button disabled={done} onClick={() => raise('app:open-connection')}>
            Sign in
          </Button>
        )}
        {tell && !telling && (
          <Button kind="quiet" disabled={done} data-opens-box onClick={() => setTelling(true)}>
            {tell}
          </Button>
        )}
        {extra?.map(button => sends(button, { kind: 'quiet' }))}
        {sends({ label: 'Cancel this job', action: cancel }, { kind: 'quiet-link' })}
      </div>
      {tell && telling && (
        <ReplyBox
          label={tell}
          placeholder={`What should ${who} know?`}
          value={text}
          disabled={done}
          onChange={setText}
          onSend={said => send(cardAnswer(cardId, said))}
          onClose={() => setTelling(false)}
        />
      )}
    </div>
  )
}

export const Line = ({ label, children }: { readonly label: string; readonly children: string }) => (
  <p>
    <span className="muted">{label}</span> {visibleText(children)}
  </p>
)
