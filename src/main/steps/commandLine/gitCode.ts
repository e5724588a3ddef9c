/** What git starts beside itself: aliases, editors and the like, and commands for each commit or submodule. */
import { commandWords, isAssignment, programName } from './commandWords'
import { gitSubcommand } from './gitSubcommand'

/** The settings of git that name a program to run. */
export const GIT_PROGRAMS =
  /^(?:core\.(?:hookspath|fsmonitor|editor|pager|sshcommand|askpass)|(?:alias|credential|filter|include|includeif|pager)\.|.*\.(?:cmd|command|driver|textconv|program)$)/i

/** The same as variables. */
const GIT_VARIABLES = /^GIT_\w*(?:COMMAND|EDITOR|PAGER|ASKPASS|DIFF)$/

/** The lines that a command has git run, as the shell gets them. */
export const gitCode = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  if (programName(program) !== 'git') return []
  const at = gitSubcommand(args)
  const set = words.slice(0, words.length - args.length).filter(isAssignment)
  const given = args.slice(0, at < 0 ? undefined : at).filter((_, place) => args[place - 1] === '-c')
  const settings = [...set, ...given].flatMap(setting => {
    const [, name = '', value = ''] = /^([^=]+)=([^]+)$/.exec(setting) ?? []
    if (!GIT_PROGRAMS.test(name) && !GIT_VARIABLES.test(name)) return []
    if (value.startsWith('!')) return value.slice(1)
    return name.startsWith('alias.') ? `git ${value}` : value
  })
  return [...settings, ...startedBy(args[at], args.slice(at + 1))]
}

const startedBy = (subcommand: string | undefined, args: readonly string[]): readonly string[] => {
  switch (subcommand) {
    case 'rebase':
      return args.flatMap((arg, at) =>
        /^(?:-x|--exec)$/.test(args[at - 1] ?? '') ? arg : (/^(?:-x|--exec=)([^]+)/.exec(arg)?.[1] ?? []),
      )
    case 'bisect':
      return args[0] === 'run' ? [args.slice(1).join(' ')] : []
    case 'submodule':
      return args.includes('foreach')
        ? [
            args
              .slice(args.indexOf('foreach') + 1)
              .filter(arg => arg !== '--recursive')
              .join(' '),
          ]
        : []
    default:
      return []
  }
}
