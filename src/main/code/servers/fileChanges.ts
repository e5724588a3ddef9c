/**
 * What has changed in a folder, found by walking it and comparing sizes and times. A watcher would be cheaper to ask,
 * but on Linux it holds the engine up as it starts, and loses a file that is replaced.
 */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { inBatches } from '../../basics/inBatches'
import { walkFiles } from '../../files/walkFiles'

/** As the protocol numbers them. */
const CHANGE = { created: 1, changed: 2, deleted: 3 } as const

export type FileChange = { readonly path: string; readonly type: (typeof CHANGE)[keyof typeof CHANGE] }

/** By path: what tells one version of a file from the next. */
export type FileMarks = ReadonlyMap<string, string>

export const markFiles = async (
  root: string,
  files: RegExp,
  isSkipped: (name: string, entry: { readonly path: string }) => boolean,
): Promise<FileMarks> => {
  const paths = (await walkFiles(root, { isSkipped })).filter(path => files.test(path))
  const marks = await inBatches(paths, path =>
    stat(join(root, path)).then(
      ({ size, mtimeMs, ctimeMs }) => [[path, `${size} ${mtimeMs} ${ctimeMs}`] as const],
      () => [], // Gone since the walk.
    ),
  )
  return new Map(marks.flat())
}

export const changesBetween = (before: FileMarks, now: FileMarks): readonly FileChange[] => [
  ...[...now]
    .filter(([path, mark]) => before.get(path) !== mark)
    .map(([path]) => ({ path, type: before.has(path) ? CHANGE.changed : CHANGE.created })),
  ...[...before.keys()].filter(path => !now.has(path)).map(path => ({ path, type: CHANGE.deleted })),
]
