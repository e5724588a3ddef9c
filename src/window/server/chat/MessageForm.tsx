import type { ReactNode } from 'react'
import { SendButton } from '../../ui/buttons/SendButton'
import '../../chat/composer/Composer.css'
import './ChatComposer.css'

type MessageFormProps = {
  /** Why the last message didn't go, or none can. */
  readonly problem: string | undefined
  readonly mayNotSend: boolean
  readonly onSubmit: () => void
  readonly above?: ReactNode
  readonly below?: ReactNode
  /** The field. */
  readonly children: ReactNode
}

/** Where a message to teammates, or to their agents, is written and sent. */
export const MessageForm = ({ problem, mayNotSend, onSubmit, above, below, children }: MessageFormProps) => (
  <form
    className="chat-composer"
    onSubmit={event => {
      event.preventDefault()
      onSubmit()
    }}
  >
    <div className="composer">
      {above}
      {problem && (
        <p className="chat-composer-note" role="alert">
          {problem}
        </p>
      )}
      <div className="composer-row">
        {children}
        <SendButton disabled={mayNotSend} />
      </div>
    </div>
    {below}
  </form>
)
