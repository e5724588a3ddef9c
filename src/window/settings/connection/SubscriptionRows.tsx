import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import type { Subscription, SubscriptionRuntime } from '../../../shared/accounts/connection'
import { SUBSCRIPTIONS } from '../../../shared/accounts/connection'
import type { SubscriptionStatus } from '../../../shared/channels/app'
import { api } from '../../app/state/api'
import { useTerm } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { errorText } from '../../ui/format'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Select } from '../../ui/fields/Select'
import { SettingRow } from '../../ui/fields/SettingRow'
import { useAttempt } from '../useAttempt'
import { useConnection } from '../useConnection'
import './Connection.css'

/** The plans beside Claude's that agents can run on, and which one they do. */
export const SubscriptionRows = ({ aside }: { readonly aside?: ReactNode }) => {
  const term = useTerm()
  return (
    <PrefGroup
      title="Subscriptions"
      hint={`Agents on these ${term('runtimes')} use your plan. You sign in in your browser; the app never sees ${term('yourSecrets')}.`}
      aside={aside}
    >
      {SUBSCRIPTIONS.filter(({ connectOnly }) => !connectOnly).map(subscription => (
        <SubscriptionRow key={subscription.runtime} {...subscription} />
      ))}
      <RunsOn />
    </PrefGroup>
  )
}

const SubscriptionRow = ({ runtime, label, plan, provider }: Subscription) => {
  const [status, setStatus] = useState<SubscriptionStatus>()
  const [unknown, setUnknown] = useState<string>()
  const { running, note, attempt } = useAttempt()
  useEffect(() => {
    api.signedIn(runtime).then(setStatus, (error: unknown) => setUnknown(errorText(error)))
  }, [runtime])
  const signIn = (): void =>
    void attempt('Waiting for your browser (gives up after 10 minutes)…', async () =>
      setStatus(await api.signIn(runtime)),
    )
  return (
    <div className="setting">
      <span>
        {provider}
        {status?.install && <span className="setting-hint">{status.install}</span>}
        {note && (
          <span className="setting-hint connection-problem" role="alert">
            {note.text}
          </span>
        )}
      </span>
      <span className="connection-line" aria-live="polite">
        <Status tone={status?.signedIn ? 'ready' : 'free'}>
          {running ?? (status ? stateWords(status, plan) : (unknown ?? 'Checking…'))}
        </Status>
        {status?.installed && status.how !== 'subscription' && (
          <Button busy={running !== undefined} onClick={signIn}>
            {label}
          </Button>
        )}
      </span>
    </div>
  )
}

const stateWords = ({ installed, signedIn, how }: SubscriptionStatus, plan: string): string => {
  if (!installed) return 'Not installed'
  if (!signedIn) return 'Not signed in'
  return how === 'api-key' ? 'Using an API key' : `Signed in with ${plan}`
}

type Pick = SubscriptionRuntime | 'claude'

const CHOICES: readonly { readonly value: Pick; readonly label: string }[] = [
  { value: 'claude', label: 'Claude (your connection)' },
  ...SUBSCRIPTIONS.map(({ runtime, provider, plan }) => ({ value: runtime, label: `${provider} (${plan})` })),
]

const RunsOn = () => {
  const connection = useConnection()
  /** Shown until the engine has answered; a pick that it didn't take goes back by itself. */
  const [picked, setPicked] = useState<Pick>()
  if (!connection) return null
  const pick = (runtime: Pick): void => {
    setPicked(runtime)
    const answered = (): void => setPicked(undefined)
    api.setDefaultRuntime(runtime === 'claude' ? null : runtime).then(answered, answered)
  }
  return (
    <SettingRow label="Agents run on" hint="Unless an agent's settings pick another (Runs on).">
      <Select
        aria-label="Agents run on"
        options={CHOICES}
        value={picked ?? connection.subscription ?? 'claude'}
        onChange={pick}
      />
    </SettingRow>
  )
}
