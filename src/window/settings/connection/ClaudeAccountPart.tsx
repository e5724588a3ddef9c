import { useEffect, useRef, useState } from 'react'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import type { SignedInPlan } from '../../../shared/channels/connection'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { CheckAgain, ConnectAI, NoPlanYet } from './ConnectAI'
import type { ConnectionPartProps } from './ConnectionDialog'
import { CLAUDE_SERVICE } from './services'
import type { Services } from './useServices'
import { useServices } from './useServices'

/** While the person signs in on a page in their own browser. */
export const SIGNING_IN =
  'Finish signing in in your browser. If you close it instead, this gives up by itself after 10 minutes.'

/** The person's own plan: first a Claude Code that works, then signing in and out with it. */
export const ClaudeAccountPart = (part: ConnectionPartProps) => {
  const services = useServices()
  const row = services.rows?.find(({ id }) => id === 'claude')
  const works = row?.version !== undefined && row.state !== 'outdated'
  const plan = useSignedInPlan(part.status, services)
  return plan || works ? (
    <SignIn {...part} {...{ plan, services }} />
  ) : (
    <ConnectAI services={services} shown={[CLAUDE_SERVICE]} footer={<NoPlanYet />} />
  )
}

/**
 * The plan that is signed in, which it can be while agents work by an API key; null when none is, and nothing until that
 * is known.
 */
const useSignedInPlan = (status: ConnectionStatus, { rows }: Services): SignedInPlan | null | undefined => {
  const [found, setFound] = useState<SignedInPlan | null>()
  // Whatever was signed in or out since comes with a new status, or with new rows.
  useEffect(() => {
    if (isInUse(status) || !rows) return undefined
    let isLast = true
    const know = (plan?: SignedInPlan): void => {
      if (isLast) setFound(plan ?? null)
    }
    api.signedInPlan().then(know, () => know())
    return () => {
      isLast = false
    }
  }, [status, rows])
  if (!isInUse(status)) return found
  return status.connected ? { plan: status.label, email: status.detail } : null
}

const isInUse = ({ method }: ConnectionStatus): boolean => method === 'claude'

type SignInProps = ConnectionPartProps & {
  readonly plan: SignedInPlan | null | undefined
  readonly services: Services
}

const SignIn = ({ busy, change, plan, services }: SignInProps) => {
  const { waiting, signIn, cancel } = useSignIn(change)
  const signedIn = Boolean(plan)
  return (
    <section className="connection-part">
      <p className="connection-line">
        <Dot tone={signedIn ? 'ready' : 'free'} />
        {plan
          ? `Signed in${plan.email ? ` as ${plan.email}` : ''} · ${plan.plan}`
          : plan === null
            ? 'Not signed in'
            : 'Checking…'}
      </p>
      <div className="connection-actions">
        <Button
          ref={takeLostFocus}
          kind={waiting || signedIn ? 'secondary' : 'primary'}
          disabled={busy && !waiting}
          onClick={waiting ? cancel : signIn}
        >
          {waiting ? 'Cancel sign-in' : signedIn ? 'Switch account' : 'Sign in with Claude'}
        </Button>
        {signedIn ? (
          <Button
            kind="danger"
            disabled={busy}
            onClick={() => void change('Signing out…', api.claudeLogout, 'Signed out.')}
          >
            Sign out
          </Button>
        ) : (
          <CheckAgain services={services} />
        )}
      </div>
      <p className="connection-hint">
        This is the Claude sign-in shared with the <code>claude</code> command on this {SYSTEM.computer}. If
        the browser doesn't open,{' '}
        <Button
          kind="link"
          onClick={() => void change('Opening a terminal…', inTerminal, 'Go on in the terminal that opened.')}
        >
          sign in from Terminal
        </Button>
        .
      </p>
    </section>
  )
}

/** A sign-in in the person's browser, which they can give up without being told that it failed. */
const useSignIn = (change: ConnectionPartProps['change']) => {
  const [waiting, setWaiting] = useState(false)
  const cancelled = useRef(false)
  const login = () =>
    api.claudeLogin('claudeai').catch((error: unknown) => {
      if (cancelled.current) return undefined
      throw error
    })
  return {
    waiting,
    signIn: (): void => {
      cancelled.current = false
      setWaiting(true)
      void change(SIGNING_IN, login, 'Signed in.').then(() => setWaiting(false))
    },
    cancel: (): void => {
      cancelled.current = true
      void api.aiSignInCancel()
    },
  }
}

const inTerminal = async (): Promise<ConnectionStatus> => {
  await api.claudeLoginInTerminal()
  return (await api.getConnection()).status
}
