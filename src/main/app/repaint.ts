/**
 * The blank-window watchdog. A window that comes back, or that an overlay has just left, sometimes shows
 * nothing; this looks at it, repaints it in ever stronger steps, and keeps a log of every blank it finds.
 */
import { appendFile, mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../shared/basics/messageOf'

/** Four bytes a pixel, of which the first three are its colours. */
type Bitmap = { readonly width: number; readonly height: number; readonly data: Uint8Array }

/** How far apart two colours may lie, summed over their three parts, and still count as the same. */
const SAME_COLOR = 24

/** Each sample lies this share of the width further right, so no run of them falls in one column. */
const GOLDEN = (Math.sqrt(5) - 1) / 2

/** Whether a picture shows one colour only, judged by pixels spread over all of it. */
const isBlank = ({ width, height, data }: Bitmap, samples = 400): boolean => {
  if (!width || !height || data.length < width * height * 4) return true
  for (let sample = 0; sample < samples; sample++) {
    const row = Math.floor((sample * height) / samples)
    const pixel = row * width + Math.floor(((sample * GOLDEN) % 1) * width)
    let difference = 0
    for (let part = 0; part < 3; part++)
      difference += Math.abs((data[pixel * 4 + part] ?? 0) - (data[part] ?? 0))
    if (difference > SAME_COLOR) return false
  }
  return true
}

type Painted = 'painted' | 'invalidated' | 'nudged' | 'reshown' | 'still-blank'

type Steps = {
  /** A picture of the page; none, or a failure, counts as blank. */
  readonly capture: () => Promise<Bitmap | undefined>
  readonly invalidate: () => Promise<void>
  readonly nudge: () => Promise<void>
  readonly reshow?: () => Promise<void>
  readonly pause?: (ms: number) => Promise<unknown>
}

/** Looks whether the window painted, and repaints it step by step until it did. */
const ensurePainted = async (steps: Steps, settleMs = 150): Promise<Painted> => {
  const { pause = wait } = steps
  const paintedAfter = async (ms: number): Promise<boolean> => {
    await pause(ms)
    const picture = await steps.capture().catch(() => undefined)
    return picture !== undefined && !isBlank(picture)
  }
  if (await paintedAfter(settleMs)) return 'painted'
  await steps.invalidate()
  if (await paintedAfter(settleMs)) return 'invalidated'
  await steps.nudge()
  if (await paintedAfter(2 * settleMs)) return 'nudged'
  if (!steps.reshow) return 'still-blank'
  await steps.reshow()
  return (await paintedAfter(3 * settleMs)) ? 'reshown' : 'still-blank'
}

export type Reason = 'restore' | 'show' | 'overlay-closed'

/** How late a busy system may tell that the window came back from the watchdog's own reshow. */
const TOLD_WITHIN_MS = 10_000

/** What the watchdog needs of a window. */
type WatchedWindow = Steps & {
  readonly isOpen: () => boolean
  /** Shown and not minimised. */
  readonly isVisible: () => boolean
  /** The window and its page, as they describe themselves. */
  readonly report: () => Promise<object>
}

/** Every check of this process, for those who look into a blank window. */
const checks: object[] = []

/** Attaches the watchdog to a window; the function it gives asks for a check. */
export const keepPainted = (
  window: WatchedWindow,
  options: { readonly logFile: string; readonly force: boolean },
): ((why: Reason) => void) => {
  const waiting = new Set<Reason>()
  let checking = false
  /** Until then, the window's coming back is the reshow's own doing. */
  let ownReturnUntil = 0

  const record = async (why: Reason, found: object): Promise<void> => {
    const entry = { at: new Date().toISOString(), why, ...found }
    checks.push(entry)
    if ('step' in found && found.step === 'painted') return
    try {
      await mkdir(dirname(options.logFile), { recursive: true })
      await appendFile(options.logFile, `${JSON.stringify(entry)}\n`)
    } catch {
      // The list above still has it.
    }
  }

  const check = async (why: Reason): Promise<void> => {
    if (!window.isOpen() || !(options.force || window.isVisible())) return
    const reshow = async (): Promise<void> => {
      ownReturnUntil = Infinity
      await window.reshow?.().finally(() => (ownReturnUntil = Date.now() + TOLD_WITHIN_MS))
    }
    try {
      const step = await ensurePainted({ ...window, ...(window.reshow && { reshow }) })
      await record(why, step === 'painted' ? { step } : { step, ...(await window.report()) })
    } catch (error) {
      await record(why, { error: messageOf(error) })
    }
  }

  const run = async (): Promise<void> => {
    checking = true
    for (const why of waiting) {
      waiting.delete(why)
      await check(why)
    }
    checking = false
  }

  return why => {
    if (why !== 'overlay-closed' && Date.now() < ownReturnUntil) return
    waiting.add(why)
    if (!checking) void run()
  }
}
