import type { ComponentProps, RefObject } from 'react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { classes } from '../classes'
import { useEscape } from './escape'
import { STAYS_INSIDE, startFocusIn } from './floating'
import './Popover.css'

export type Placement = {
  /** Where it opens from its anchor. Without room there, it opens on the other side. */
  readonly side?: 'bottom' | 'top' | 'right' | 'left'
  /** Which edges of the two stand in line. */
  readonly align?: 'start' | 'end'
}

export type PopoverProps = ComponentProps<'div'> &
  Placement & {
    /** What it belongs to, usually the button that opens it. */
    readonly anchor: RefObject<HTMLElement | null>
    /** By Esc, or by a press outside it and its anchor. */
    readonly onClose: () => void
    /** What gets the focus first, where `data-autofocus` can't say it beforehand. */
    readonly firstFocus?: (popover: HTMLElement) => HTMLElement | null | undefined
  }

/** A box beside its anchor, over the page, for a few facts or controls. */
export const Popover = ({
  anchor,
  onClose,
  side = 'bottom',
  align = 'start',
  firstFocus,
  className = 'popover',
  ...rest
}: PopoverProps) => {
  const ref = useRef<HTMLDivElement>(null)
  const chooseFocus = useEffectEvent((popover: HTMLElement) => firstFocus?.(popover))
  useEscape(onClose)
  usePressOutside([ref, anchor], onClose)
  useLayoutEffect(() => {
    const popover = ref.current
    const source = anchor.current
    if (!popover || !source) return
    startFocusIn(popover, chooseFocus(popover))
    popover.showPopover({ source })
    return () => {
      const hadFocus = popover.contains(document.activeElement)
      popover.hidePopover()
      if (hadFocus) source.focus({ preventScroll: true })
    }
  }, [anchor])
  return (
    <div
      tabIndex={-1}
      {...STAYS_INSIDE}
      {...rest}
      ref={ref}
      popover="manual"
      className={classes('floating', `floating-${side}`, `floating-${align}`, className)}
    />
  )
}

/** Hears a press outside all these elements, before anything else does. */
const usePressOutside = (elements: readonly RefObject<HTMLElement | null>[], onPress: () => void): void => {
  const press = useEffectEvent((event: MouseEvent) => {
    const target = event.target
    if (!(target instanceof Node) || elements.some(element => element.current?.contains(target))) return
    // On the backdrop of a dialog, one press closes one thing.
    if (target instanceof HTMLDialogElement) {
      event.preventDefault()
      event.stopPropagation()
    }
    onPress()
  })
  useEffect(() => {
    const heard = (event: MouseEvent): void => press(event)
    window.addEventListener('mousedown', heard, true)
    return () => window.removeEventListener('mousedown', heard, true)
  }, [])
}
