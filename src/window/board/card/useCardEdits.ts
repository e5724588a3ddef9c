/** The boxes of a card's dialog. Each saves itself when it is left, and all do when the dialog goes in any way. */
import { useEffect, useRef, useState } from 'react'
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import { raise } from '../../app/appEvents'
import { useStable } from '../../app/state/stable'
import { dropDrafts, readDrafts, writeDraft } from '../brief/drafts'
import type { Box, Typed } from './typedEdits'
import { BOXES, savedText, savesFor, typedOver } from './typedEdits'

export type CardEdits = {
  readonly typed: Typed
  /** What a box shows: the person's text, or else the card's. */
  readonly textOf: (box: Box) => string
  readonly type: (box: Box, text: string) => void
  readonly leave: (box: Box) => void
  /** All of that, for a text field. */
  readonly bind: (box: Box) => {
    readonly value: string
    readonly onChange: (text: string) => void
    readonly onBlur: () => void
  }
  readonly saveAll: () => void
  /** The card is being deleted. */
  readonly dropAll: () => void
}

export const useCardEdits = (
  card: BoardCard,
  save: (patch: CardPatch) => void,
  /** Asked when the dialog has gone too. Nothing is sent for a card that is gone. */
  isOnBoard: (cardId: string) => boolean,
): CardEdits => {
  const [typed, setTyped] = useState(() => storedEdits(card.id))
  /** Ahead of the screen while several things happen in one step, so that nothing is sent twice. */
  const unsent = useRef(typed)
  /** What was sent shows until the card comes back, in place of its old text. */
  const [sent, setSent] = useState<{ readonly over: BoardCard; readonly card: BoardCard }>()
  const known = sent?.over === card ? sent.card : card
  /** The card as it was when each box was first typed in. */
  const begun = useRef<Partial<Record<Box, BoardCard>>>({})

  const put = (box: Box, text: string | undefined): void => {
    writeDraft(keyOf(card.id, box), text)
    begun.current[box] = text === undefined ? undefined : (begun.current[box] ?? known)
    unsent.current = { ...unsent.current, [box]: text }
    setTyped(unsent.current)
  }
  const dropAll = (): void => {
    unsent.current = {}
    dropDrafts(keyOf(card.id, 'description'))
  }
  const send = (edits: Typed): void => {
    const patches = savesFor(known, typedOver(known, edits, begun.current))
    if (!isOnBoard(card.id)) {
      if (patches.length) tellLost(card.title, edits)
      return dropAll()
    }
    for (const patch of patches) save(patch)
    if (patches.length) setSent({ over: card, card: Object.assign({}, known, ...patches) })
    for (const box of BOXES) if (edits[box] !== undefined) put(box, undefined)
  }
  const saveAll = useStable((): void => send({ ...unsent.current, title: unsent.current.title?.trim() }))
  useEffect(() => saveAll, [saveAll])

  const textOf = (box: Box): string => typed[box] ?? savedText(known, box)
  const leave = (box: Box): void => send({ [box]: unsent.current[box] })
  return {
    typed,
    textOf,
    leave,
    saveAll,
    dropAll,
    type: put,
    bind: box => ({
      value: textOf(box),
      onChange: text => put(box, text),
      onBlur: () => leave(box),
    }),
  }
}

/** Someone else took the card away. What was typed is kept nowhere else, so all of it is there to be copied. */
const tellLost = (title: string, { description, doneWhen, title: typedTitle }: Typed): void => {
  const text = [typedTitle, description, doneWhen].filter(Boolean).join('\n')
  const typed = text && ` You had typed: ${text}`
  raise('app:refused', `“${title}” left the board while you were editing it.${typed}`)
}

const keyOf = (cardId: string, box: Box): string => `card:${cardId}${box === 'description' ? '' : `:${box}`}`

/** What a reload cut off. */
const storedEdits = (cardId: string): Typed => {
  const drafts = readDrafts()
  return Object.fromEntries(BOXES.map(box => [box, drafts[keyOf(cardId, box)]]))
}
