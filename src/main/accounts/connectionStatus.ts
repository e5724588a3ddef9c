/** The connection as the settings show it: what it is, and whether agents can run on it now. */
import {
  type ConnectionConfig,
  type ConnectionMethod,
  type ConnectionStatus,
  isConnected,
  isSubscription,
  PROVIDER_LABEL,
} from '../../shared/accounts/connection'
import { apiKey, mask, storedApiKey } from './apiKey'
import { lacksKey } from './claudeProgram'
import { claudeRow } from './services/claudeRow'
import { isSignedOut } from './services/serviceRows'
import { connectionMethod, getConfig, keyLoaded, requiresApiKey } from './connection'
import { lastSignIn, noteSignIn } from './lastSignIn'

/** On the person's plan it asks Claude Code, which may take a while. */
export const connectionStatus = async (): Promise<ConnectionStatus> => {
  await keyLoaded()
  const method = connectionMethod()
  const config = getConfig()
  const key = method === 'apiKey' ? apiKey() : storedApiKey()
  const subscription = isSubscription(config.defaultRuntime) ? config.defaultRuntime : undefined
  const status: ConnectionStatus = {
    method,
    billedPerToken: method !== 'claude',
    apiKeyHint: key && mask(key),
    ...(key !== storedApiKey() && { apiKeyFromEnvironment: true }),
    keyRequired: requiresApiKey(),
    subscription,
    ...(subscription && isSignedOut(subscription) && { subscriptionLost: true }),
    ...(method === 'claude' ? await ofPlan() : method === 'apiKey' ? ofKey(key) : ofCloud(method, config)),
  }
  // The person may have signed in outside the app.
  if (isConnected(status) && wasConnected === false) noteSignIn()
  wasConnected = isConnected(status)
  return { ...status, signedInAt: lastSignIn() }
}

let wasConnected: boolean | undefined

type Standing = Pick<ConnectionStatus, 'connected' | 'label' | 'detail'>

const ofPlan = async (): Promise<Standing & Partial<ConnectionStatus>> => {
  const { state, plan = '', detail, message } = await claudeRow()
  return state === 'connected'
    ? { connected: true, label: plan, detail, billedPerToken: plan === 'Claude Console' }
    : { connected: false, label: 'Not signed in', detail: message }
}

const ofKey = (key: string | undefined): Standing => ({
  connected: !lacksKey(),
  label: PROVIDER_LABEL.apiKey,
  detail: key ? mask(key) : lacksKey() ? 'No key saved' : 'From your environment variables',
})

type Cloud = Exclude<ConnectionMethod, 'claude' | 'apiKey'>

const ofCloud = (method: Cloud, config: ConnectionConfig): Standing => {
  const connected = NEEDED[method].every(setting => config[setting])
  const place = config.region || config.resource || config.projectId || ''
  return { connected, label: PROVIDER_LABEL[method], detail: connected ? place : 'Finish setting it up' }
}

/** The settings without which an account with a cloud provider can't be reached. */
const NEEDED: Readonly<Record<Cloud, readonly (keyof ConnectionConfig)[]>> = {
  bedrock: ['region'],
  vertex: ['projectId', 'region'],
  foundry: ['resource'],
  anthropicAws: ['workspaceId'],
}
