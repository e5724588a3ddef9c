/** What the page's own dialog for folders and files sees of the disk. */
import { mkdirSync, readdirSync, statSync, type Dirent } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { FolderEntry, FolderList, PathKind } from '../shared/channels/desktop'
import { homeFolder, typedPath } from './folders'

/** What is in a folder; in the person's home folder when none is named. */
export const listFolder = (path: string | null): FolderList => {
  const folder = typedPath(homeFolder(), path ?? '')
  const parent = dirname(folder)
  const entries = entriesOf(folder)
    .filter(({ name }) => !name.startsWith('.'))
    .toSorted((one, other) => BY_NAME.compare(one.name, other.name))
  const all = (kind: PathKind): FolderEntry[] =>
    entries
      .filter(entry => kindOfEntry(entry, folder) === kind)
      .map(({ name }) => ({ name, path: join(folder, name) }))
  return {
    path: folder,
    parent: parent === folder ? null : parent,
    folders: all('folder'),
    files: all('file'),
  }
}

/** Where a name or a path that the person typed in a folder leads, and what is there. */
export const lookUp = (folder: string, typed: string): { readonly path: string; readonly kind: PathKind } => {
  const path = typedPath(folder, typed)
  if (kindAt(dirname(path)) !== 'folder') throw new Error(`There is no folder ${dirname(path)}.`)
  return { path, kind: kindAt(path) }
}

/** Makes a folder in another and gives its path. */
export const makeFolder = (parent: string, name: string): string => {
  const folder = join(parent, name)
  if (dirname(folder) !== resolve(parent)) throw new Error(`“${name}” can't be the name of a folder.`)
  try {
    mkdirSync(folder)
  } catch (cause) {
    throw new Error(`No folder can be made in ${parent}.`, { cause })
  }
  return folder
}

const BY_NAME = new Intl.Collator(undefined, { numeric: true })

const entriesOf = (folder: string): Dirent[] => {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (cause) {
    const there = kindAt(folder) === 'folder'
    throw new Error(there ? `${folder} can't be opened.` : `There is no folder ${folder}.`, { cause })
  }
}

const kindOfEntry = (entry: Dirent, folder: string): PathKind => {
  if (entry.isSymbolicLink()) return kindAt(join(folder, entry.name))
  return entry.isDirectory() ? 'folder' : 'file'
}

const kindAt = (path: string): PathKind => {
  try {
    return statSync(path).isDirectory() ? 'folder' : 'file'
  } catch {
    return 'none' // Also for a link that leads nowhere.
  }
}
