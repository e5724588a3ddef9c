/** The channels of app updates: those downloaded for a packaged app, and those built from its source. */

/** An update that was downloaded and waits to be installed. */
export type DownloadedUpdate = { readonly version: string }

export type SelfUpdateState =
  | { readonly status: 'none' }
  /** The source is newer than this build, which is a development build or not. */
  | { readonly status: 'available'; readonly dev: boolean }
  /** No agent starts another turn; the build starts once all are idle. */
  | { readonly status: 'waiting' }
  | { readonly status: 'building' }
  | { readonly status: 'restarting' }
  /** With the end of what the build printed. */
  | { readonly status: 'failed'; readonly error: string }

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
