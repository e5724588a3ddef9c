/** Dragging a tab sideways: the others move out of its way as it passes them. */
import type { MouseEvent, PointerEvent } from 'react'
import { useRef, useState } from 'react'
import { dropIndex, moveTab } from './tabOrder'

/** How far a press has to travel sideways, in pixels, before it drags instead of clicking. */
const DRAG_SLOP = 4

/** The attribute by which the strip's tabs tell their project. */
const TAB = 'data-tab'

type TabDrag = {
  /** The tab being dragged, and where the tabs stand meanwhile. */
  readonly dragged: { readonly id: string; readonly order: readonly string[] } | undefined
  /** For the strip around the tabs. */
  readonly strip: {
    readonly onPointerDown: (press: PointerEvent<HTMLElement>) => void
    readonly onClickCapture: (click: MouseEvent) => void
  }
}

export const useTabDrag = (ids: readonly string[], onReorder?: (ids: readonly string[]) => void): TabDrag => {
  const [dragged, setDragged] = useState<TabDrag['dragged']>()
  /** The click that ends a drag opens nothing. */
  const justDragged = useRef(false)

  const press = (start: PointerEvent<HTMLElement>): void => {
    const tab = tabAt(start.target)
    const id = tab?.getAttribute(TAB)
    if (!id || !onReorder || start.button !== 0) return
    const strip = start.currentTarget
    let order: readonly string[] | undefined

    const move = ({ clientX }: globalThis.PointerEvent): void => {
      if (!order && Math.abs(clientX - start.clientX) < DRAG_SLOP) return
      const next = moveTab(order ?? ids, id, dropIndex(middlesOfOthers(strip, id), clientX))
      if (order && next.every((other, place) => other === order?.[place])) return
      order = next
      setDragged({ id, order })
    }
    const listening = new AbortController()
    const end = (): void => {
      listening.abort()
      setDragged(undefined)
      if (!order) return
      justDragged.current = true
      setTimeout(() => (justDragged.current = false))
      onReorder(order)
    }
    const { signal } = listening
    window.addEventListener('pointermove', move, { signal })
    window.addEventListener('pointerup', end, { signal })
    window.addEventListener('pointercancel', end, { signal })
  }

  const click = (event: MouseEvent): void => {
    if (justDragged.current) event.stopPropagation()
  }
  return { dragged, strip: { onPointerDown: press, onClickCapture: click } }
}

/** The tab that is pressed by its name, not by a button of its own. */
const tabAt = (target: EventTarget): Element | null =>
  target instanceof Element && target.closest('.tab-name') ? target.closest(`[${TAB}]`) : null

/** Where the other tabs are drawn now: their middles, from the left. */
const middlesOfOthers = (strip: HTMLElement, id: string): readonly number[] =>
  [...strip.querySelectorAll(`[${TAB}]`)]
    .filter(tab => tab.getAttribute(TAB) !== id)
    .map(tab => tab.getBoundingClientRect())
    .map(({ left, width }) => left + width / 2)
    .toSorted((a, b) => a - b)
