import type { Allowance } from './commandLine/allowance'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf, VARIABLE } from './commandLine/variables'
import { isNewFolder } from './places/newFolder'

type Variable = {
  /** More than one for the variable of a loop, and for a list. */
  readonly values: readonly string[]
  /** The commands whose output was put into them where they were set. */
  readonly inserted: readonly SimpleCommand[]
}

type Variables = ReadonlyMap<string, Variable>

/** How many turns of a loop are judged one by one. */
const MOST_TURNS = 20

/**
 * The commands of a line with the values that the line itself gives to variables, so that
 * `for file in ~/Documents/*; do rm "$file"; done` names what it removes. The last value that was set counts, and
 * other variables stay as they are written.
 *
 * A command in a loop has all values in a row. For each of the first turns it comes once more with the values of that
 * turn alone, since `for action in log push; do git $action; done` does something else in each.
 */
export const withVariables = (
  commands: readonly SimpleCommand[],
  allowance: Allowance,
): readonly SimpleCommand[] => {
  const variables = new Map<string, Variable>()
  const renewed = new Map<SimpleCommand, readonly SimpleCommand[]>()
  const renewedLists = new Map<readonly SimpleCommand[], readonly SimpleCommand[]>()

  const renew = (list: readonly SimpleCommand[]) => {
    const known = renewedLists.get(list) ?? list.flatMap(command => renewed.get(command) ?? command)
    renewedLists.set(list, known)
    return known
  }

  /** The variables of the line that words use, by their names. */
  const usedIn = (words: readonly string[]): Variables => {
    const used = new Map<string, Variable>()
    for (const word of words)
      for (const [, braced, name = braced ?? ''] of word.includes('$') ? word.matchAll(VARIABLE) : []) {
        allowance.spend('word')
        const variable = variables.get(name)
        if (variable) used.set(name, variable)
      }
    return used
  }

  /** A word once for each choice among the values of its variables. */
  const valued = (word: string, known: Variables): readonly string[] => {
    const used = usedIn([word])
    if (!used.size) return [word]
    let choices: readonly ReadonlyMap<string, string>[] = [new Map()]
    for (const name of used.keys()) {
      const values = known.get(name)?.values ?? []
      allowance.spend('word', choices.length * values.length * (used.size + 2))
      choices = choices.flatMap(choice => values.map(value => new Map(choice).set(name, value)))
    }
    return choices.map(choice => {
      allowance.spend('character', word.length)
      return word.replaceAll(VARIABLE, (written, braced?: string, name = braced ?? '') => {
        const value = choice.get(name) ?? written
        allowance.spend('word')
        allowance.spend('character', value.length)
        // What is cut from the path of a new folder may be the one around it.
        return isNewFolder(value) && !/^\$(?:\w+|\{\w+\})$/.test(written) ? written : value
      })
    })
  }

  const fill = (command: SimpleCommand, used: Variables): SimpleCommand => {
    const { words, redirects, inputs, piped, inserted = [], split } = command
    const allValued = (list: readonly string[]) =>
      list.flatMap(word => {
        const values = valued(word, used)
        return split?.has(word) && !values.includes(word)
          ? values.flatMap(value => (isNewFolder(value) ? value : wordsIn(value, allowance))).filter(Boolean)
          : values
      })
    const filled = allValued(words)
    const broughtIn = new Set(Array.from(used.values()).flatMap(variable => variable.inserted))
    allowance.spend('word', broughtIn.size)
    return {
      ...command,
      words: filled.length ? filled : [''],
      // A value may bring in the same text with another meaning.
      ...(used.size && { written: words, literal: new Set<string>() }),
      redirects: allValued(redirects),
      ...(inputs && { inputs: allValued(inputs) }),
      ...(piped && { piped: renew(piped) }),
      ...((inserted.length || broughtIn.size) && { inserted: [...renew(inserted), ...broughtIn] }),
    }
  }

  /** The command with all values in a row, and then once for each turn. */
  const turnsOf = (command: SimpleCommand): readonly [SimpleCommand, ...SimpleCommand[]] => {
    const { words, redirects, inputs = [], unreadable } = command
    if (unreadable !== undefined || !(variables.size || renewed.size)) return [command]
    const used = usedIn([...words, ...redirects, ...inputs])
    const turns = Math.max(0, ...Array.from(used.values(), ({ values }) => values.length))
    return [
      fill(command, used),
      ...Array.from({ length: turns > 1 ? Math.min(turns, MOST_TURNS) : 0 }, (_, turn) => {
        allowance.spend('command')
        const inTurn = ([name, { values, inserted }]: readonly [string, Variable]) =>
          [name, { values: values.slice(turn % values.length).slice(0, 1), inserted }] as const
        return fill(command, new Map(Array.from(used, inTurn)))
      }),
    ]
  }

  return commands.flatMap(command => {
    const all = turnsOf(command)
    for (const { words, redirects, inputs = [] } of all)
      for (const word of [...words, ...redirects, ...inputs]) allowance.spend('wordCharacter', word.length)
    const [{ words, inserted = [] }] = all
    if (all[0] !== command) renewed.set(command, all)
    // A loop over nothing leaves its variable as it was.
    if (command.sets && words.length > 1) variables.set(command.sets, { values: words.slice(1), inserted })
    for (const { name, value } of assignmentsOf(words)) {
      const list = /^\(([^]*)\)$/.exec(value)?.[1]
      // Only a variable that is never anything else is sure to name a new folder.
      const isUnsure = variables.has(name) && isNewFolder(value)
      const values =
        list === undefined
          ? [isUnsure ? `$${name}` : value]
          : wordsIn(list.replaceAll(/["']/g, ''), allowance)
      variables.set(name, { values, inserted })
    }
    return all
  })
}

/** The words of a value that isn't in quotes. */
const wordsIn = (value: string, allowance: Allowance): readonly string[] => {
  const words = value.split(/\s+/).filter(Boolean)
  allowance.spend('word', words.length)
  return words.length ? words : [value]
}
