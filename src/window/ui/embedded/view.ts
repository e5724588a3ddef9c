/** The window's side of an embedded page's picture: how large it is to be, and what comes of it. */
import type { PageView } from '../../../shared/channels/embeddedPages'

/** Tells how an element shows its page, now and after every change. Gives back what ends it. */
export const watchView = (element: Element, onChange: (view: PageView) => void): (() => void) => {
  let onScreen = false
  let told = ''
  const look = (): void => {
    const { width, height } = element.getBoundingClientRect()
    const view = {
      // An element without any size, as in a closed pane, keeps the page's last one.
      shown: onScreen && document.visibilityState === 'visible',
      width: Math.round(width),
      height: Math.round(height),
      scale: devicePixelRatio,
    }
    const text = JSON.stringify(view)
    if (text === told || !view.width || !view.height) return
    told = text
    onChange(view)
  }
  const sizes = new ResizeObserver(look)
  const places = new IntersectionObserver(entries => {
    onScreen = entries.at(-1)?.isIntersecting ?? false
    look()
  })
  sizes.observe(element)
  places.observe(element)
  const done = new AbortController()
  document.addEventListener('visibilitychange', look, { signal: done.signal })
  /** The scale changes with the zoom, and between two screens. */
  const watchScale = (): void => {
    look()
    const unchanged = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    unchanged.addEventListener('change', watchScale, { once: true, signal: done.signal })
  }
  watchScale()
  return () => {
    done.abort()
    sizes.disconnect()
    places.disconnect()
  }
}

/** Draws a frame, pixel for pixel. One that can't be drawn is left out. */
export const drawFrame = async (
  canvas: HTMLCanvasElement | null,
  image: Uint8Array<ArrayBuffer>,
): Promise<void> => {
  const bitmap = await createImageBitmap(new Blob([image], { type: 'image/jpeg' })).catch(() => undefined)
  if (!canvas || !bitmap) return
  const { width, height } = bitmap
  if (canvas.width !== width || canvas.height !== height) {
    Object.assign(canvas, { width, height })
    canvas.style.width = `${width / devicePixelRatio}px`
  }
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap)
}
