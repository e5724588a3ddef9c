/** The channels of pull requests, of issues on GitHub and Linear, and of the project's dev server. */

/** The pull request of the branch that is checked out. */
export type CurrentPr = {
  readonly number: number
  readonly title: string
  readonly body: string
  readonly state: 'OPEN' | 'CLOSED' | 'MERGED'
  readonly isDraft: boolean
  readonly url: string
  /** The branch it goes into, and the one it comes from. */
  readonly base: string
  readonly head: string
  /** In GitHub's words, such as "APPROVED". */
  readonly reviewDecision?: string
  /** In GitHub's words, such as "CONFLICTING". */
  readonly mergeable: string
  /** In lines. */
  readonly additions: number
  readonly deletions: number
  readonly changedFiles: number
  /** How many checks there are, by how they stand. */
  readonly checks: {
    readonly total: number
    readonly passed: number
    readonly failed: number
    readonly pending: number
  }
}

export type MergeMethod = 'squash' | 'merge' | 'rebase'

export type NewPr = PrText & {
  readonly base: string
  /** The branch that the person saw. */
  readonly head: string
  readonly draft: boolean
}

export type PrText = { readonly title: string; readonly body: string }

/** What checks and reviewers said about a pull request, without what the app itself has written there. */
export type PrFeedback = {
  readonly url: string
  readonly number: number
  /** The commit that the checks ran on. */
  readonly head: string
  readonly checks: readonly PrCheck[]
  readonly reviews: readonly PrReview[]
  /** Those of the conversation come first, then those on lines. */
  readonly comments: readonly PrComment[]
}

export type PrCheck = {
  readonly name: string
  readonly state: 'pass' | 'fail' | 'pending'
  readonly url?: string
  /** The end of a failed run's log. */
  readonly log?: string
}

type PrReview = {
  readonly id: string
  readonly author: string
  /** In GitHub's words, such as "CHANGES_REQUESTED". */
  readonly state: string
  readonly body: string
}

export type PrComment = {
  readonly author: string
  readonly body: string
  /** Tells comments apart. */
  readonly url: string
  /** The file and line it stands on, if any. */
  readonly path?: string
  readonly line?: number
}

/** A pull request in one line. */
export type PrSummary = {
  readonly number: number
  readonly title: string
  readonly url: string
  readonly state: 'merged' | 'closed' | 'draft' | 'open'
  readonly checks: 'none' | 'fail' | 'pass' | 'pending'
}

/** An open issue of GitHub or Linear. */
export type TrackerIssue = {
  readonly number: number
  /** Linear's name for it, with its team's letters. */
  readonly key?: string
  readonly title: string
  readonly body: string
  /** Tells issues apart. */
  readonly url: string
  readonly labels: readonly string[]
}

export type LinearConnection = {
  readonly connected: boolean
  /** Whose key it is; only told when the key was set just now. */
  readonly name?: string
}

export type DevStatus =
  | {
      readonly running: true
      readonly command: string
      /** Where it serves; empty when the project's settings don't say. */
      readonly url: string
      readonly cwd: string
      /** The end of what it printed. */
      readonly log: string
    }
  /** The log is that of the last server, until the next one starts. */
  | { readonly running: false; readonly log: string }

export type GithubRequests = {
  /** Null when the branch has none. */
  'pr:current': (projectId: string) => CurrentPr | null
  /** Pushes the branch first, and fails when another is checked out; answers with the pull request's address. */
  'pr:create': (projectId: string, pr: NewPr) => string
  /** This and the next take the number that the person saw, and fail when the branch's pull request is another. */
  'pr:ready': (projectId: string, number: number) => void
  /** Cleans up the branch too. Gives whether it has merged; otherwise GitHub's queue has it. */
  'pr:merge': (projectId: string, method: MergeMethod, number: number) => boolean
  /** Has a model write a title and a description for what the branch adds to its base. */
  'pr:generate': (projectId: string, base: string) => PrText
  /** A pull request's number or address; the branch's own without one. Null when there is none. */
  'pr:feedback': (projectId: string, pr?: string) => PrFeedback | null

  /** The newest open issues, 100 unless another number is asked for. */
  'gh:issues': (projectId: string, most?: number) => readonly TrackerIssue[]
  'gh:prs': (projectId: string) => readonly PrSummary[]
  'gh:pr': (projectId: string, pr: string) => PrSummary

  'linear:status': () => LinearConnection
  /** An empty key disconnects. */
  'linear:setKey': (key: string) => LinearConnection
  /** The same, with those first on which something happened last. */
  'linear:issues': (most?: number) => readonly TrackerIssue[]

  'dev:status': (projectId: string) => DevStatus
  'dev:start': (projectId: string) => void
  'dev:stop': (projectId: string) => void
}

export type GithubEvents = {
  /** The project's dev server, or a card's preview, started, printed or stopped. */
  'dev:changed': (projectId: string) => void
}
