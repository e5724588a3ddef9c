/** The app's settings: what the person chose once for every project. */
import type { Timestamp } from '../basics/timestamp'
import type { Appearance, Theme } from './themes'
import type { View } from './view'

/** The sounds a notification can make. */
export const SOUNDS = [
  'Glass',
  'Ping',
  'Pop',
  'Tink',
  'Hero',
  'Submarine',
  'Funk',
  'Purr',
  'Blow',
  'Bottle',
  'Frog',
  'Morse',
  'Sosumi',
  'Basso',
] as const

export type Sound = (typeof SOUNDS)[number]

/** The person's presence, as their teammates see it. */
export const STATUS_LABEL = {
  available: 'Available',
  away: 'Away',
  dnd: 'Do not disturb',
} as const

export type PresenceStatus = keyof typeof STATUS_LABEL

/** How long a pop-up about something that needs the person may stay, in seconds. */
export const POPUP_SECONDS = { default: 8, min: 2, max: 120 } as const

/** What the app does when an agent finishes or needs the person. */
export type Alert = {
  readonly chime: boolean
  readonly notify: boolean
  /** Show the agent's chat. */
  readonly switchTo: boolean
  readonly bringToFront: boolean
}

/** The settings. An optional one that is absent is off, or what its comment says. */
export type Settings = {
  readonly sound: Sound
  readonly finished: Alert
  readonly needsYou: Alert
  readonly chat: {
    /** A line for each step, or a progress wheel only. */
    readonly toolDisplay: 'detailed' | 'spinner'
    /** Saved with the others; nothing asks for it. */
    readonly collapseTools: boolean
    readonly rawSteps?: boolean
  }
  readonly view: {
    /** Focused when absent. */
    readonly mode?: View
    readonly theme: Appearance
    /** The id of a colour theme; the first one when absent. */
    readonly colorTheme?: string
    /** What the list of agents shows under a name. */
    readonly agentSubtitle: 'role' | 'status' | 'last' | 'none'
  }
  /** Colour themes the person imported. */
  readonly customThemes?: readonly Theme[]
  /** The person's own key combinations, by keyboard action. */
  readonly keys: Readonly<Record<string, string>>
  /** Which messages of the team's chat notify. */
  readonly teamChat: 'mentions' | 'all' | 'off'
  /** Available when absent. */
  readonly status?: PresenceStatus
  /** "stay" when absent; "fade" goes away after the seconds below. */
  readonly attentionPopup?: 'off' | 'stay' | 'fade'
  readonly attentionPopupSeconds?: number
  /** In the Focused view: ask before agents run steps on this computer. */
  readonly askBeforeSteps?: boolean
  /** Whether the projects are one business, and so share their documents. */
  readonly projectsAre?: 'separate-businesses' | 'one-business'
  readonly projectsAreAsked?: boolean
  readonly viewAsked?: boolean
  readonly firstRun?: FirstRunState
  /** Write a stand-up every day. */
  readonly standupDaily?: boolean
}

/** The guided first run, step by step. */
export const FIRST_RUN_STEPS = ['welcome', 'connect', 'name', 'about', 'brief'] as const

export type FirstRunStep = (typeof FIRST_RUN_STEPS)[number]

/** Where the guided first run stands, and what the person answered so far. */
export type FirstRunState = {
  readonly step?: FirstRunStep
  readonly done?: boolean
  /** The business's name. */
  readonly name?: string
  /** Empty means the default name. */
  readonly managerName?: string
  /** What the business does. */
  readonly about?: string
  /** What kind of business it is, in the words offered. */
  readonly kind?: string
  /** The project made for it. */
  readonly projectId?: string
  /** When the manager was sent the first brief. */
  readonly briefAt?: Timestamp
  /** The person started it to add a business, */
  readonly adding?: boolean
  /** and already has one. */
  readonly another?: boolean
}

/** Whether the guided first run is under way. One at a step that is no longer known counts as over. */
export const inFirstRun = ({ firstRun }: Pick<Settings, 'firstRun'>): boolean =>
  firstRun !== undefined && !firstRun.done && FIRST_RUN_STEPS.some(step => step === firstRun.step)
