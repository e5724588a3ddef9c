/** Switches for developing the app, kept across starts. */
import type { DevFlags } from '../../shared/channels/dev'
import { readJson, writeText } from '../files/store'

const DEFAULT_FLAGS: DevFlags = { unlimitedUsage: true }

let file: string | undefined
let flags = DEFAULT_FLAGS
let isChosen = false

/** Reads the flags; a missing or damaged file leaves the usual ones. */
export const openDevFlags = (flagsFile: string): void => {
  file = flagsFile
  const saved = readJson<Readonly<Record<string, unknown>>>(file, {})
  flags = merge(DEFAULT_FLAGS, saved)
  isChosen = saved.unlimitedUsage !== undefined
}

export const devFlags = (): DevFlags => ({ ...flags })

/** Changes some flags. When they can't be written, it fails and the old ones stay. */
export const setDevFlags = (patch: Partial<DevFlags>): DevFlags => {
  const next = merge(flags, patch)
  if (file) writeText(file, JSON.stringify(next, null, 2))
  flags = next
  isChosen ||= patch.unlimitedUsage !== undefined
  return devFlags()
}

/** Whether none of the person's own spending caps may stop anything. */
export const unlimitedUsage = (): boolean => flags.unlimitedUsage

/** Whether they have switched that on themselves. Only then does it lift the caps that others set. */
export const choseUnlimitedUsage = (): boolean => isChosen && flags.unlimitedUsage

/** Keeps flags that this version doesn't know. */
const merge = (before: DevFlags, patch: Readonly<Record<string, unknown>>): DevFlags => ({
  ...before,
  ...patch,
  unlimitedUsage: Boolean(patch.unlimitedUsage ?? before.unlimitedUsage),
})
