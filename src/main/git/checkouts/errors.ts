/** The two ways in which a landing fails that its caller can do something about. */

type How = { readonly staged?: boolean; readonly ignored?: readonly string[] }

/** It didn't start, and can once the reason is gone. Nothing was changed. */
export class LandBlocked extends Error {
  /** The person's own files that are in the way, from the repository's top. */
  readonly files: readonly string[]
  /** They are in the way because they are staged, whatever the card changes. */
  readonly staged: boolean
  /** Those in the way that git ignores, and that nobody can commit or stash. */
  readonly ignored: readonly string[] | undefined

  constructor(message: string, files: readonly string[] = [], { staged = false, ignored }: How = {}) {
    super(message)
    this.files = files
    this.staged = staged
    this.ignored = ignored
  }
}

/** The card's agent has to put something right first. Whatever was begun has been taken back. */
export class LandConflict extends Error {
  /** What its branch doesn't go on top of, in git's name for it, unless that is its base here; */
  readonly onto: string | undefined
  /** and git's name for the commit after which its own begin. */
  readonly since: string | undefined

  constructor(message: string, { onto, since }: { readonly onto?: string; readonly since?: string } = {}) {
    super(message)
    this.onto = onto
    this.since = since
  }
}

/** What it has to put right is its checkout: no line there clashes with another. */
export class CheckoutUnready extends LandConflict {}
