/** `agy`'s own sign-in to Google. It prints a link, and takes the code that the page behind it shows. */
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import type { SignInLink } from '../../../shared/channels/connection'
import { homeFolder } from '../../../shell/folders'
import { startAgentProcess } from '../agentProcesses'
import type { Environment } from '../installFolders'
import { endGroup, programCommand } from '../platform'
import { linkTo, LOGIN_TIMEOUT_MS, MAX_URL, mayGoUnheard, secureAddress, type SignInSession } from '../signIn'
import { ANTIGRAVITY_SITE, antigravityLaunch } from './profile'

export const startAgyLogin = (program: string, base: Environment): SignInSession => {
  const { args, env } = antigravityLaunch(base)
  const child = startAgentProcess(programCommand(program, ['acp', ...args, '--login']), {
    cwd: homeFolder(),
    // With a display it would open a browser by itself.
    env: { ...env, DISPLAY: undefined, WAYLAND_DISPLAY: undefined },
  })
  child.stderr.resume()
  child.stdin.on('error', () => undefined) // It ended while a code was on its way; `done` tells of that.
  const cancel = (): Promise<void> => endGroup(child)
  const limit = setTimeout(() => void cancel(), LOGIN_TIMEOUT_MS)
  let isOver = false
  const exit = once(child, 'exit').finally(() => {
    clearTimeout(limit)
    isOver = true
  })

  let state: string | undefined
  const link = new Promise<SignInLink>((resolve, reject) => {
    createInterface({ input: child.stdout }).on('line', line => {
      const shown = state === undefined && googleSignInUrl(line)
      if (!shown) return
      state = shown.state
      resolve({ url: shown.url, finish: 'paste' })
    })
    exit.then(
      () => reject(new Error('Antigravity stopped before it showed a Google sign-in link.')),
      () => reject(new Error("Antigravity couldn't start.")),
    )
  })
  const done = exit.then(([code]) => {
    if (code !== 0) throw new Error("Antigravity couldn't finish Google sign-in. Start sign-in again.")
  })

  let codeSent = false
  const submitCode = (pasted: string): void => {
    if (codeSent) throw new Error('A code was already sent. Start sign-in again to retry.')
    if (isOver) throw new Error('Sign-in already ended. Start it again.')
    const answer = state && googleLoginResponse(state, pasted)
    if (!answer) {
      throw new Error("Paste the code the Antigravity page shows (or that page's address), then try again.")
    }
    codeSent = true
    child.stdin.write(`${answer}\n`)
  }
  return mayGoUnheard({ link, done, submitCode, cancel })
}

const SIGN_IN_PAGE = 'https://accounts.google.com/o/oauth2/auth'

/** Where the sign-in ends: the page that shows the code. */
const REDIRECT = `${ANTIGRAVITY_SITE}/oauth-callback`

const MAX_STATE = 512

/** A line that `agy` printed, if it is exactly its sign-in link, with the value that ties the answer to it. */
export const googleSignInUrl = (
  text: string,
): { readonly url: string; readonly state: string } | undefined => {
  const url = text.trim()
  const address = addressOf(SIGN_IN_PAGE, url)
  if (!address || address.hash) return undefined
  const state = onlyValue(address, 'state')
  const asksForCode =
    onlyValue(address, 'redirect_uri') === REDIRECT && address.searchParams.get('response_type') === 'code'
  return asksForCode && state && state.length <= MAX_STATE && !/\s/.test(state) ? { url, state } : undefined
}

/** What the person pasted, if it is a code, or the address of the page that showed this sign-in's code. */
export const googleLoginResponse = (state: string, pasted: string): string | undefined => {
  const text = pasted.trim()
  if (/^[\w./~-]{1,2048}$/.test(text)) return text
  const address = addressOf(REDIRECT, text)
  return address && onlyValue(address, 'state') === state && onlyValue(address, 'code') ? text : undefined
}

const SIGN_IN_HOSTS: readonly string[] = ['google.com', new URL(ANTIGRAVITY_SITE).hostname]

/** A link, if it may be opened during Google's sign-in. */
export const googleLink = (text: string): string | undefined =>
  googleSignInUrl(text)?.url ?? (text.length < MAX_URL ? linkTo(SIGN_IN_HOSTS, text) : undefined)

const addressOf = (page: string, text: string): URL | undefined => {
  const address = secureAddress(text)
  return address && address.origin + address.pathname === page ? address : undefined
}

const onlyValue = ({ searchParams }: URL, name: string): string | undefined => {
  const values = searchParams.getAll(name)
  return values.length === 1 ? values[0] : undefined
}
