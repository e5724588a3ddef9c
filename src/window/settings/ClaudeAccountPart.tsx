/*
 * Shows whether the Claude sign-in is the connection in use, and offers to sign in, switch account
 * or sign out. Those actions run through change, which gets a text for the meantime, the call
 * itself and a text for success, while busy disables their buttons. The Terminal link stands
 * outside that: it stays clickable while a browser sign-in is pending, which is just when it is
 * needed, and its failures are swallowed.
 */
import { api } from '../app/api'
import { Button } from '../ui/Button'
import { Dot } from '../ui/Dot'
import type { ConnectionPartProps } from './ConnectionDialog'

/** While the person signs in on a page in their own browser. */
export const SIGNING_IN =
  'Finish signing in in your browser. If you close it instead, this gives up by itself after 10 minutes.'

/** Signing in and out with the person's own plan. */
export const ClaudeAccountPart = ({ status, busy, change }: ConnectionPartProps) => {
  // Both parts count: a connection by some other method, such as an API key, still reads "Not
  // signed in" here.
  const signedIn = status.method === 'claude' && status.connected
  // Both ways of billing share the texts and differ only in the argument to claudeLogin. The same
  // call also serves to switch accounts.
  const signIn = (billing: 'claudeai' | 'console'): void =>
    void change(SIGNING_IN, () => api.claudeLogin(billing), 'Signed in.')
  return (
    <section className="connection-part">
      <p className="connection-line">
        <Dot tone={signedIn ? 'ready' : 'free'} />
        {signedIn
          ? `Signed in${status.detail ? ` as ${status.detail}` : ''} · ${status.label}`
          : 'Not signed in'}
      </p>
      <div className="connection-actions">
        <Button kind="primary" disabled={busy} onClick={() => signIn('claudeai')}>
          {signedIn ? 'Switch account' : 'Sign in with Claude'}
        </Button>
        <Button disabled={busy} onClick={() => signIn('console')}>
          Use Console billing
        </Button>
        {signedIn && (
          <Button
            kind="danger"
            disabled={busy}
            onClick={() => void change('Signing out…', api.claudeLogout, 'Signed out.')}
          >
            Sign out
          </Button>
        )}
      </div>
      <p className="connection-hint">
        This is the Claude sign-in shared with the <code>claude</code> command on this Mac. If the browser
        doesn't open,{' '}
        <Button kind="link" onClick={() => void api.claudeLoginInTerminal().catch(() => undefined)}>
          sign in from Terminal
        </Button>
        .
      </p>
    </section>
  )
}
