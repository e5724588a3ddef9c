/** Which model a turn on Claude runs on, and how hard it thinks. */
import type { TierModel } from '../../../../shared/accounts/routing'

/** Everybody with a say in it, first come first. */
type Choices = {
  /** The step of the model ladder that the task stands on. */
  readonly step?: TierModel | undefined
  /** What the person set for the agent or the project, or the agent's file says. */
  readonly set: TierModel
  /** The choice made together with the plan. */
  readonly routed?: TierModel | undefined
  /** What the project's lead, or a review, runs on when nothing was set. */
  readonly usual?: TierModel | undefined
}

/** A ladder step decides both. Otherwise the plan's choice of effort comes before what is set for the agent. */
export const turnModel = ({ step, set, routed, usual }: Choices): TierModel => ({
  model: step?.model ?? set.model ?? routed?.model ?? usual?.model,
  effort: step ? step.effort : (routed?.effort ?? set.effort ?? usual?.effort),
})
