/**
 * Has each press of a test land on what it was aimed at. Between the look where a button is and the press, the page may
 * move it: a person sees that, while the driver would press what came in its place.
 */
import { ElementHandle } from 'puppeteer-core'

const { prototype } = ElementHandle
// oxlint-disable-next-line typescript/unbound-method -- it is called on the handle that is pressed
const press = prototype.click

async function surePress(this: ElementHandle, ...options: Parameters<typeof press>): Promise<void> {
  for (;;) {
    const watch = await this.evaluateHandle(refuseBeside)
    await press.apply(this, options)
    // A press that leads to another page takes the watch with it.
    const missed = await watch.evaluate(end => end()).catch(() => false)
    if (!missed) return
  }
}

/** Runs in the page: keeps it from hearing of a press beside the element. The function given ends that. */
const refuseBeside = (element: Element): (() => boolean) => {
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
      missed = x < left || x > right || y < top || y > bottom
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
