/** The programs a command starts whose text can be read first: scripts, code in the step itself, package scripts. */
import { commandWords, programName } from '../commandLine/commandWords'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { gitHooks } from './gitHooks'
import { INTERPRETER_OPTIONS, type Language, langOfCmd, langOfFile, takesNext } from './languages'
import { MADE_IN_STEP, type StepFiles } from '../lineFiles'
import { launched } from './launchers'
import { makeRecipes } from './makeRecipes'
import { packageScripts } from './packageScripts'

/** A program that a command starts. */
export type ProgramRef = {
  /** What the person sees. Empty for code written into the step, and for a file, which goes by its name. */
  readonly label: string
  readonly lang: Language
  /** The folder it runs in, when that isn't the command's. */
  readonly folder?: string
  /** The command doesn't name it: a package manager runs it at an install, or git as a hook. */
  readonly isUnnamed?: boolean
  /** A build tool runs it. Only what no build needs counts. */
  readonly isBuild?: boolean
} & (
  | { readonly code: string }
  | {
      /** As the command names it. */
      readonly file: string
      /** An installed program of this name is as likely. */
      readonly mayBeInstalled?: boolean
      /** It is a pattern, which may name several. */
      readonly isPattern?: boolean
    }
  | {
      /** Why nobody can tell its text, as a sentence about it. */
      readonly unread: string
    }
)

/** The programs that a command starts, the installed ones aside. */
export const programsOf = (command: SimpleCommand, files: StepFiles): readonly ProgramRef[] => [
  ...runBefore(command),
  ...startedBy(command, files),
]

/** Those that a variable or an option has run before the program itself. */
const runBefore = ({ words }: SimpleCommand): readonly ProgramRef[] => {
  const [program, ...args] = commandWords(words)
  const set = new Map(assignmentsIn(words.slice(0, words.length - args.length)))
  const options = [
    ...(set.get('NODE_OPTIONS')?.split(/\s+/) ?? []),
    ...(langOfCmd(programName(program)) === 'js' ? args : []),
  ]
  return [
    ...VARIABLES.flatMap(([name, lang]) => {
      const path = set.get(name)
      return path ? file(path, lang) : []
    }),
    ...options.flatMap((option, at) => {
      const [name = '', path = option] = option.startsWith('--') ? option.split('=') : [options[at - 1]]
      // Others are the names of packages.
      return PRELOADS.test(name) && /^\.{0,2}\//.test(path) ? file(path, 'js') : []
    }),
  ]
}

const assignmentsIn = (words: readonly string[]) =>
  words.flatMap((word): readonly (readonly [string, string])[] => {
    const [, name, value = ''] = /^(\w+)=([^]*)/.exec(word) ?? []
    return name ? [[name, value]] : []
  })

const PRELOADS = /^(?:-r|--(?:require|import|loader|experimental-loader))$/
const VARIABLES: readonly (readonly [name: string, lang: Language])[] = [
  ['BASH_ENV', 'sh'],
  ['PYTHONSTARTUP', 'py'],
  ['LD_PRELOAD', 'other'],
  ['DYLD_INSERT_LIBRARIES', 'other'],
]

const startedBy = (command: SimpleCommand, files: StepFiles): readonly ProgramRef[] => {
  const [first = '', ...args] = launched(commandWords(command.words))
  const seen = seenOnce(files)
  const program = programName(first)
  if (INSERTED.test(first)) return printsCode(command.inserted) ? printed(command.inserted, 'sh', seen) : []
  if (OTHER_SHELLS.test(program))
    return args.length ? [{ label: '', lang: 'other', unread: OTHER_SHELL }] : []
  if (program === 'deno' && args[0] === 'eval') return code(args.slice(1).filter(isPlain).join(' '), 'js')
  if (program === 'npx') return code(args[1] ?? '', 'sh')
  if (program === 'git') return gitHooks(args, files)
  if (/^(?:g?make|just)$/.test(program)) return makeRecipes(program, args, files)
  const scripts = packageScripts(program, args, files)
  if (scripts.length) return scripts
  // Without such a script, these start the installed program of that name.
  if (/^(?:pnpm|yarn)$/.test(program)) {
    files.allowance.spend('word', args.length)
    const own = args.findIndex(isPlain)
    return own < 0 ? [] : startedBy({ ...command, words: args.slice(own) }, files)
  }
  const lang = langOfCmd(program)
  if (!lang) {
    // "@scope/name" is a package.
    if (first.startsWith('@')) return []
    if (IN_WEB.test(first)) return programFile(command, first, 'other', seen)
    if (first.includes('/')) return file(first, langOfFile(first))
    return hasEnding(first) ? [{ label: '', lang: langOfFile(first), file: first, mayBeInstalled: true }] : []
  }
  if (program === 'osascript') return appleScript(command, args, seen)
  return interpreted(command, lang, [program, ...args], seen)
}

const isPlain = (word: string) => !word.startsWith('-')
const hasEnding = (word: string) => /\.(?:[cm]?[jt]sx?|py|sh|rb|pl|php)$/i.test(word)

const code = (text: string, lang: Language): readonly ProgramRef[] =>
  text ? [{ label: '', lang, code: text }] : []

