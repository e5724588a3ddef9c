/**
 * The short way to sign in to a plan: the program that agents run on is asked to, opens the browser and keeps the
 * login. The app only looks whether one is there, and never holds a token or a key.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type Subscription,
  type SubscriptionRuntime,
  SUBSCRIPTIONS,
} from '../../../shared/accounts/connection'
import { fieldsOf, isText } from '../../../shared/basics/shapes'
import type { SubscriptionStatus } from '../../../shared/channels/app'
import { homeFolder } from '../../../shell/folders'
import { AcpAgent } from '../../runtimes/acp/acpAgent'
import { acpRuntime, resolveAcp } from '../../runtimes/acp/catalogue'
import type { Launch } from '../../runtimes/acp/protocol'
import { antigravityHasLogin } from '../../runtimes/google/profile'
import type { Environment } from '../../runtimes/installFolders'
import { type HiddenRun, runHidden } from '../../runtimes/runHidden'
import { LOGIN_TIMEOUT_MS } from '../../runtimes/signIn'
import { noteSignIn } from '../lastSignIn'

type Login = Pick<SubscriptionStatus, 'signedIn' | 'how'>

/** `command` stands in for the runtime's own program. */
export const signInStatus = (runtime: string, command?: string): SubscriptionStatus => {
  const check = LOGIN_CHECKS[subscriptionOf(runtime).runtime]
  const installed = resolveAcp(runtime, command) !== undefined
  return { runtime, installed, ...(!installed && { install: acpRuntime(runtime)?.install }), ...check() }
}

/** Answers when the person has signed in, or fails with why they haven't. */
export const signIn = async (runtime: string, command?: string): Promise<SubscriptionStatus> => {
  const subscription = subscriptionOf(runtime)
  const launch = resolveAcp(runtime, command)
  if (!launch) {
    const { name = runtime, install = '' } = acpRuntime(runtime) ?? {}
    throw new Error(`${subscription.provider} sign-in needs ${name} installed: ${install}`)
  }
  const agent = new AcpAgent(runtime, launch.bin, launch.args, homeFolder(), launch.env)
  let login: HiddenRun | undefined
  const authenticate = async (): Promise<unknown> => {
    await agent.initialize()
    const methodId = chooseAuthMethod(agent.authMethods)
    if (methodId) return agent.request('authenticate', { methodId })
    login = await runHidden(loginLaunch(subscription, agent.authMethods))
    return login.done
  }
  let limit: NodeJS.Timeout | undefined
  const timeUp = new Promise((_, reject) => {
    limit = setTimeout(() => reject(new Error('Sign-in timed out. Try again.')), LOGIN_TIMEOUT_MS)
  })
  try {
    await Promise.race([authenticate(), timeUp])
  } finally {
    clearTimeout(limit)
    login?.kill()
    await agent.stop()
  }
  const status = signInStatus(runtime, command)
  if (!status.signedIn) throw new Error("The sign-in didn't finish. Try again.")
  noteSignIn()
  return status
}

const subscriptionOf = (runtime: string): Subscription => {
  const subscription = SUBSCRIPTIONS.find(known => known.runtime === runtime)
  if (!subscription) throw new Error(`No sign-in for ${runtime}.`)
  return subscription
}

/** The way by the browser among those that a program offers; never a key or a device code. */
export const chooseAuthMethod = (methods: AcpAgent['authMethods']): string | undefined => {
  const ids = methods.map(({ id }) => id)
  return (
    ids.find(id => /^chat-?gpt$/i.test(id)) ??
    ids.find(id => /oauth|browser|login|subscription/i.test(id) && !/api|key|device/i.test(id))
  )
}

/** The login gets what the runtime's agents get, or it would sign in to another profile than theirs. */
const loginLaunch = ({ runtime, loginCommand }: Subscription, offered: AcpAgent['authMethods']): Launch => {
  const found = resolveAcp(runtime, loginCommand)
  if (!found) {
    const ids = offered.map(({ id }) => id).join(', ') || 'no sign-in'
    throw new Error(
      `This version of ${runtime} can't sign in from the app (it offers ${ids}). Update it, then try again.`,
    )
  }
  const { args = [], env } = acpRuntime(runtime)?.extras?.() ?? {}
  return { bin: found.bin, args: [...found.args, ...args], env }
}

const LOGIN_CHECKS: Readonly<Record<SubscriptionRuntime, () => Login>> = {
  codex: () => codexLogin(),
  antigravity: () => (antigravityHasLogin() ? { signedIn: true, how: 'subscription' } : { signedIn: false }),
}

const codexHome = (): string => process.env.CODEX_HOME || join(homeFolder(), '.codex')

const codexLogin = (home = codexHome(), env: Environment = process.env): Login => {
  const { tokens, OPENAI_API_KEY: hasKey } = fieldsOf(whatIsSet(join(home, 'auth.json')))
  const { refresh_token: hasRefresh, access_token: hasAccess } = fieldsOf(tokens)
  if (hasRefresh === true || hasAccess === true) return { signedIn: true, how: 'subscription' }
  if (hasKey === true || env.OPENAI_API_KEY || env.CODEX_API_KEY) return { signedIn: true, how: 'api-key' }
  return { signedIn: false }
}

/** A file's JSON with every text replaced by whether it says anything. */
const whatIsSet = (file: string): unknown => {
  try {
    return JSON.parse(readFileSync(file, 'utf8'), (_, value: unknown) =>
      isText(value) ? value !== '' : value,
    )
  } catch {
    return undefined // Then there is no login in it.
  }
}
