/** The AI services that a person can connect, in the order and with the words in which they are offered. */
import type { ServiceId } from '../../shared/channels/connection'

export type Service = {
  readonly id: ServiceId
  readonly name: string
  /** The plans that agents can run on. */
  readonly plans: string
  /** Whose installer brings its program. */
  readonly maker: string
  /** Where someone without a plan gets one. */
  readonly plansPage: string
}

export const CLAUDE_SERVICE: Service = {
  id: 'claude',
  name: 'Claude',
  plans: 'Claude Pro, Max, Team or Enterprise',
  maker: 'Anthropic',
  plansPage: 'https://claude.com/pricing',
}

export const SERVICES: readonly Service[] = [CLAUDE_SERVICE]
