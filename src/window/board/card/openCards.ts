/** The cards that the sheet has open, and how that changes. */

export type OpenCards = {
  readonly projectId: string
  /** The shown card is the last; Back takes it off. */
  readonly stack: readonly string[]
  /** The ids of the list that the first card came from, in its order. */
  readonly sequence?: readonly string[] | undefined
}

type CardRequest = Omit<OpenCards, 'stack'> & { readonly cardId: string }

/** A card that is opened from within another lies on top of it. Any other begins anew. */
export const opened = (
  before: OpenCards | undefined,
  { projectId, cardId, sequence }: CardRequest,
): OpenCards =>
  !sequence && before?.projectId === projectId && before.stack.at(-1) !== cardId
    ? { ...before, stack: [...before.stack, cardId] }
    : { projectId, stack: [cardId], sequence }

/** The next card of the list, or the one before. From a card that isn't in it, the next is its first. */
export const stepped = (open: OpenCards, by: 1 | -1): OpenCards => {
  const { stack, sequence = [] } = open
  const next = sequence[sequence.indexOf(stack.at(-1) ?? '') + by]
  return next === undefined ? open : { ...open, stack: [next] }
}
