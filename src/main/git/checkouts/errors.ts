/** The two ways in which a landing fails that its caller can do something about. */

/** It didn't start, and can once the reason is gone. Nothing was changed. */
export class LandBlocked extends Error {
  /** The person's own files that are in the way, from the repository's top. */
  readonly files: readonly string[]

  constructor(message: string, files: readonly string[] = []) {
    super(message)
    this.files = files
  }
}

/** The card's agent has to put something right first. Whatever was begun has been taken back. */
export class LandConflict extends Error {}
