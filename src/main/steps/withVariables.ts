import type { Allowance } from './commandLine/allowance'
import { withStarted } from './commandLine/allCommands'
import { type Branch, isWithin, repeatsAround } from './commandLine/branches'
import { commandWords, isAssignment, programName } from './commandLine/commandWords'
import type { ShellPlace } from './commandLine/paths'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf, ENTRY, namesRead, VARIABLE } from './commandLine/variables'
import { settingPlaces } from './settingPlaces'
import { isNewFolder } from './places/newFolder'
import {
  decidingWords,
  type FilledWord,
  INSERTED,
  isPickedLate,
  namesVariable,
  PICKED_LATE,
} from './programs/decidingWords'
import { printsCode } from './programs/printers'
import { usesUsualTool, usualTool, WITH_USUAL_TOOL } from './usualTools'

type Variable = {
  /** More than one for the variable of a loop, for a list, and for what is set in several branches. */
  readonly values: readonly string[]
  /** All values are there at once, in one list. */
  readonly isList?: boolean
  /** The commands whose output was put into them where they were set. */
  readonly inserted?: readonly SimpleCommand[]
  /** It may be something else by the time it is used. */
  readonly isLate?: boolean
}

type Used = ReadonlyMap<string, Variable>

type Setting = Variable & { readonly branch: Branch | undefined }

/** How a line calls one of its functions. */
type Called = {
  /** The arguments of each call, by their text. */
  readonly lists: Map<string, readonly string[]>
  /** Whether they decide what the function does. */
  decide: boolean
}

type Calls = ReadonlyMap<string, Called>

/**
 * The commands of a line with the values of the variables that the line itself sets, so that
 * `for file in ~/Documents/*; do rm "$file"; done` names what it removes. Other variables stay as they are written.
 *
 * All values of a variable stand in a row where they are only what a command works on. Where they decide what it does, as
 * in `for action in log push; do git $action; done`, there is a command for each.
 */
export const withVariables = (
  commands: readonly SimpleCommand[],
  place: ShellPlace,
  allowance: Allowance,
  { isFilledIn = false }: { readonly isFilledIn?: boolean | undefined } = {},
): readonly SimpleCommand[] => {
  let calls: Calls = new Map()
  const fillWith = () => fillAll(commands, calls, { place, allowance, isFilledIn })
  let filled = fillWith()
  // A function may hand its arguments on to another one.
  for (let times = 0; times < MOST_CALLS && !sameCalls(calls, filled.calls); times += 1) {
    calls = filled.calls
    filled = fillWith()
  }
  allowance.spend('command', Math.max(filled.commands.length - commands.length, 0))
  for (const { words, redirects, inputs = [] } of filled.commands)
    for (const word of [...words, ...redirects, ...inputs]) allowance.spend('wordCharacter', word.length)
  return filled.commands
}

type Surroundings = {
  readonly place: ShellPlace
  readonly allowance: Allowance
  /** What is left of variables isn't the shell's. */
  readonly isFilledIn: boolean
}

const MOST_CALLS = 3
const MOST_STARTED = 3

const sameCalls = (one: Calls, other: Calls) =>
  Array.from(other).every(([name, { lists, decide }]) => {
    const before = one.get(name)
    return before?.decide === decide && Array.from(lists.keys()).every(key => before.lists.has(key))
  })

