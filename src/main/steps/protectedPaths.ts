/** Keeps agents out of the app's own files, whatever else they may do: they can neither read nor search them. */
import { existsSync, realpathSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { isText } from '../../shared/shapes'
import { allCommands } from '../../shared/shell/allCommands'
import { commandText } from '../../shared/shell/commandText'
import { expandHome, resolvePath, withoutOption } from '../../shared/shell/paths'
import { foldersRead, reach } from '../../shared/shell/reach'
import type { SimpleCommand } from '../../shared/shell/shellCommands'
import { homeFolder, ignoresCase } from '../../shell/folders'
import { isWithin } from '../files/isWithin'
import { withVariables } from './withVariables'

/** What the agent hears that tried. */
export const PROTECTED_MESSAGE =
  "That's inside the app's own files, which are protected: agents can't read or search them. For the project's board, tasks and notes, use board_list, list_tasks, notes_search and notes_read."

let protectedRoots: readonly string[] = []

/** Says which folders are the app's own. Called once, before any agent runs. */
export const setProtectedRoots = (folders: readonly string[]): void => {
  protectedRoots = folders.filter(Boolean).map(folder => resolve(folder))
}

type Input = Readonly<Record<string, unknown>>

/** A path as a step names it. */
type Target = {
  readonly path: string
  /** The folder it leads from. */
  readonly folder: string
  /** All that lies below it is read too. */
  readonly whole?: boolean
}

/**
 * Whether a tool call reads or searches the app's own files. The allowed folders are the agent's: a project may lie
 * among those files.
 */
export const readsProtected = (
  tool: string,
  input: Input,
  folder: string,
  allowed: readonly string[],
  roots: readonly string[] = protectedRoots,
): boolean => {
  if (!roots.length) return false
  return targets(tool, input, folder).some(
    (target, place) =>
      isProtected(target, allowed, roots, place < MOST_LINKS_FOLLOWED) ||
      mentions(target.path, roots).some(path => isProtected({ path, folder }, allowed, roots, false)),
  )
}

/** Following links takes a look at the disk for each path. Agents name a handful. */
const MOST_LINKS_FOLLOWED = 300

/** The paths into these folders that stand inside a longer word, such as a program's code. */
const mentions = (word: string, roots: readonly string[]): readonly string[] => {
  if (!/[\\/]/.test(word)) return []
  const text = word.replaceAll(/~(?=[\\/])|\$HOME\b|\$\{HOME\}/g, () => homeFolder())
  const plain = (name: string) => (ignoresCase ? name.toLowerCase() : name)
  return roots.flatMap(root => {
    const [before = '', ...mentioned] = plain(text).split(plain(root))
    let at = before.length
    return mentioned.map(rest => {
      const path = text.slice(at, at + root.length + rest.length)
      at += path.length
      return path
    })
  })
}

/** Whether a path, as an agent wrote it, leads into the app's own files and to none of the allowed folders. */
export const isProtectedPath = (
  path: string,
  folder: string,
  allowed: readonly string[],
  roots: readonly string[] = protectedRoots,
): boolean => path !== '' && isProtected({ path, folder }, allowed, roots)

const isProtected = (
  { path, folder, whole }: Target,
  allowed: readonly string[],
  roots: readonly string[],
  followsLinks = true,
) => {
  // No system opens a longer path, so what begins like one is code.
  const written = resolvePath(folder, expandHome(path.slice(0, LONGEST_PATH), homeFolder()))
  const places = followsLinks ? [written, realPath(written)] : [written]
  return places.some(place =>
    roots.some(root => {
      const way = reach(place, root, { ignoresCase })
      if (way !== 'inside') return way === 'above' && whole === true
      return !allowed.some(own => relative(root, own) !== '' && isWithin(root, own) && isWithin(own, place))
    }),
  )
}

const LONGEST_PATH = 4096

const realPath = (path: string) => {
  try {
    // What doesn't exist can't be read. An exception for each such word would take long.
    return existsSync(path) ? realpathSync(path) : path
  } catch {
    return path
  }
}

/** The paths that a call reads or searches. */
export const targets = (tool: string, input: Input, folder: string): readonly Target[] => {
  if (tool !== 'Bash') return toolPaths(tool, input).map(path => ({ path, folder, whole: tool === 'Grep' }))
  const commands = allCommands(commandText(input.command) ?? '', { folder, home: homeFolder() })
  return withVariables(commands).flatMap(command => commandTargets(command, command.cwd ?? folder))
}

const commandTargets = (command: SimpleCommand, folder: string): readonly Target[] => {
  const { words, redirects, inputs = [] } = command
  return [
    ...foldersRead(words).map(path => ({ path, folder, whole: true })),
    ...[...words, ...redirects, ...inputs].map(word => ({ path: withoutOption(word), folder })),
  ]
}

/** The path fields of the tools that read files. */
export const toolPaths = (tool: string, input: Input): readonly string[] => {
  const fields = PATH_FIELDS.get(tool) ?? []
  const { pattern } = input
  const isPath = tool === 'Glob' && isText(pattern) && /^(?:[\\/~]|[a-z]:)/i.test(pattern)
  return [...fields.flatMap(field => input[field]), ...(isPath ? [pattern] : [])]
    .filter(isText)
    .filter(Boolean)
}

const PATH_FIELDS: ReadonlyMap<string, readonly string[]> = new Map([
  ['Read', ['file_path', 'notebook_path']],
  ['NotebookRead', ['file_path', 'notebook_path']],
  ['Grep', ['path']],
  ['LS', ['path']],
  ['Glob', ['path']],
  // Puts files online.
  ['Artifact', ['file_path', 'file_paths']],
])
