/** Codex's own sign-in to ChatGPT. The app shows its link and hears how it ended, and never sees a token. */
import { messageOf } from '../../../shared/basics/messageOf'
import { withTimeout } from '../../../shared/basics/withTimeout'
import type { SignInLink } from '../../../shared/channels/connection'
import { textOf } from '../acp/protocol'
import type { Environment } from '../installFolders'
import { linkTo, LOGIN_TIMEOUT_MS, mayGoUnheard, type SignInSession } from '../signIn'
import { CodexAppServer } from './appServer'

type Fields = Readonly<Record<string, unknown>>

/** Where ChatGPT's sign-in pages are, subdomains included. */
const SIGN_IN_HOSTS: readonly string[] = ['chatgpt.com', 'openai.com']

/** A link, if it may be opened for ChatGPT's sign-in. */
export const chatgptSignInUrl = (text: string): string | undefined => linkTo(SIGN_IN_HOSTS, text)

const NOT_STARTED = "Codex couldn't start sign-in."
const NOT_FINISHED = "Codex couldn't finish signing in. Start sign-in again."

/** By "device", the person types a code on a page that any browser can show. */
export const startCodexLogin = (
  program: string,
  env: Environment,
  how: 'browser' | 'device' = 'browser',
): SignInSession => {
  const server = new CodexAppServer(program, env)
  const cancel = (): Promise<void> => server.stop()
  // Stopping the server fails its waiting requests and completes `ended`, so this one timer limits
  // both the wait for the link and the wait for the person.
  const limit = setTimeout(() => void cancel(), LOGIN_TIMEOUT_MS)

  let loginId: unknown
  const outcome = new Promise<Fields>(resolve => {
    server.on('account/login/completed', told => {
      // The notice may come before the answer that tells the id. Until an id is known any
      // completion counts, and after that just the one with the same id.
      if (loginId === undefined || told.loginId === loginId) resolve(told)
    })
    // Without this, a program that ends early would leave `finish` waiting for ever. After a real
    // completion it changes nothing, since a promise settles once.
    void server.ended.then(() => resolve({ success: false }))
  })

  const begin = async (): Promise<SignInLink> => {
    const answer = await askToSignIn(server, how)
    // Set before the link is checked, so that the cancellation below can name this sign-in.
    loginId = answer.loginId
    try {
      return linkOf(answer)
    } catch (error) {
      await withTimeout(server.request('account/login/cancel', { loginId }), 2000)
      throw error
    }
  }
  // Begun once and shared: the link and `finish` both wait for this one promise, so Codex is asked
  // a single time.
  const begun = begin()

  const finish = async (): Promise<void> => {
    await begun
    const { success, error } = await outcome
    if (success !== true) throw new Error(refusal(textOf(error) ?? '') ?? NOT_FINISHED)
    // A reported success isn't enough: the sign-in counts as done once Codex also names an
    // account.
    const { account } = await server.request('account/read', { refreshToken: false }).catch(() => {
      throw new Error(NOT_FINISHED)
    })
    if (!account) throw new Error("Codex didn't report a signed-in account. Start sign-in again.")
  }

  return mayGoUnheard({
    link: begun.catch((error: unknown) => {
      // An invalid link or code is told here as a sign-in that couldn't start, while `done` fails
      // with the error of `begun` itself.
      throw new Error(messageOf(error) === CODE_REFUSED ? CODE_REFUSED : NOT_STARTED)
    }),
    done: finish().finally(() => {
      // Reached on failure too, even when no link was given, so neither the timer nor the program
      // outlasts the sign-in.
      clearTimeout(limit)
      void server.stop()
    }),
    submitCode: () => {
      throw new Error("This sign-in finishes by itself. There's no code to paste.")
    },
    cancel,
  })
}

const askToSignIn = async (server: CodexAppServer, how: 'browser' | 'device'): Promise<Fields> => {
  try {
    await server.initialize()
    const type = how === 'device' ? 'chatgptDeviceCode' : 'chatgpt'
    return await server.request('account/login/start', { type })
  } catch (error) {
    throw new Error(refusal(messageOf(error)) ?? NOT_STARTED, { cause: error })
  }
}

const MAX_DEVICE_CODE = 256

const linkOf = ({ type, authUrl, verificationUrl, userCode }: Fields): SignInLink => {
  // Any type other than "chatgpt" is read as a device sign-in, with its own field for the page.
  const url = chatgptSignInUrl(textOf(type === 'chatgpt' ? authUrl : verificationUrl) ?? '')
  if (!url) throw new Error('Codex returned an invalid sign-in link.')
  if (type === 'chatgpt') return { url, finish: 'auto', canUseCode: true }
  const deviceCode = textOf(userCode)?.trim() ?? ''
  // Measured after trimming: 256 characters pass, 257 don't.
  if (!deviceCode || deviceCode.length > MAX_DEVICE_CODE) {
    throw new Error('Codex returned an invalid device code.')
  }
  return { url, finish: 'type', deviceCode, canUseCode: false }
}

const CODE_REFUSED =
  "ChatGPT refused code sign-in. Turn on device code sign-in for Codex in ChatGPT's security settings, or sign in in the browser."

/**
 * "Device code request failed with status 403" gives the advice about settings. The same with
 * status 500 gives undefined, and the callers fall back on their general message.
 */
const refusal = (error: string): string | undefined =>
  /device code (login is not enabled|request failed with status 40[34])/i.test(error)
    ? CODE_REFUSED
    : undefined
