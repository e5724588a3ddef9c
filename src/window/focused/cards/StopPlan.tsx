import type { OfficeAction } from '../../../shared/channels/actions'
import { planGoesOn } from '../../../shared/focused/plan'
import type { OfficeState } from '../../app/state/officeState'
import { Button } from '../../ui/buttons/Button'

type StopPlanProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** It stands at the end of a line of words. */
  readonly inline?: boolean
}

/** The way to stop what is left of the plan. Nothing while no plan goes on by itself. */
export const StopPlan = ({ office, act, inline = false }: StopPlanProps) => {
  if (!planGoesOn(office)) return null
  const button = (
    <Button
      kind={inline ? 'link' : 'secondary'}
      className={inline ? undefined : 'push'}
      tip="Jobs at work finish. Nothing new starts until you say so."
      onClick={() => act({ type: 'plan_stop' })}
    >
      Stop the plan
    </Button>
  )
  return inline ? <> · {button}</> : button
}
