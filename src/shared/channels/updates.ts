/** The channels of app updates: those downloaded for a packaged app, and those built from its source. */

/** An update that was downloaded and waits to be installed. */
export type DownloadedUpdate = { readonly version: string }

export type SelfUpdateState =
  | { readonly status: 'none' }
  /** The source is newer than this build, which is a development build or not. */
  | { readonly status: 'available'; readonly dev: boolean }
  /** No agent starts another turn, and the restart goes on once all are idle; or it is built, and a dialog is open. */
  | { readonly status: 'waiting'; readonly forDialog?: true }
  | { readonly status: 'building' }
  | { readonly status: 'restarting' }
  /** With the end of what the build printed. */
  | { readonly status: 'failed'; readonly error: string }

/** The page's root has this while a dialog is open that asks before it is left. A restart would leave it unasked. */
export const ASKS_TO_LEAVE = 'data-asks-to-leave'

export type UpdatesRequests = {
  'update:status': () => DownloadedUpdate | null
  /** Quits and installs. */
  'update:install': () => void
  'selfupdate:state': () => SelfUpdateState
  /** Builds at once, or when every agent is idle. */
  'selfupdate:run': (when: 'now' | 'idle') => void
  /** Hides the update until the source changes again. */
  'selfupdate:dismiss': () => void
  'selfupdate:cancel': () => void
}

export type UpdatesEvents = {
  'update:ready': (update: DownloadedUpdate) => void
  'selfupdate:state': (state: SelfUpdateState) => void
}
