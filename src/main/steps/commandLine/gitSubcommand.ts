import { resolvePath } from './paths'

/** Where among git's arguments its subcommand stands; -1 when there is none. */
export const gitSubcommand = (args: readonly string[]): number => {
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    if (TAKES_NEXT.has(arg)) at += 1
    else if (!arg.startsWith('-')) return at
  }
  return -1
}

const TAKES_NEXT = new Set(['-C', '-c', '--git-dir', '--work-tree', '--namespace', '--config-env'])

/** The folder that git works in, by what it is given before its subcommand. */
export const gitFolder = (given: readonly string[], folder: string): string =>
  given.reduce((from, word, at) => (given[at - 1] === '-C' ? resolvePath(from, word) : from), folder)
