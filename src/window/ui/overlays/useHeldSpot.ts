import type { MouseEvent, RefObject } from 'react'
import { useLayoutEffect, useRef } from 'react'

/** A place in a picture, as parts of its width and height, and where it stands in what scrolls, in pixels. */
type Spot = { readonly x: number; readonly y: number; readonly left: number; readonly top: number }

/**
 * Keeps the spot that the person clicked on where it is when the picture grows. By the keys, it grows from the middle
 * of its top.
 */
export const useHeldSpot = (image: RefObject<HTMLImageElement | null>, zoom: number) => {
  const stage = useRef<HTMLDivElement>(null)
  const spot = useRef<Spot>(undefined)
  useLayoutEffect(() => {
    const { current: scrolled } = stage
    if (zoom <= 1) spot.current = undefined
    if (!scrolled || !image.current || zoom <= 1) return
    const { x, y, left, top } = spot.current ?? { x: 0.5, y: 0, left: scrolled.clientWidth / 2, top: 0 }
    const [view, picture] = [scrolled.getBoundingClientRect(), image.current.getBoundingClientRect()]
    scrolled.scrollLeft += picture.left - view.left + x * picture.width - left
    scrolled.scrollTop += picture.top - view.top + y * picture.height - top
  }, [image, zoom])
  const spotAt = (clientX: number, clientY: number): Spot | undefined => {
    const [view, picture] = [stage.current, image.current].map(one => one?.getBoundingClientRect())
    if (!view || !picture?.width || !picture.height) return undefined
    return {
      x: (clientX - picture.left) / picture.width,
      y: (clientY - picture.top) / picture.height,
      left: clientX - view.left,
      top: clientY - view.top,
    }
  }
  return {
    stage,
    /** Before a click changes the zoom. One by the keyboard has no place. */
    hold: ({ clientX, clientY, detail }: MouseEvent): void => {
      spot.current = detail ? spotAt(clientX, clientY) : undefined
    },
    /** What the person has scrolled to is what the keys enlarge. */
    scrolled: (): void => {
      const view = stage.current?.getBoundingClientRect()
      spot.current = view && zoom > 1 ? spotAt(view.left + view.width / 2, view.top) : undefined
    },
  }
}
