import type { KeyboardEvent, PointerEvent } from 'react'
import { heldWidth, SIDEBAR } from './sidebarWidth'

type SidebarEdgeProps = {
  readonly width: number
  /** While it is dragged. */
  readonly onResize: (width: number) => void
  readonly onResizeEnd: (width: number) => void
}

/** The edge by which the sidebar is made wider or narrower. A double click gives it its usual width. */
export const SidebarEdge = ({ width, onResize, onResizeEnd }: SidebarEdgeProps) => {
  const drag = (start: PointerEvent<HTMLElement>): void => {
    if (start.button !== 0) return
    start.preventDefault()
    const widthAt = ({ clientX }: globalThis.PointerEvent): number =>
      heldWidth(width + clientX - start.clientX)
    const listening = new AbortController()
    const { signal } = listening
    const end = (event: globalThis.PointerEvent): void => {
      listening.abort()
      document.body.classList.remove('resizing')
      onResizeEnd(widthAt(event))
    }
    document.body.classList.add('resizing')
    window.addEventListener('pointermove', move => onResize(widthAt(move)), { signal })
    window.addEventListener('pointerup', end, { signal })
    window.addEventListener('pointercancel', end, { signal })
  }
  const pressKey = (press: KeyboardEvent): void => {
    const step = STEPS.get(press.key)
    if (!step) return
    press.preventDefault()
    onResizeEnd(heldWidth(width + step))
  }
  return (
    // oxlint-disable jsx-a11y/prefer-tag-over-role, jsx-a11y/no-noninteractive-tabindex -- it can be moved
    <div
      className="sidebar-edge"
      role="separator"
      aria-orientation="vertical"
      aria-label="Width of the sidebar"
      aria-valuenow={width}
      aria-valuemin={SIDEBAR.min}
      aria-valuemax={SIDEBAR.max}
      tabIndex={0}
      data-tip="Drag to resize"
      onPointerDown={drag}
      onDoubleClick={() => onResizeEnd(SIDEBAR.usual)}
      onKeyDown={pressKey}
    />
  )
}

const STEPS: ReadonlyMap<string, number> = new Map([
  ['ArrowLeft', -16],
  ['ArrowRight', 16],
])
