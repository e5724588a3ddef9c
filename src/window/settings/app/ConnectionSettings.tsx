import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { useView } from '../../app/view'
import { Button } from '../../ui/Button'
import { PrefGroup } from '../../ui/PrefGroup'
import { ApiKeyRow } from '../connection/ApiKeyRow'
import { ConnectAI } from '../connection/ConnectAI'
import { ConnectionChip } from '../connection/ConnectionChip'
import { PlanLimitsList } from '../connection/PlanLimitsList'
import { SubscriptionRows } from '../connection/SubscriptionRows'
import { useServices } from '../connection/useServices'

type ConnectionSettingsProps = {
  readonly connection: ConnectionStatus | undefined
  readonly onConnection: () => void
}

/** What agents run on: in the Focused view the person's plans, and else all ways there are. */
export const ConnectionSettings = ({ connection, onConnection }: ConnectionSettingsProps) =>
  useView() === 'simple' ? (
    <Plans onOtherWays={onConnection} />
  ) : (
    <>
      <PrefGroup title="Claude" hint={connection?.detail}>
        <div className="setting">
          <ConnectionChip connection={connection} onClick={onConnection} />
          <Button onClick={onConnection}>Change…</Button>
        </div>
        <ApiKeyRow connection={connection} />
      </PrefGroup>
      <SubscriptionRows />
    </>
  )

const Plans = ({ onOtherWays }: { readonly onOtherWays: () => void }) => (
  <div className="card pref-group">
    <ConnectAI
      services={useServices()}
      footer={
        <Button kind="quiet" size="small" onClick={onOtherWays}>
          Other ways to connect
        </Button>
      }
    />
    <PlanLimitsList />
  </div>
)
