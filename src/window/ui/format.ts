/** How the window words errors, paths, counts and times. */
import type { Timestamp } from '../../shared/basics/timestamp'

/** What a person reads of an error: its message, without what the way to the engine put before it. */
export const errorText = (error: unknown): string => {
  const hasMessage = typeof error === 'object' && error !== null && 'message' in error
  return String(hasMessage ? error.message : error).replace(
    /^Error invoking remote method '[^']*': (Error: )?/,
    '',
  )
}

let home = ''

/** Tells `tildify` where the person's home folder is. It stays the same while the window is open. */
export const showHomeAs = (folder: string): void => {
  home = folder
}

/** A path with "~" for the person's home folder. */
export const tildify = (path: string): string =>
  home && path.startsWith(home) && /^(?:$|[/\\])/.test(path.slice(home.length))
    ? `~${path.slice(home.length)}`
    : path

/** Says where a file was saved. */
export const savedIn = (path: string): string => `Saved to ${tildify(path)}`

/** A count of tokens in a few characters: 999, 12.3k, 1.5M. */
export const formatTokens = (count: number): string => {
  if (count >= 1_000_000) return `${Math.round(count / 100_000) / 10}M`
  if (count >= 100_000) return `${Math.round(count / 1000)}k`
  if (count >= 1000) return `${(Math.round(count / 100) / 10).toFixed(1)}k`
  return String(count)
}

const SECONDS_A_MINUTE = 60
const SECONDS_AN_HOUR = 3600
const SECONDS_A_DAY = 86_400

export const timeAgo = (time: Timestamp | null | undefined, now: Timestamp = Date.now()): string => {
  if (!time) return 'never'
  const seconds = Math.round((now - time) / 1000)
  if (seconds < SECONDS_A_MINUTE) return 'just now'
  if (seconds < SECONDS_AN_HOUR) return `${Math.floor(seconds / SECONDS_A_MINUTE)}m ago`
  if (seconds < SECONDS_A_DAY) return `${Math.floor(seconds / SECONDS_AN_HOUR)}h ago`
  return `${Math.floor(seconds / SECONDS_A_DAY)}d ago`
}

export const duration = (milliseconds: number): string => {
  const seconds = Math.round(milliseconds / 1000)
  if (seconds < SECONDS_A_MINUTE) return `${seconds}s`
  const minutes = Math.floor(seconds / SECONDS_A_MINUTE)
  if (seconds < SECONDS_AN_HOUR) return `${minutes}m ${seconds % SECONDS_A_MINUTE}s`
  return `${Math.floor(seconds / SECONDS_AN_HOUR)}h ${minutes % 60}m`
}

/** The time of day, as the person's system writes it. */
export const clockTime = (time: Timestamp): string =>
  new Date(time).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
