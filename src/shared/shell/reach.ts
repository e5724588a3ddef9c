import { commandWords, programName } from './commandWords'

/** How a path lies to a place: it is the place or lies in it, it is a folder above it, or neither. */
export type Reach = 'inside' | 'above' | 'apart'

/**
 * How a path that a step names lies to a place on disk; both are absolute. The path may still hold a pattern or a
 * variable, which counts as whatever would lead to the place.
 */
export const reach = (path: string, place: string, { ignoresCase = false } = {}): Reach => {
  const partsOf = (whole: string) =>
    (ignoresCase ? whole.toLowerCase() : whole).split(/[\\/]/).filter(Boolean)
  const [steps, way] = [partsOf(path), partsOf(place)]
  if (!steps.slice(0, way.length).every((step, at) => mayBe(step, way[at] ?? ''))) return 'apart'
  return steps.length < way.length ? 'above' : 'inside'
}

/** Whether a part of a path, perhaps with a pattern in it, may stand for this name. */
const mayBe = (part: string, name: string) => {
  const sign = part.search(/[*?[{$`]/)
  if (sign < 0) return part === name
  // A pattern doesn't find hidden files.
  if (sign === 0 && name.startsWith('.') && /[*?[]/.test(part.charAt(0))) return false
  // What follows the last "*" or "?" ends the name.
  const ending = /[[{$`]/.test(part)
    ? ''
    : part.slice(Math.max(part.lastIndexOf('*'), part.lastIndexOf('?')) + 1)
  return name.startsWith(part.slice(0, sign)) && name.endsWith(ending)
}

/** The folders of which a command reads or moves all there is, as it names them. Listing names is no reading. */
export const foldersRead = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  const reader = READERS.find(({ names }) => names.test(programName(program)))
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
}[] = [
  { names: /^(?:rg|ag|ack)$/, kind: 'searches' },
  {
    names: /^[efz]?grep$/,
    kind: 'searches',
    option: /^-[a-zA-Z]*[rR]|^--(?:dereference-)?recursive$|^--directories=recurse$/,
  },
  { names: /^(?:mv|rsync|ditto)$/, kind: 'copies' },
  { names: /^s?cp$/, kind: 'copies', option: /^-[a-zA-Z]*[rRa]|^--(?:recursive|archive)$/ },
  { names: /^(?:zip|7z)$/, kind: 'packs' },
  {
    names: /^(?:bsd|g)?tar$/,
    kind: 'packs',
    option: /^-?[a-zA-Z]*[cru][a-zA-Z]*$|^--(?:create|append|update)$/,
  },
  { names: /^diff$/, kind: 'packs', option: /^-[a-zA-Z]*r|^--recursive$/ },
  { names: /^find$/, kind: 'packs', option: /^-(?:exec|ok)(?:dir)?$/ },
]
