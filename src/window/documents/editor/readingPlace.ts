/** Where texts were read last. In another view, or when they are written, their lines lie elsewhere on the screen. */
import { windowMap } from '../../app/state/windowMap'

/** The block, row or point at the top of what shows. */
type Place = {
  /** Counted from the text's end, since a page to read lacks the title. */
  readonly fromEnd: number
  /** How much of it has gone out of sight, from 0 to 1. */
  readonly above: number
}

const places = windowMap<Place | undefined>(undefined)

/** Has a text open again where it is now. */
export const keepPlace = (scrolled: Element, key: string): void => {
  if (!scrolled.clientHeight) return
  const { top } = scrolled.getBoundingClientRect()
  const all = linesOf(scrolled)
  const first = scrolled.scrollTop > 0 ? all.findLastIndex(each => rectOf(each).top <= top) : -1
  const line = all[first]
  places.change(key, () => {
    if (!line) return undefined
    const { top: begins, height } = rectOf(line)
    return { fromEnd: all.length - first, above: height ? Math.min((top - begins) / height, 1) : 0 }
  })
}

/** Scrolls a text that has just opened to where it was left. */
export const showPlace = (scrolled: Element, key: string): void => {
  const place = places.get(key)
  const line = place && linesOf(scrolled).at(-place.fromEnd)
  if (!line || scrolled.scrollTop > 0) return
  const { top, height } = rectOf(line)
  scrolled.scrollTop = top + place.above * height - scrolled.getBoundingClientRect().top
}

const linesOf = (scrolled: Element): readonly Element[] => [
  ...scrolled.querySelectorAll('.prose > *, tr, li'),
]

const rectOf = (line: Element): DOMRect => line.getBoundingClientRect()
