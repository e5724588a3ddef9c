import { changedPaths } from './places/changedPaths'
import { commandWords, isAssignment, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandsOf } from './commandsOf'
import { readsGitHub } from './gitHubReads'
import { LOOK } from './programs/knownPrograms'
import { programArguments } from './programs/programArguments'
import type { Ground, StepInput } from './scene'

/** Whether a step's command line only looks at things, so that a reviewer may run it. */
export const readOnlyCommand = (input: StepInput, ground: Ground): boolean =>
  ground.allowance.within(() => commandsOf(input, ground).every(changesNothing), false)

export const changesNothing = (command: SimpleCommand): boolean => {
  const { words, written = words, redirects, unreadable } = command
  if (unreadable !== undefined || redirects.some(path => path !== '/dev/null')) return false
  if (deedOf(written).some(word => word.includes('$'))) return false
  const [first, ...args] = commandWords(words)
  const settings = words.filter(word => STEERS_PROGRAMS.test(word))
  if (settings.length > args.filter(word => STEERS_PROGRAMS.test(word)).length) return false
  // What a word such as `xargs` starts when nothing follows it isn't known.
  if (first === undefined) return words.every(isAssignment)
  // Any program may bear one of these names, except in the system's own folders.
  if (!/^(?:(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/bin\/)?[^/]+$/.test(first)) return false
  const program = programName(first)
  if (program === 'gh') return readsGitHub(command)
  return onlyLooks(program, args) && !changedPaths(command).length
}

/** The program, and what git or gh is to do. A variable's value may be another one than that known from the line. */
const deedOf = (words: readonly string[]): readonly string[] => {
  const [program = '', ...args] = commandWords(words)
  switch (programName(program)) {
    case 'git':
      return [program, args[gitSubcommand(args)] ?? '']
    case 'gh': {
      const { plain } = programArguments(args, 'R:', ['repo'])
      return [program, ...plain.slice(0, plain[0] === 'api' ? 1 : 2)]
    }
    default:
      return [program]
  }
}

/** Variables that say which program has a name, or have one that looks start another. */
const STEERS_PROGRAMS =
  /^(?:PATH|HOME|XDG_CONFIG_HOME|RIPGREP_CONFIG_PATH|PAGER|(?:GIT_|GH_|SSL_|LD_|DYLD_|LESS)\w*)\+?=(?!(?:cat|\d)$)/

const onlyLooks = (program: string, args: readonly string[]) => {
  if (program !== 'git') return LOOK.has(program) && !args.some(arg => DO_MORE.get(program)?.test(arg))
  const at = gitSubcommand(args)
  const own = args.slice(at + 1)
  // A setting can name a program to run, and another repository has settings of its own.
  if (args.slice(0, at).some(arg => /^(?:-c$|--(?:config-env|exec-path|git-dir))/.test(arg))) return false
  if (args[at] === 'branch') return listsBranches(own)
  if (args[at] === 'remote') return own.every(arg => /^(?:-v|--verbose)$/.test(arg))
  return (
    GIT_LOOKS.test(args[at] ?? '') &&
    !own.some(arg => /^(?:-[dD]$|--output(?:=|$)|-[a-zA-Z]*O|--op)/.test(arg))
  )
}

/** Without an option that asks for a list, a name is that of a new branch. */
const listsBranches = (args: readonly string[]) => {
  const { options, plain } = programArguments(args, '', ['sort', 'format'])
  const filters = options.filter(({ name }) =>
    /^(?:l|list|(?:no-)?(?:contains|merged)|points-at)$/.test(name),
  )
  const shows = options.filter(({ name }) =>
    /^(?:[ariv]|all|remotes|verbose|ignore-case|show-current|sort|format|(?:no-)?(?:color|column|abbrev))$/.test(
      name,
    ),
  )
  return filters.length + shows.length === options.length && (filters.length > 0 || !plain.length)
}

/** The options with which a program that looks writes a file or runs another program. */
const DO_MORE: ReadonlyMap<string, RegExp> = new Map([
  ['date', /^-u?s|^--set/],
  ['file', /^-[a-zA-Z]*C|^--compile/],
  ['less', /^-[a-zA-Z]*[oO]|^--log-file/i],
  ['printf', /^-v/],
  ['find', /^-(?:delete|(?:exec|ok)(?:dir)?|fprint.*|fls)$/],
  ['rg', /^--(?:pre|hostname-bin)(?:=|$)/],
  ['sort', /^-[a-zA-Z]*o|^--(?:o|com)/],
  ['tree', /^-[a-zA-Z]*[oR]/],
])

const GIT_LOOKS = /^(?:status|log|diff|show|ls-files|rev-parse|blame|grep)$/
