/** What git starts beside itself: aliases, editors and the like, and commands for each commit or submodule. */
import { commandWords, isAssignment, programName } from './commandWords'
import { programArguments, valuesOf } from '../programs/programArguments'
import { gitSubcommand } from './gitSubcommand'

/** The settings of git that name a program to run. */
export const GIT_PROGRAMS =
  /^(?:core\.(?:hookspath|fsmonitor|editor|pager|sshcommand|askpass|gitproxy)|(?:alias|credential|filter|include|includeif|pager)\.|(?:diff\.external|sequence\.editor|interactive\.difffilter|init\.templatedir)$|.*\.(?:cmd|\w*command|driver|textconv|program|uploadpack|receivepack|packobjectshook|vcs)$)/i

/** The same as variables. */
const GIT_VARIABLES = /^(?:GIT_\w*(?:COMMAND|EDITOR|PAGER|ASKPASS|DIFF)|EDITOR|VISUAL|PAGER|SSH_ASKPASS)$/

/** The lines that a command has git run, as the shell gets them. */
export const gitCode = (words: readonly string[]): readonly string[] => {
  const [program, ...args] = commandWords(words)
  if (programName(program) !== 'git') return []
  const at = gitSubcommand(args)
  const set = words.slice(0, words.length - args.length).filter(isAssignment)
  // A clone takes settings of its own behind its name.
  const end = at < 0 || args[at] === 'clone' ? undefined : at
  const given = args
    .slice(0, end)
    .flatMap((arg, place) =>
      /^(?:-c|--config)$/.test(args[place - 1] ?? '') ? arg : (/^--config=([^]+)/.exec(arg)?.[1] ?? []),
    )
  const own = at < 0 ? args : args.slice(0, at)
  // Such a setting has its value from a variable.
  const named = own.flatMap((arg, place) => {
    const setting = own[place - 1] === '--config-env' ? arg : /^--config-env=([^]+)/.exec(arg)?.[1]
    return setting?.replace(/=(?=[^=]*$)/, '=$') ?? []
  })
  const folders = own.flatMap(arg => /^--exec-path=([^]+)/.exec(arg)?.[1] ?? [])
  const settings = [...set, ...given, ...named].flatMap(setting => {
    const [, name = '', value = ''] = /^([^=]+)=([^]+)$/.exec(setting) ?? []
    if (!GIT_PROGRAMS.test(name) && !GIT_VARIABLES.test(name)) return []
    if (value.startsWith('!')) return value.slice(1)
    return name.startsWith('alias.') ? `git ${value}` : value
  })
  return [
    ...settings,
    ...folders.map(folder => `${folder}/git-${args[at] ?? ''}`),
    ...startedBy(args[at], args.slice(at + 1)),
  ]
}

/** The options that name a program, by the subcommands that have them: the letters that take a value, and the names. */
const PROGRAM_OPTIONS: readonly (readonly [subcommands: RegExp, short: string, names: readonly string[]])[] =
  [
    [/^rebase$/, 'x:', ['x', 'exec']],
    [/^difftool$/, 'x:t:', ['x', 'extcmd']],
    [/^clone$/, 'u:b:c:o:j:', ['u', 'upload-pack']],
    [/^(?:fetch|pull|ls-remote|fetch-pack)$/, '', ['upload-pack', 'exec']],
    [/^(?:push|archive|send-pack)$/, '', ['receive-pack', 'exec']],
    [/^grep$/, 'O::', ['O', 'open-files-in-pager']],
    [
      /^filter-branch$/,
      '',
      ['setup', 'env-filter', 'tree-filter', 'index-filter', 'msg-filter', 'commit-filter'],
    ],
  ]

const startedBy = (subcommand = '', args: readonly string[]): readonly string[] => {
  const [, short = '', names = []] =
    PROGRAM_OPTIONS.find(([subcommands]) => subcommands.test(subcommand)) ?? []
  const programs = names.length
    ? valuesOf(programArguments(withWholeNames(args, names), short, names), ...names).filter(Boolean)
    : []
  // Such an address is a command.
  const addresses = args.flatMap(arg => /^ext::([^]+)/.exec(arg)?.[1] ?? [])
  return [...programs, ...addresses, ...commandsOfSubcommand(subcommand, args)]
}

/** Git takes the beginning of an option's name for the whole. */
const withWholeNames = (args: readonly string[], names: readonly string[]): readonly string[] =>
  args.map(arg => {
    const [, begun = '', value = ''] = /^--([a-z-]{2,})(=[^]*)?$/.exec(arg) ?? []
    const name = begun && names.find(whole => whole.startsWith(begun))
    return name ? `--${name}${value}` : arg
  })

const commandsOfSubcommand = (subcommand: string, args: readonly string[]): readonly string[] => {
  switch (subcommand) {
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
