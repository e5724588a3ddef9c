/** What the person typed into a card's boxes, as the saves that it takes. */
import type { BoardCard, CardCost, CardPatch } from '../../../shared/board/board'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import { readAmount } from '../../ui/fields/amount'

export const BOXES = ['title', 'description', 'doneWhen', 'usd', 'minutes'] as const

export type Box = (typeof BOXES)[number]

/** Only the boxes that were typed in: the others follow the card, and send nothing. */
export type Typed = Readonly<Partial<Record<Box, string>>>

/** What a box shows of its card. */
export const savedText = (card: BoardCard, box: Box): string =>
  box === 'usd' || box === 'minutes' ? String(card.estimate?.[box] ?? '') : (card[box] ?? '')

/** The same, with what others wrote into the long texts since each was begun. */
export const typedOver = (
  card: BoardCard,
  typed: Typed,
  begun: Readonly<Partial<Record<Box, BoardCard>>>,
): Typed => {
  const merged = (box: 'description' | 'doneWhen'): string | undefined => {
    const [text, now, old] = [typed[box], savedText(card, box), savedText(begun[box] ?? card, box)]
    return text === undefined || now === old ? text : mergeTexts(old, text, now)
  }
  return { ...typed, description: merged('description'), doneWhen: merged('doneWhen') }
}

/**
 * The changes, in the order to send them. Done when goes last and alone: saved together with a description, it
 * would have that rebuilt from the card's old sections.
 */
export const savesFor = (card: BoardCard, typed: Typed): readonly CardPatch[] => {
  const { title, description } = typed
  const estimate = estimateFrom(card.estimate ?? {}, typed)
  const first: CardPatch = {
    ...(title?.trim() && title !== card.title && { title }),
    ...(description !== undefined && description !== card.description && { description }),
    ...(estimate && { estimate }),
  }
  const doneWhen = typed.doneWhen?.trim()
  const setsDoneWhen =
    doneWhen !== undefined && (doneWhen !== (card.doneWhen ?? '') || 'description' in first)
  return [first, setsDoneWhen ? { doneWhen: doneWhen || undefined } : {}].filter(
    patch => Object.keys(patch).length > 0,
  )
}

/** The estimate with the typed figures; nothing when they change none. A slip of the finger changes none. */
const estimateFrom = (saved: CardCost, typed: Typed): CardCost | undefined => {
  const figure = (box: keyof CardCost): number | undefined => {
    const read = typed[box] === undefined ? undefined : readAmount(typed[box])
    return read ? read.amount : saved[box]
  }
  const [usd, minutes] = [figure('usd'), figure('minutes')]
  return usd === saved.usd && minutes === saved.minutes ? undefined : { usd, minutes }
}
