/**
 * Where package managers get their packages from. Those of the well-known registries are everyday work: many look at
 * them there. What installs from another one may be anything, and runs as the person.
 */
import { withoutSignIns } from '../../../shared/permissions/webHosts'
import type { Allowance } from '../commandLine/allowance'
import { commandWords, isAssignment, programName } from '../commandLine/commandWords'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { DECLARES } from '../commandLine/variables'
import type { StepScene } from '../scene'
import { isLocal } from '../webRequest'

const MANAGERS =
  /^(?:np[mx]|pnp[mx]|yarn|bunx?|pip[\d.]*|pipx|pipenv|uvx?|poetry|pdm|conda|cargo|go|gem|bundle|composer|python[\d.]*)$/

/** Python is one only where it runs pip. Otherwise the options are those of a script. */
const isManager = (program: string, args: readonly string[]) =>
  MANAGERS.test(program) &&
  (!program.startsWith('python') || args.slice(0, 4).some(arg => /^(?:-\w*m)?pip(?:x|env)?$/.test(arg)))

const WELL_KNOWN =
  /(?:^|\.)(?:(?:npmjs|pypi|pythonhosted|pytorch|golang|rubygems|packagist|anaconda)\.org|(?:npmjs|yarnpkg|pkg\.github)\.com|(?:crates|jsr)\.io)$/i

/** The addresses of other registries in a text. */
const othersIn = (text: string): readonly string[] =>
  Array.from(text.matchAll(/https?:\/\/(?:[^\s/@"']{0,300}@)?([\w.-]+)[^\s"',|]*/gi))
    .filter(([, host = '']) => !WELL_KNOWN.test(host) && !isLocal(host))
    .map(([address]) => withoutSignIns(address))

/** The registry that a command has a package manager use for this once, by an option or a variable. */
export const otherSource = ({ words }: SimpleCommand, { trusts }: StepScene): string | undefined => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const own = args.includes('--') ? args.slice(0, args.indexOf('--')) : args
  const options = isManager(program, args)
    ? own.flatMap((arg, at) => {
        const [, name = arg, value = own[at + 1] ?? ''] = /^(--[^=]+)=([^]*)/.exec(arg) ?? []
        return OPTIONS.test(name) || (/^-[if]$/.test(name) && /^(?:pip|python)/.test(program)) ? value : []
      })
    : []
  const set = [...words.slice(0, words.length - args.length), ...(DECLARES.test(program) ? args : [])]
  const variables = set.filter(word => isAssignment(word) && VARIABLES.test(word))
  return [...options, ...variables]
    .flatMap(othersIn)
    .find(address => !URL.canParse(address) || !trusts(new URL(address).hostname))
}

const OPTIONS = /^--(?:(?:@[\w.-]+:)?registry|(?:extra-|default-)?index(?:-url)?|find-links)$/
const VARIABLES =
  /^(?:npm_config_\w*registry|pip_(?:(?:extra_)?index_url|find_links)|uv_(?:(?:default|extra)_)?index(?:_url)?|uv_find_links|yarn_(?:npm_)?registry\w*|bun_config_registry|goproxy|cargo_\w+_(?:index|registry))=/i

/** Whether a command has a package manager keep another registry. */
export const keepsSource = ({ words }: SimpleCommand): boolean => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  return (
    isManager(program, args) &&
    args.slice(0, 3).some(arg => /^(?:config|c|set|sources?|env)$/.test(arg)) &&
    args.some(arg => othersIn(arg).length > 0)
  )
}

const FILES =
  /(?:\.npmrc|\.yarnrc(?:\.yml)?|bunfig\.toml|\bpip\.(?:conf|ini)|\buv\.toml|\.cargo\/config(?:\.toml)?)/
const IS_SETTINGS = new RegExp(`/${FILES.source}$`, 'i')

/** Whether a file says where packages come from. */
export const setsSources = (path: string): boolean => IS_SETTINGS.test(path)

/** The name of such a file in a program. */
export const NAMES_SOURCES = new RegExp(`["'\`\\\\/]${FILES.source}["'\`]`, 'i')

const PROGRAMS = '(?:script-?shell|shell|git|editor|viewer|node-options|init-module|yarn-?path)'

/** The settings of package managers that name a program to run. */
export const PACKAGE_PROGRAMS = new RegExp(`^${PROGRAMS}(?:=|$)`, 'i')
const SETS_PROGRAM = new RegExp(`(?:^|\\\\n)\\+?["']?${PROGRAMS}["']?\\s{0,9}[:=\\s]`, 'i')

/** Whether such a file would name another registry, or a program to run, that it didn't before. */
export const addsSources = (before: string, after: string, allowance: Allowance): boolean => {
  allowance.spend('character', before.length + after.length)
  const known = new Set(othersIn(before))
  const lines = new Set(before.split('\n'))
  return (
    othersIn(after).some(address => !known.has(address)) ||
    after.split('\n').some(line => SETS_PROGRAM.test(line) && !lines.has(line))
  )
}
