/** Notices when a pull, a checkout, an editor or a sync changes the project's board, sprints, notes, handoffs or agents. */
import { existsSync, type FSWatcher, mkdirSync, statSync, watch } from 'node:fs'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'

/** A pull changes many files in a row. */
export const QUIET_MS = 300

const FILES = ['board.json', 'sprints.json'] as const
const FOLDERS = ['notes', 'handoffs', 'agents'] as const

/** A file or folder of the data folder that is watched. */
export type Watched = (typeof FILES | typeof FOLDERS)[number]

/**
 * Calls back with what changed in a project's data folder once it is left alone for a moment, whoever changed it.
 * Gives the function that ends it. Where the system can't watch a folder, nothing is noticed.
 */
export const watchWorkspace = (
  folder: string,
  onChange: (changed: ReadonlySet<Watched>) => void,
): (() => void) => {
  const dataFolder = join(folder, DATA_FOLDER)
  let changed = new Set<Watched>()
  let timer: NodeJS.Timeout | undefined
  const note = (name: Watched): void => {
    changed.add(name)
    clearTimeout(timer)
    timer = setTimeout(() => {
      // A folder that came, or came back, has no watch yet; what it brought is read now.
      for (const { attach } of watches) attach()
      const all = changed
      changed = new Set()
      onChange(all)
    }, QUIET_MS)
  }
  const watches = [
    watchFolder(dataFolder, name => {
      const known = [...FILES, ...FOLDERS].find(watched => watched === name)
      if (known) note(known)
    }),
    ...FOLDERS.map(name => watchFolder(join(dataFolder, name), () => note(name))),
  ]
  if (existsSync(folder)) mkdirSync(dataFolder, { recursive: true })
  for (const { attach } of watches) attach()
  return () => {
    clearTimeout(timer)
    for (const { end } of watches) end()
  }
}

/** A watch over what lies directly in a folder; `attach` finds the folder again after it was replaced. */
const watchFolder = (path: string, onEvent: (name: string) => void) => {
  let watcher: FSWatcher | undefined
  let watched: number | undefined
  const end = () => {
    watcher?.close()
    watcher = undefined
    watched = undefined
  }
  const attach = () => {
    const there = statSync(path, { throwIfNoEntry: false })?.ino
    if (there === watched) return
    end()
    if (there === undefined) return
    try {
      watcher = watch(path, { persistent: false }, (_event, name) => onEvent(name ?? ''))
      watcher.on('error', end)
      watched = there
    } catch {
      // Without a watch, outside changes are seen when the project opens again.
    }
  }
  return { attach, end }
}
