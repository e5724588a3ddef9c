import { localDay } from './localDay'
import type { Timestamp } from './timestamp'

/** A moment as a sentence names it, such as "3:05 pm", with the day in front when that isn't today. */
export const clock = (at: Timestamp, now: Timestamp = Date.now()): string =>
  localDay(at) === localDay(now) ? timeOfDay(at) : `${dayOfYear(at)}, ${timeOfDay(at)}`

/** "3:05 pm", or "15:05" where the person's system writes it so. */
export const timeOfDay = (at: Timestamp): string =>
  new Date(at)
    .toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
    .replace(/\s*([AP]M)$/i, (_, half: string) => ` ${half.toLowerCase()}`)

/** "Dec 21". */
export const dayOfYear = (at: Timestamp): string =>
  new Date(at).toLocaleDateString([], { month: 'short', day: 'numeric' })
