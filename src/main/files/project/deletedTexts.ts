/**
 * Which of a project's texts somebody has deleted in the app. A drive may bring the folder to their other computer, where
 * a deletion looks like one of git's, which is undone.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { DAY } from '../../../shared/basics/durations'
import { isTime } from '../../../shared/basics/shapes'
import { isInPlace } from '../projectPlace'
import { readJson, writeJson } from '../store'

/** The file in the data folder that tells the other computers. */
export const DELETED = 'deleted.json'

/** By then every computer has heard of it. */
const KEPT_MS = 90 * DAY

/** When they were deleted, by what stands for their content. */
type Deleted = Readonly<Record<string, unknown>>

const fileIn = (folder: string): string => join(folder, DATA_FOLDER, DELETED)

const markOf = (content: Buffer): string => createHash('sha1').update(content).digest('hex')

/** Comes before the deletion, so that the word of it is underway first. */
export const noteDeleted = (folder: string, content: Buffer): void => {
  if (!isInPlace(folder) || wasDeleted(folder, content)) return
  const since = Date.now() - KEPT_MS
  const known = Object.entries(readJson<Deleted>(fileIn(folder), {}))
  const recent = known.filter(([, at]) => isTime(at) && at >= since)
  try {
    writeJson(fileIn(folder), { ...Object.fromEntries(recent), [markOf(content)]: Date.now() })
  } catch (error) {
    console.error(`Couldn't note in ${folder} what was deleted`, error)
  }
}

export const wasDeleted = (folder: string, content: Buffer): boolean =>
  markOf(content) in readJson<Deleted>(fileIn(folder), {})
