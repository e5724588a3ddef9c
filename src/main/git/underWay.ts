/** What git has begun in a checkout, and keeps open until somebody finishes or aborts it. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { repositoryOf } from '../files/gitSettings'

export const underWayIn = (folder: string): string | undefined => {
  const own = repositoryOf(folder)?.places[0]
  return own === undefined ? undefined : MARKS.find(([file]) => existsSync(join(own, file)))?.[1]
}

/** The files by which git remembers it. */
const MARKS = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply/applying', 'git am'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const
