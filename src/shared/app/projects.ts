/** The projects of the list, as the window and the saved list know them. */

/** One project. */
export type Project = {
  readonly id: string
  readonly name: string
  /** The folder's path, as chosen or created. */
  readonly folder: string
  /** Tells the folder from all others on its disk, also after it was renamed or moved there. */
  readonly mark?: string
  /** Its folder wasn't there when the app started last. */
  readonly isAway?: true
  readonly pinned?: true
  /** Absent while the agents run on this computer. */
  readonly runner?: Runner
  /** Set while the project is shared with a team. */
  readonly share?: ProjectShare
  /** The copy that it shared with a team when the person stopped that, to come back to. */
  readonly formerShare?: ProjectShare
  /** Set while a project of the person's own is backed up to their account. */
  readonly backup?: { readonly remoteId: string; readonly userId?: string }
}

/** Another computer that the project's agents run on, reached over ssh. */
export type Runner = {
  /** An ssh host alias. */
  readonly host: string
  /** The project's folder there. */
  readonly folder: string
}

/** The team a project is shared with, and its record on the team server. */
export type ProjectShare = {
  readonly teamId: string
  readonly remoteId: string
  readonly teamName: string
}
