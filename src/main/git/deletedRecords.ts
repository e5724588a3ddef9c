/**
 * Which records somebody has deleted from one of the project's lists, where a repository tracks its file. A list that git
 * put there lacks a record for one of two reasons: it was deleted in a commit, or that state never had it.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Timestamp } from '../../shared/basics/timestamp'
import { hasConflictMarks } from '../files/conflictMarks'
import type { ListFile } from '../files/listFile'
import { isOlder } from '../files/versions'
import { git, gitAgrees, tryGit } from './git'
import { literal } from './names'
import { conflictStages } from './ownLists'

type Entry = { readonly id: string; readonly createdAt: Timestamp; readonly updatedAt?: Timestamp }

type Brought<T> = {
  /** What the file was found to hold. */
  readonly text: string
  /** What is here that it may lack. */
  readonly here: readonly T[]
  /** What it held before. */
  readonly known: readonly T[]
}

/** Those of the records here that were deleted, and haven't changed here since. When in doubt, a record wasn't. */
export const deletedRecords = async <T extends Entry>(
  folder: string,
  list: ListFile<T>,
  { text, here, known }: Brought<T>,
): Promise<readonly T[]> => {
  const path = `${DATA_FOLDER}/${list.fileName}`
  const idsIn = (json: string): ReadonlySet<string> =>
    new Set(json && list.parse(json).records.map(({ id }) => id))
  if (hasConflictMarks(text)) {
    const sides = await conflictStages(folder, path)
    const joined = sides.mine && sides.theirs && list.joinedText(sides)
    if (!joined) return []
    const left = idsIn(Buffer.from(joined).toString())
    const deleted = list.parse(sides.base).records.filter(({ id }) => !left.has(id))
    return deleted.flatMap(before => {
      const mine = here.find(({ id }) => id === before.id)
      return mine && !isOlder(before, mine) ? [mine] : []
    })
  }

  const found = idsIn(text)
  const missing = here.filter(({ id }) => !found.has(id))
  const blob = (await git(folder, ['hash-object', '--stdin', '--path', path], { input: text })).trim()
  const isGits = async (): Promise<boolean> => {
    if (await gitAgrees(folder, ['cat-file', '-e', blob])) return true
    // A commit's hooks may have put the staged state back, and have formatted it.
    const staged = await tryGit(folder, ['show', `:./${path}`])
    return staged !== '' && isDeepStrictEqual(list.parse(staged), list.parse(text))
  }
  // What git has never seen, somebody has written: from what the file held before.
  if (!(await isGits())) {
    const before = new Set(known.map(({ id }) => id))
    const gone = missing.filter(({ id }) => before.has(id))
    // The app's own switch of branches joins the list here with the other branch's, which may never have had them.
    const inHead = idsIn(await tryGit(folder, ['show', `HEAD:./${path}`]))
    const [deleted, others] = [
      gone.filter(({ id }) => inHead.has(id)),
      gone.filter(({ id }) => !inHead.has(id)),
    ]
    return [...deleted, ...(await deletedInHistory(folder, list, others))]
  }
  const committed = async (waitMs = FIRST_WAIT_MS): Promise<ReadonlySet<string>> => {
    const ids = idsIn(await git(folder, ['show', `HEAD:./${path}`]))
    if (waitMs > LAST_WAIT_MS || !missing.some(({ id }) => ids.has(id))) return ids
    // A pull brings the files first, of which there may be many, and only then says which commit they are from.
    await pause(waitMs)
    return await committed(waitMs * 2)
  }
  const there = await committed()
  return await deletedInHistory(
    folder,
    list,
    missing.filter(({ id }) => !there.has(id)),
  )
}

const FIRST_WAIT_MS = 500
const LAST_WAIT_MS = 16_000

/** Those that the branch has had, and has no more. */
const deletedInHistory = async <T extends Entry>(
  folder: string,
  list: ListFile<T>,
  missing: readonly T[],
): Promise<readonly T[]> => {
  if (!missing.length) return []
  const ids = missing.map(({ id }) => JSON.stringify(id).replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`))
  const firstMade = Math.min(...missing.map(({ createdAt }) => createdAt))
  const changes = await tryGit(folder, [
    'log',
    '--format=',
    '--raw',
    '--no-abbrev',
    '--no-renames',
    // Whoever takes a commit back means its code, and not the cards that came along.
    '--invert-grep',
    '--grep=^This reverts commit ',
    '--pickaxe-regex',
    `-S"id": *(${ids.join('|')})`,
    // No commit has a record from before it was made, on whichever computer.
    `--since=${new Date(Math.max(A_DAY_MS, firstMade - A_DAY_MS)).toISOString()}`,
    'HEAD',
    '--',
    literal(`${DATA_FOLDER}/${list.fileName}`),
  ])
  const left = new Map(missing.map(record => [record.id, record]))
  const deleted: T[] = []
  // The newest change comes first, and its old side is the last that had the record.
  for (const [, blob = ''] of changes.matchAll(/^:\d+ \d+ ([\da-f]+) /gm)) {
    if (!left.size) break
    if (/^0+$/.test(blob)) continue
    for (const last of list.parse(await git(folder, ['cat-file', 'blob', blob])).records) {
      const mine = left.get(last.id)
      left.delete(last.id)
      if (mine && !isOlder(last, mine)) deleted.push(mine)
    }
  }
  return deleted
}

const A_DAY_MS = 86_400_000
