/*
 * Offers the button that fits an error's fix. An update runs in place and reports its progress in
 * the button's own label. The other fixes depend on the live connection and on the refused message
 * from RefusedContext, which together decide between opening the connection, sending again, both
 * or nothing.
 */
import { use, useState } from 'react'
import { isConnected, reconnectedSince, SIGN_IN_AGAIN } from '../../../shared/accounts/connection'
import type { NoteMessage } from '../../../shared/chat/chat'
import type { PlainError } from '../../../shared/chat/turnErrors'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import { useConnection } from '../../settings/useConnection'
import { Button } from '../../ui/buttons/Button'
import { RefusedContext } from './refused'

type PlainErrorButtonProps = {
  readonly fix: NonNullable<PlainError['fix']>
  /** What tells of the error. */
  readonly note: NoteMessage
}

/** Mends what an error tells of. */
export const PlainErrorButton = ({ fix, note }: PlainErrorButtonProps) =>
  fix === 'update' ? <UpdateButton /> : <ConnectButtons {...{ fix, note }} />

/** Leads to the connection. Once there is one, what lacked it can go again. */
const ConnectButtons = ({ fix, note }: PlainErrorButtonProps) => {
  const connection = useConnection()
  const refused = use(RefusedContext)
  // Nothing is drawn until there is a connection to judge by.
  if (!connection) return null
  const connected = isConnected(connection)
  const isOpen = refused?.note.id === note.id
  // Sending again takes both a working connection and this very note being the refused one, so
  // older error notes never offer it.
  const sendAgain = connected && isOpen ? refused.sendAgain : undefined
  // While connected, the way to the connection stays only on the refused note, and only until a
  // reconnection later than the note.
  const leads = !connected || (isOpen && !reconnectedSince(connection, note.at))
  // With a connection and nothing to send again, a "connect" fix shows nothing, while a "signin"
  // fix still shows its button if leads holds.
  if (!sendAgain && !(leads && (fix === 'signin' || !connected))) return null
  const connect = fix === 'connect' ? 'Connect your AI' : 'Sign in again'
  const openConnection = (): void =>
    raise('app:open-connection', { plans: note.text.includes(SIGN_IN_AGAIN) })
  return (
    <div className="chat-note-actions">
      {/* One button for both steps, so that the focus comes back to it from the dialog. */}
      <Button kind={sendAgain ? 'primary' : 'secondary'} size="small" onClick={sendAgain ?? openConnection}>
        {sendAgain ? 'Send again' : connect}
      </Button>
      {sendAgain && leads && (
        <Button size="small" onClick={openConnection}>
          {connect}
        </Button>
      )}
    </div>
  )
}

/**
 * The keys are also the type of the button's state, so a new state needs its words here.
 */
const WORDS = {
  ready: 'Update',
  updating: 'Updating…',
  updated: 'Updated',
  failed: "Couldn't update. Try again",
} as const

const UpdateButton = () => {
  const [state, setState] = useState<keyof typeof WORDS>('ready')
  const update = async (): Promise<void> => {
    // Set before the call, so the button is busy while it runs. After a failure it can be pressed
    // again; after a success it is disabled.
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
