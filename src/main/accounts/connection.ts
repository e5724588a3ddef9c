/**
 * How Claude is reached: one connection, for every project. A change counts from the next Claude Code on; one that
 * runs keeps the environment that it was started with.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  type ConnectionConfig,
  type ConnectionMethod,
  isConnectionMethod,
  isSubscription,
  PROVIDER_LABEL,
  type SubscriptionRuntime,
} from '../../shared/accounts/connection'
import { CLAUDE, planName } from '../../shared/accounts/plans'
import { userDataFolder } from '../../shell/folders'
import { readJson, writeJson } from '../files/store'
import { setAntigravityRoot } from '../runtimes/google/profile'
import type { Environment } from '../runtimes/installFolders'
import { apiKey, checkApiKey, environmentKey, forgetApiKey, keepApiKey, loadApiKey, mask } from './apiKey'
import { claudeEnvironment } from './claudeEnvironment'
import { noteSignIn } from './lastSignIn'

let config: ConnectionConfig = {}

/** The connection in force. Every change makes it another record. */
export const getConfig = (): ConnectionConfig => config

export const connectionMethod = (): ConnectionMethod => config.method ?? 'claude'

const configFile = () => join(userDataFolder(), 'connection.json')

let keyRead = Promise.resolve()

/**
 * Reads the connection at the start of the app. Nobody has to wait for a keychain that may want its password first,
 * unless the connection needs the key. `before` is how Claude was reached before this start, where that is known.
 */
export const loadConnection = async (before?: ConnectionMethod): Promise<void> => {
  setAntigravityRoot(userDataFolder())
  const saved: ConnectionConfig = readJson(configFile(), {})
  config = isConnectionMethod(saved.method) ? saved : { ...saved, method: 'claude' }
  const takesKey = !existsSync(configFile()) && takesEnvironmentKey(before)
  if (connectionMethod() === 'claude' && (requiresApiKey() || takesKey)) {
    config = { ...config, method: 'apiKey' }
  }
  keyRead = loadApiKey()
  if (connectionMethod() === 'apiKey') await keyRead
}

/**
 * Whether a key in the environment is the connection while nobody has chosen one. It may be there for something else, so
 * it doesn't take the place of a plan that agents have worked by.
 */
const takesEnvironmentKey = (before: ConnectionMethod = 'apiKey'): boolean =>
  environmentKey() !== undefined && before === 'apiKey'

/** Completes when the stored key was read, if there is one. */
export const keyLoaded = (): Promise<void> => keyRead

/** Puts a connection in force, as it is. */
export const saveConfig = (next: ConnectionConfig): void => {
  if ((next.method ?? 'claude') === 'claude') needPlanAllowed()
  // More variables may hold the key of a cloud account.
  writeJson(configFile(), next, 0o600)
  config = next
  noteSignIn()
}

/**
 * Checks an API key, keeps it and connects by it; null forgets the stored one. The key may be for a gateway that only
 * the edited extra variables name.
 */
export const setApiKey = async (key: string | null, extraEnv?: string): Promise<void> => {
  await keyRead
  if (key === null) return forgetApiKey()
  const trimmed = key.trim()
  const withKey = (): ConnectionConfig => ({
    ...config,
    ...(extraEnv !== undefined && { extraEnv }),
    method: 'apiKey',
  })
  await checkApiKey(trimmed, environmentOf(withKey()).ANTHROPIC_BASE_URL)
  await keepApiKey(trimmed)
  saveConfig(withKey())
}

/** Sets what agents without a runtime of their own run on; null is Claude. */
export const setDefaultRuntime = (runtime: SubscriptionRuntime | null): void => {
  if (runtime !== null && !isSubscription(runtime)) throw new Error(`No subscription for ${String(runtime)}.`)
  const { defaultRuntime: _, ...others } = config
  saveConfig({ ...others, ...(runtime && { defaultRuntime: runtime }) })
}

/** The runtime of an agent whose file names this one, or none; nothing for Claude. */
export const runtimeFor = (
  own: string | undefined,
  defaultRuntime: string | undefined = config.defaultRuntime,
): string | undefined => own ?? (isSubscription(defaultRuntime) ? defaultRuntime : undefined)

/** What pays for the calls of a program that starts now, as invoices tell it apart. */
export const payerOf = (runtime: string = CLAUDE): string => {
  if (runtime !== CLAUDE) return planName(runtime)
  const label = PROVIDER_LABEL[connectionMethod()]
  const key = connectionMethod() === 'apiKey' ? sdkEnv().ANTHROPIC_API_KEY : undefined
  return key ? `${label} ${mask(key)}` : label
}

/** Whether Claude runs on the person's own plan, through the Claude Code that they installed. */
export const usesPlanRoute = (): boolean => connectionMethod() === 'claude'

/** Whether this build may be used with an API key or a cloud account only. */
export const requiresApiKey = (): boolean => process.env.FORCE_API_KEY === '1'

/** Fails in a build that takes no plan. */
const needPlanAllowed = (): void => {
  if (requiresApiKey()) throw new Error('This build uses your own Anthropic API key.')
}

/** Whether what Claude reports of plan limits can matter. */
export const hasPlanLimits = (): boolean => usesPlanRoute() || !requiresApiKey()

/** The most dollars that one turn may spend; none on a plan, which isn't billed by use. */
export const turnBudget = (): number | undefined =>
  usesPlanRoute() ? undefined : config.maxTurnUsd || undefined

/** The environment of every Claude Code that the app starts. */
export const sdkEnv = (): Environment => environmentOf(config)

const environmentOf = (connection: ConnectionConfig): Environment =>
  claudeEnvironment({ config: connection, apiKey: apiKey(), keyRequired: requiresApiKey() })

/** For signing in to the person's plan, while agents still work by another connection. */
export const signInEnv = (): Environment => {
  needPlanAllowed()
  return claudeEnvironment({ config: { ...config, method: 'claude' }, apiKey: undefined, keyRequired: false })
}

/** A Claude account's own connectors, which a short call has no use for but would send along with each request. */
const NO_CONNECTORS = { ENABLE_CLAUDEAI_MCP_SERVERS: 'false' }

/** For the short calls that the app makes on the side, and for the planners. */
export const sideEnv = (): Environment => ({ ...sdkEnv(), ...NO_CONNECTORS })

/** For work on cards. Its requests follow each other in seconds, and a cache that lasts longer costs more. */
export const taskEnv = (): Environment => ({
  ...NO_CONNECTORS,
  CLAUDE_CODE_PROMPT_CACHE_TTL: '5m',
  ...sdkEnv(),
})
