/*
 * Draws the sign-in and sign-up form, or a plain line when the team state names no server. One
 * form serves both modes: the mode decides whether the name field shows, which request goes out
 * and what the button says. Google is a second way in, with a busy state of its own. Whichever way
 * succeeds, the new team state goes up through `onTeam`, and the parent decides what to show next.
 */
import type { FormEvent } from 'react'
import { useState } from 'react'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { SYSTEM } from '../../shared/app/systemWords'
import { NO_SERVER } from '../../shared/server/noServer'
import type { TeamState } from '../../shared/server/teamServer'
import { api } from '../app/state/api'
import { useAppAnswer } from '../app/state/useAnswer'
import { Button } from '../ui/buttons/Button'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { TextField } from '../ui/fields/TextField'
import { ActButton } from './ActButton'
import { useBusy } from './useBusy'
import './account.css'

type AccountFormProps = {
  readonly team: TeamState
  /**
   * Gets the state that the server answered with, from the email form and from Google alike. It
   * may still say that nobody is signed in, as after a sign-up that waits for its link.
   */
  readonly onTeam: (team: TeamState) => void
  /** Whether it begins by signing in or by signing up. */
  readonly start?: 'in' | 'up'
}

/** The server takes no shorter password. */
const SHORTEST_PASSWORD = 8

/** Signs the person in to the team server, or makes their account there. */
export const AccountForm = ({ team, onTeam, start = 'in' }: AccountFormProps) =>
  team.server ? <Form {...{ team, onTeam, start }} /> : <p className="muted">{NO_SERVER}</p>

/**
 * Kept apart from `AccountForm` so that its hooks run only where there is a server to talk to.
 */
const Form = ({ team, onTeam, start }: Required<AccountFormProps>) => {
  // `start` counts only when the form first appears; after that the link beside the button
  // switches the mode. What was typed stays, because the fields' state lives here and not in the
  // mode.
  const [mode, setMode] = useState(start)
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  // Offered until the server says that it has no such way.
  const hasGoogle = useAppAnswer(api.teamProviders).value?.google ?? true
  // Serves as the key of `Google`. Each cancel raises it, so React throws the waiting button away
  // with its busy state and note and draws a fresh one that can be pressed again.
  const [cancelled, setCancelled] = useState(0)
  // Covers the email form only. The Google button has its own, so a wait in the browser doesn't
  // block signing in by email.
  const { busy, run, note } = useBusy()
  const isNew = mode === 'up'
  const submit = (): Promise<void> =>
    run(async () => {
      // The name goes along only for a new account; one typed before switching back to signing in
      // is left out.
      const next = await (isNew ? api.teamSignUp(email, password, name) : api.teamSignIn(email, password))
      // The state is handed up before the text is returned. After a sign-up that isn't signed in
      // yet, this form can stay on screen and show the text about the link as its note; a sign-in
      // returns no text.
      onTeam(next)
      return isNew && !next.signedIn
        ? `We sent a link to ${email}. Open it on this ${SYSTEM.computer} to finish signing up.`
        : undefined
    })
  return (
    <form className="account-form" noValidate onSubmit={stay}>
      <p className="muted">
        Your {PRODUCT_NAME} account holds your plan and credits, and lets you share projects, boards and notes
        with teammates.
      </p>
      {hasGoogle && <Google key={cancelled} onTeam={onTeam} onCancel={() => setCancelled(cancelled + 1)} />}
      {isNew && (
        <TextField
          aria-label="Your name"
          placeholder="Your name"
          autoComplete="name"
          value={name}
          onChange={setName}
        />
      )}
      <TextField
        ref={takeLostFocus}
        type="email"
        aria-label="Email"
        placeholder="Email"
        autoComplete="username"
        value={email}
        onChange={setEmail}
      />
      <TextField
        type="password"
        aria-label="Password"
        placeholder={isNew ? `Password (${SHORTEST_PASSWORD} or more characters)` : 'Password'}
        autoComplete={isNew ? 'new-password' : 'current-password'}
        value={password}
        onChange={setPassword}
      />
      <div className="account-ways">
        <ActButton
          type="submit"
          kind="primary"
          busy={busy}
          disabled={!email || password.length < SHORTEST_PASSWORD || (isNew && !name.trim())}
          doing={isNew ? 'Creating account…' : 'Signing in…'}
          onAct={submit}
        >
          {isNew ? 'Create account' : 'Sign in'}
        </ActButton>
        <Button kind="link" onClick={() => setMode(isNew ? 'in' : 'up')}>
          {isNew ? 'I have an account' : 'Create an account instead'}
        </Button>
      </div>
      {note}
      <p className="field-note">Team server: {team.server}</p>
    </form>
  )
}

/** The button that submits does the work. */
const stay = (event: FormEvent): void => event.preventDefault()

type GoogleProps = Pick<AccountFormProps, 'onTeam'> & { readonly onCancel: () => void }

/** The form below works on while the person is in their browser. Nobody hears when they close its page. */
const Google = ({ onTeam, onCancel }: GoogleProps) => {
  // Lives as long as this component, so a changed key from `Form` resets it. While it is busy the
  // Cancel button shows, which is the way to get that new key.
  const { busy, run, note } = useBusy()
  return (
    <>
      <div className="account-google">
        <ActButton
          busy={busy}
          doing="Finish signing in in your browser…"
          onAct={() => run(async () => onTeam(await api.teamGoogle()))}
        >
          Continue with Google
        </ActButton>
        {busy && (
          <Button kind="quiet" onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
      {note}
      <p className="or">or with email</p>
    </>
  )
}
