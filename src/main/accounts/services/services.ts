/** The AI services that agents can run on: where each stands, and what gets it ready. */
import { own } from '../../../shared/basics/shapes'
import type { ServiceId, ServiceRow, SignInLink } from '../../../shared/channels/connection'
import { chatgptSignInUrl } from '../../runtimes/chatgpt/login'
import { claudeSignInUrl } from '../../runtimes/claudeLogin'
import { googleLink } from '../../runtimes/google/login'
import { claudeRow, installClaudeCode, updateClaudeCode } from './claudeRow'
import { startClaudeSignIn } from './claudeSignIn'
import { installService, type OtherService, serviceRow, signOutService, updateService } from './serviceRows'
import { cancelServiceSignIn, startServiceSignIn } from './serviceSignIn'
import type { SignInEnd } from './signInEnd'

/** A service's own program does all of this; what fails is a sentence for the person. */
export type Service = {
  /** `onTick` hears every second how many have passed. */
  readonly install: (onTick: (seconds: number) => void) => Promise<void>
  readonly update: () => Promise<void>
  /** Gives the link as soon as there is one; `onEnd` hears how the sign-in ended. */
  readonly signIn: (onEnd: (end: SignInEnd) => void, how: 'code' | 'browser') => Promise<SignInLink>
  /** A link, if it leads to this service's sign-in. */
  readonly signInUrl: (text: string) => string | undefined
  readonly signOut: () => Promise<void>
}

const otherService = (id: OtherService, signInUrl: Service['signInUrl']): Service => ({
  install: onTick => installService(id, onTick),
  update: () => updateService(id),
  signIn: (onEnd, how) => startServiceSignIn(id, how, onEnd),
  signInUrl,
  signOut: () => signOutService(id),
})

const SERVICES: Readonly<Record<ServiceId, Service>> = {
  claude: {
    install: installClaudeCode,
    update: updateClaudeCode,
    signIn: onEnd => {
      // It would be given the code that the person pastes for Claude.
      void cancelServiceSignIn()
      return startClaudeSignIn(onEnd)
    },
    signInUrl: claudeSignInUrl,
    signOut: () => Promise.reject(new Error("Sign out of Claude from Claude's own settings.")),
  },
  chatgpt: otherService('chatgpt', chatgptSignInUrl),
  google: otherService('google', googleLink),
}

export const serviceOf = (id: ServiceId): Service => {
  const service = own(SERVICES, id)
  if (!service) throw new Error("This AI service can't be connected.")
  return service
}

/** Where every service stands; with `check` each is asked anew. */
export const aiRows = (check = false): Promise<readonly ServiceRow[]> =>
  Promise.all([claudeRow(check), serviceRow('chatgpt', check), serviceRow('google', check)])
