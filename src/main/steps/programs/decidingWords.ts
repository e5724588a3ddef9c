/** Tells the words that decide what a command does from those that only say what it does that with. */
import { commandWords, isAssignment, programName } from '../commandLine/commandWords'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import { databaseClient } from './databaseClients'
import { LOOK, WEB_CLIENTS } from './knownPrograms'
import { langOfCmd, takesNext } from './languages'
import { launched } from './launchers'
import { programArguments } from './programArguments'
import { hasServiceActions } from './serviceActions'

/** What variables make of one word. */
export type FilledWord = {
  /** As the line has it. */
  readonly written: string
  readonly values: readonly string[]
  /** Where the first of them stands. */
  readonly at: number
}

/** Whether a command does something else for each value of a word. */
type Decides = (word: FilledWord) => boolean

/**
 * Tells which words decide what a command does. Its own words hold all values in a row. Arguments that every check takes
 * alike, such as the files of `wc`, may stay in that row.
 */
export const decidingWords = (words: readonly string[]): Decides => {
  const [first, ...args] = launched(commandWords(words))
  const start = words.length - args.length - 1
  const program = programName(first)
  const decides = decidingArguments(program, args)
  return word => {
    const { written, values, at } = word
    if (at < start && isAssignment(written)) return values.some(value => !/^\w+=[\w-]*$/.test(value))
    return at <= start || decides({ ...word, at: at - start - 1 })
  }
}

const decidingArguments = (program: string, args: readonly string[]): Decides => {
  if (LOOK.has(program) || TAKES_EACH.test(program)) return () => false
  const own = decidingPlaces(program, args)
  return word => word.values.some(isOption) || own(word)
}

const decidingPlaces = (program: string, args: readonly string[]): Decides => {
  const isWhole = ({ written }: FilledWord) => /^[-$]/.test(written)
  if (program === 'gh') return () => true
  if (WEB_CLIENTS.test(program) || databaseClient(program)) return isWhole
  if (COPIES.test(program))
    return word => word.at + word.values.length === args.length && isWhole(word) && leadsApart(word)
  if (program === 'git') {
    const action = gitSubcommand(args)
    const last = GIT_GROUPS.test(args[action] ?? '') ? action + 1 : action
    return ({ at }) => at <= last
  }
  const lang = langOfCmd(program)
  const plain = args.flatMap((arg, at) =>
    isOption(arg) || (lang && takesNext(lang, args[at - 1])) ? [] : [{ arg, at }],
  )
  if (program === 'ssh' || lang) {
    const last = plain[args.includes('-m') ? 1 : 0]?.at ?? args.length
    return ({ at }) => at <= last
  }
  if (!hasServiceActions(program) && !INSTALLERS.test(program)) return () => false
  const acts = plain.findIndex(({ arg }) => ACTS.test(arg))
  const last = plain[acts < 0 ? MOST_ACTIONS - 1 : Math.min(acts, MOST_ACTIONS - 1)]?.at ?? args.length
  const end = plain.at(-1)?.at ?? 0
  return ({ at, values }) =>
    at <= last && (values.some(value => /^[\w:-]+$/.test(value)) || at + values.length <= end)
}

const isOption = (word: string) => word.startsWith('-')

/** Whether files go to different folders. As in `mv "$f" "$f.old"`, they may also get other names in the same one. */
const leadsApart = ({ written, values }: FilledWord) =>
  /^\$(?:\w+|\{\w+\})(?:\/|$)/.test(written) ||
  new Set(values.map(value => value.slice(0, value.lastIndexOf('/') + 1))).size > 1

/** Programs that do the same with each of their arguments. */
const TAKES_EACH = /^(?:rm|rmdir|unlink|trash|mkdir|touch|truncate|tee|chmod|chown|sponge)$/
/** Their last argument says where the others go. */
const COPIES = /^(?:cp|mv|ln|link|install|rsync|ditto|scp)$/
const INSTALLERS = /^(?:brew|port|mas|apt(?:-get)?|yum|dnf|apk|pacman|pipx|pip[\d.]*|go|conda|supabase)$/
/** The subcommands of git that have some of their own. */
const GIT_GROUPS =
  /^(?:stash|remote|worktree|submodule|subtree|lfs|bisect|notes|config|bundle|credential|reflog)$/
/** How many names make up an action, as in "gcloud compute instances create". */
const MOST_ACTIONS = 3
/** What follows these is what they work on. */
const ACTS =
  /^(?:i|(?:un|re)?install|add|tap|upgrade|remove|rm|push|pull|build|test|start|stop|restart|logs|publish|deploy)$/

/**
 * Whether a word that is known only as the line runs names what runs then: the program, or what git or gh is to do.
 * `isLate` tells such words.
 */
export const isPickedLate = (words: readonly string[], isLate: (word: string) => boolean): boolean => {
  const [first = '', ...args] = commandWords(words)
  if (isLate(first)) return true
  const program = programName(first)
  if (program === 'git')
    return args
      .slice(Math.max(gitSubcommand(args), 0))
      .slice(0, 1)
      .some(isLate)
  if (program !== 'gh') return false
  const { plain } = programArguments(args, 'R:', ['repo', 'hostname'])
  // "gh api" has an address there.
  return plain.slice(0, 2).some(word => !word.includes('/') && isLate(word))
}

/** Whether a word that names a program or an action still has a variable in its name. */
export const namesVariable = (word: string): boolean =>
  /\$[\w@*{]/.test(word) && !INSERTED.test(word) && !/\/[\w.+-]+$/.test(word)

/** What the shell puts in as the line runs. */
export const INSERTED = /^(?:[$<=]\(|`)/

/** Why a program can't be judged that nobody knows before. */
export const PICKED_LATE = "it's picked only as the step runs"
