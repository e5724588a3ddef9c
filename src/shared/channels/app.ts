/** The channels of the app itself: the snapshot, the window's one write path, and the office's events. */
import type { Profile } from '../agents/profile'
import type { Project } from '../app/projects'
import type { OfficeAction } from './actions'
import type { FileChange } from './git'
import type { Snapshot, WindowEvent } from './officeEvents'

/** Everything the window starts from. */
export type AppSnapshot = {
  readonly projects: readonly Project[]
  readonly offices: Readonly<Record<string, Snapshot>>
  /** Sentences for the person: what went wrong at the start, and why a project has no office. */
  readonly problems?: readonly string[]
  readonly version: string
  /** This build meters costs. */
  readonly dev?: true
  /** This build can update itself from its source. */
  readonly selfUpdate?: true
  /** Set where the projects' browsers begin elsewhere than at `HOME_URL`. */
  readonly browserHome?: string
  /** The person's home folder, for paths to be shown without it. */
  readonly homeFolder: string
}

export type About = {
  readonly version: string
  /** Null when the list wasn't made with this build. */
  readonly licenses: readonly Acknowledgement[] | null
}

/** One piece of software, or one colour theme, that the app is built with. */
export type Acknowledgement = {
  readonly name: string
  readonly version?: string
  readonly license: string
  readonly url: string
  /** The whole licence. */
  readonly text: string
  /** Colour themes only: a line saying where the theme comes from. */
  readonly source?: string
}

/** Whether agents can run on a plan the person has beside Claude's. */
export type SubscriptionStatus = {
  readonly runtime: string
  /** Its program is on this computer. */
  readonly installed: boolean
  /** How to install it; present only when it isn't. */
  readonly install?: string
  readonly signedIn: boolean
  /** Present when signed in. */
  readonly how?: 'subscription' | 'api-key'
}

/** What the window should show when it follows a notification. */
export type NavigateOptions = {
  /** The person asked for it just now; otherwise the window may hold the move while they are busy. */
  readonly force: boolean
  readonly cardId?: string
  readonly view?: 'autopilot'
}

/** Which project's office a snapshot has. */
export type SnapshotPart = { readonly only: string }

export type AppRequests = {
  /** Of all offices, unless a part is asked for. */
  'app:snapshot': (part?: SnapshotPart) => AppSnapshot
  'app:about': () => About
  /** Answers once the runtime's own sign-in has ended, which may take minutes. */
  'subscription:sign-in': (runtime: string) => SubscriptionStatus
  'subscription:status': (runtime: string) => SubscriptionStatus
  'profile:get': () => Profile
  'profile:set': (profile: Profile) => void
  /** What a turn itself changed in the project's folder, whatever else its files hold. Their paths begin there. */
  'turn:files': (projectId: string, turnId: string) => readonly FileChange[]
}

export type AppOneWays = {
  'office:act': (projectId: string, action: OfficeAction) => void
  /** An overlay was just closed, after which the window may have failed to paint. */
  'window:check-painted': () => void
}

export type AppEvents = {
  'office:event': (projectId: string, event: WindowEvent) => void
  'app:navigate': (projectId: string, agentId: string, options: NavigateOptions) => void
}
