/**
 * The keys and tokens that the app and its agents run on. What the app starts for a project runs code that others
 * wrote, so nothing finds them in its environment: they leave the app's own as it starts, and whoever runs on them
 * asks here.
 */
import { basename } from 'node:path'
import type { Environment } from './installFolders'

const KEYS: readonly string[] = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_FOUNDRY_API_KEY',
  'ANTHROPIC_AWS_API_KEY',
  'AWS_BEARER_TOKEN_BEDROCK',
  'CLAUDE_CODE_OAUTH_TOKEN',
]

/** The keys that Claude Code also reads from an open file, with the variable that names it. */
const HANDED_OVER: readonly (readonly [key: string, place: string])[] = [
  ['ANTHROPIC_API_KEY', 'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR'],
  ['CLAUDE_CODE_OAUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR'],
]

/** With these, a command could write to agents in the name of the one that runs it. */
const ADDRESSES: readonly string[] = ['CLAUDE_CODE_MESSAGING_SOCKET', 'CLAUDE_CODE_MESSAGING_TOKEN']

/** A line for any shell but fish. A shell's start-up files may have set the keys again. */
export const CLOSE_KEYS = `unset ${[...KEYS, ...HANDED_OVER.map(([, place]) => place), ...ADDRESSES].join(' ')}`

/** A project's own command line for the person's login shell. */
export const withoutKeys = (line: string, { SHELL = '' }: Environment = process.env): string => {
  if (process.platform === 'win32') return line
  return `${basename(SHELL) === 'fish' ? CLOSE_KEYS.replace('unset', 'set -e') : CLOSE_KEYS}; ${line}`
}

let heldKeys: Environment = {}

/** Takes the keys out of this process's environment. From then on, nothing that it starts inherits any. */
export const takeKeys = (): void => {
  const found = KEYS.filter(name => process.env[name] !== undefined)
  heldKeys = { ...heldKeys, ...Object.fromEntries(found.map(name => [name, process.env[name]])) }
  for (const name of found) delete process.env[name]
  if (found.length) wipe(found)
}

/** An environment for a program that runs on the keys. */
export const withKeys = (env: Environment = process.env): Environment => ({ ...heldKeys, ...env })

export const ownKeys = (): Environment => {
  const env = withKeys()
  return Object.fromEntries(KEYS.flatMap(name => (env[name] === undefined ? [] : [[name, env[name]]])))
}

/**
 * A Claude Code's environment without the keys that it takes by hand: whatever it starts could read them there, for as
 * long as it runs.
 */
export const withKeysApart = (
  env: Environment,
): { readonly env: Environment; readonly secrets: readonly string[] } => {
  const given = process.platform === 'win32' ? [] : HANDED_OVER.filter(([key]) => env[key])
  const names = new Set(given.map(([key]) => key))
  return {
    env: {
      ...Object.fromEntries(Object.entries(env).filter(([name]) => !names.has(name))),
      ...Object.fromEntries(given.map(([, place], at) => [place, String(FIRST_OPEN + at)])),
    },
    secrets: given.flatMap(([key]) => env[key] ?? []),
  }
}

/** The number of the first file that a program may find open: before it come the standard streams. */
export const FIRST_OPEN = 3

/**
 * On Linux, other programs can read the environment that a process began with, whatever becomes of it later. So the
 * values are written over where they lie. OpenCode runs the text of this function, so it uses nothing from outside.
 */
export const wipe = (names: readonly string[]): void => {
  const { closeSync, openSync, readFileSync, writeSync } = process.getBuiltinModule('node:fs')
  /** What follows the program's name, which stands in brackets and may hold blanks. */
  const AFTER_NAME = 2
  const ENVIRONMENT_STARTS = 49 - AFTER_NAME
  try {
    const found = readFileSync('/proc/self/environ', 'latin1')
    const facts = readFileSync('/proc/self/stat', 'latin1').split(') ').at(-1)?.split(' ') ?? []
    const start = Number(facts[ENVIRONMENT_STARTS])
    const memory = openSync('/proc/self/mem', 'r+')
    let at = 0
    for (const entry of found.split('\0')) {
      const value = names.some(name => entry.startsWith(`${name}=`)) ? entry.indexOf('=') + 1 : entry.length
      const length = entry.length - value
      if (length) writeSync(memory, new Uint8Array(length), 0, length, start + at + value)
      at += entry.length + 1
    }
    closeSync(memory)
  } catch {
    // Other systems have no such files, and some forbid this.
  }
}
