import type { KeyboardEvent, PointerEvent } from 'react'
import { classes } from './classes'
import './Edge.css'

type EdgeProps = {
  /** Which way it moves: "x" sets a width, "y" a height. */
  readonly axis: 'x' | 'y'
  readonly label: string
  readonly value: number
  readonly min: number
  readonly max: number
  /** What a double click sets. */
  readonly usual: number
  /** Asked as a move begins: gives the value for each distance from there, in pixels to the right or down. */
  readonly begin: () => (offset: number) => number
  /** While it is dragged. */
  readonly onResize: (value: number) => void
  readonly onResizeEnd: (value: number) => void
  readonly className?: string
}

/** An edge by which something is made larger or smaller. */
export const Edge = (props: EdgeProps) => {
  const { axis, label, value, min, max, usual, begin, onResize, onResizeEnd, className } = props
  const press = (start: PointerEvent<HTMLElement>): void => {
    if (start.button !== 0) return
    const valueAt = begin()
    let latest: number | undefined
    drag(
      start,
      axis,
      offset => {
        latest = valueAt(offset)
        onResize(latest)
      },
      () => latest !== undefined && onResizeEnd(latest),
    )
  }
  const pressKey = (press: KeyboardEvent): void => {
    const step = STEPS[axis].get(press.key)
    if (!step) return
    press.preventDefault()
    onResizeEnd(begin()(step))
  }
  return (
    // oxlint-disable jsx-a11y/prefer-tag-over-role, jsx-a11y/no-noninteractive-tabindex -- it can be moved
    <div
      className={classes('edge', `edge-${axis}`, className)}
      role="separator"
      aria-orientation={axis === 'x' ? 'vertical' : 'horizontal'}
      aria-label={label}
      aria-valuenow={value}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      data-tip="Drag to resize"
      onPointerDown={press}
      // Nothing is selected by it. What closes by a press beside it hears the press all the same.
      onMouseDown={start => start.preventDefault()}
      onDoubleClick={() => onResizeEnd(usual)}
      onKeyDown={pressKey}
    />
  )
}

const STEPS: Readonly<Record<'x' | 'y', ReadonlyMap<string, number>>> = {
  x: new Map([
    ['ArrowLeft', -16],
    ['ArrowRight', 16],
  ]),
  y: new Map([
    ['ArrowUp', -16],
    ['ArrowDown', 16],
  ]),
}

/** Follows the pointer, wherever it goes, until the button is released. `onMove` gets the distance from the start. */
const drag = (
  start: PointerEvent,
  axis: 'x' | 'y',
  onMove: (offset: number) => void,
  onEnd: () => void,
): void => {
  const from = axis === 'x' ? start.clientX : start.clientY
  const marks = ['resizing', `resizing-${axis}`]
  const listening = new AbortController()
  const { signal } = listening
  const end = (): void => {
    listening.abort()
    document.body.classList.remove(...marks)
    onEnd()
  }
  document.body.classList.add(...marks)
  window.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => onMove((axis === 'x' ? clientX : clientY) - from),
    { signal },
  )
  window.addEventListener('pointerup', end, { signal })
  window.addEventListener('pointercancel', end, { signal })
}
