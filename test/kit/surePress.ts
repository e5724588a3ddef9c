/**
 * Has each press of a test land on what it was aimed at. Between the look where a button is and the press, the page may
 * move it: a person sees that, while the driver would press what came in its place.
 */
import { ElementHandle } from 'puppeteer-core'

const { prototype } = ElementHandle
// oxlint-disable-next-line typescript/unbound-method -- it is called on the handle that is pressed
const press = prototype.click

async function surePress(this: ElementHandle, ...options: Parameters<typeof press>): Promise<void> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const watch = await this.evaluateHandle(refuseBeside, options[0]?.offset)
    await press.apply(this, options)
    // A press that leads to another page takes the watch with it.
    const missed = await watch.evaluate(end => end()).catch(() => false)
    if (!missed) return
  }
  throw new Error('What was to be pressed moves all the time.')
}

const MOST_TRIES = 50

/** Runs in the page: keeps it from hearing of a press beside the element. The function given ends that. */
const refuseBeside = (element: Element, offset = { x: 0, y: 0 }): (() => boolean) => {
  const told = [
    'pointerdown',
    'mousedown',
    'pointerup',
    'mouseup',
    'click',
    'auxclick',
    'dblclick',
    'contextmenu',
  ]
  let missed = false
  const judge = (event: Event): void => {
    if (event.type === 'pointerdown' && event instanceof MouseEvent) {
      const { left, right, top, bottom } = element.getBoundingClientRect()
      const { clientX: x, clientY: y } = event
      // A short word may end before the offset.
      const [toX, toY] = [Math.max(right, left + offset.x), Math.max(bottom, top + offset.y)]
      // The page hears of whole pixels.
      missed = x < left - 1 || x > toX + 1 || y < top - 1 || y > toY + 1
    }
    if (!missed) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of told) addEventListener(type, judge, { capture: true })
  return () => {
    for (const type of told) removeEventListener(type, judge, { capture: true })
    return missed
  }
}

// The driver stays loaded from one test file to the next, and this module doesn't.
if (press.name !== surePress.name) prototype.click = surePress
