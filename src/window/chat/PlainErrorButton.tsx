import { use, useState } from 'react'
import type { PlainError } from '../../shared/turnErrors'
import { api } from '../app/api'
import { raise } from '../app/appEvents'
import { useConnection } from '../settings/useConnection'
import { Button } from '../ui/Button'
import { UnansweredContext } from './unanswered'

type PlainErrorButtonProps = {
  readonly fix: NonNullable<PlainError['fix']>
  /** The note that tells of the error. */
  readonly noteId: string
}

/** Mends what an error tells of. Once there is a connection, the message that lacked one can go again. */
export const PlainErrorButton = ({ fix, noteId }: PlainErrorButtonProps) => {
  const connected = useConnection()?.connected ?? false
  const unanswered = use(UnansweredContext)
  if (fix === 'update') return <UpdateButton />
  const sendAgain = connected && unanswered?.noteId === noteId ? unanswered.sendAgain : undefined
  if (fix === 'connect' && connected && !sendAgain) return null
  return (
    <div className="chat-note-actions">
      {/* One button for both steps, so that the focus comes back to it from the dialog. */}
      <Button kind={sendAgain ? 'primary' : 'secondary'} size="small" onClick={sendAgain ?? openConnection}>
        {sendAgain ? 'Send again' : fix === 'connect' ? 'Connect your AI' : 'Sign in again'}
      </Button>
      {/* A sign-in that has just expired still counts as a connection. */}
      {sendAgain && fix === 'signin' && (
        <Button size="small" onClick={openConnection}>
          Sign in again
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
