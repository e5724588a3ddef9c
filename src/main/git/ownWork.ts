/** Whose work a repository holds. What it says of itself may be anybody's word, so only the person's own settings count. */
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { repositoryPlace } from '../../shared/permissions/webHosts'
import { repositoryOf } from '../files/gitSettings'
import { cameAt } from '../runtimes/platform'
import { tryGit } from './git'
import { originUrl } from './repository'

/**
 * Whether the person has committed there on this computer, with an address that they have in all their repositories. A
 * commit that came with a clone may bear that address too, so git's record of what was done here counts. An archive can
 * bring such a record along, but not the moment at which this computer wrote the commit's file.
 */
export const hasOwnCommits = async (folder: string): Promise<boolean> => {
  const shared = repositoryOf(folder)?.places.at(-1)
  if (shared === undefined) return false
  const linesOf = async (...command: readonly string[]) =>
    (await tryGit(folder, command)).split('\n').flatMap(line => line.trim().toLowerCase() || [])
  const addresses = await linesOf('config', '--global', '--includes', '--get-all', 'user.email')
  if (!addresses.length) return false
  const done = await linesOf('log', '--walk-reflogs', '--all', '--no-show-signature', `--format=${RECORD}`)
  const own = done
    .map(line => COMMITTED.exec(line)?.groups)
    .flatMap(({ id = '', at = '', by = '' } = {}) =>
      addresses.includes(by) ? { id, at: 1000 * Number(at) } : [],
    )
    .toSorted((one, other) => other.at - one.at)
  // The last one alone decides: among many made-up ones, some would have the right time.
  for (const { id, at } of own.slice(0, MOST_COMMITS)) {
    const file = await stat(join(shared, 'objects', id.slice(0, 2), id.slice(2))).catch(() => undefined)
    if (file) return isWrittenHere(file, at)
  }
  return false
}

const RECORD = '%H %ct %ge %gs'

/** As in "commit: Add soup" and "commit (initial): Add soup". A pull, a switch or a merge may lead to anybody's. */
const COMMITTED = /^(?<id>[\da-f]+) (?<at>\d+) (?<by>.*?) commit(?: \([a-z]+\))?: /

/** Git packs older commits together, and then nothing tells when they were made. */
const MOST_COMMITS = 200

/**
 * Whether a commit's file came to be when the commit was made. What unpacks or copies a file may give it any time of its
 * last change, but not this one.
 */
const isWrittenHere = (file: Stats, committedAt: number): boolean => {
  const at = cameAt(file)
  return (
    Math.abs(at - file.mtimeMs) < A_MOMENT && at > committedAt - A_MOMENT && at < committedAt + LONGEST_HOOKS
  )
}

const A_MOMENT = 2000
/** The time of a commit is that of its beginning, before its hooks run and its message is written. */
const LONGEST_HOOKS = 600_000

/** Where a repository says that it was copied from: "github.com/shop/site". */
export const copiedFrom = async (folder: string): Promise<string | undefined> =>
  repositoryPlace((await originUrl(folder)) ?? '')
