import type { Range } from '@tanstack/react-virtual'
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import type { KeyboardEvent } from 'react'
import { useCallback, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import { unique } from '../../../shared/basics/lists'
import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { Count } from '../../ui/signs/Count'
import type { BoardScene } from './CardFace'
import { CardFace } from './CardFace'
import { dropStarts } from './dropStarts'
import type { Lane } from './lanes'
import type { Held } from './useCardMoves'

/** A card that is pointed out for a moment. Each time is a new record. */
export type Flash = { readonly id: string }

type ColumnProps = {
  readonly lane: Lane
  readonly scene: BoardScene
  readonly held: Held | undefined
  readonly focusedId: string | undefined
  readonly flash: Flash | undefined
  readonly onAdd: (column: BoardColumn) => void
}

/** What a card with one line of chips takes, in pixels, until it is drawn and measured. */
const USUAL_HEIGHT = 72

/** One column. Only the cards in view are drawn, and those that have the focus or are held. */
export const Column = ({ lane: { id, title, cards }, scene, held, focusedId, flash, onAdd }: ColumnProps) => {
  const scroller = useRef<HTMLDivElement>(null)
  const target = held?.target?.column === id ? held.target : undefined
  const starts = held && target && dropStarts(held.card, id, scene.office)
  const heldAt = usePlace(cards, held?.card.id)
  const focusedAt = usePlace(cards, focusedId)
  const targetAt = usePlace(cards, target?.beforeId)
  const flashAt = usePlace(cards, flash?.id)

  // oxlint-disable-next-line react/incompatible-library -- nothing that it gives is kept from one draw to the next
  const rows = useVirtualizer({
    count: cards.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => USUAL_HEIGHT,
    getItemKey: useCallback((at: number) => cards[at]?.id ?? at, [cards]),
    overscan: 3,
    rangeExtractor: useCallback(
      (range: Range) =>
        unique([...defaultRangeExtractor(range), heldAt, focusedAt])
          .filter(at => at >= 0)
          .toSorted((a, b) => a - b),
      [heldAt, focusedAt],
    ),
  })
  const reveal = useEffectEvent((at: number, align: 'auto' | 'center'): void => {
    scroller.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' })
    // The heights of far cards are guesses, so there is no gliding to one of those.
    const isNear = rows.getVirtualItems().some(({ index }) => index === at)
    if (at >= 0) rows.scrollToIndex(at, { align, behavior: align === 'center' && isNear ? 'smooth' : 'auto' })
  })

  useLayoutEffect(() => {
    if (flash && flashAt >= 0) reveal(flashAt, 'center')
  }, [flash, flashAt])

  const isLifted = held?.by === 'keys'
  const markerAt = !isLifted || !target ? undefined : targetAt < 0 ? cards.length - 1 : targetAt
  useLayoutEffect(() => {
    if (markerAt !== undefined) reveal(markerAt, 'auto')
  }, [markerAt])

  // The focus follows the arrows, and its card to wherever that goes. The view follows only for the keyboard.
  const followed = held?.target || focusedAt < 0 ? undefined : `${focusedId}@${cards[focusedAt]?.order}`
  const follow = useEffectEvent((): void => {
    const row = scroller.current?.querySelector(`[data-index="${focusedAt}"]`)
    // A button that goes away takes the focus with it without a word, and the person may be typing elsewhere by now.
    const mayTake =
      document.activeElement?.matches('body, .board-card-title') && !row?.contains(document.activeElement)
    if (mayTake) row?.querySelector('button')?.focus({ preventScroll: true })
    if (row?.querySelector(':focus-visible')) reveal(focusedAt, 'auto')
  })
  useLayoutEffect(() => {
    if (followed) follow()
  }, [followed])
  // An answer that was pressed on the card goes away with its question.
  const focusedCard = cards[focusedAt]
  useLayoutEffect(() => {
    const row = focusedCard && `[data-row="${CSS.escape(focusedCard.id)}"]`
    if (row) takeLostFocus(scroller.current?.querySelector<HTMLElement>(`${row} .board-card-title`) ?? null)
  }, [focusedCard])

  return (
    <section className="board-column" aria-label={title} data-column={id}>
      <header>
        <h2>{title}</h2>
        <Count>{cards.length}</Count>
        {starts && <span className="clip muted small">{starts}</span>}
        <Button icon="plus" size="small" label={`Add a card to ${title}`} onClick={() => onAdd(id)} />
      </header>
      <div ref={scroller} role="presentation" className="board-cards" tabIndex={-1} onKeyDown={tabPastCards}>
        <ul
          className={classes(target && targetAt < 0 && 'board-drop-end')}
          style={{ height: rows.getTotalSize() }}
        >
          {rows.getVirtualItems().map(({ key, index, start }) => {
            const card = cards[index]
            return (
              card && (
                <li
                  key={key}
                  ref={rows.measureElement}
                  className={classes(
                    'board-row',
                    index === heldAt && (isLifted ? 'board-row-lifted' : 'board-row-dragged'),
                    index === targetAt && 'board-drop-before',
                    index === flashAt && 'board-row-flash',
                  )}
                  style={{ top: start }}
                  data-index={index}
                  data-row={card.id}
                  aria-posinset={index + 1}
                  aria-setsize={cards.length}
                >
                  <CardFace card={card} scene={scene} />
                </li>
              )
            )
          })}
        </ul>
        <span tabIndex={-1} />
      </div>
    </section>
  )
}

/** Where a card stands in the column; -1 for one that doesn't. */
const usePlace = (cards: readonly BoardCard[], cardId: string | undefined): number =>
  useMemo(() => (cardId === undefined ? -1 : cards.findIndex(({ id }) => id === cardId)), [cards, cardId])

/** Tab goes through one card and on to the next column, since the arrows go from card to card. */
const tabPastCards = ({ key, shiftKey, target, currentTarget }: KeyboardEvent<HTMLElement>): void => {
  if (key !== 'Tab' || !(target instanceof Element)) return
  const stops = [...(target.closest('[data-row]')?.querySelectorAll('button:enabled') ?? [])]
  if (target !== stops.at(shiftKey ? 0 : -1)) return
  // The browser then goes on from the list's own start or end.
  const edge = shiftKey ? currentTarget : currentTarget.lastElementChild
  if (edge instanceof HTMLElement) edge.focus({ preventScroll: true })
}
