/** What the sign-ins of all vendors' programs have in common. */
import type { SignInLink } from '../../shared/channels/connection'

/** A sign-in that a vendor's program runs. */
export type SignInSession = {
  /** Fails when the program ends before it showed one. */
  readonly link: Promise<SignInLink>
  /** Whether the program ended well. Whether the person is signed in then is to be asked anew. */
  readonly done: Promise<void>
  /** Passes a pasted code on, once. What it throws is for the person. */
  readonly submitCode: (pasted: string) => void
  /** Completes when nothing of the program runs any more. */
  readonly cancel: () => Promise<void>
}

export const LOGIN_TIMEOUT_MS = 600_000

export const MAX_URL = 16_384

/** A text as an address, if it is one whole https address without a name or a password. */
export const secureAddress = (text: string): URL | undefined => {
  if (text.length > MAX_URL || /\s/.test(text) || !URL.canParse(text)) return undefined
  const url = new URL(text)
  return url.protocol === 'https:' && !url.username && !url.password ? url : undefined
}

/** A link as it was written, if it is secure and leads to one of these hosts or a subdomain of one. */
export const linkTo = (hosts: readonly string[], text: string): string | undefined => {
  const link = text.trim()
  const hostname = secureAddress(link)?.hostname
  return hosts.some(host => hostname === host || hostname?.endsWith(`.${host}`)) ? link : undefined
}

/** The failures of a session are no accident when nobody waits for them any more. */
export const mayGoUnheard = (session: SignInSession): SignInSession => {
  for (const promise of [session.link, session.done]) promise.catch(() => undefined)
  return session
}
