import { Allowance } from './allowance'
import { commandWords, foldersEntered, programName, SHELLS } from './commandWords'
import { cdTarget, type ShellPlace } from './paths'
import { gitCode } from './gitCode'
import { programArguments, valuesOf } from '../programs/programArguments'
import { shellCommands, type SimpleCommand } from './shellCommands'
import { terminalCode } from './terminalCode'

/**
 * The simple commands of a line together with those that they start by their own arguments: by `bash -c "…"`, `eval`,
 * `find … -exec`, git and tmux. Each stands somewhere behind the one that starts it. A function may run what it is
 * given, so `run git push` counts as `git push`, too.
 */
export const allCommands = (
  line: string,
  place?: ShellPlace,
  allowance = new Allowance(),
): readonly SimpleCommand[] => {
  const found: SimpleCommand[] = []
  const functions = new Set<string>()
  const add = (commands: readonly SimpleCommand[]): void => {
    for (const { defines } of commands) if (defines) functions.add(defines)
    for (const command of commands) {
      found.push(command)
      if (command.unreadable !== undefined) continue
      const here = place && { ...place, folder: command.cwd ?? place.folder }
      add(startedByOptions(command, here, allowance))
      const [program = '', ...args] = commandWords(command.words)
      if (functions.has(program) && args.length) {
        allowance.spend('command')
        allowance.spend('word', args.length)
        add([{ ...command, words: args }])
      }
      const code = shellCode(command.words)
      for (const started of [...(code === undefined ? [] : [code]), ...subscriptCode(command.words)])
        add(shellCommands(started, here, allowance, { isSure: false }))
      for (const { line: started, isTyped } of terminalCode(command.words)) {
        const commands = shellCommands(started, here, allowance, { isSure: false })
        // What is typed may be an answer, or a text for an editor.
        add(isTyped ? commands.filter(({ unreadable }) => unreadable === undefined) : commands)
      }
    }
  }
  add(shellCommands(line, place, allowance))
  return found
}

/** What a program starts that has work of its own, because an option, a setting or an address names it. */
export const startedByOptions = (
  command: SimpleCommand,
  place: ShellPlace | undefined,
  allowance: Allowance,
): readonly SimpleCommand[] => [
  ...startedByFind(command, place),
  ...[...gitCode(command.words), ...filterCode(command.words)].flatMap(line =>
    shellCommands(line, place, allowance, { isSure: false }),
  ),
]

/** The programs that others pass each file through. */
const filterCode = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  const options = FILTERS.get(programName(program))
  return options ? valuesOf(programArguments(args, '', options), ...options).filter(Boolean) : []
}

const FILTERS: ReadonlyMap<string, readonly string[]> = new Map([
  ['rg', ['pre', 'hostname-bin']],
  ['sort', ['compress-program']],
])

const startedByFind = ({ words }: SimpleCommand, place: ShellPlace | undefined): readonly SimpleCommand[] => {
  const [program, ...args] = commandWords(words)
  if (programName(program) !== 'find') return []
  const started: SimpleCommand[] = []
  let own: string[] | undefined
  for (const arg of args) {
    if (/^-(?:exec|ok)(?:dir)?$/.test(arg)) own = []
    else if (own && (arg === ';' || arg === '+')) {
      const cwd =
        place &&
        foldersEntered(own).reduce((folder, to) => cdTarget({ ...place, folder }, [to]), place.folder)
      if (own.length) started.push({ words: own, redirects: [], ...(cwd && { cwd }) })
      own = undefined
    } else own?.push(arg)
  }
  return started
}

/** The code that a command has a shell run, when it does. */
export const shellCode = (words: readonly string[]): string | undefined => {
  const [program, ...args] = commandWords(words)
  const own = args[0] === '--' ? args.slice(1) : args
  if (program === 'eval') return own.join(' ')
  if (program === 'trap') return own[0]
  // It takes a whole line in quotes, too.
  if (program && /\s/.test(program) && words.some(word => programName(word) === 'watch'))
    return [program, ...args].join(' ')
  if (!SHELLS.test(programName(program))) return undefined
  let runsCode = false
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    if (!/^[-+]./.test(arg)) return runsCode ? arg : undefined
    runsCode ||= /^-[a-zA-Z]*c/.test(arg)
    if (/^[-+][a-z]*o$|^--(?:rcfile|init-file)$/i.test(arg)) at += 1
  }
  return undefined
}

/**
 * What the shell runs as it works out which entry of a list is meant: `[ -v 'a[$(…)]' ]`. Quotes don't keep it from
 * that, and a variable's value may be such a name.
 */
const subscriptCode = (words: readonly string[]): readonly string[] => {
  const takesNames = TAKES_NAMES.test(programName(commandWords(words)[0]))
  return words.flatMap(word => {
    const mayName = takesNames || /^\w+(?:\+?=|\[)/.test(word)
    // A list's name stands right before the bracket, unlike what comes before the boxes of a text's "- [ ]". What is put
    // into the word before any list is named has been read.
    const inside = mayName ? /^[^$`]*?\w(\[[^]*)/.exec(word)?.[1] : undefined
    // In such a text, quotes have no meaning either.
    return inside && /\$\(|`/.test(inside) ? `cat <<SUBSCRIPT\n${inside}\nSUBSCRIPT` : []
  })
}

const TAKES_NAMES = /^(?:\[|test|printf|read|let|unset|declare|local|readonly|typeset)$/
