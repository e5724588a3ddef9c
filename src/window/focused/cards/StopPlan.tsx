import type { OfficeAction } from '../../../shared/channels/actions'
import { planGoesOn } from '../../../shared/focused/plan'
import type { OfficeState } from '../../app/state/officeState'
import { Button } from '../../ui/buttons/Button'

type StopPlanProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** Beside how the team stands: the way to stop what is left of the plan. Nothing while no plan goes on by itself. */
export const StopPlan = ({ office, act }: StopPlanProps) =>
  planGoesOn(office) ? (
    <Button
      kind="link"
      tip="Jobs at work finish. Nothing new starts until you say so."
      onClick={() => act({ type: 'plan_stop' })}
    >
      Stop the plan
    </Button>
  ) : null
