/** Moving cards by pointer and by keys. Nothing is sent before the card is put down: a drop may start or merge it. */
import type { DragEvent, FocusEvent, KeyboardEvent, PointerEvent } from 'react'
import { useMemo, useState } from 'react'
import { sameValue } from '../../../shared/basics/sameValue'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { BoardScene } from './CardFace'
import { dropStarts } from './dropStarts'
import type { DropTarget } from './lanes'
import { heirOf, lanesOf, meantTarget, neighbourOf, stepTarget } from './lanes'

export type Held = {
  /** As it was when it was lifted. */
  readonly card: BoardCard
  readonly by: 'pointer' | 'keys'
  /** None while it would only be put back. */
  readonly target?: DropTarget | undefined
}

/** Gives the lanes to draw, and the handlers for the element around them all. */
export const useCardMoves = (
  cards: readonly BoardCard[],
  withReview: boolean,
  { office, act }: BoardScene,
) => {
  const [held, setHeld] = useState<Held>()
  const [focusedId, setFocusedId] = useState<string>()
  const [spoken, setSpoken] = useState('')
  const lanes = useMemo(() => lanesOf(cards, withReview, held?.card), [cards, withReview, held?.card])
  const [drawn, setDrawn] = useState(lanes)
  if (drawn !== lanes) {
    setDrawn(lanes)
    // A card that goes takes the focus with it, and the keyboard would begin anew at the window's start.
    const heir = focusedId === undefined ? undefined : heirOf(drawn, lanes, focusedId)
    if (heir) setFocusedId(heir.id)
  }
  const cardAt = (element: EventTarget): BoardCard | undefined => cardsById(office.board).get(rowAt(element))

  /** Gives whether the card was moved. */
  const putDown = ({ card }: Held, target: DropTarget | undefined): boolean => {
    setHeld(undefined)
    const now = cardsById(office.board).get(card.id)
    // To reorder a card that an agent has moved on meanwhile isn't to move it back.
    if (!target || !now || (target.column === card.column && now.column !== card.column)) return false
    const { column, beforeId } = target
    act({ type: 'card_move', id: card.id, column, ...(beforeId && { beforeId }) })
    return true
  }

  const dragged = held?.by === 'pointer' ? held : undefined
  const targetUnder = ({ target }: DragEvent, { card }: Held): DropTarget | undefined => {
    const column = closest(target, '[data-column]')?.dataset.column
    const lane = lanes.find(({ id }) => id === column)
    return lane && meantTarget(lanes, card, { column: lane.id, beforeId: rowAt(target) })
  }
  const mark = (target: DropTarget | undefined): void =>
    setHeld(before =>
      before?.by === 'pointer' && !sameValue(before.target, target) ? { ...before, target } : before,
    )
  const dragOver = (drag: DragEvent): void => {
    if (!dragged) return
    drag.preventDefault()
    drag.dataTransfer.dropEffect = 'move'
    mark(targetUnder(drag, dragged))
  }

  /** Each gives whether it had a use for the key. */
  const pressLifted = (key: string, lifted: Held): boolean => {
    const { card } = lifted
    if (key === ' ' || key === 'Enter' || key === 'Escape') {
      const moved = putDown(lifted, key === 'Escape' ? undefined : lifted.target)
      setSpoken(`${moved ? 'Dropped' : 'Put back'} “${card.title}”.`)
      return true
    }
    const step = stepTarget(lanes, card, lifted.target, key)
    if (!step) return false
    setHeld({ ...lifted, target: step.target })
    setSpoken([step.words, dropStarts(card, step.target?.column, office)].filter(Boolean).join('. '))
    return true
  }
  const pressResting = (key: string, card: BoardCard): boolean => {
    if (key === ' ') {
      setHeld({ card, by: 'keys' })
      setSpoken(`Lifted “${card.title}”. The arrows choose its place, Space drops it, and Esc puts it back.`)
      return true
    }
    const next = neighbourOf(lanes, card, key)
    if (next) setFocusedId(next.id)
    return next !== undefined
  }

  const handlers = {
    onDragStart: (drag: DragEvent): void => {
      const card = cardAt(drag.target)
      if (!card) return
      drag.dataTransfer.effectAllowed = 'move'
      drag.dataTransfer.setData('text/plain', card.id)
      setHeld({ card, by: 'pointer' })
    },
    onDragEnter: dragOver,
    onDragOver: dragOver,
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent): void => {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) mark(undefined)
    },
    onDrop: (drag: DragEvent): void => {
      if (!dragged) return
      drag.preventDefault()
      putDown(dragged, targetUnder(drag, dragged))
    },
    onDragEnd: (): void => setHeld(undefined),
    // The pointer is silent during a drag, so this one has ended without a word.
    onPointerMove: ({ buttons }: PointerEvent): void => {
      if (dragged && !buttons) setHeld(undefined)
    },

    onKeyDown: (press: KeyboardEvent): void => {
      const isPlain = !(press.ctrlKey || press.metaKey || press.altKey || press.shiftKey)
      if (!isPlain || dragged || !closest(press.target, '.board-card-title')) return
      // A Space that is kept down would lift and drop by turns.
      if (press.key === ' ' && press.repeat) return press.preventDefault()
      const card = cardAt(press.target)
      if (held ? pressLifted(press.key, held) : card && pressResting(press.key, card)) press.preventDefault()
    },
    onFocus: ({ target }: FocusEvent): void => setFocusedId(rowAt(target)),
    onBlur: (): void => {
      setFocusedId(undefined)
      if (held?.by === 'keys') setHeld(undefined)
    },
  }
  return { lanes, held, focusedId, spoken, handlers }
}

const closest = (target: EventTarget, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

/** The id of the card that an element belongs to. The gap above a card is part of its row. */
const rowAt = (target: EventTarget): string | undefined => closest(target, '[data-row]')?.dataset.row
