/** The map of a project's code that every agent is given: each source file with its purpose and its exports. */
import { MAP_FILE, readMapFile } from './mapFiles'
import type { MapSummary } from './updateCodemap'

/** The map as it was last written; a blank one is none. */
export const readCodemap = (dataDir: string): string | undefined => {
  const text = readMapFile(dataDir, MAP_FILE)
  return text?.trim() ? text : undefined
}

type Refresh = { readonly asked: { again: boolean }; readonly done: Promise<MapSummary | undefined> }

const underWay = new Map<string, Refresh>()

/** Brings a project's map up to date. However often it is asked meanwhile, that costs one more pass. */
export const refreshCodemap = (root: string, dataDir: string): Promise<MapSummary | undefined> => {
  const running = underWay.get(root)
  if (running) {
    running.asked.again = true
    return running.done
  }
  const asked = { again: false }
  const done = passes(root, dataDir, asked)
  underWay.set(root, { asked, done })
  return done
}

const passes = async (root: string, dataDir: string, asked: Refresh['asked']): Refresh['done'] => {
  try {
    const { updateCodemap } = await import('./updateCodemap')
    let summary: MapSummary
    do {
      asked.again = false
      summary = await updateCodemap(root, dataDir)
    } while (asked.again)
    return summary
  } catch (error) {
    console.error("Couldn't write the codebase map", error)
    return undefined
  } finally {
    underWay.delete(root)
  }
}
