/** The channel of a finished card's live preview. */

export type CardPreview = {
  /** Served by the project's dev server, or from what its build made; or there is nothing to show. */
  readonly kind: 'dev' | 'build' | 'none'
  readonly url?: string
  /** The dev server hasn't answered yet. */
  readonly starting?: true
  readonly error?: string
}

export type PreviewRequests = {
  'preview:card': (projectId: string, cardId: string) => CardPreview
}
