/*
 * Checks when and how often a frame queue hands its items over, with frames that a test draws by
 * hand. A queue puts its callback in `frames`, `frame()` runs what has gathered there, and each
 * batch handed over lands in `handed`. Both lists are made anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { frameQueue } from './frameQueue'

let frames: (() => void)[]
let handed: number[][]

/** Lets the window draw its next frame. */
const frame = (): void => {
  // `splice(0)` empties the list before the first callback runs, so one scheduled meanwhile waits
  // for the next frame.
  for (const run of frames.splice(0)) run()
}

const make = () =>
  frameQueue<number>(
    items => handed.push([...items]),
    run => frames.push(run),
  )

beforeEach(() => {
  frames = []
  handed = []
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('what comes within one frame is handed over together', () => {
  const queue = make()
  for (const item of [1, 2, 3]) queue.push(item)
  expect(handed).toEqual([])
  frame()
  queue.push(4)
  frame()
  expect(handed).toEqual([[1, 2, 3], [4]])
})

test('after a flush the frame brings only what came since', () => {
  const queue = make()
  queue.push(1)
  queue.flush()
  queue.push(2)
  expect([handed, frames.length]).toEqual([[[1]], 1])
  frame()
  queue.flush()
  expect(handed).toEqual([[1], [2]])
})

test('nothing is handed over once the queue is disposed of', () => {
  const queue = make()
  queue.push(1)
  queue.dispose()
  queue.push(2)
  queue.flush()
  frame()
  expect(handed).toEqual([])
})

test('a window that draws no frames gets its items all the same, and only once', () => {
  vi.useFakeTimers()
  const cancelled = vi.fn()
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run))
  vi.stubGlobal('cancelAnimationFrame', cancelled)
  const queue = frameQueue<number>(items => handed.push([...items]))
  queue.push(1)
  vi.advanceTimersByTime(250)
  // `push` returned the new length, 1, which serves as the frame's handle, so the timeout cancels
  // frame 1.
  expect([handed, cancelled.mock.calls]).toEqual([[[1]], [[1]]])

  frames = []
  queue.push(2)
  frame()
  queue.push(3)
  // One millisecond short of the 250 that item 3 waits without a frame.
  vi.advanceTimersByTime(249)
  expect(handed).toEqual([[1], [2]])
})
