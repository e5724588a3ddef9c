/*
 * Drives the blank-window watchdog with a make-believe window whose pictures are prepared
 * beforehand. Each test asks for a check, waits until the watchdog has looked, and judges it by
 * the calls on that window.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { keepPainted } from './repaint'

const picture = (width: number, height: number, colorAt: (x: number) => number) => {
  const data = new Uint8Array(width * height * 4)
  for (let at = 0; at < width * height; at++) data.fill(colorAt(at % width), at * 4, at * 4 + 3)
  return { width, height, data }
}

const watch = async (...pictures: readonly ReturnType<typeof picture>[]) => {
  const logFile = join(await temporaryFolder(), 'repaint.log')
  // The last picture is never taken out, so a single one answers every look.
  const left = [...pictures]
  const window = {
    capture: vi.fn(async () => (left.length > 1 ? left.shift() : left[0])),
    invalidate: vi.fn(async () => undefined),
    nudge: async () => undefined,
    reshow: vi.fn(async () => undefined),
    pause: async () => undefined,
    isOpen: () => true,
    isVisible: () => true,
    report: async () => ({}),
  }
  return {
    window,
    check: keepPainted(window, { logFile, force: false }),
    log: () => readFile(logFile, 'utf8'),
  }
}

it.each([
  [1400, 800],
  [1920, 1200],
  [1280, 400],
  [1187, 901],
])('takes a page of %i x %i for painted whose left edge alone is plain', async (width, height) => {
  // The first sample is 240 and the second, at 0.618 of the width, is 20: a difference of 3 × 220
  // = 660, far over the 24 allowed.
  const { window, check } = await watch(picture(width, height, x => (x < width / 3 ? 240 : 20)))
  check('overlay-closed')
  await vi.waitFor(() => expect(window.capture).toHaveBeenCalled())
  // The verdict falls in promise callbacks after the capture, which have run once setImmediate
  // fires.
  await new Promise(setImmediate)
  expect(window.invalidate).not.toHaveBeenCalled()
})

it("looks no further when a blank window comes back from the watchdog's own reshow, told of late", async () => {
  const { window, check, log } = await watch(picture(100, 100, () => 240))
  check('overlay-closed')
  // This entry is written only after the reshow, so a 'restore' in the next ten seconds counts as
  // its echo.
  await vi.waitFor(async () => expect(await log()).toContain('still-blank'))
  const looks = window.capture.mock.calls.length
  check('restore')
  await new Promise(setImmediate)
  expect(window.capture).toHaveBeenCalledTimes(looks)
})
