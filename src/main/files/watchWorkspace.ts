/** Notices when a pull, a checkout, an editor or a sync changes what the project's data folder holds. */
import { type FSWatcher, mkdirSync, watch } from 'node:fs'
import { basename, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { DELETED } from './project/deletedTexts'
import { TEXT_FOLDERS } from './project/ownTexts'
import { isInPlace } from './projectPlace'
import { fileMark, ownMark } from './replaceFile'

/** A pull changes many files in a row. */
export const QUIET_MS = 300

/** How often a project's folder is looked for while it is gone. */
const LOOK_AGAIN_MS = 1000

const FILES = ['board.json', 'sprints.json', 'settings.json', DELETED] as const
const ALL = [...FILES, ...TEXT_FOLDERS]

/** A file or folder of the data folder that is watched. */
export type Watched = (typeof ALL)[number]

export type WorkspaceWatch = {
  readonly end: () => void
  /** Somebody found the project's folder gone: it is looked for until it is back. No event tells when a network drive goes. */
  readonly awaitFolder: () => void
}

/**
 * Calls back with what changed in a project's data folder once it is left alone for a moment, whoever changed it.
 * Where the system can't watch a folder, nothing is noticed. While the project's folder is gone, or another one has its
 * name, `onLost` is called each time that this is looked at.
 */
export const watchWorkspace = (
  folder: string,
  onChange: (changed: ReadonlySet<Watched>) => void,
  onLost: () => void = () => undefined,
): WorkspaceWatch => {
  const dataFolder = join(folder, DATA_FOLDER)
  let changed = new Set<Watched>()
  let timer: NodeJS.Timeout | undefined
  let isLost = false
  const note = (...names: readonly Watched[]): void => {
    for (const name of names) changed.add(name)
    clearTimeout(timer)
    timer = setTimeout(tell, QUIET_MS)
  }
  const tell = (): void => {
    if (!isInPlace(folder)) return awaitFolder()
    isLost = false
    // A folder that came, or came back, has no watch yet; what it brought is read now.
    for (const { attach } of watches) attach()
    const all = changed
    changed = new Set()
    try {
      onChange(all)
    } catch (error) {
      // Nothing that a checkout brings may end the app. The next change is read again.
      console.error(`Couldn't take in what changed in ${dataFolder}`, error)
    }
  }
  const awaitFolder = (): void => {
    isLost = true
    onLost()
    clearTimeout(timer)
    timer = setTimeout(() => (isInPlace(folder) ? note(...ALL) : awaitFolder()), LOOK_AGAIN_MS).unref()
  }
  const watches = [
    // A folder that is itself moved or deleted tells so under its own name.
    watchFolder(folder, (name, event) => {
      if (event === 'rename' && (name === DATA_FOLDER || name === basename(folder))) note(...ALL)
    }),
    watchFolder(dataFolder, name => {
      const known = ALL.find(watched => watched === name)
      if (known && !isOwnSave(join(dataFolder, known))) note(known)
    }),
    ...TEXT_FOLDERS.map(name => watchFolder(join(dataFolder, name), () => note(name))),
  ]
  if (isInPlace(folder)) mkdirSync(dataFolder, { recursive: true })
  else awaitFolder()
  for (const { attach } of watches) attach()
  return {
    end: () => {
      clearTimeout(timer)
      for (const { end } of watches) end()
    },
    awaitFolder: () => {
      if (!isLost) awaitFolder()
    },
  }
}

/** Cards may change all the time. What others do beside that would never be followed by a quiet moment. */
const isOwnSave = (file: string): boolean => {
  const mark = /\b(?:board|sprints)\.json$/.test(file) ? fileMark(file) : undefined
  return mark !== undefined && mark === ownMark(file)
}

/**
 * A watch over what lies directly in a folder. `attach` watches whatever has the folder's name by now: a new folder
 * can't be told from the one before, whose number on the disk it often gets.
 */
const watchFolder = (path: string, onEvent: (name: string, event: string) => void) => {
  let watcher: FSWatcher | undefined
  const end = (): void => watcher?.close()
  const attach = (): void => {
    const before = watcher
    try {
      const next = watch(path, { persistent: false }, (event, name) => onEvent(name ?? '', event))
      watcher = next.on('error', () => next.close())
    } catch {
      watcher = undefined // Mostly it isn't there, and the folder above tells when it comes.
    }
    before?.close()
  }
  return { attach, end }
}
