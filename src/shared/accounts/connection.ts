/** The connection: how agents reach their models, and whether they can. */
import type { Timestamp } from '../basics/timestamp'

/** How Claude is reached: the person's plan, an API key, or an account with a cloud provider. */
export type ConnectionMethod = 'claude' | 'apiKey' | 'bedrock' | 'vertex' | 'foundry' | 'anthropicAws'

/** The ways to reach Claude, as people know them. */
export const PROVIDER_LABEL: Readonly<Record<ConnectionMethod, string>> = {
  claude: 'Claude account',
  apiKey: 'API key',
  bedrock: 'Amazon Bedrock',
  vertex: 'Google Vertex AI',
  foundry: 'Microsoft Foundry',
  anthropicAws: 'Claude Platform on AWS',
}

export const isConnectionMethod = (value: unknown): value is ConnectionMethod =>
  typeof value === 'string' && Object.hasOwn(PROVIDER_LABEL, value)

/** The plans beside Claude's that agents can run on, by the runtime that brings them. */
export type SubscriptionRuntime = 'codex' | 'antigravity'

export type Subscription = {
  readonly runtime: SubscriptionRuntime
  readonly provider: string
  /** The plan's name, as the person knows it. */
  readonly plan: string
  /** The words on its sign-in button. */
  readonly label: string
  /** The command line by which its own program signs in. */
  readonly loginCommand: string
  /** It is connected only where all AI services are, not from the list of subscriptions. */
  readonly connectOnly?: true
}

export const SUBSCRIPTIONS: readonly Subscription[] = [
  {
    runtime: 'codex',
    provider: 'OpenAI',
    plan: 'ChatGPT',
    label: 'Sign in with OpenAI',
    loginCommand: 'codex login',
  },
  {
    runtime: 'antigravity',
    provider: 'Google',
    plan: 'Google AI',
    label: 'Sign in with Google',
    loginCommand: 'agy acp --login',
    connectOnly: true,
  },
]

/** Ends what is said of one that has been signed out, and leads to the list of all. */
export const SIGN_IN_AGAIN = 'Sign in again under Connect your AI.'

/** Whether a runtime comes with a subscription of its own. */
export const isSubscription = (runtime: string | null | undefined): runtime is SubscriptionRuntime =>
  SUBSCRIPTIONS.some(subscription => subscription.runtime === runtime)

/** The connection as it is saved; the API key is kept apart from it. */
export type ConnectionConfig = {
  /** "claude" when absent. */
  readonly method?: ConnectionMethod
  /** Of Amazon's or Google's cloud. */
  readonly region?: string
  /** The AWS profile's name. */
  readonly profile?: string
  /** The Google Cloud project. */
  readonly projectId?: string
  /** The Foundry resource. */
  readonly resource?: string
  /** The workspace on Claude Platform on AWS. */
  readonly workspaceId?: string
  /** More environment variables, a NAME=value pair a line. */
  readonly extraEnv?: string
  /** What agents without a runtime of their own run on; absent for Claude. */
  readonly defaultRuntime?: SubscriptionRuntime
  /** The most one turn may spend, in dollars, where use is billed per token. */
  readonly maxTurnUsd?: number
}

export type ConnectionStatus = {
  readonly method: ConnectionMethod
  readonly billedPerToken: boolean
  /** The key with all but its ends masked. */
  readonly apiKeyHint?: string
  /** That key isn't saved: the app was started with it in ANTHROPIC_API_KEY. */
  readonly apiKeyFromEnvironment?: true
  /** This build runs on the person's own API key only. */
  readonly keyRequired: boolean
  /** What agents without a runtime of their own run on, when that isn't Claude. */
  readonly subscription?: SubscriptionRuntime
  /** A check has found that this one is signed out. */
  readonly subscriptionLost?: true
  /** Agents can run on this connection now. */
  readonly connected: boolean
  /** The headline, such as the plan's name. */
  readonly label: string
  /** The second line, such as the account's e-mail address or what is missing. */
  readonly detail?: string
  /** When the person last signed in or changed the connection; nothing for what was so when the app started. */
  readonly signedInAt?: Timestamp | undefined
}

/**
 * Whether there was a new connection since a turn was refused. A sign-in that expired, or a key without credit, still
 * counts as connected.
 */
export const reconnectedSince = (status: ConnectionStatus, refusedAt: Timestamp): boolean =>
  isConnected(status) && status.signedInAt !== undefined && status.signedInAt > refusedAt

/** Whether the person counts as connected: to Claude, or by the plan that agents run on instead. */
export const isConnected = ({ connected, subscription, subscriptionLost }: ConnectionStatus): boolean =>
  connected || (isSubscription(subscription) && !subscriptionLost)

/** What agents run on, in a few words. */
export const connectionLabel = ({ connected, label, subscription }: ConnectionStatus): string =>
  SUBSCRIPTIONS.find(({ runtime }) => runtime === subscription)?.plan ?? (connected ? label : 'Not connected')

/** Whether agents have anything to run on. */
export const readyToRun = (status: ConnectionStatus): boolean => !status.keyRequired || isConnected(status)
