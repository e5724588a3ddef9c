import { existsSync, realpathSync, statSync } from 'node:fs'
import { ignoresCase } from '../../shell/folders'
import type { Disk } from './scene'

/** How many questions one step may cost. The agent, and all else in the engine, waits for the answers. */
const MOST_QUESTIONS = 2000

/** The file system as it is while one step is judged. The next step needs a new one. */
export const diskForStep = (): Disk => {
  const known = new Map<string, string | undefined>()
  let asked = 0
  const ask = <Answer>(question: () => Answer): Answer | undefined => {
    asked += 1
    if (asked > MOST_QUESTIONS) return undefined
    try {
      return question()
    } catch {
      return undefined // What can't be looked at counts as missing.
    }
  }
  return {
    ignoresCase,
    realPath: path =>
      ask(() => {
        if (!known.has(path)) known.set(path, existsSync(path) ? realpathSync.native(path) : undefined)
        return known.get(path)
      }),
    isFolder: path => ask(() => statSync(path, { throwIfNoEntry: false })?.isDirectory()) ?? false,
    isSpent: () => asked > MOST_QUESTIONS,
  }
}
