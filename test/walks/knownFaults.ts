/**
 * Faults that the walks pass over, so that they find others behind them. Each has an issue of its own, and leaves the list
 * with its mend. The list is empty when all is well.
 */
type KnownFault = {
  readonly name: string
  /** The walk that meets it, the promise that it breaks, and the words by which that is told. */
  readonly walk: string
  readonly promise: string
  readonly is: RegExp
}

export const KNOWN_FAULTS: readonly KnownFault[] = []
