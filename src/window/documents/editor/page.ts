/** Where a text is written, as whoever keeps the text sees it. */
export type Page = {
  /** What it shows. */
  readonly text: () => string
  /**
   * Shows what becomes of that, and gives whether it could. A long text takes a moment, and the person may write on
   * meanwhile.
   */
  readonly revise: (change: (text: string) => string) => Promise<boolean>
  /** The person is writing there alone: nothing else may change under their hands. */
  readonly isInUse: () => boolean
}
