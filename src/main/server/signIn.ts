/** The ways to sign in to the team server, and out again. */
import { PRODUCT_ID } from '../../shared/app/brand'
import type { TeamState } from '../../shared/server/teamServer'
import { openAddress } from '../../shell/open'
import { db, fail, keptToken } from './client'
import { checkAuthorizeUrl, loopbackSignIn } from './loopbackSignIn'
import { serverConfig } from './serverConfig'
import { emptySessionStore } from './sessionStore'
import { teamState } from './teamState'

const PROVIDERS_MS = 3000
const NOT_OURS =
  'That link was used already, or belongs to another computer. Your address is confirmed, so sign in with your password.'

export const signIn = async (email: string, password: string): Promise<TeamState> => {
  const { error } = await (await db()).auth.signInWithPassword({ email, password })
  fail(error)
  return teamState()
}

/** Still signed out afterwards where the server wants the address confirmed first. */
export const signUp = async (email: string, password: string, name: string): Promise<TeamState> => {
  const options = { data: { name }, emailRedirectTo: `${PRODUCT_ID}://auth/callback` }
  const { error } = await (await db()).auth.signUp({ email, password, options })
  fail(error)
  return teamState()
}

/**
 * Only here: the person's other computers stay signed in. The library by itself asks the server first, and keeps a
 * sign-in that it couldn't end there. Nobody has to wait for that, so the server hears of it afterwards.
 */
export const signOut = async (): Promise<TeamState> => {
  const { auth } = await db()
  const token = await keptToken()
  await emptySessionStore()
  await auth.signOut({ scope: 'local' })
  if (token) void auth.admin.signOut(token, 'local')
  return teamState()
}

export const signInWithGoogle = async (): Promise<TeamState> => {
  const { auth } = await db()
  await loopbackSignIn({
    start: async redirectTo => {
      const options = { redirectTo, skipBrowserRedirect: true }
      const { data, error } = await auth.signInWithOAuth({ provider: 'google', options })
      fail(error)
      return data.url ?? ''
    },
    check: url => checkAuthorizeUrl(url, 'Google'),
    open: openAddress,
    exchange: async code => fail((await auth.exchangeCodeForSession(code)).error),
  })
  return teamState()
}

/** Which other ways the server has. One that can't say offers them all. */
export const signInProviders = async (): Promise<{ readonly google: boolean }> => {
  const { url, key } = serverConfig()
  try {
    const response = await fetch(`${url.replace(/\/$/, '')}/auth/v1/settings`, {
      headers: { apikey: key },
      signal: AbortSignal.timeout(PROVIDERS_MS),
    })
    const settings = (await response.json()) as { readonly external?: { readonly google?: unknown } }
    return { google: settings.external?.google !== false }
  } catch {
    return { google: true }
  }
}

/** Finishes the sign-up whose confirmation link this is. Only the installation that began it can. */
export const handleAuthLink = async (link: string): Promise<TeamState> => {
  const { hash, searchParams } = new URL(link)
  const given = new Map([...new URLSearchParams(hash.slice(1)), ...searchParams])
  const reason = given.get('error_description') || given.get('error')
  if (reason) throw new Error(reason)
  const code = given.get('code')
  if (!code) throw new Error("That link didn't include a sign-in code.")
  const { error } = await (await db()).auth.exchangeCodeForSession(code)
  if (error?.code === 'pkce_code_verifier_not_found') throw new Error(NOT_OURS)
  fail(error)
  return teamState()
}
