/** The channels of the first run's set-up: the tools agents need on this computer, and installing them. */

/** Apple's developer tools, git and Node.js. */
export type SetupTool = 'xcode' | 'git' | 'node'

export type ToolStatus = {
  readonly id: SetupTool
  readonly installed: boolean
  readonly version?: string
}

export type SetupProgress = {
  readonly tool: SetupTool
  /** "waiting" is for a window of the installer's own, which the person completes. */
  readonly state: 'installing' | 'waiting' | 'done' | 'failed'
  /** One line for the person. */
  readonly message: string
  /** Of a download, while one runs. */
  readonly percent?: number
}

export type SetupResult =
  | { readonly ok: true }
  /** Why, in a sentence, and the end of what the installer printed. */
  | { readonly ok: false; readonly error: string; readonly details: string }

export type SetupRequests = {
  'setup:tools': () => readonly ToolStatus[]
  'setup:install': (tool: SetupTool) => SetupResult
}

export type SetupEvents = {
  'setup:progress': (progress: SetupProgress) => void
}
