/** What the shell puts into a request's address and headers as the line runs: files, variables and commands' output. */
import { commandWords, programName } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { plainOf } from './programs/programArguments'

/** Whether a word of a command may carry out what the person has on this computer. */
export const carriesContents = (written: string, { literal, inserted }: SimpleCommand): boolean => {
  if (!/[$`]/.test(written) || literal?.has(written)) return false
  const word = written.replaceAll(SUM, '')
  if (!/[$`]/.test(word)) return false
  if (!/\$\(|`/.test(word)) return true
  return !inserted?.every(saysNothing) || /[$`]/.test(word.replaceAll(/\$\([^()]*\)|`[^`]*`/g, ''))
}

/** Only a number comes of it. */
const SUM = /\$\(\([\w\s+*/%-]*\)\)/g

/**
 * An address without a variable that is its whole host, as in "$API_URL/health" or "${API_URL:-http://localhost}/health":
 * nobody else gets to know it.
 */
export const withoutOwnHost = (address: string): string =>
  address
    .replace(/^(?:https?:\/\/)?\$(?:\w+|\{\w+(?::?-[^{}$`]*)?\})(?=[:/?#]|$)/i, '')
    .replace(/^:\$(?:\w+|\{\w+\})(?=\/|$)/, '')

/** Whether a command gets the addresses from what another one prints. */
export const isFedAddresses = ({ words, piped = [] }: SimpleCommand): boolean =>
  words.some(word => programName(word) === 'xargs') && !piped.every(saysNothing)

/**
 * Whether a command passes on what is on this computer: as its input, or put into its text, which is its heredoc or
 * else this line of its arguments.
 */
export const feedsContents = (
  line: string,
  { inputs = [], heredoc, piped = [], inserted = [] }: SimpleCommand,
): boolean => {
  if (/\$\(|`/.test(heredoc ?? line) && !inserted.every(saysNothing)) return true
  if (heredoc !== undefined) return false
  return inputs.length ? inputs.some(path => path !== '/dev/null') : !piped.every(saysNothing)
}

/** Whether a command prints only what anybody may know: the time, the kind of computer, a version, its own words. */
const saysNothing = ({ words, inputs, unreadable, literal }: SimpleCommand): boolean => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const isPlain = args.every(arg => !/[$`]/.test(arg) || literal?.has(arg))
  if (unreadable !== undefined || inputs || !isPlain) return false
  if (VERSIONS.test([program, ...args].join(' '))) return true
  switch (program) {
    case 'date':
      return !args.some(arg => /^-[a-zA-Z]*[fr]|^--(?:file|reference)/.test(arg))
    case 'echo':
    case 'printf':
      return !args.some(arg => /[*?[]/.test(arg))
    case 'git':
      return /^(?:rev-parse|describe)$/.test(args[0] ?? '')
    case 'sed':
      return args.every(arg => /^(?:-[Er]|s([/|#,])[^;\n]*\1g?)$/.test(arg))
    default:
      return KNOWN_TO_ALL.test(program) || (program === 'tr' && plainOf(args).length <= 2)
  }
}

const KNOWN_TO_ALL = /^(?:yes|uname|arch|nproc|seq|uuidgen|sw_vers|lsb_release)$/
/** What the names of downloads are made of. */
const VERSIONS = /^(?:(?:node|npm|python3?) (?:-v|--version)|dpkg --print-architecture|go env GO(?:OS|ARCH))$/
