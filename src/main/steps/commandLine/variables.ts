/** The variables that a shell line sets for its own later commands. */
import { programArguments, valuesOf } from '../programs/programArguments'
import { commandWords } from './commandWords'

/** `$name`, `${name}`, what is made of a value, as in `${name%.txt}`, and all arguments of a function. */
export const VARIABLE = /\$(?:\{(\w+|[@*])(?:[^\w$}][^$}]*)?\}|(\w+|[@*]))/g

/** What a command sets for those after it. */
export const assignmentsOf = (words: readonly string[]): readonly Assignment[] => {
  const [program, ...args] = commandWords(words)
  const sets = program === undefined ? words : DECLARES.test(program) ? args : []
  return sets.flatMap(word => {
    const [, name, adds, value = ''] = /^(\w+)(\+?)=([^]*)$/.exec(word) ?? []
    return name ? { name, value, adds: Boolean(adds) } : []
  })
}

/** The variables that a command sets to what is known only as it runs, such as what it reads from its input. */
export const namesRead = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  const [, list] = ENTRY.exec(program ?? '') ?? []
  if (list) return [list]
  if (program === 'printf' && args[0] === '-v') return args.slice(1, 2)
  if (!program || !/^(?:read|mapfile|readarray)$/.test(program)) return []
  const given = programArguments(args, program === 'read' ? 'a:d:i:n:N:p:t:u:' : 'c:C:d:n:O:s:u:')
  return [...given.plain, ...valuesOf(given, 'a')]
}

type Assignment = {
  readonly name: string
  readonly value: string
  /** The value is put behind the one before. */
  readonly adds: boolean
}

/** What sets one entry of a list, as in `names[0]=Ann`. */
export const ENTRY = /^(\w+)\[[^]*\]\+?=/

/** The commands whose arguments set variables. */
export const DECLARES = /^(?:export|declare|local|readonly|typeset)$/
