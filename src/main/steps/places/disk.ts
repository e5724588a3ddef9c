import { lstatSync, readdirSync, readlinkSync, realpathSync } from 'node:fs'
import { dirname, join, parse, sep } from 'node:path'
import { ignoresCase } from '../../../shell/folders'
import type { Allowance } from '../commandLine/allowance'
import { resolvePath } from '../commandLine/paths'

/** The little that the judgement asks of the file system, about whole paths. What can't be looked at is missing. */
export type Disk = {
  /** Whether "Notes" and "notes" are the same file. */
  readonly ignoresCase: boolean
  /** Where a path leads by the links on its way, whether or not there is a file at its end. */
  readonly followLinks: (path: string) => string
  readonly exists: (path: string) => boolean
  readonly isFolder: (path: string) => boolean
  /** The links in a folder, or also in those below it, by their ways from there. */
  readonly linksIn: (folder: string, isDeep?: boolean) => readonly string[]
}

/** Where its answers come from. Both may throw. */
export type FileSystem = {
  readonly kindOf: (path: string) => 'folder' | 'file' | 'link' | undefined
  /** For a link, where it leads, whether or not something is there. */
  readonly realPath: (path: string) => string
  readonly linksIn: (folder: string, isDeep: boolean) => readonly string[]
}

/** A file or folder where it really is, with what was looked for in it so far. */
type Entry = {
  readonly path: string
  readonly names?: Map<string, Entry | undefined>
  /** A link leads here, and nothing is here yet. What is written to the link makes it. */
  readonly isMissing?: boolean
}

/** The file system as it is while one step is judged: each name is looked up once. The next step needs a new one. */
export const diskForStep = (allowance: Allowance, files = THIS_COMPUTER): Disk => {
  const ask = <Answer>(question: (path: string) => Answer, path: string, calls = 1): Answer | undefined => {
    allowance.spend('question', calls)
    allowance.spend('pathCharacter', calls * path.length)
    try {
      return question(path)
    } catch {
      allowance.spend('question', SLOW_ANSWER)
      return undefined
    }
  }

  const look = (folder: Entry, name: string): Entry | undefined => {
    const written = below(folder, name)
    const found = ask(files.kindOf, written)
    const mayLeadOn = found === 'link' || (found && ignoresCase && OTHER_NAME.test(name))
    const path = mayLeadOn ? ask(files.realPath, written, SLOW_ANSWER) : written
    const kind = path && mayLeadOn ? ask(files.kindOf, path) : found
    if (!path || (!kind && found !== 'link')) return undefined
    return kind === 'folder' ? { path, names: new Map() } : { path, isMissing: !kind }
  }

  const links = new Map<string, readonly string[]>()
  const top: Entry = { path: '', names: new Map() }
  /** The last thing on a path that is there, and what is left of the path. */
  const walk = (path: string) => {
    let [entry, at] = [top, 0]
    while (entry.names && at < path.length) {
      allowance.spend('glance')
      const end = path.indexOf('/', at + 1)
      const name = path.slice(at, end < 0 ? undefined : end)
      let next = entry.names.get(name)
      if (!next && !entry.names.has(name)) entry.names.set(name, (next = look(entry, name)))
      if (!next) break
      entry = next
      at += name.length
    }
    return { entry, rest: path.slice(at) }
  }

  return {
    ignoresCase,
    followLinks: path => {
      const { entry, rest } = walk(path)
      return below(entry, rest)
    },
    exists: path => {
      const { entry, rest } = walk(path)
      return !rest && !entry.isMissing
    },
    isFolder: path => {
      const { entry, rest } = walk(path)
      return !rest && !!entry.names
    },
    linksIn: (folder, isDeep = false) => {
      const { entry, rest } = walk(folder)
      if (rest || !entry.names) return []
      const key = `${isDeep} ${entry.path}`
      const found = links.get(key) ?? ask(path => files.linksIn(path || '/', isDeep), entry.path, SLOW_ANSWER)
      links.set(key, found ?? [])
      return found ?? []
    },
  }
}

const below = ({ path }: Entry, rest: string) =>
  rest && path.endsWith('/') ? path + rest.slice(1) : path + rest

/** As how many calls it counts to follow a link, or to fail. */
const SLOW_ANSWER = 5

const THIS_COMPUTER: FileSystem = {
  kindOf: path => {
    const found = lstatSync(path, { throwIfNoEntry: false })
    if (!found) return undefined
    if (found.isSymbolicLink()) return 'link'
    return found.isDirectory() ? 'folder' : 'file'
  },
  realPath: path => {
    try {
      return resolvePath(realpathSync.native(path), '.')
    } catch {
      return resolvePath(endOfLink(path), '.')
    }
  },
  linksIn: (folder, isDeep) => {
    const links: string[] = []
    const ways = ['']
    let read = 0
    // Those that are found on the way come after the others.
    for (const way of ways) {
      for (const entry of readdirSync(join(folder, way), { withFileTypes: true })) {
        if (entry.isSymbolicLink()) links.push(way + entry.name)
        else if (isDeep && entry.isDirectory() && !NOT_WRITTEN.test(entry.name))
          ways.push(`${way}${entry.name}/`)
        read++
      }
      if (read > MOST_NAMES) break
    }
    return links
  },
}

/** The engine would wait too long for more. */
const MOST_NAMES = 20_000
/** Folders that git and package managers fill. */
const NOT_WRITTEN = /^(?:\.git|node_modules|\.?venv)$/

/** Where a link leads at whose end nothing is, step by step, as the system goes when it makes a file there. */
const endOfLink = (link: string): string => {
  let links = 0
  const go = (from: string, way: string): string => {
    const { root } = parse(way)
    return way
      .slice(root.length)
      .split(sep === '/' ? sep : /[\\/]/)
      .reduce((at, name) => {
        if (name === '..') return dirname(at)
        const path = join(at, name)
        if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return path
        if (++links > MOST_LINKS) throw new Error(`Too many links: ${link}`)
        return go(at, readlinkSync(path))
      }, root || from)
  }
  return go('', link)
}

/** As many as the system follows for one path. */
const MOST_LINKS = 40

/** Where case is ignored, a short name such as "SSH~1", or one with other letters, may stand for another name too. */
const OTHER_NAME = /[^ -}]/
