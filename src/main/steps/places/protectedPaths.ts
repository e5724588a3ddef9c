/** Keeps agents out of the app's own files, whatever else they may do: they can neither read nor search them. */
import { resolve } from 'node:path'
import { isText } from '../../../shared/basics/shapes'
import { isInside, LONGEST_PATH, resolvePath, withoutOption } from '../commandLine/paths'
import { foldersRead, reach } from '../commandLine/reach'
import { commandsOf, whereItRuns } from '../commandsOf'
import type { Disk } from './disk'
import { wholePath, wholePaths } from './places'
import type { ReadTarget } from './readPlaces'
import type { Ground, StepInput } from '../scene'

/** What the agent hears that tried. */
export const PROTECTED_MESSAGE =
  "That's inside the app's own files, which are protected: agents can't read or search them. For the project's board, tasks and notes, use board_list, list_tasks, notes_search and notes_read."

let protectedRoots: readonly string[] = []

/** Says which folders are the app's own. Called once, before any agent runs. */
export const setProtectedRoots = (folders: readonly string[]): void => {
  protectedRoots = folders.filter(Boolean).map(folder => resolve(folder))
}

/**
 * Whether a tool call reads or searches the app's own files, or is too much to rule that out. A working folder that
 * lies among those files stays open.
 */
export const readsProtected = (
  tool: string,
  input: StepInput,
  ground: Ground,
  roots = protectedRoots,
): boolean => {
  const { folder, places, disk, allowance } = ground
  const reads = () => {
    const written = roots.map(root => resolvePath(folder, root))
    const closed = [...new Set([...written, ...written.map(disk.followLinks)])].map(root => ({
      root,
      open: places.own.filter(own => own.length > root.length && isInside(own, [root], disk)),
    }))
    const names = written.flatMap(root => namesOf(root, ground))
    return targets(tool, input, ground, names).some(target => isProtectedPath(target, closed, ground))
  }
  return roots.length > 0 && allowance.within(reads, true)
}

/** One of the app's own folders, and the working folders in it. */
type Closed = { readonly root: string; readonly open: readonly string[] }

const isProtectedPath = (
  { path, whole = false }: ReadTarget,
  closed: readonly Closed[],
  { disk }: Ground,
) => {
  const isClosed = (place: string) =>
    closed.some(({ root, open }) => {
      const way = reach(place, root, disk)
      return way === 'inside' ? !isInside(place, open, disk) : way === 'above' && whole
    })
  const real = disk.followLinks(path)
  return isClosed(path) || (real !== path && isClosed(real))
}

/** The paths that a call may read or search. Any word of a command may be one. */
const targets = (
  tool: string,
  input: StepInput,
  ground: Ground,
  rootNames: readonly string[],
): readonly ReadTarget[] => {
  if (tool !== 'Bash')
    return toolPaths(tool, input, ground).map(path => ({
      path: wholePath(path, ground),
      whole: tool === 'Grep',
    }))
  const found: ReadTarget[] = []
  for (const command of commandsOf(input, ground)) {
    const { words, redirects, inputs = [] } = command
    const here = whereItRuns(command, ground)
    const folders = new Set(foldersRead(words))
    const named = [...words, ...redirects, ...inputs].flatMap(word => [
      withoutOption(word),
      ...mentions(word, rootNames, ground),
    ])
    for (const path of new Set([...folders, ...named])) {
      for (const whole of wholePaths(path.slice(0, LONGEST_PATH), here))
        found.push({ path: whole, whole: folders.has(path) })
    }
  }
  return found
}

/** The ways to write a folder's path. */
const namesOf = (folder: string, { home, user, disk }: Ground): readonly string[] => {
  const starts = isInside(folder, [home], disk) ? ['~', `~${user}`, '$HOME', '${HOME}'] : []
  return [folder, ...starts.map(start => start + folder.slice(home.length))].map(name => plain(name, disk))
}

/** The paths that begin with one of these names inside a longer word, such as a program's code. */
const mentions = (word: string, names: readonly string[], { disk, allowance }: Ground): readonly string[] => {
  const paths: string[] = []
  const text = plain(word, disk)
  for (const name of names) {
    for (let at = text.indexOf(name); at >= 0;) {
      const next = text.indexOf(name, at + name.length)
      allowance.spend('word')
      paths.push(word.slice(at, next < 0 ? undefined : next))
      at = next
    }
  }
  return paths
}

/** A text as it is searched for paths. A system that ignores case may also write them with backslashes. */
const plain = (text: string, { ignoresCase }: Disk) =>
  ignoresCase ? text.toLowerCase().replaceAll('\\', '/') : text

/** The path fields of the tools that read files. */
export const toolPaths = (tool: string, input: StepInput, { allowance }: Ground): readonly string[] => {
  const given = (PATH_FIELDS.get(tool) ?? []).map(field => input[field])
  for (const list of given.filter(Array.isArray)) allowance.spend('word', list.length)
  const { pattern } = input
  const isPath = tool === 'Glob' && isText(pattern) && /^(?:[\\/~]|[a-z]:)/i.test(pattern)
  return [...given.flat(), ...(isPath ? [pattern] : [])].filter(isText).filter(Boolean)
}

const PATH_FIELDS: ReadonlyMap<string, readonly string[]> = new Map([
  ['Read', ['file_path', 'notebook_path']],
  ['NotebookRead', ['file_path', 'notebook_path']],
  ['Grep', ['path']],
  ['LS', ['path']],
  ['Glob', ['path']],
  // These put files online.
  ['Artifact', ['file_path', 'file_paths']],
  ['Projects', ['local_path']],
])
