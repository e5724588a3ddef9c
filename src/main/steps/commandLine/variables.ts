/** The variables that a shell line sets for its own later commands. */
import { commandWords } from './commandWords'

/** `$name`, `${name}`, and what is made of a value, as in `${name%.txt}`. */
export const VARIABLE = /\$(?:\{(\w+)(?:[^\w$}][^$}]*)?\}|(\w+))/g

/** What a command sets for those after it. */
export const assignmentsOf = (words: readonly string[]): readonly Assignment[] => {
  const [program, ...args] = commandWords(words)
  const sets = program === undefined ? words : DECLARES.test(program) ? args : []
  return sets.flatMap(word => {
    const [, name, value = ''] = /^(\w+)=([^]*)$/.exec(word) ?? []
    return name ? { name, value } : []
  })
}

type Assignment = { readonly name: string; readonly value: string }

/** The commands whose arguments set variables. */
export const DECLARES = /^(?:export|declare|local|readonly|typeset)$/
