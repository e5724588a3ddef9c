/** How many lines a change adds and removes. */
import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sum } from '../../shared/basics/lists'

export type LineCount = { readonly ins: number; readonly del: number; readonly binary: boolean }

/** Reads what `diff --numstat -z` prints. A renamed file is under its new path. */
export const numstat = (out: string): ReadonlyMap<string, LineCount> => {
  const counts = new Map<string, LineCount>()
  const entry = /([\d-]+)\t([\d-]+)\t(?:\0[^\0]*\0)?([^\0]+)\0?/g
  for (const [, added, removed, path = ''] of out.matchAll(entry))
    counts.set(path, { ins: Number(added) || 0, del: Number(removed) || 0, binary: added === '-' })
  return counts
}

/** Reads what `diff --shortstat` prints. */
export const parseShortstat = (out: string): { readonly insertions: number; readonly deletions: number } => ({
  insertions: Number(/(\d+) insertion/.exec(out)?.[1] ?? 0),
  deletions: Number(/(\d+) deletion/.exec(out)?.[1] ?? 0),
})

/** The lines of new files, together. */
export const countLines = async (folder: string, files: readonly string[]): Promise<number> =>
  sum([...(await linesByFile(folder, files)).values()])

const MOST_FILES = 2000
const LARGEST_FILE = 2 * 1024 * 1024
const READ_AT_ONCE = 16

/** The lines of each of the first new files; a large, binary or unreadable one has none. */
export const linesByFile = async (
  folder: string,
  files: readonly string[],
): Promise<ReadonlyMap<string, number>> => {
  const lines = new Map<string, number>()
  const unread = files.slice(0, MOST_FILES).values()
  const readOn = async (): Promise<void> => {
    for (const file of unread) lines.set(file, await linesOf(join(folder, file)).catch(() => 0))
  }
  await Promise.all(Array.from({ length: READ_AT_ONCE }, readOn))
  return lines
}

const NEWLINE = 0x0a

const linesOf = async (file: string): Promise<number> => {
  const stats = await lstat(file)
  if (!stats.isFile() || stats.size > LARGEST_FILE) return 0
  const content = await readFile(file)
  if (content.includes(0)) return 0
  let lines = content.at(-1) === NEWLINE ? 0 : 1
  for (let at = content.indexOf(NEWLINE); at >= 0; at = content.indexOf(NEWLINE, at + 1)) lines += 1
  return lines
}
