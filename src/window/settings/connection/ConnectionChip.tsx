/*
 * Sums up the connection in a small chip with a dot, a text and a tooltip. How much it tells
 * depends on the view: only 'developer' names the connection, and only while connected.
 */
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import { connectionLabel, isConnected } from '../../../shared/accounts/connection'
import { useView } from '../../app/view'
import { Chip } from '../../ui/signs/Chip'

type ConnectionChipProps = {
  /** Nothing shows until it is known. */
  readonly connection: ConnectionStatus | undefined
  readonly onClick: () => void
}

/** Says whether agents can reach their models, and opens where that is set up. */
export const ConnectionChip = ({ connection, onClick }: ConnectionChipProps) => {
  const view = useView()
  if (!connection) return null
  const [connected, label] = [isConnected(connection), connectionLabel(connection)]
  // False for a subscription, so its tooltip falls back to the label, as it does when the detail
  // is empty.
  const detail = !connection.subscription && connection.detail
  const plain = connected ? 'Connected' : 'Not connected'
  const plainTip = connected ? 'Connected. Click to see how.' : 'Not connected'
  return (
    <Chip
      dot={connected ? 'ready' : 'free'}
      data-tip={view === 'simple' ? plainTip : detail || label}
      onClick={onClick}
    >
      {connected && view === 'developer' ? label : plain}
    </Chip>
  )
}
