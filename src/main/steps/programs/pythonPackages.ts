/** What pip installs, and where. Other package managers install into the project by themselves. */
import { commandWords, programName } from '../commandLine/commandWords'
import { isInside } from '../commandLine/paths'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { wholePath } from '../places/places'
import type { Ground } from '../scene'
import { programArguments, valuesOf } from './programArguments'

/** The packages that a command has pip install, and the lists and folders with more; nothing when it installs none. */
export const pythonPackages = (program: string, args: readonly string[]): readonly string[] | undefined => {
  const own = /^pip[\d.]*$/.test(program)
    ? args
    : /^(?:uv|python[\d.]*)$/.test(program) && /^(?:pip|-m pip[\d.]*)$/.test(pipCall(program, args).join(' '))
      ? args.slice(pipCall(program, args).length)
      : undefined
  const at = own?.findIndex(arg => !arg.startsWith('-')) ?? -1
  if (!own || own[at] !== 'install') return undefined
  const given = programArguments(own.slice(at + 1), 'r:e:c:t:i:f:', VALUES)
  return [...given.plain, ...valuesOf(given, 'r', 'requirement', 'e', 'editable')]
}

const pipCall = (program: string, args: readonly string[]) => args.slice(0, program === 'uv' ? 1 : 2)

const VALUES =
  'requirement editable constraint target index-url extra-index-url find-links python prefix root'.split(' ')

/** Whether a command works in an environment that lies in the project, or makes one there. */
export const usesOwnPython = (
  { words }: SimpleCommand,
  earlier: readonly SimpleCommand[],
  ground: Ground,
): boolean => {
  const isOwn = (path: string) => isInside(wholePath(path, ground), ground.places.own, ground.disk)
  const [first = '', ...args] = commandWords(words)
  if (args.some(arg => ELSEWHERE.test(arg))) return false
  if (programName(first) === 'uv') return true
  if (first.includes('/')) return isOwn(first)
  return earlier.some(
    ({ words: [does = '', script = ''] }) => SOURCES.test(does) && ACTIVATES.test(script) && isOwn(script),
  )
}

const ELSEWHERE = /^--(?:system|user|python|target|prefix|root|break-system-packages)(?:=|$)|^-t$/
const SOURCES = /^(?:source|\.)$/
const ACTIVATES = /\/(?:bin|Scripts)\/activate(?:\.\w+)?$/
