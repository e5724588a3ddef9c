/**
 * What repositories hold, read from their own files: a walk looks after every step, and git would take most of its time.
 * It has git keep every object in a file of its own.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { inflateSync } from 'node:zlib'

export type Words = ReadonlySet<string>

export const NONE: Words = new Set()

/** Each edit of the walk is one, and occurs only once. */
export const wordsIn = (text: string): readonly string[] => text.match(/\bw\d+\b/g) ?? []

export const minus = (words: Iterable<string>, ...without: readonly Words[]): readonly string[] =>
  [...words].filter(word => !without.some(others => others.has(word)))

type Commit = { readonly parents: readonly string[]; readonly words: Words }

/** By their ids, which name their content in whatever repository. */
const commits = new Map<string, Commit>()
const texts = new Map<string, Words>()

export class Repository {
  readonly #folder: string

  /** `folder` is the one that has the objects. */
  constructor(folder: string) {
    this.#folder = folder
  }

  /** Where a branch stands, or any other ref by its full name. */
  at(ref: string): string | undefined {
    const file = join(this.#folder, ref)
    if (existsSync(file)) {
      const [, other] = /^ref: (.+)$/m.exec(readFileSync(file, 'utf8')) ?? []
      return other ? this.at(other) : readFileSync(file, 'utf8').trim()
    }
    const packed = join(this.#folder, 'packed-refs')
    const lines = existsSync(packed) ? readFileSync(packed, 'utf8').split('\n') : []
    return lines.find(line => line.endsWith(` ${ref}`))?.split(' ', 1)[0]
  }

  /** The words in the files of a commit. */
  wordsAt(id: string | undefined): Words {
    return id ? this.commit(id).words : NONE
  }

  commit(id: string): Commit {
    const known = commits.get(id)
    if (known) return known
    const text = this.#read(id).toString()
    const [head = ''] = text.split('\n\n', 1)
    const named = (what: string): readonly string[] =>
      Array.from(head.matchAll(new RegExp(`^${what} (\\w+)$`, 'gm')), ([, other = '']) => other)
    const commit = { parents: named('parent'), words: this.#wordsOf(named('tree')[0] ?? '') }
    commits.set(id, commit)
    return commit
  }

  /** The commits that lead to some others, with these. */
  since(tips: readonly string[], known: ReadonlySet<string> = new Set()): ReadonlySet<string> {
    const found = new Set<string>()
    const open = [...tips]
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (found.has(id) || known.has(id)) continue
      found.add(id)
      open.push(...this.commit(id).parents)
    }
    return found
  }

  /** All words that somebody can still get at: by a branch, a tag, a stash, or where a checkout stands. */
  get words(): Words {
    const heads = this.#list('worktrees').map(name => `worktrees/${name}/HEAD`)
    const places = ['HEAD', ...heads, ...this.#refs('refs')]
    const tips = places.flatMap(ref => this.at(ref) ?? [])
    return new Set([...this.since([...tips, ...this.#stashes()])].flatMap(id => [...this.commit(id).words]))
  }

  /** The folders of its further checkouts. */
  get checkouts(): readonly string[] {
    const links = this.#list('worktrees').map(name => join(this.#folder, 'worktrees', name, 'gitdir'))
    return links.filter(existsSync).map(link => dirname(readFileSync(link, 'utf8').trim()))
  }

  #stashes(): readonly string[] {
    const log = join(this.#folder, 'logs/refs/stash')
    if (!existsSync(log)) return []
    return Array.from(readFileSync(log, 'utf8').matchAll(/^\w+ (\w+)/gm), ([, id = '']) => id)
  }

  #refs(folder: string): readonly string[] {
    return readdirSync(join(this.#folder, folder), { recursive: true, withFileTypes: true }).flatMap(entry =>
      entry.isFile() ? relative(this.#folder, join(entry.parentPath, entry.name)) : [],
    )
  }

  #list(folder: string): readonly string[] {
    try {
      return readdirSync(join(this.#folder, folder))
    } catch {
      return []
    }
  }

  #wordsOf(tree: string): Words {
    const known = texts.get(tree)
    if (known) return known
    const content = this.#read(tree)
    const words = new Set<string>()
    for (let at = 0; at < content.length;) {
      const end = content.indexOf(0, at)
      const isFolder = content.toString('latin1', at, end).startsWith('40000 ')
      const id = content.toString('hex', end + 1, end + 21)
      at = end + 21
      for (const word of isFolder ? this.#wordsOf(id) : this.#wordsOfFile(id)) words.add(word)
    }
    texts.set(tree, words)
    return words
  }

  #wordsOfFile(id: string): Words {
    const words = texts.get(id) ?? new Set(wordsIn(this.#read(id).toString()))
    texts.set(id, words)
    return words
  }

  #read(id: string): Buffer {
    const object = inflateSync(readFileSync(join(this.#folder, 'objects', id.slice(0, 2), id.slice(2))))
    return object.subarray(object.indexOf(0) + 1)
  }
}
