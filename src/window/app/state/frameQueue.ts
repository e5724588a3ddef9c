/** Gathers items and hands them over together, in order, once per frame. */
type FrameQueue<Item> = {
  readonly push: (item: Item) => void
  /** Hands over what waits now, without waiting for the frame. */
  readonly flush: () => void
  /** Drops what waits. Nothing is handed over after that. */
  readonly dispose: () => void
}

/** Calls the given function once, later. */
export type Schedule = (run: () => void) => void

export const frameQueue = <Item>(
  handOver: (items: readonly Item[]) => void,
  schedule: Schedule = nextFrame,
): FrameQueue<Item> => {
  let waiting: Item[] = []
  let scheduled = false
  let live = true

  const flush = (): void => {
    if (!live || !waiting.length) return
    const items = waiting
    waiting = []
    handOver(items)
  }

  return {
    push: item => {
      if (!live) return
      waiting.push(item)
      if (scheduled) return
      scheduled = true
      schedule(() => {
        scheduled = false
        flush()
      })
    },
    flush,
    dispose: () => {
      live = false
      waiting = []
    },
  }
}

/** How long to wait for a frame, in milliseconds. A window that is hidden or minimised draws none. */
const NO_FRAME = 250

const nextFrame: Schedule = run => {
  const settle = (): void => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    run()
  }
  const frame = requestAnimationFrame(settle)
  const timer = setTimeout(settle, NO_FRAME)
}
