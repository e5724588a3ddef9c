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
 * The whole path, and also where it leads on disk when that is another place: a command that goes up with ".." does so
 * from where a link leads, and a file tool from the link.
 */
export const wholePaths = (path: string, ground: Ground): readonly string[] => {
  const whole = wholePath(path, ground)
  if (!GOES_UP.test(path)) return [whole]
  const { disk, folder, allowance } = ground
  const way = expandHome(path, ground)
    .split(/\/(?=\.\.(?:\/|$))/)
    .reduce((from, steps) => {
      allowance.spend('path')
      allowance.spend('pathCharacter', from.length + steps.length)
      return resolvePath(steps.startsWith('..') ? disk.followLinks(from) : from, steps || '/')
    }, folder)
  return disk.followLinks(way) === disk.followLinks(whole) ? [whole] : [whole, way]
}

const GOES_UP = /(?:^|\/)\.\.(?:\/|$)/

/**
 * Where a path that a step changes leads outside, as it is written or by the links on its way; nothing when it stays
 * inside. Removing or moving a link leaves alone what it leads to.
 */
export const placeOutside = (path: string, ground: Ground, { removes = false } = {}): string | undefined => {
  const { places, disk } = ground
  for (const whole of wholePaths(path, ground)) {
    if (!isInside(whole, places.writable, disk) || isInside(whole, places.othersWithin, disk)) return whole
    const kept = removes && !path.endsWith('/') ? whole.lastIndexOf('/') : whole.length
    const real = disk.followLinks(whole.slice(0, kept)) + whole.slice(kept)
    if (real !== whole && !isInside(real, places.reallyWritable, disk)) return real
  }
  return undefined
}

export const staysInside = (
  path: string,
  ground: Ground,
  options?: { readonly removes?: boolean },
): boolean => placeOutside(path, ground, options) === undefined
