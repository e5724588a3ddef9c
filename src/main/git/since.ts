/** What has happened in a working tree since some moment. */
import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'
import { git } from './git'
import { ALL_BUT_APP_DATA } from './names'
import { root } from './repository'
import { statusEntries } from './status'

/** Whether anybody has changed something but the app's own data: in a commit, or beside one. It fails when git can't tell. */
export const changedSince = async (folder: string, since: Timestamp): Promise<boolean> => {
  const [top, entries, commits] = await Promise.all([
    root(folder),
    statusEntries(folder, { paths: ALL_BUT_APP_DATA }),
    git(folder, [
      'log',
      '-1',
      '--no-show-signature',
      '--format=%H',
      `--since=${new Date(since).toISOString()}`,
    ]),
  ])
  if (commits.trim()) return true
  const times = await Promise.all(entries.map(({ path }) => lastChange(join(top, path))))
  return times.some(at => at >= since)
}

/** The last commit from before that moment, if there is one. */
export const commitBefore = async (folder: string, at: Timestamp): Promise<string | undefined> =>
  (await git(folder, ['rev-list', '-1', `--before=${new Date(at).toISOString()}`, 'HEAD'])).trim() ||
  undefined

/** A file that is gone has changed its folder. Unlike the time of a file's text, this one can't be set. */
const lastChange = async (path: string): Promise<Timestamp> => {
  try {
    return (await lstat(path)).ctimeMs
  } catch {
    return lastChange(dirname(path))
  }
}
