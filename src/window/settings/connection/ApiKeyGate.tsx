/*
 * Asks for something that agents can run on, either as a card among other content or as a modal
 * that can't be dismissed. Faces swaps two forms: signing in with a subscription, which comes
 * first, and typing an API key. Each form has its own useAttempt, so switching drops the other's
 * note and any typed key. Nothing here closes the gate after a success; that is left to whatever
 * renders it.
 */
import { useState } from 'react'
import type { SubscriptionRuntime } from '../../../shared/accounts/connection'
import { SUBSCRIPTIONS } from '../../../shared/accounts/connection'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { useTerm } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Modal } from '../../ui/overlays/Dialog'
import { SIGNING_IN } from './ClaudeAccountPart'
import { Progress } from './ConnectionDialog'
import { KEYS_PAGE } from './connectionMethods'
import { KeyField } from './KeyField'
import { useAttempt } from '../useAttempt'
import './ApiKeyGate.css'

type ApiKeyGateProps = {
  /** Among other things, instead of over the whole window. */
  readonly inline?: boolean
}

/** Asks for a plan or a key that agents can run on. Over the window, it stays until there is one. */
export const ApiKeyGate = ({ inline = false }: ApiKeyGateProps) =>
  inline ? (
    <div className="card gate">
      <Faces />
    </div>
  ) : (
    <Modal label="Connect a plan or a key" width={420} className="gate" onClose={stay}>
      <Faces />
    </Modal>
  )

/**
 * Given to the modal as onClose: it changes nothing, so a request to close leaves the gate up.
 */
const stay = (): void => {}

const Faces = () => {
  const [ownKey, setOwnKey] = useState(false)
  return ownKey ? <OwnKey onBack={() => setOwnKey(false)} /> : <OwnPlan onOwnKey={() => setOwnKey(true)} />
}

const OwnPlan = ({ onOwnKey }: { readonly onOwnKey: () => void }) => {
  const term = useTerm()
  const { running, note, attempt } = useAttempt()
  const [install, setInstall] = useState<string>()

  const connect = (runtime: SubscriptionRuntime): void => {
    // Clears the install hint of an earlier try, which may have been about another plan.
    setInstall(undefined)
    void attempt(SIGNING_IN, async () => {
      // The state is read first because it decides the path: a runtime that isn't installed ends
      // here with its hint, one that is already signed in skips the browser, and only the rest go
      // through signIn.
      const before = await api.signedIn(runtime)
      if (!before.installed) return setInstall(before.install ?? 'Install it first, then try again.')
      const { signedIn } = before.signedIn ? before : await api.signIn(runtime)
      // Comes last, so a sign-in that ends with signedIn false leaves the default runtime as it
      // was.
      if (signedIn) await api.setDefaultRuntime(runtime)
    })
  }
  return (
    <>
      <h2>Connect a plan you already pay for</h2>
      <p className="muted">
        Agents run on your subscription, so there are no {term('perUseCharges')}. You sign in in your browser;
        the app never sees your password.
      </p>
      {SUBSCRIPTIONS.map(({ runtime, label, plan }) => (
        <Button
          key={runtime}
          kind="primary"
          className="gate-plan"
          disabled={running !== undefined}
          onClick={() => connect(runtime)}
        >
          <span>
            {label}
            <small>Uses your {plan} plan</small>
          </span>
        </Button>
      ))}
      {install && <p className="gate-install">{install}</p>}
      <Progress running={running} note={note} />
      <Button kind="link" size="small" onClick={onOwnKey}>
        Use your own API key
      </Button>
    </>
  )
}

const OwnKey = ({ onBack }: { readonly onBack: () => void }) => {
  const [key, setKey] = useState('')
  const { running, note, attempt } = useAttempt()
  // The submit button itself says that a check is running, so Progress below is given no running
  // text and shows only how the check ended.
  const checking = running !== undefined
  const save = (): void => {
    // Spaces alone count as no key, and a second submit during a check does nothing. Typing " abc
    // " sends "abc".
    if (!key.trim() || checking) return
    void attempt('Checking…', async () => {
      await api.setApiKey(key.trim())
    })
  }
  return (
    <form
      className="gate-key"
      onSubmit={event => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        save()
      }}
    >
      <h2>Add your Anthropic API key</h2>
      <p className="muted">
        Agents run on your own API key, billed to your Anthropic account. Make one at{' '}
        <a className="link" href={KEYS_PAGE} target="_blank" rel="noreferrer">
          {new URL(KEYS_PAGE).host}
        </a>
        . It's checked with one free request, then stored in your {SYSTEM.ownKeychain}.
      </p>
      <KeyField value={key} onChange={setKey} takesFocus />
      <Progress running={undefined} note={note} />
      <div className="gate-answers">
        <Button onClick={onBack}>Back</Button>
        <Button type="submit" kind="primary" disabled={!key.trim() || checking}>
          {checking ? 'Checking…' : 'Save key'}
        </Button>
      </div>
    </form>
  )
}
