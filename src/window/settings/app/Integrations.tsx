/*
 * Shows what GitHub needs, which takes no input here, and lets the person connect Linear with an
 * API key. The connection is asked for once on mount, and after that each answer from storing a
 * key replaces it. That one piece of state decides whether the key form or the Disconnect button
 * is drawn, and both of them go through `store`.
 */
import { useEffect, useState } from 'react'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { LinearConnection } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { TextField } from '../../ui/fields/TextField'
import { useAttempt } from '../useAttempt'
import './Integrations.css'

/** The other tools that work can come from. */
export const Integrations = () => (
  <>
    <PrefGroup
      title="GitHub"
      hint={
        useView() === 'developer' ? (
          <>
            Uses the GitHub CLI (gh). Board → Import issues, and the pull request tools, work once{' '}
            <code>gh auth login</code> is done.
          </>
        ) : (
          `Uses your GitHub sign-in on this ${SYSTEM.computer}. Ask your lead to set it up if it isn't there yet.`
        )
      }
    >
      <p className="muted">Nothing to set up here.</p>
    </PrefGroup>
    <Linear />
  </>
)

/**
 * Starts out as not connected, so the key form shows until the status has arrived.
 */
const Linear = () => {
  const [{ connected, name }, setConnection] = useState<LinearConnection>({ connected: false })
  const [key, setKey] = useState('')
  const { running, note, attempt } = useAttempt()
  // The empty dependency list makes this run on mount only; later changes come from the answers in
  // `store`.
  useEffect(() => {
    // Without an answer it counts as not connected.
    api.linearStatus().then(setConnection, () => undefined)
  }, [])
  const store = (next: string): void =>
    void attempt('Checking…', async () => {
      // A rejected call throws here and skips the next line, so the key that was typed stays in
      // the field to be corrected.
      setConnection(await api.setLinearKey(next))
      setKey('')
    })
  const busy = running !== undefined
  return (
    <PrefGroup
      title="Linear"
      hint="Import Linear issues as board cards. Make a personal API key in Linear → Settings → Security & access."
      aside={connected && <span className="muted">Connected{name && ` as ${name}`}</span>}
    >
      {connected ? (
        <div className="linear-key">
          <p className="muted">
            The key is stored encrypted on this {SYSTEM.computer} and only sent to Linear.
          </p>
          <Button busy={busy} onClick={() => store('')}>
            Disconnect
          </Button>
        </div>
      ) : (
        <form
          className="linear-key"
          onSubmit={event => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault()
            // Ignores a key of nothing but spaces, and a second submit while a check runs.
            // Trimming is only for this test; the key is passed on as typed.
            if (key.trim() && !busy) store(key)
          }}
        >
          <TextField
            type="password"
            aria-label="Linear API key"
            placeholder="lin_api_…"
            autoComplete="off"
            spellCheck={false}
            value={key}
            onChange={setKey}
          />
          <Button type="submit" kind="primary" disabled={!key.trim()} busy={busy}>
            {busy ? 'Checking…' : 'Connect'}
          </Button>
        </form>
      )}
      {note && (
        <p className="field-note field-problem" role="alert">
          {note.text}
        </p>
      )}
    </PrefGroup>
  )
}
