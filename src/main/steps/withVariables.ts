import type { Allowance } from './commandLine/allowance'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf, VARIABLE } from './commandLine/variables'

type Variable = {
  /** More than one for the variable of a loop, and for a list. */
  readonly values: readonly string[]
  /** The commands whose output was put into them where they were set. */
  readonly inserted?: readonly SimpleCommand[]
}

/**
 * The commands of a line with the values of the variables that the line itself sets, so that
 * `for file in ~/Documents/*; do rm "$file"; done` names what it removes. Other variables stay as they are written.
 */
export const withVariables = (
  commands: readonly SimpleCommand[],
  allowance: Allowance,
): readonly SimpleCommand[] => {
  const variables = new Map<string, Variable>()
  const renewed = new Map<SimpleCommand, SimpleCommand>()
  const renewedLists = new Map<readonly SimpleCommand[], readonly SimpleCommand[]>()

  const renew = (list: readonly SimpleCommand[]) => {
    const known = renewedLists.get(list) ?? list.map(command => renewed.get(command) ?? command)
    renewedLists.set(list, known)
    return known
  }

  /** The variables of the line that a word uses, by their names. */
  const usedIn = (word: string) => {
    const used = new Map<string, Variable>()
    for (const [, braced, name = braced ?? ''] of word.includes('$') ? word.matchAll(VARIABLE) : []) {
      allowance.spend('word')
      const variable = variables.get(name)
      if (variable) used.set(name, variable)
    }
    return used
  }

  /** A word once for each choice among the values of its variables. What their values came from joins `sources`. */
  const valued = (word: string, sources: Set<SimpleCommand>): readonly string[] => {
    const used = usedIn(word)
    if (!used.size) return [word]
    let choices: readonly ReadonlyMap<string, string>[] = [new Map()]
    for (const [name, { values, inserted = [] }] of used) {
      allowance.spend('word', choices.length * values.length * (used.size + 2) + inserted.length)
      choices = choices.flatMap(choice => values.map(value => new Map(choice).set(name, value)))
      for (const source of inserted) sources.add(source)
    }
    return choices.map(choice => {
      allowance.spend('character', word.length)
      return word.replaceAll(VARIABLE, (written, braced?: string, name = braced ?? '') => {
        const value = choice.get(name) ?? written
        allowance.spend('word')
        allowance.spend('character', value.length)
        return value
      })
    })
  }

  const fill = (command: SimpleCommand): SimpleCommand => {
    const { words, redirects, inputs, piped, inserted = [], split } = command
    const broughtIn = new Set<SimpleCommand>()
    const allValued = (list: readonly string[]) =>
      list.flatMap(word => {
        const values = valued(word, broughtIn)
        return split?.has(word) && !values.includes(word)
          ? values.flatMap(value => wordsIn(value, allowance))
          : values
      })
    const filled = allValued(words)
    // A value may bring in the same text with another meaning.
    const differsAt = filled.findIndex((word, at) => word !== words[at])
    return {
      ...command,
      words: filled,
      ...(differsAt >= 0 && { filledFrom: differsAt }),
      ...(differsAt >= 0 && command.literal && { literal: new Set<string>() }),
      redirects: allValued(redirects),
      ...(inputs && { inputs: allValued(inputs) }),
      ...(piped && { piped: renew(piped) }),
      ...((inserted.length || broughtIn.size) && { inserted: [...renew(inserted), ...broughtIn] }),
    }
  }

  return commands.map(command => {
    const { sets, unreadable } = command
    const filled = unreadable === undefined && (variables.size || renewed.size) ? fill(command) : command
    for (const word of [...filled.words, ...filled.redirects, ...(filled.inputs ?? [])])
      allowance.spend('wordCharacter', word.length)
    if (filled !== command) renewed.set(command, filled)
    if (sets) variables.set(sets, { values: filled.words.slice(1), inserted: command.inserted })
    for (const { name, value } of assignmentsOf(filled.words)) {
      const list = /^\(([^]*)\)$/.exec(value)?.[1]
      const values = list === undefined ? [value] : wordsIn(list.replaceAll(/["']/g, ''), allowance)
      variables.set(name, { values, inserted: command.inserted })
    }
    return filled
  })
}

/** The words of a value that isn't in quotes. */
const wordsIn = (value: string, allowance: Allowance): readonly string[] => {
  const words = value.split(/\s+/).filter(Boolean)
  allowance.spend('word', words.length)
  return words.length ? words : [value]
}