const file = (path: string, lang: Language): readonly ProgramRef[] => [
  { label: '', lang, file: path, isPattern: /[*?[]/.test(path) },
]

const OTHER_SHELLS = /^(?:powershell|pwsh|cmd)(?:\.exe)?$/i
const OTHER_SHELL = "it's written for a shell that can't be read here"

const interpreted = (
  command: SimpleCommand,
  lang: Language,
  [program = '', ...args]: readonly string[],
  seen: Seen,
): readonly ProgramRef[] => {
  const options = INTERPRETER_OPTIONS[lang]
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    const next = args[at + 1]
    if (arg === '-' || (lang === 'sh' && /^-[a-z]*s$/.test(arg))) break
    if (arg === '--') return next ? programFile(command, next, lang, seen) : fromInput(command, lang, seen)
    const given = options.code?.exec(arg)
    if (given) return code([given[1], ...args.slice(at + 1)].filter(Boolean).join('\n'), lang)
    const module = lang === 'py' ? /^-[bBdEiIOPqRsStuvx]*m(.*)$/.exec(arg) : undefined
    if (module) {
      const path = (module[1] || next || '').replaceAll('.', '/')
      return path ? [{ label: '', lang, file: path, mayBeInstalled: true }] : []
    }
    if (lang === 'php' && arg === '-f' && next) return programFile(command, next, lang, seen)
    // Only says something about itself.
    if (/^(?:-[vVh]|--version|--help)$/.test(arg) && args.length === 1) return []
    if (takesNext(lang, arg)) at += 1
    else if (arg.startsWith('-') || (lang === 'sh' && arg.startsWith('+'))) continue
    else if (!(at === 0 && /^(?:tsx|bun)$/.test(program) && /^(?:run|watch)$/.test(arg)))
      return programFile(command, arg, lang, seen)
  }
  return fromInput(command, lang, seen)
}

/** What the shell puts in as the line runs. */
const INSERTED = /^(?:[$<=]\(|`)/

/** Why a program can't be judged that nobody knows before. */
export const PICKED_LATE = "it's picked only as the step runs"

/** Whether a command's output was looked at before. Each counts once, however many others pass it on. */
type Seen = (command: SimpleCommand) => boolean

const seenOnce = ({ allowance }: StepFiles): Seen => {
  const seen = new Set<SimpleCommand>()
  return command => {
    allowance.spend('word', 2 * command.words.length)
    return seen.size === seen.add(command).size
  }
}

const programFile = (
  command: SimpleCommand,
  path: string,
  lang: Language,
  seen: Seen,
): readonly ProgramRef[] => {
  if (/^[<=]\(/.test(path)) return printed(command.inserted, lang, seen)
  if (path === '/dev/stdin') return printed(command.piped, lang, seen)
  if (IN_WEB.test(path)) return [{ label: '', lang, unread: FROM_WEB }]
  if (/[$`]/.test(path.replace(/^\$(?:HOME|\{HOME\})(?=\/)/, '')))
    return [{ label: programName(path), lang, unread: PICKED_LATE }]
  return file(path, lang === 'other' ? langOfFile(path) : lang)
}

const IN_WEB = /^https?:\/\//i

/** Why a program can't be read that is fetched as it starts. */
export const FROM_WEB = 'the web'

const appleScript = (command: SimpleCommand, args: readonly string[], seen: Seen): readonly ProgramRef[] => {
  const lang = args.includes('JavaScript') ? 'js' : 'applescript'
  const lines = args.filter((_, at) => args[at - 1] === '-e')
  if (lines.length) return code(lines.join('\n'), lang)
  const path = args.find((arg, at) => isPlain(arg) && !/^-[lsi]$/.test(args[at - 1] ?? ''))
  return path === undefined ? fromInput(command, lang, seen) : programFile(command, path, lang, seen)
}

/** The program that an interpreter without one among its arguments reads from its input. */
const fromInput = (command: SimpleCommand, lang: Language, seen: Seen): readonly ProgramRef[] => {
  const { heredoc, inputs = [], piped } = command
  if (heredoc !== undefined) return code(heredoc, lang)
  const [path] = inputs
  return path === undefined ? printed(piped, lang, seen) : programFile(command, path, lang, seen)
}

const PRINTERS = /^(?:cat|echo|printf)$/
const DECODERS = /^(?:base(?:32|64)|openssl|xxd|uudecode|rev|gunzip|zcat)$/

/** Whether commands put in place of a program are there to print code, rather than to say where a program lies. */
const printsCode = (commands: readonly SimpleCommand[] = []) =>
  commands.every(({ words }) => {
    const program = programName(commandWords(words)[0])
    return PRINTERS.test(program) || DECODERS.test(program)
  })

/** What these commands print, as programs. */
const printed = (
  commands: readonly SimpleCommand[] = [],
  lang: Language,
  seen: Seen,
): readonly ProgramRef[] =>
  commands.flatMap((command): readonly ProgramRef[] => {
    if (seen(command)) return []
    const [first, ...args] = commandWords(command.words)
    const program = programName(first)
    if (program === 'cd') return []
    if (program === 'cat' && command.heredoc !== undefined) return code(command.heredoc, lang)
    const paths = [...args.filter(isPlain), ...(command.inputs ?? [])]
    if (program === 'cat' && paths.length)
      return paths.flatMap(path => programFile(command, path, lang, seen))
    if (!PRINTERS.test(program) || program === 'cat') return [{ label: '', lang, unread: MADE_IN_STEP }]
    return code(args.filter(arg => !/^-[neE]+$/.test(arg)).join(' '), lang)
  })
