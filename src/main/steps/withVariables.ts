import type { SimpleCommand } from '../../shared/shell/shellCommands'
import { assignmentsOf, VARIABLE } from '../../shared/shell/variables'

type Variable = {
  /** More than one for the variable of a loop. */
  readonly values: readonly string[]
  /** The commands whose output was put into them where they were set. */
  readonly inserted?: readonly SimpleCommand[]
}

/** How much text the values may add up to; beyond that, variables stay as they are written. */
const MOST_TEXT = 20_000

/**
 * The commands of a line with the values of the variables that the line itself sets, so that
 * `for file in ~/Documents/*; do rm "$file"; done` names what it removes. Other variables stay as they are written.
 */
export const withVariables = (commands: readonly SimpleCommand[]): readonly SimpleCommand[] => {
  const variables = new Map<string, Variable>()
  const renewed = new Map<SimpleCommand, SimpleCommand>()
  const renewedLists = new Map<readonly SimpleCommand[], readonly SimpleCommand[]>()
  let room = MOST_TEXT

  const renew = (list: readonly SimpleCommand[]) => {
    const known = renewedLists.get(list) ?? list.map(command => renewed.get(command) ?? command)
    renewedLists.set(list, known)
    return known
  }

  const valued = (word: string): readonly string[] => {
    let texts: readonly string[] = [word]
    for (const [written, braced, name = braced] of word.matchAll(VARIABLE)) {
      const { values } = variables.get(name ?? '') ?? {}
      if (!values) continue
      room -= texts.length * values.reduce((length, value) => length + value.length + word.length, 0)
      if (room < 0) return [word]
      texts = texts.flatMap(text => values.map(value => text.replace(written, () => value)))
    }
    return texts
  }

  const fill = (command: SimpleCommand): SimpleCommand => {
    const { words, redirects, inputs, piped, inserted = [] } = command
    const used = words.flatMap(word => [...word.matchAll(VARIABLE)].map(([, braced, name = braced]) => name))
    const broughtIn = [...new Set(used)].flatMap(name => variables.get(name ?? '')?.inserted ?? [])
    return {
      ...command,
      words: words.flatMap(valued),
      redirects: redirects.flatMap(valued),
      ...(inputs && { inputs: inputs.flatMap(valued) }),
      ...(piped && { piped: renew(piped) }),
      ...((inserted.length || broughtIn.length) && { inserted: [...renew(inserted), ...broughtIn] }),
    }
  }

  return commands.map(command => {
    const { sets, unreadable } = command
    const filled = unreadable === undefined && (variables.size || renewed.size) ? fill(command) : command
    if (filled !== command) renewed.set(command, filled)
    if (sets) variables.set(sets, { values: filled.words.slice(1) })
    for (const { name, value } of assignmentsOf(filled.words)) {
      variables.set(name, { values: [value], inserted: command.inserted })
    }
    return filled
  })
}
