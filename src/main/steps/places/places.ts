/** Whether a step stays where it may write: in its working folders and the system's temporary ones. */
import { expandHome, isInside, LONGEST_PATH, resolvePath } from '../commandLine/paths'
import type { Ground } from '../scene'

/** The whole path of one that a step names. Where one leads that is longer than any system opens, nobody knows. */
export const wholePath = (path: string, ground: Ground): string => {
  const { folder, allowance } = ground
  if (path.length > LONGEST_PATH) allowance.giveUp()
  allowance.spend('path')
  allowance.spend('pathCharacter', folder.length + path.length)
  return resolvePath(folder, expandHome(path, ground))
}

/**
 * Whether a path that a step changes lies inside, both as it is written and where links lead it. Removing or moving a
 * link leaves alone what it leads to.
 */
export const staysInside = (path: string, ground: Ground, { removes = false } = {}): boolean => {
  const { places, disk } = ground
  const whole = wholePath(path, ground)
  if (!isInside(whole, places.writable, disk)) return false
  const kept = removes && !path.endsWith('/') ? whole.lastIndexOf('/') : whole.length
  const real = disk.followLinks(whole.slice(0, kept)) + whole.slice(kept)
  return real === whole || isInside(real, places.reallyWritable, disk)
}
