import { useEffect, useRef } from 'react'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { isReady } from '../../../shared/accounts/services'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { ApiKeyRow } from '../connection/ApiKeyRow'
import { ConnectAI } from '../connection/ConnectAI'
import { ConnectionChip } from '../connection/ConnectionChip'
import { PlanLimitsList } from '../connection/PlanLimitsList'
import { SubscriptionRows } from '../connection/SubscriptionRows'
import { useServices } from '../connection/useServices'

type ConnectionSettingsProps = {
  readonly connection: ConnectionStatus | undefined
  readonly onConnection: () => void
  /** Shows the person's plans, to connect one. */
  readonly onPlans: () => void
}

/** What agents run on: in the Focused view the person's plans, and else all ways there are. */
export const ConnectionSettings = ({ connection, onConnection, onPlans }: ConnectionSettingsProps) =>
  useView() === 'simple' ? (
    <Plans {...{ connection, onConnection }} />
  ) : (
    <>
      <PrefGroup title="Claude" hint={connection?.detail}>
        <div className="setting">
          <ConnectionChip connection={connection} onClick={onConnection} />
          <Button onClick={onConnection}>Change…</Button>
        </div>
        <ApiKeyRow connection={connection} />
      </PrefGroup>
      <SubscriptionRows aside={<Button onClick={onPlans}>Connect your AI</Button>} />
    </>
  )

const Plans = ({ connection, onConnection }: Omit<ConnectionSettingsProps, 'onPlans'>) => {
  const services = useServices()
  const card = useRef<HTMLDivElement>(null)
  const ready = services.rows?.some(isReady) ?? false
  useEffect(() => {
    // The button that connected the last one is gone: the keyboard goes on with the way out.
    if (ready) takeLostFocus(card.current?.closest('dialog')?.querySelector('.dialog-head button') ?? null)
  }, [ready])
  return (
    <div ref={card}>
      <PaidByUse connection={connection} />
      <ConnectAI
        services={services}
        footer={
          <Button kind="quiet" size="small" onClick={onConnection}>
            Other ways to connect
          </Button>
        }
      />
      <PlanLimitsList />
    </div>
  )
}

/** Without a word on it, the list of plans would look as if the team had nothing to run on. */
const PaidByUse = ({ connection }: Pick<ConnectionSettingsProps, 'connection'>) => {
  if (!connection?.connected || connection.method === 'claude' || connection.subscription) return null
  const { method, label } = connection
  return (
    <p className="muted connection-by-use">
      Your team runs on {method === 'apiKey' ? 'your own API key' : label}.
    </p>
  )
}
