import { isReady } from '../../../shared/accounts/services'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { ConnectAI, NoPlanYet } from './ConnectAI'
import { PlanLimitsList } from './PlanLimitsList'
import { useServices } from './useServices'

type ConnectAIDialogProps = {
  /** The person has a key or a cloud account instead of a plan. */
  readonly onOtherWays: () => void
  readonly onClose: () => void
}

/** Connects by a plan, one step at a time, and shows what is left of it. */
export const ConnectAIDialog = ({ onOtherWays, onClose }: ConnectAIDialogProps) => {
  const services = useServices()
  const ready = services.rows?.some(isReady)
  return (
    <Dialog
      title="Connect your AI"
      text="Your team runs on the plan you already pay for."
      width={560}
      onClose={onClose}
      foot={
        <>
          <Button kind="quiet" className="connection-test" onClick={onOtherWays}>
            Other ways to connect
          </Button>
          <Button
            ref={ready ? takeLostFocus : undefined}
            kind={ready ? 'primary' : 'secondary'}
            onClick={onClose}
          >
            {ready ? 'Continue' : 'Close'}
          </Button>
        </>
      }
    >
      <ConnectAI services={services} footer={!ready && <NoPlanYet />} />
      <PlanLimitsList />
    </Dialog>
  )
}
