/** The AI services that agents can run on: where each stands, and what gets it ready. */
import type { ServiceId, ServiceRow, SignInLink } from '../../shared/channels/connection'
import { serviceRow } from '../basics/pending'
import { claudeSignInUrl } from '../runtimes/claudeLogin'
import { claudeRow, installClaudeCode, updateClaudeCode } from './claudeRow'
import { type SignInEnd, startClaudeSignIn } from './claudeSignIn'

/** A service's own program does all of this; what fails is a sentence for the person. */
export type Service = {
  /** `onTick` hears every second how many have passed. */
  readonly install: (onTick: (seconds: number) => void) => Promise<void>
  readonly update: () => Promise<void>
  /** Gives the link as soon as there is one; `onEnd` hears how the sign-in ended. */
  readonly signIn: (onEnd: (end: SignInEnd) => void, how: 'code' | 'browser') => Promise<SignInLink>
  /** A link, if it leads to this service's sign-in. */
  readonly signInUrl: (text: string) => string | undefined
}

const SERVICES: ReadonlyMap<ServiceId, Service> = new Map([
  [
    'claude',
    {
      install: installClaudeCode,
      update: updateClaudeCode,
      signIn: startClaudeSignIn,
      signInUrl: claudeSignInUrl,
    },
  ],
])

export const serviceOf = (id: ServiceId): Service => {
  const service = SERVICES.get(id)
  if (!service) throw new Error("This AI service can't be connected.")
  return service
}

/** Where every service stands; with `check` each is asked anew. */
export const aiRows = (check = false): Promise<readonly ServiceRow[]> =>
  Promise.all([claudeRow(check), serviceRow('chatgpt', check), serviceRow('google', check)])
