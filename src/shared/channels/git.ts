/** The channels of the working tree: what changed, and staging, committing, pushing and syncing it. */

/** Where a folder's working tree stands. Outside a repository everything is empty. */
export type GitStatus = {
  /** The folder is inside a working tree. */
  readonly repo: boolean
  /** The way from the repository's top down to the project: "apps/shop/", and empty for the top itself. */
  readonly below: string
  /** "HEAD" when no branch is checked out. */
  readonly branch?: string
  readonly upstream?: string
  /** Commits that only this side has, and that only the upstream has. */
  readonly ahead: number
  readonly behind: number
  readonly staged: readonly FileChange[]
  /** What isn't staged, with untracked files and those in conflict. */
  readonly changes: readonly FileChange[]
  readonly hasCommits: boolean
}

export type FileChange = {
  /** Relative to the top of the repository. */
  readonly path: string
  /** Where a renamed or copied file was before. */
  readonly from?: string
  /** Modified, added, deleted, renamed, untracked, or in conflict. */
  readonly status: 'M' | 'A' | 'D' | 'R' | 'U' | 'C'
  /** In lines; 0 for a binary file. */
  readonly insertions: number
  readonly deletions: number
  readonly binary?: boolean
}

export type GitRequests = {
  /** Gives what the person is to know of files that are left out. */
  'git:init': (projectId: string) => string | undefined
  'git:status': (projectId: string) => GitStatus
  'git:stage': (projectId: string, paths: readonly string[]) => void
  'git:unstage': (projectId: string, paths: readonly string[]) => void
  'git:discard': (projectId: string, paths: readonly string[]) => void
  /** The old side of a renamed file is found under the name `from`. */
  'git:diff': (projectId: string, file: string, staged: boolean, from?: string) => string
  /** Commits everything. This and the next three answer with git's own output. */
  'git:commit': (projectId: string, message: string) => string
  /**
   * Commits what is staged, or everything when nothing is. With `meant` it is what the person was offered, since an
   * agent may have staged or committed since.
   */
  'git:commitStaged': (projectId: string, message: string, meant?: 'staged' | 'all') => string
  'git:push': (projectId: string) => string
  /** Pulls, if that needs no merge, and pushes. */
  'git:sync': (projectId: string) => string
  /** Never fails: without a connection nothing is fetched. */
  'git:fetch': (projectId: string) => void
  /** Has a model write a commit message for the changes at hand. */
  'git:generate': (projectId: string) => string
}
