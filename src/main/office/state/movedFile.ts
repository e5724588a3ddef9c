/** Where a text went that the person has renamed since a turn edited it. */
import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { contentMark } from '../../files/project/checkpoints'
import { filesBelow } from './atStake'

/** Clocks of file systems may lag a little. */
const LAG_MS = 100

/**
 * The one file that holds what a missing one held last, and has been changed or moved since then. Nothing where there are
 * none or several: whether the missing one was deleted isn't known then. It is sought beside that one and in the project,
 * among all but those that turns have edited: they may well have written the same into two files.
 */
export const movedTo = (
  missing: string,
  last: { readonly left: string; readonly at: Timestamp },
  { folder, edited }: { readonly folder: string; readonly edited: ReadonlySet<string> },
): string | undefined => {
  const others = [dirname(missing), folder].flatMap(filesBelow).filter(path => !edited.has(path))
  const found = new Set(others.filter(path => holdsSince(path, last)))
  const [place, ...more] = found
  return more.length ? undefined : place
}

const holdsSince = (path: string, { left, at }: { readonly left: string; readonly at: Timestamp }): boolean =>
  (statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= at - LAG_MS && contentMark(path) === left
