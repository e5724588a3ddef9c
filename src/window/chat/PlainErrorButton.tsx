import { useState } from 'react'
import { api } from '../app/api'
import { raise } from '../app/appEvents'
import { updatesClaude } from '../pending'
import { Button } from '../ui/Button'

/** Mends what an error in the Focused view tells of. */
export const PlainErrorButton = ({ fix }: { readonly fix: 'signin' | 'update' }) =>
  fix === 'signin' ? (
    <Button size="small" onClick={() => raise('app:open-connection')}>
      Sign in again
    </Button>
  ) : (
    updatesClaude && <UpdateButton />
  )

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