const fillAll = (
  commands: readonly SimpleCommand[],
  calls: Calls,
  { place, allowance, isFilledIn }: Surroundings,
): { readonly commands: readonly SimpleCommand[]; readonly calls: Calls } => {
  const settings = new Map<string, readonly Setting[]>()
  const renewed = new Map<SimpleCommand, readonly SimpleCommand[]>()
  const renewedLists = new Map<readonly SimpleCommand[], readonly SimpleCommand[]>()
  const functions = new Set(commands.flatMap(({ branch }) => branch?.of ?? []))
  const { places, moved } = settingPlaces(commands)
  /** Where on the list the command at hand stands. */
  let here = 0
  /** The words of filled commands whose variables may be something else by then. */
  const unsure = new WeakMap<SimpleCommand, ReadonlySet<string>>()
  const called = new Map<string, Called>()
  /** How many commands deep values have been found to start others. */
  let depth = 0
  /** How many arguments each function has put aside so far, and where it did. */
  const shifted = new Map<string, number>()
  const shifts = new Map<string, readonly (Branch | undefined)[]>()

  const renew = (list: readonly SimpleCommand[]) => {
    const known = renewedLists.get(list) ?? list.flatMap(command => renewed.get(command) ?? command)
    renewedLists.set(list, known)
    return known
  }

  const set = (name: string, setting: Setting) => {
    const before = settings.get(name) ?? []
    allowance.spend('glance', before.length)
    settings.set(name, [...before.filter(({ branch }) => !isWithin(branch, setting.branch)), setting])
  }

  /** What a variable may be where a command of this branch uses it. */
  const variableIn = (name: string, branch: Branch | undefined): Variable | undefined => {
    const all = settings.get(name)
    if (!all) {
      const tool = usualTool(name)
      return tool === undefined ? undefined : { values: [tool] }
    }
    allowance.spend('glance', all.length)
    const last = all.findLastIndex(setting => isWithin(branch, setting.branch))
    const own = all.slice(Math.max(last, 0))
    const changes = isSetAgain(name, branch, all[last])
    const [only] = own
    if (only && own.length === 1) return changes ? { ...only, isLate: true } : only
    return {
      values: Array.from(new Set(own.flatMap(({ values }) => values))),
      inserted: own.flatMap(({ inserted = [] }) => inserted),
      isLate: changes || own.some(({ isLate }) => isLate),
    }
  }

  /** Whether a loop or a function may come back to a command after what stands behind it has set a variable anew. */
  const isSetAgain = (name: string, branch: Branch | undefined, last: Setting | undefined) => {
    const all = branch ? (places.get(name) ?? []) : []
    if ((all.at(-1)?.at ?? 0) <= here) return false
    return repeatsAround(branch).some(repeat => {
      allowance.spend('glance', all.length)
      return (
        !(last && isWithin(last.branch, repeat)) &&
        all.some(({ at, branch: other }) => at > here && (!repeat.isLoop || isWithin(other, repeat)))
      )
    })
  }

  /** Whether the arguments of a function may be others than those of its calls. */
  const hasMoved = (branch: Branch | undefined) =>
    branch?.of !== undefined &&
    (moved.has(branch.of) || (shifts.get(branch.of) ?? []).some(shift => !isWithin(branch, shift)))

  /** What the calls of a function give it, without the arguments that it has put aside. */
  const callsOf = (of = ''): readonly (readonly string[])[] => {
    const given = Array.from(calls.get(of)?.lists.values() ?? [])
    allowance.spend('glance', given.length)
    return given.map(args => args.slice(shifted.get(of) ?? 0))
  }

  /** The first argument of its function that a word uses, with what all calls give for it. */
  const argumentIn = (word: string, of: string | undefined): Used => {
    const [, name] = (of !== undefined && calls.has(of) && /\$\{?([1-9@*])/.exec(word)) || []
    const values = name === undefined ? [] : callsOf(of).flatMap(args => argumentOf(name, args))
    allowance.spend('glance', values.length)
    return new Map(name !== undefined && values.length ? [[name, { values }]] : [])
  }

  /** The variables of the line that a word uses, by their names. */
  const usedIn = (word: string, branch: Branch | undefined, chosen: Used): Used => {
    const used = new Map<string, Variable>()
    for (const [, braced, name = braced ?? ''] of word.includes('$') ? word.matchAll(VARIABLE) : []) {
      allowance.spend('word')
      const variable = chosen.get(name) ?? variableIn(name, branch)
      if (variable) used.set(name, variable)
    }
    return used
  }

  /** A word once for each choice among the values of its variables. */
  const valued = (word: string, used: Used): readonly string[] => {
    if (!used.size) return [word]
    let choices: readonly ReadonlyMap<string, string>[] = [new Map()]
    for (const [name, { values, inserted = [] }] of used) {
      allowance.spend('word', choices.length * values.length * (used.size + 2) + inserted.length)
      choices = choices.flatMap(choice => values.map(value => new Map(choice).set(name, value)))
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

  /** Each value of a variable. The arguments of a function are chosen together, by its calls. */
  const choicesOf = (name: string, variable: Variable, branch: Branch | undefined): readonly Used[] =>
    ARGUMENT.test(name)
      ? callsOf(branch?.of).map(args => new Map(ARGUMENTS.map(each => [each, argumentsAsOne(each, args)])))
      : variable.values.map(value => new Map([[name, { ...variable, values: [value] }]]))

  const callOf = (name: string): Called => {
    const known = called.get(name) ?? { lists: new Map<string, readonly string[]>(), decide: false }
    called.set(name, known)
    return known
  }

  /** Whether a command calls a function that does something else for other arguments, as far as is known by now. */
  const callsFunction = (words: readonly string[]) => calls.get(commandWords(words)[0] ?? '')?.decide === true

  /** The command once for each way in which its variables have it do something else. */
  const fill = (command: SimpleCommand, chosen: Used): readonly SimpleCommand[] => {
    const { words, redirects, inputs, piped, inserted = [], split, literal, branch } = command
    const broughtIn = new Set<SimpleCommand>()
    const several: (FilledWord & { readonly used: Used })[] = []
    const filled: string[] = []
    const changing = new Set<string>()
    /** The shell takes no value apart that it gives to a variable. */
    const isSplit = (word: string) => split?.has(word) && !(isAssignment(word) && filled.every(isAssignment))
    const valuesOf = (word: string) => {
      const used: Used = literal?.has(word) ? new Map() : usedIn(word, branch, chosen)
      for (const { inserted: sources = [] } of used.values())
        for (const source of sources) broughtIn.add(source)
      const whole = valued(word, used)
      const isNew = whole.some(isNewFolder)
      const values =
        isSplit(word) && !whole.includes(word)
          ? whole.flatMap(value => (isNewFolder(value) ? value : wordsIn(value, allowance))).filter(Boolean)
          : whole
      const isUnsure =
        Array.from(used.values()).some(({ isLate }) => isLate) ||
        (used.size > 0 && MAKES_OTHER.test(word.replaceAll(WITH_USUAL_TOOL, ''))) ||
        (ARGUMENT_IN.test(word) && hasMoved(branch))
      // Nobody may take another folder for one that the line has made.
      if (
        isNew &&
        used.size &&
        (isUnsure || Array.from(used.keys()).some(name => places.get(name)?.length !== 1))
      )
        return { used, values: [word] }
      if (isUnsure) for (const value of values) changing.add(value)
      return { used, values }
    }
    for (const word of words) {
      // Where the arguments of a function decide nothing, they stay as they are written.
      const argument: Used = chosen.has('@') || literal?.has(word) ? new Map() : argumentIn(word, branch?.of)
      for (const { values } of argument.values())
        several.push({ written: word, values, at: filled.length, used: argument })
      const { used, values } = valuesOf(word)
      if (values.length > 1) several.push({ written: word, values, at: filled.length, used })
      for (const value of values) filled.push(value)
    }
    const decides = !several.length || callsFunction(filled) ? () => true : decidingWords(filled)
    for (const word of several) {
      const choice = Array.from(word.used).find(each => hasChoice(word.written, ...each))
      if (!choice || !decides(word)) continue
      if (branch?.of !== undefined && ARGUMENT.test(choice[0])) callOf(branch.of).decide = true
      return choicesOf(...choice, branch).flatMap(each => {
        allowance.spend('word', words.length)
        return fill(command, new Map([...chosen, ...each]))
      })
    }
    const differs = filled.some((word, at) => word !== words[at])
    const done: SimpleCommand = {
      ...command,
      words: filled.length ? filled : [''],
      // A value may bring in the same text with another meaning.
      ...(differs && literal && { literal: new Set<string>() }),
      redirects: redirects.flatMap(word => valuesOf(word).values),
      ...(inputs && { inputs: inputs.flatMap(word => valuesOf(word).values) }),
      ...(piped && { piped: renew(piped) }),
      ...((inserted.length || broughtIn.size) && { inserted: [...renew(inserted), ...broughtIn] }),
    }
    if (changing.size) unsure.set(done, changing)
    return [done]
  }

  /** What a command starts only with the values of its variables, as in `$SHELL -c "…"`. */
  const startedLate = (command: SimpleCommand, filled: SimpleCommand): readonly SimpleCommand[] => {
    if (filled.words.every((word, at) => word === command.words[at])) return []
    const [, ...started] = withStarted([filled], place, allowance)
    if (!started.length || withStarted([command], place, allowance).length > 1) return []
    if (depth === MOST_STARTED) allowance.giveUp()
    depth += 1
    const all = started.flatMap(run)
    depth -= 1
    return all
  }

  const isLate = (command: SimpleCommand, written: SimpleCommand) => {
    const { words, branch, literal, inserted } = command
    // A function that the line never calls runs nothing.
    if (branch?.of !== undefined && !calls.has(branch.of)) return false
    const by = placeholderOf(words)
    const [first = ''] = commandWords(words)
    if (ENTRY.test(first)) return false
    // What is printed is only the program's name when its arguments follow, as in `$(echo git) push`.
    const printsName = INSERTED.test(first) && inserted && commandWords(written.words).length > 1
    if (printsName && words.find(word => !isAssignment(word)) === first && printsCode(inserted)) return true
    const changing = unsure.get(command)
    return isPickedLate(
      by === undefined ? [...words, '{}'] : words,
      word =>
        word.includes(by ?? '{}') ||
        changing?.has(word) === true ||
        (!isFilledIn &&
          !literal?.has(word) &&
          (namesVariable(word) || (word !== first && INSERTED.test(word)))),
    )
  }

  /** The values of a variable that a function sets to one of its arguments. */
  const valuesFrom = (value: string, branch: Branch | undefined): readonly string[] => {
    const [, name] = /^\$\{?([1-9@*])\}?$/.exec(value) ?? []
    const given = name !== undefined && branch?.of !== undefined ? callsOf(branch.of) : []
    if (name === undefined || branch?.of === undefined || !given.length) return [value]
    callOf(branch.of).decide = true
    return Array.from(new Set(given.map(args => argumentOf(name, args).join(' '))))
  }

  const joined = (starts: readonly string[], ends: readonly string[]) =>
    starts.flatMap(start =>
      ends.map(end => {
        allowance.spend('word')
        allowance.spend('character', start.length + end.length)
        return start + end
      }),
    )

  const note = (command: SimpleCommand) => {
    const { sets, words, branch, inserted } = command
    if (sets) set(sets, { values: words.slice(1), inserted, branch })
    const own = new Set<string>()
    for (const { name, value, adds } of assignmentsOf(words)) {
      const list = /^\(([^]*)\)$/.exec(value)?.[1]
      const given = list === undefined ? valuesFrom(value, branch) : listedIn(list, allowance)
      const before = adds ? variableIn(name, branch) : undefined
      const values = before && list === undefined ? joined(before.values, given) : given
      // The variable of a loop gives another one several values, in a row.
      const others = own.has(name)
        ? (settings.get(name)?.at(-1)?.values ?? [])
        : before && list !== undefined
          ? before.values
          : []
      allowance.spend('word', others.length)
      const isLate =
        (adds && (!before || before.isLate || repeatsAround(branch).length > 0)) ||
        unsure.get(command)?.has(`${name}${adds ? '+' : ''}=${value}`)
      set(name, {
        values: [...others, ...values],
        isList: list !== undefined,
        inserted: [...(before?.inserted ?? []), ...(inserted ?? [])],
        isLate: isLate === true,
        branch,
      })
      own.add(name)
    }
    for (const name of namesRead(words)) set(name, { values: [`$${name}`], isLate: true, branch })
    const [program = '', ...args] = commandWords(words)
    if (program === 'shift' && branch?.of !== undefined) {
      shifted.set(branch.of, (shifted.get(branch.of) ?? 0) + Number(args[0] ?? 1))
      shifts.set(branch.of, [...(shifts.get(branch.of) ?? []), branch])
    }
    if (!functions.has(program)) return
    callOf(program).lists.set(args.join('\0'), args)
  }

  const run = (command: SimpleCommand): readonly SimpleCommand[] => {
    if (command.unreadable !== undefined) return [command]
    const isFilled = settings.size || renewed.size || calls.size || usesUsualTool(command.words)
    const all = isFilled ? fill(command, new Map()) : [command]
    if (all.length !== 1 || all[0] !== command) renewed.set(command, all)
    for (const filled of all) note(filled)
    return all.flatMap(filled => [
      filled,
      ...(isLate(filled, command)
        ? [{ words: [filled.words.join(' ')], redirects: [], unreadable: PICKED_LATE }]
        : []),
      ...(filled === command ? [] : startedLate(command, filled)),
    ])
  }

  const runAt = (command: SimpleCommand, at: number) => {
    here = at
    return run(command)
  }

  return { commands: commands.flatMap(runAt), calls: called }
}

/** A variable from whose value the shell makes another one, as in `${name%.txt}`. */
const MAKES_OTHER = /\$\{\w+(?!\[[^\]]*\]\})[^\w}]/
const ARGUMENT_IN = /\$\{?[1-9@*]/

/** The names that a function knows its arguments by. */
const ARGUMENT = /^(?:[1-9]|[@*])$/
const ARGUMENTS = '1 2 3 4 5 6 7 8 9 @ *'.split(' ')

const argumentOf = (name: string, args: readonly string[]): readonly string[] =>
  /\d/.test(name) ? args.slice(Number(name) - 1, Number(name)) : args

const argumentsAsOne = (name: string, args: readonly string[]): Variable => {
  const values = argumentOf(name, args)
  return { values: values.length ? values : [''], isList: true }
}

/** Whether a variable is one of several values there, rather than all at once as in "${all[@]}". */
const hasChoice = (written: string, name: string, { values, isList }: Variable) =>
  ARGUMENT.test(name)
    ? !isList
    : values.length > 1 && !(isList && !new RegExp(`\\{${name}\\[[^@*]`).test(written))

/** What a command has in place of its input's words; nothing when xargs adds them at its end. */
const placeholderOf = (words: readonly string[]): string | undefined => {
  if (!commandWords(words).length || !words.some(word => programName(word) === 'xargs')) return '{}'
  const at = words.findIndex(word => /^-[0oprtx]*I/.test(word))
  return at < 0 ? undefined : words[at]?.replace(/^-[0oprtx]*I/, '') || words[at + 1]
}

/** The words of a list, each without its quotes. */
const listedIn = (list: string, allowance: Allowance): readonly string[] => {
  const words = list.match(/(?:'[^']*'?|"(?:\\[^]|[^"\\])*"?|\\[^]?|[^\s'"\\])+/g) ?? []
  allowance.spend('word', words.length)
  allowance.spend('character', list.length)
  return words.length
    ? words.map(word => word.replace(/^\[[^\]]*\]=/, '').replaceAll(/'([^']*)'?|["\\]/g, '$1'))
    : ['']
}

/** The words of a value that isn't in quotes. */
const wordsIn = (value: string, allowance: Allowance): readonly string[] => {
  const words = value.split(/\s+/).filter(Boolean)
  allowance.spend('word', words.length)
  return words.length ? words : [value]
}
