import { localDay } from './localDay'
import type { Timestamp } from './timestamp'

/** A moment as a sentence names it, such as "3:05 pm", with the day in front when that isn't today. */
export const clock = (at: Timestamp, now: Timestamp = Date.now()): string => {
  const date = new Date(at)
  const time = date
    .toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
    .replace(/\s*([AP]M)$/, (_, half: string) => ` ${half.toLowerCase()}`)
  if (localDay(at) === localDay(now)) return time
  return `${date.toLocaleDateString([], { month: 'short', day: 'numeric' })}, ${time}`
}
