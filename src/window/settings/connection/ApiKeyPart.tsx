/*
 * Shows which API key is in use and lets the person save, replace or remove one inside the
 * connection dialog. It holds only the typed text; the status comes from the dialog, and both
 * saving and removing go through the dialog's change, which stores the returned status and shows
 * the progress. That new status is what updates the hint and the buttons here.
 */
import { useState } from 'react'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import type { ConnectionPartProps } from './ConnectionDialog'
import { KEYS_PAGE } from './connectionMethods'
import { KeyField } from './KeyField'
import { mayConnect } from './mayConnect'

type ApiKeyPartProps = ConnectionPartProps & {
  /**
   * Must give the status after saving, since change puts it into the dialog's state.
   */
  readonly onSave: (key: string) => Promise<ConnectionStatus>
}

/** Saving and removing the person's own API key. */
export const ApiKeyPart = ({ status, busy, change, onSave }: ApiKeyPartProps) => {
  const { apiKeyHint, apiKeyFromEnvironment } = status
  // A key from the environment has a hint too, but the app hasn't stored it, so it gets no Remove
  // button and the form offers "Save key" instead of "Replace".
  const isSaved = apiKeyHint && !apiKeyFromEnvironment
  const [key, setKey] = useState('')
  const save = async (): Promise<void> => {
    // Asked before anything is sent. If the answer is no, the typed key stays in the field.
    if (!(await mayConnect('apiKey', status))) return
    await change('Checking the key with Anthropic…', () => onSave(key), 'Key saved and verified.')
    setKey('')
  }
  return (
    <section className="connection-part">
      {apiKeyHint && (
        <p className="connection-line">
          <Dot tone="ready" />
          <span>
            {isSaved ? 'Key saved' : 'Key from ANTHROPIC_API_KEY'}: <code>{apiKeyHint}</code>
          </span>
          {isSaved && (
            <Button
              kind="link"
              className="connection-end"
              onClick={() => void change('Removing…', () => api.setApiKey(null), 'Key removed.')}
            >
              Remove
            </Button>
          )}
        </p>
      )}
      <form
        className="connection-key"
        onSubmit={event => {
          event.preventDefault()
          // The same test that disables the button, so a submit with a blank field or during
          // another request starts nothing.
          if (key.trim() && !busy) void save()
        }}
      >
        <KeyField value={key} onChange={setKey} />
        <Button type="submit" kind="primary" disabled={!key.trim() || busy}>
          {isSaved ? 'Replace' : 'Save key'}
        </Button>
      </form>
      <p className="connection-hint">
        {apiKeyFromEnvironment
          ? `${PRODUCT_NAME} was started with this key and hasn't saved it. One that you save here is used instead.`
          : `Stored encrypted in your ${SYSTEM.keychain}, never in a project.`}{' '}
        <a className="link" href={KEYS_PAGE} target="_blank" rel="noreferrer">
          Get a key
        </a>
      </p>
    </section>
  )
}
