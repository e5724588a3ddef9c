import { commandWords, programName } from './commandWords'
import type { ShellPlace } from './paths'
import { shellCommands, type SimpleCommand } from './shellCommands'
import { TOO_DEEP } from './wordReader'

/** How many programs deep code is followed. */
const DEEPEST = 5

/**
 * The simple commands of a line together with those that they start by their own arguments: by `bash -c "…"`, `eval`
 * and `find … -exec`. Each stands right behind the one that starts it.
 */
export const allCommands = (line: string, place?: ShellPlace, depth = 0): readonly SimpleCommand[] =>
  shellCommands(line, place).flatMap(command => [
    command,
    ...startedByFind(command).flatMap(started => [started, ...startedByCode(started, place, depth)]),
    ...startedByCode(command, place, depth),
  ])

const startedByCode = (command: SimpleCommand, place: ShellPlace | undefined, depth: number) => {
  const code = shellCode(command.words)
  if (code === undefined) return []
  if (depth >= DEEPEST) return [{ words: [code], redirects: [], unreadable: TOO_DEEP }]
  return allCommands(code, place && { ...place, folder: command.cwd ?? place.folder }, depth + 1)
}

const startedByFind = (command: SimpleCommand): readonly SimpleCommand[] => {
  const words = commandWords(command.words)
  if (programName(words[0]) !== 'find') return []
  const started: SimpleCommand[] = []
  for (let at = 1; at < words.length; at += 1) {
    if (!/^-(?:exec|ok)(?:dir)?$/.test(words[at] ?? '')) continue
    const end = words.findIndex((word, place) => place > at && (word === ';' || word === '+'))
    const own = words.slice(at + 1, end < 0 ? undefined : end)
    if (own.length) started.push({ words: own, redirects: [], ...(command.cwd && { cwd: command.cwd }) })
    at += own.length
  }
  return started
}

/** The code that a command has a shell run, when it does. */
export const shellCode = (words: readonly string[]): string | undefined => {
  const [program, ...args] = commandWords(words)
  if (program === 'eval') return args.join(' ')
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

/** The names of shells. */
export const SHELLS = /^(?:ba|z|da|k|a|fi)?sh$/
