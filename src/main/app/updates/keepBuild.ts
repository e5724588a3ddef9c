import { readFile, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { DAY } from '../../../shared/basics/durations'
import { appFolder } from '../../../shell/folders'

/**
 * Marks the files that the app runs on as in use, now and every day. Some are loaded at first use, and a later build
 * removes what is a week old.
 */
export const keepBuild = async (): Promise<void> => {
  const lists = await Promise.all(['main', 'window'].map(filesIn))
  const mark = (): void => {
    const now = new Date()
    for (const file of lists.flat()) utimes(file, now, now).catch(() => undefined) // It may be gone by hand.
  }
  mark()
  setInterval(mark, DAY).unref()
}

/** What the build that is in place now consists of. */
const filesIn = async (part: string): Promise<readonly string[]> => {
  const folder = join(appFolder(), 'out', part)
  const names = JSON.parse(await readFile(join(folder, 'files.json'), 'utf8')) as readonly string[]
  return names.map(name => join(folder, name))
}
