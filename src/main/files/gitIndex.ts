/** What git's own list of a checkout's files tells. Starting git for that would hold up the engine. */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { repositoryOf } from './gitSettings'

/** The last form of the list that has each name whole. */
const WHOLE_NAMES = 3

/** Whether git may put an earlier state of a file in its place, since it tracks it. Where that can't be told, it may. */
export const mayBeTracked = (file: string): boolean => {
  const place = repositoryOf(dirname(file))?.places[0]
  if (place === undefined) return false
  try {
    const names = readdirSync(place)
    if (!names.includes('index')) return false
    // It may leave most names to a second list.
    if (names.some(name => name.startsWith('sharedindex.'))) return true
    const index = readFileSync(join(place, 'index'))
    return (
      index.readUInt32BE(4) > WHOLE_NAMES || index.includes(`${basename(dirname(file))}/${basename(file)}`)
    )
  } catch {
    return true
  }
}
