import type { FocusEvent, ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { CARD_WIDTH, hoverPlace } from './hoverPlace'
import './HoverCard.css'

type HoverCardProps = {
  /** A row. */
  readonly children: ReactNode
  /** Makes the card's content, only when the card shows. */
  readonly card: () => ReactNode
  readonly side?: 'left' | 'right'
  readonly off?: boolean
}

/** How long the pointer rests on a row before its card shows, in milliseconds. */
const REST = 250

/** Details of a row, beside it while the pointer or the keyboard is on it. */
export const HoverCard = ({ children, card, side = 'left', off = false }: HoverCardProps) => {
  const row = useRef<HTMLDivElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [place, setPlace] = useState<ReturnType<typeof hoverPlace>>()

  const show = (): void => {
    const box = row.current?.getBoundingClientRect()
    if (box) setPlace(hoverPlace(box, side, { width: innerWidth, height: innerHeight }))
  }
  const wait = (): void => {
    clearTimeout(timer.current)
    if (!off) timer.current = setTimeout(show, REST)
  }
  const hide = (): void => {
    clearTimeout(timer.current)
    setPlace(undefined)
  }
  useEffect(() => () => clearTimeout(timer.current), [])
  // Whoever types has left the row, though the pointer still rests there.
  const isShown = place !== undefined
  useEffect(() => {
    if (!isShown) return
    const typed = (): void => setPlace(undefined)
    window.addEventListener('keydown', typed, true)
    return () => window.removeEventListener('keydown', typed, true)
  }, [isShown])

  return (
    <div
      ref={row}
      data-has-card={off ? undefined : true}
      onPointerEnter={wait}
      onPointerLeave={hide}
      // It leads somewhere else, and the card would cover that.
      onPointerDown={hide}
      // A row that gets the focus back, after it was renamed say, isn't one that somebody came to.
      onFocus={({ target, relatedTarget }: FocusEvent) =>
        relatedTarget && target.matches(':focus-visible') && wait()
      }
      onBlur={hide}
    >
      {children}
      {place &&
        !off &&
        createPortal(
          <div
            ref={showOnTop}
            popover="manual"
            className="floating popover hover-card"
            style={{ ...place, width: CARD_WIDTH }}
          >
            {card()}
          </div>,
          document.body,
        )}
    </div>
  )
}

const showOnTop = (card: HTMLElement | null): void => card?.showPopover()
