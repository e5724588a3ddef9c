import { commandWords, programName } from './commandWords'
import { isInside } from './paths'

/** How a path lies to a place: it is the place or lies in it, it is a folder above it, or neither. */
type Reach = 'inside' | 'above' | 'apart'

/**
 * How a path that a step names lies to a place on disk; both are as `resolvePath` gives them. The path may still hold
 * a pattern or a variable, which counts as whatever would lead to the place.
 */
export const reach = (path: string, place: string, { ignoresCase = false } = {}): Reach => {
  const known = knownPart(path)
  if (isInside(known, [place], { ignoresCase })) return 'inside'
  if (!isInside(place, [known], { ignoresCase })) return 'apart'
  const partsOf = (whole: string) =>
    (ignoresCase ? whole.toLowerCase() : whole).split(/[\\/]/).filter(Boolean)
  const [steps, way] = [partsOf(path), partsOf(place)]
  if (!steps.slice(0, way.length).every((step, at) => mayBe(step, way[at] ?? ''))) return 'apart'
  return steps.length < way.length ? 'above' : 'inside'
}

/** What the shell or a search replaces by names. */
const SIGNS = /[*?[{$`]/

/** A path without its pattern: the folder in which the shell looks for names. */
export const knownPart = (path: string): string => {
  const at = path.search(SIGNS)
  return at < 0 ? path : path.slice(0, path.lastIndexOf('/', at)) || '/'
}

/** Whether a part of a path, perhaps with a pattern in it, may stand for this name. */
export const mayBe = (part: string, name: string): boolean => {
  const sign = part.search(SIGNS)
  if (sign < 0) return part === name
  // A pattern doesn't find hidden files.
  if (sign === 0 && name.startsWith('.') && /[*?[]/.test(part.charAt(0))) return false
  // What follows the last "*" or "?" ends the name.
  const ending = /[[{$`]/.test(part)
    ? ''
    : part.slice(Math.max(part.lastIndexOf('*'), part.lastIndexOf('?')) + 1)
  return name.startsWith(part.slice(0, sign)) && name.endsWith(ending)
}

/** Whether it also reads what the links in these folders lead to. */
export const followsLinks = (words: readonly string[]): boolean => {
  const [program, ...args] = commandWords(words)
  const follows = READERS.find(({ names }) => names.test(programName(program)))?.follows
  return follows !== undefined && args.some(arg => follows.test(arg))
}

/** The folders of which a command reads or moves all there is, as it names them. Listing names is no reading. */
export const foldersRead = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  const name = programName(program)
  const reader = READERS.find(({ names }) => names.test(name))
  if (!reader || (reader.option && !args.some(arg => reader.option?.test(arg)))) return []
  const named = args.filter(arg => !arg.startsWith('-'))
  if (reader.kind === 'copies') return named.slice(0, -1)
  if (reader.kind === 'packs') return named
  // The first word is what it looks for.
  return named.length > 1 ? named.slice(1) : ['.']
}

/** Programs that read whole folders, some only with an option. */
const READERS: readonly {
  readonly names: RegExp
  readonly kind: 'searches' | 'copies' | 'packs'
  readonly option?: RegExp
  /** With which option they go where links lead. */
  readonly follows?: RegExp
}[] = [
  { names: /^(?:rg|ag|ack)$/, kind: 'searches', follows: /^-[a-zA-Z]*L|^--follow$/ },
  {
    names: /^[efz]?grep$/,
    kind: 'searches',
    option: /^-[a-zA-Z]*[rR]|^--(?:dereference-)?recursive$|^--directories=recurse$/,
    follows: /^-[a-zA-Z]*R|^--dereference-recursive$/,
  },
  { names: /^(?:mv|rsync|ditto)$/, kind: 'copies', follows: /^-[a-zA-Z]*L|^--copy-(?:unsafe-)?links$/ },
  {
    names: /^s?cp$/,
    kind: 'copies',
    option: /^-[a-zA-Z]*[rRa]|^--(?:recursive|archive)$/,
    follows: /^-[a-zA-Z]*L|^--dereference$/,
  },
  { names: /^(?:zip|7z)$/, kind: 'packs' },
  {
    names: /^(?:bsd|g)?tar$/,
    kind: 'packs',
    option: /^(?=.*[cru])-?[a-zA-Z]+$|^--(?:create|append|update)$/,
    follows: /^-?[cruvfzjJp]*h[cruvfzjJp]*$|^--dereference$/,
  },
  { names: /^diff$/, kind: 'packs', option: /^-[a-zA-Z]*r|^--recursive$/ },
  { names: /^find$/, kind: 'packs', option: /^-(?:exec|ok)(?:dir)?$/ },
]
