/** Whether a step stays where it may write: in its working folders and the system's temporary ones. */
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { expandHome, isInside, resolvePath } from '../../shared/shell/paths'
import type { Disk, StepScene } from './scene'

/** The folders for temporary files, where every step may write. */
export const SCRATCH: readonly string[] = [tmpdir(), '/tmp', '/private/tmp', '/var/folders']

/** What a path needs to be judged. */
export type Ground = Pick<StepScene, 'folder' | 'home' | 'roots' | 'disk'>

/** The whole path of one that a step names. */
export const wholePath = (path: string, { folder, home }: Pick<Ground, 'folder' | 'home'>): string =>
  resolvePath(folder, expandHome(path.slice(0, LONGEST_PATH), home))

/** No system opens a longer path. */
export const LONGEST_PATH = 4096

/**
 * Whether a path that a step changes lies inside, both as it is written and where links lead it. Removing or moving a
 * link leaves alone what it leads to. Once the disk is spent, nothing is found any more.
 */
export const staysInside = (path: string, ground: Ground, { removes = false } = {}): boolean => {
  const { roots, disk } = ground
  if (disk.isSpent()) return true
  const allowed = [...roots, ...SCRATCH]
  const whole = wholePath(path, ground)
  if (!isInside(whole, ground, allowed, disk)) return false
  const real =
    removes && !path.endsWith('/')
      ? join(followLinks(dirname(whole), disk), basename(whole))
      : followLinks(whole, disk)
  return (
    real === whole ||
    isInside(
      real,
      ground,
      allowed.map(folder => followLinks(folder, disk)),
      disk,
    )
  )
}

/** Where a whole path leads by the links on its way, whether or not there is a file at its end. */
export const followLinks = (path: string, disk: Disk): string => {
  let [real, rest] = [path, '']
  for (let end = path.indexOf('/') + 1; end > 0;) {
    const found = disk.realPath(path.slice(0, end))
    if (found === undefined) break
    real = found
    rest = path.slice(end)
    if (!rest) break
    end = path.indexOf('/', end + 1)
    if (end < 0) end = path.length
  }
  return join(real, rest)
}
