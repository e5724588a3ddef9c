/*
 * Shows the API key as one settings row that turns into a form while it is edited. Saving and
 * removing share one useAttempt, so they share the busy state and the note under the row. The key
 * shown comes from the connection prop and is never set here, so the row changes once its parent
 * passes a newer status.
 */
import { useState } from 'react'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { api } from '../../app/state/api'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { Progress } from './ConnectionDialog'
import { KeyField } from './KeyField'
import { mayConnect } from './mayConnect'
import { useAttempt } from '../useAttempt'
import './Connection.css'

/** The person's saved API key, to replace or remove. Nothing shows where agents don't run on one. */
export const ApiKeyRow = ({ connection }: { readonly connection: ConnectionStatus | undefined }) => {
  const [editing, setEditing] = useState(false)
  const [key, setKey] = useState('')
  const { running, note, attempt } = useAttempt()
  // Stands after the hooks, which React needs to run in the same order on every render. The row
  // shows if the method is 'apiKey' or a key is required, so a required key can be added even
  // while another method is set.
  if (!connection || (connection.method !== 'apiKey' && !connection.keyRequired)) return null

  const { apiKeyHint, apiKeyFromEnvironment } = connection
  const isSaved = apiKeyHint && !apiKeyFromEnvironment
  const busy = running !== undefined
  const save = async (): Promise<void> => {
    // The cheap checks come first, so mayConnect is reached only with a key to save and nothing
    // running.
    if (!key.trim() || busy || !(await mayConnect('apiKey', connection))) return
    const saved = await attempt('Checking…', async () => {
      await api.setApiKey(key.trim())
    })
    // After a failed check the form stays open with the typed key, so it can be corrected beside
    // the note that says what went wrong.
    if (!saved) return
    setKey('')
    setEditing(false)
  }
  const remove = async (): Promise<void> => {
    const question = 'Remove the saved API key?'
    const text = 'Agents stop working until you add one.'
    // Removal stops the agents, so a no leaves before any request is made.
    if (!(await askFirst({ question, text, deed: 'Remove', danger: true }))) return
    await attempt('Removing…', async () => {
      // Null in place of a key is what removes the saved one.
      await api.setApiKey(null)
    })
  }
  return (
    <div className="setting api-key">
      <span>API key</span>
      {editing ? (
        <form
          className="connection-key"
          onSubmit={event => {
            event.preventDefault()
            void save()
          }}
        >
          <KeyField value={key} onChange={setKey} takesFocus />
          <Button type="submit" kind="primary" disabled={!key.trim() || busy}>
            {busy ? 'Checking…' : 'Save'}
          </Button>
          <Button kind="quiet" onClick={() => setEditing(false)}>
            Cancel
          </Button>
        </form>
      ) : (
        <span className="connection-line">
          {apiKeyHint ? <code>{apiKeyHint}</code> : <span className="muted">None saved</span>}
          {apiKeyFromEnvironment && <span className="muted">from ANTHROPIC_API_KEY</span>}
          <Button onClick={() => setEditing(true)}>{isSaved ? 'Replace' : 'Add'}</Button>
          {isSaved && (
            <Button kind="danger" disabled={busy} onClick={() => void remove()}>
              Remove
            </Button>
          )}
        </span>
      )}
      <Progress running={undefined} note={note} />
    </div>
  )
}
