/** A program that ends well hasn't signed anybody in yet: only a new check of the service says so. */
import { messageOf } from '../../../shared/basics/messageOf'
import type { ServiceRow } from '../../../shared/channels/connection'
import type { SignInSession } from '../../runtimes/signIn'
import { noteSignIn } from '../lastSignIn'

/** How a sign-in ended: the person is signed in, or a sentence says why not. */
export type SignInEnd = { readonly ok: true } | { readonly ok: false; readonly message: string }

type Ending = {
  /** Whose sign-in it is, for messages. */
  readonly name: string
  /** The program has ended, either way. */
  readonly onOver: () => void
  readonly check: () => Promise<ServiceRow>
}

export const endOf = async (session: SignInSession, { name, onOver, check }: Ending): Promise<SignInEnd> => {
  try {
    await session.done.finally(onOver)
    const { state, message } = await check()
    if (state === 'connected') {
      noteSignIn()
      return { ok: true }
    }
    return { ok: false, message: message ?? `${name} finished, but it isn't signed in. Start sign-in again.` }
  } catch (error) {
    return { ok: false, message: messageOf(error) }
  }
}
