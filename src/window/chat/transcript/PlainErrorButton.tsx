import { use, useState } from 'react'
import { isConnected } from '../../../shared/accounts/connection'
import type { PlainError } from '../../../shared/chat/turnErrors'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import { useConnection } from '../../settings/useConnection'
import { Button } from '../../ui/buttons/Button'
import { UnansweredContext } from './unanswered'

type PlainErrorButtonProps = {
  readonly fix: NonNullable<PlainError['fix']>
  /** The note that tells of the error. */
  readonly noteId: string
}

/** Mends what an error tells of. */
export const PlainErrorButton = ({ fix, noteId }: PlainErrorButtonProps) =>
  fix === 'update' ? <UpdateButton /> : <ConnectButtons {...{ fix, noteId }} />

/** Leads to the connection. Once there is one, the message that lacked it can go again. */
const ConnectButtons = ({ fix, noteId }: PlainErrorButtonProps) => {
  const connection = useConnection()
  const connected = connection !== undefined && isConnected(connection)
  // A sign-in that just expired, or a key without credit, still counts as a connection.
  // Only one that was made since the error needs no second look.
  const [doubtful, setDoubtful] = useState(connected)
  if (doubtful && !connected) setDoubtful(false)
  const unanswered = use(UnansweredContext)
  const sendAgain = connected && unanswered?.noteId === noteId ? unanswered.sendAgain : undefined
  if (connected && !sendAgain && !(doubtful && fix === 'signin')) return null
  const connect = fix === 'connect' ? 'Connect your AI' : 'Sign in again'
  return (
    <div className="chat-note-actions">
      {/* One button for both steps, so that the focus comes back to it from the dialog. */}
      <Button kind={sendAgain ? 'primary' : 'secondary'} size="small" onClick={sendAgain ?? openConnection}>
        {sendAgain ? 'Send again' : connect}
      </Button>
      {sendAgain && doubtful && (
        <Button size="small" onClick={openConnection}>
          {connect}
        </Button>
      )}
    </div>
  )
}

const openConnection = (): void => raise('app:open-connection')

const WORDS = {
  ready: 'Update',
  updating: 'Updating…',
  updated: 'Updated',
  failed: "Couldn't update. Try again",
} as const

const UpdateButton = () => {
  const [state, setState] = useState<keyof typeof WORDS>('ready')
  const update = async (): Promise<void> => {
    setState('updating')
    try {
      await api.aiUpdate('claude')
      setState('updated')
    } catch {
      // The button says so.
      setState('failed')
    }
  }
  return (
    <Button
      size="small"
      busy={state === 'updating'}
      disabled={state === 'updated'}
      onClick={() => void update()}
    >
      {WORDS[state]}
    </Button>
  )
}
