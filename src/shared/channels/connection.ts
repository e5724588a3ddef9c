/**
 * The channels of the connection: how agents reach their models, the AI services and signing in to them,
 * plan limits, the app settings, and the browser built into each project.
 */
import type { Account, LimitWindow } from '../accounts/accounts'
import type { ConnectionConfig, ConnectionStatus, SubscriptionRuntime } from '../accounts/connection'
import type { Settings, Sound } from '../app/settings'

export type ServiceId = 'claude' | 'chatgpt' | 'google'

export type ServiceState = 'notInstalled' | 'problem' | 'outdated' | 'signedOut' | 'connected'

/** Where one AI service stands, as its own program just answered. */
export type ServiceRow = {
  readonly id: ServiceId
  readonly supported: boolean
  /** The vendor's own one-line installer. */
  readonly installCommand: string
  readonly state: ServiceState
  readonly version?: string
  /** A sentence for the person, when the state needs one. */
  readonly message?: string
  /** The plan's name, when connected. */
  readonly plan?: string
  /** The account's e-mail address. */
  readonly detail?: string
  readonly limits?: readonly LimitWindow[]
  /** What is missing before agents can run on it. */
  readonly agentsNeed?: string
}

/** Where the person signs in, and how the sign-in ends. */
export type SignInLink = {
  readonly url: string
  /** Claude only: a page that shows a code to paste back. */
  readonly codeUrl?: string
  /** By itself, by typing the code below on the page, or by pasting the page's code. Absent for Claude. */
  readonly finish?: 'auto' | 'type' | 'paste'
  /** The short code to type on the page. */
  readonly deviceCode?: string
  /** The sign-in can be started again with a device code, for a browser on another device. */
  readonly canUseCode?: boolean
}

/** News of an install or a sign-in of an AI service. */
export type ServiceEvent =
  /** How long the install has run. */
  | { readonly id: ServiceId; readonly kind: 'installing'; readonly seconds: number }
  | { readonly id: ServiceId; readonly kind: 'signedIn' }
  | { readonly id: ServiceId; readonly kind: 'failed'; readonly message: string }

/** The Claude plan that is signed in on this computer. */
export type SignedInPlan = {
  readonly plan: string
  readonly email?: string | undefined
}

export type ConnectionRequests = {
  'account:get': () => Account
  'connection:get': () => { readonly config: ConnectionConfig; readonly status: ConnectionStatus }
  'connection:set': (config: ConnectionConfig) => ConnectionStatus
  /** Checks the key and keeps it encrypted; null forgets it. */
  'connection:apiKey': (key: string | null, extraEnv?: string) => ConnectionStatus
  /** What waits for a limit and would start at once by another connection. */
  'connection:waiting': () => { readonly tasks: number; readonly projects: number }
  /** Null is Claude. */
  'connection:defaultRuntime': (runtime: SubscriptionRuntime | null) => ConnectionStatus
  /** Sends one very small request the way an agent's turn is sent, and gives the reply. */
  'connection:test': () => string
  /** Answers when the sign-in has ended. */
  'connection:login': (billing: 'claudeai' | 'console') => ConnectionStatus
  'connection:logout': () => ConnectionStatus
  'connection:loginTerminal': () => void
  /** Asks Claude Code, also while agents work by another connection. */
  'connection:plan': () => SignedInPlan | undefined

  /** With `check` every service is asked again; otherwise a recent answer will do. */
  'ai:services': (check: boolean) => readonly ServiceRow[]
  'ai:install': (service: ServiceId) => readonly ServiceRow[]
  'ai:update': (service: ServiceId) => readonly ServiceRow[]
  'ai:signOut': (service: ServiceId) => readonly ServiceRow[]
  /** Answers as soon as there is a link; the end of the sign-in comes as an event. */
  'ai:signIn': (service: ServiceId, how?: 'code' | 'browser') => SignInLink
  /** Hands a code that the person pasted to the running sign-in. */
  'ai:signInCode': (code: string) => void
  'ai:signInCancel': () => void
  /** Opens a link in the system's browser if it belongs to the running sign-in. */
  'ai:openLink': (link: string) => void

  'settings:get': () => Settings
  /** Replaces the settings whole. */
  'settings:set': (settings: Settings) => void

  /** The hosts that the person opened themselves in the project's browser, sorted. */
  'browser:trusted': (projectId: string) => readonly string[]
  'browser:forget': (projectId: string, host: string) => void
  /** Forgets those hosts and everything the project's browser stored. */
  'browser:clear': (projectId: string) => void

  /** Shows the folder of the project's agent files in the system's file manager. */
  'team:open': (projectId: string) => void
}

export type ConnectionOneWays = {
  'settings:test-sound': (sound: Sound) => void
  /** Lets the project's agents use the page that its browser pane shows, by the page's id. */
  'browser:attach': (projectId: string, pageId: string) => void
}

export type ConnectionEvents = {
  'account:changed': (account: Account) => void
  'connection:changed': (status: ConnectionStatus) => void
  'settings:changed': (settings: Settings) => void
  'ai:event': (event: ServiceEvent) => void
  /** An agent opened the project's browser. */
  'browser:show': (projectId: string) => void
}
