/**
 * Faults that the walks pass over, so that they find others behind them. Each leaves the list with its mend, and all is
 * well when the list is empty.
 */
type KnownFault = {
  /** What goes wrong, in a few words. */
  readonly name: string
  /** The walk that meets it, and the words by which it tells of it there. */
  readonly walk: string
  readonly is: RegExp
}

export const KNOWN_FAULTS: readonly KnownFault[] = []
