/** The zoom of the image viewer. 1 shows a picture fitted to the window. */
const STEPS = [0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4, 6, 8] as const

/** Levels this close count as the same. */
const SAME = 1e-6

/** The next level up or down; the zoom itself when there is none. */
export const step = (zoom: number, direction: 'up' | 'down'): number =>
  (direction === 'up'
    ? STEPS.find(level => level > zoom + SAME)
    : STEPS.findLast(level => level < zoom - SAME)) ?? zoom
