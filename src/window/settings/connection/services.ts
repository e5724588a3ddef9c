/** The AI services that a person can connect, in the order and with the words in which they are offered. */
import type { ServiceId } from '../../../shared/channels/connection'

export type Service = {
  readonly id: ServiceId
  readonly name: string
  /** The plans that agents can run on. */
  readonly plans: string
  /** Whose installer brings its program. */
  readonly maker: string
}

export const CLAUDE_SERVICE: Service = {
  id: 'claude',
  name: 'Claude',
  plans: 'Claude Pro, Max, Team or Enterprise',
  maker: 'Anthropic',
}

export const SERVICES: readonly Service[] = [
  CLAUDE_SERVICE,
  { id: 'chatgpt', name: 'ChatGPT', plans: 'ChatGPT Plus, Pro, Team or Enterprise', maker: 'OpenAI' },
  { id: 'google', name: 'Google', plans: 'Google AI Pro or Ultra', maker: 'Google' },
]
